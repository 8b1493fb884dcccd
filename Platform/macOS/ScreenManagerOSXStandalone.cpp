#include "Platform/macOS/ScreenManagerOSXStandalone.h"

#include "Host/Application.h"
#include "Platform/Metal/DisplayLinkPacing.h"
#include "Platform/macOS/MoveWindowOperation.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/GfxDevice/ChosenRenderer.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/ScopedDeviceOwnership.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/ApplicationInfo.h"
#include "Runtime/Player/PlayerPrefs.h"
#include "Runtime/Player/ScreenPreferences.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Screens/DisplayList.h"

#include <algorithm>
#include <utility>

ScreenManager* CreateScreenManager()
{
    return NewWithLabel<ScreenManagerOSXStandalone>(kMemGfxDevice);
}

ScreenManagerOSXStandalone::ScreenManagerOSXStandalone()
{
    s_Instance = this;
    SetSleepTimeout(kNeverSleep);
    const int32_t display = g_ScreenStartupOverrides.display >= 0 ? g_ScreenStartupOverrides.display
                                                                  : PlayerPrefs::GetInt("QuarnSelectMonitor", 0);
    m_DisplayID = GetDisplayIDForScreenIndex(uint32_t(display));
}

ScreenManagerOSXStandalone::~ScreenManagerOSXStandalone()
{
    if (m_Move)
        m_Move->Release();
    s_Instance = nullptr; // the window's last changes concern nobody
}

// --- Resolution ---

void ScreenManagerOSXStandalone::RequestResolution(int32_t width, int32_t height, int32_t fullscreenMode,
                                                   RefreshRate refreshRate)
{
    constexpr int32_t kLargest = 16384; // that graphics devices draw into
    if (std::min(width, height) >= 1 && std::max(width, height) <= kLargest)
        ScreenManager::RequestResolution(width, height, fullscreenMode, refreshRate);
    else
        LogWarning("Resolution of %ix%i is invalid. Ignoring resolution request.", width, height);
}

bool ScreenManagerOSXStandalone::ApplyPendingRequests()
{
    const bool isBusy = m_Delegate && (m_Delegate->IsEnteringFullscreen() || m_Delegate->IsExitingFullscreen());
    const bool isApplied = isBusy || ApplyResolutionRequest();
    UpdateMoveWindowOperation();
    return isApplied;
}

bool ScreenManagerOSXStandalone::SetResolutionImmediate(int32_t width, int32_t height, int32_t fullscreenMode,
                                                        RefreshRate)
{
    if (IsBatchmode())
        return false;
    const bool isFullscreen = IsFullscreenMode(fullscreenMode);
    const Host::Size size = ConvertPixelsToPoints(GetDisplayID(), m_Window.get(), width, height);
    m_TargetWidth = width;
    m_TargetHeight = height;
    m_TargetMode = fullscreenMode;
    ApplyFullscreenPresentationOptions();
    if (!m_Window)
        OpenWindow(size, isFullscreen);

    if (!isFullscreen)
        m_Delegate->ExitFullscreen(size);
    else if (!m_Window->IsFullScreen())
        m_Window->ToggleFullScreen();
    if (IsFullscreenMode(m_TargetMode) != isFullscreen)
        m_TargetMode = fullscreenMode; // the window's changes have overtaken it
    m_AreSurfacesDirty = true;
    return UpdateSurfaces();
}

void ScreenManagerOSXStandalone::ReapplyResolution()
{
    SetTargetModeFromWindow(GetWantedFullscreenMode());
    if (GetChosenRenderer() == kGfxDeviceMetal)
        return ApplyQualityVSyncCount();
    const ScopedDeviceOwnership ownership;
    if (m_MainView && m_MainView->GetContext())
        SetGraphicsContextSwapInterval(m_MainView->GetContext(), GetQualitySettings().GetCurrent().vSyncCount);
}

void ScreenManagerOSXStandalone::SetTargetModeFromWindow(int32_t mode)
{
    if (mode != kOnlySizeChanged && IsFullscreenMode(mode) != IsFullscreenMode(m_TargetMode))
        m_TargetMode = mode;
    m_AreSurfacesDirty = true;
}

void ScreenManagerOSXStandalone::OnWindowDisplayChanged(uint32_t display)
{
    m_DisplayID = display;
    UpdateHDRDisplaySupport();
    if (GetChosenRenderer() == kGfxDeviceMetal)
        UpdateDisplayLinkDisplay();
}

void ScreenManagerOSXStandalone::UpdateHDRDisplaySupport()
{
    for (PlayerWindowView* view : m_Views)
        if (view)
            view->UpdateHDRDisplaySupport();
}

bool ScreenManagerOSXStandalone::UpdateSurfaces()
{
    if (IsBatchmode())
        return false;
    if (!std::exchange(m_AreSurfacesDirty, false))
        return true;

    GfxDevice* device = GetUncheckedGfxDevice();
    if (device)
        device->InvalidateState();
    const bool isFullscreen = IsFullscreenMode(m_TargetMode);
    const Host::Size inWindow = GetWindowContentSizeInPixels(m_Window.get());
    const int32_t width = isFullscreen ? m_TargetWidth : int32_t(inWindow.width);
    const int32_t height = isFullscreen ? m_TargetHeight : int32_t(inWindow.height);
    SetSize(width, height, m_TargetMode);
    SavePreferences(width, height);

    const Resolution desktop = GetDesktopResolution();
    const bool isNative = width == desktop.width && height == desktop.height;
    const float scale =
        isNative && isFullscreen && !IsRetinaReady() ? GetBackingScaleFactor(GetDisplayID(), m_Window.get(), true) : 1;
    m_RenderWidth = int32_t(width / scale);
    m_RenderHeight = int32_t(height / scale);

    m_OffscreenBackBuffer.Release();
    ReleaseLowerResBlitTexture();
    if (device && !MakeSurfaces(inWindow))
        return false;
    UpdateCameras();
    SetShowCursor(GetShowCursor());
    if (device && GetChosenRenderer() == kGfxDeviceOpenGLCore)
    {
        device->SetViewport({0, 0, width, height});
        device->Clear(kGfxClearAll, {0, 0, 0, 1}, 1, 0); // as around cameras that fill only a part
    }
    TellScreenSize();
    return true;
}

/// Makes the surfaces that the device draws into. Returns false when OpenGL has no context for it.
bool ScreenManagerOSXStandalone::MakeSurfaces(Host::Size inWindow)
{
    if (!m_MainView)
        return true;
    if (GetChosenRenderer() == kGfxDeviceMetal)
    {
        m_MainView->SetDrawableSize(GetWidth(), GetHeight());
        ApplyQualityVSyncCount();
    }
    if (GetChosenRenderer() != kGfxDeviceOpenGLCore)
        return true;

    const GraphicsContextHandle context =
        CreateWindowGraphicsContext(GetRequestedGLContextLevel(), false, true,
                                    GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatDepthStencil));
    if (!context)
        return false;
    SetGraphicsContextSwapInterval(context, GetQualitySettings().GetCurrent().vSyncCount);
    m_MainView->SetContext(context);
    MakeGraphicsContextCurrent(context);
    const bool hasWindowSize = GetWidth() == int32_t(inWindow.width) && GetHeight() == int32_t(inWindow.height);
    const Host::GLSurface* const surface = context->context->GetSurface();
    const bool hasColors = GetActiveColorSpace() != kLinearColorSpace || !surface || surface->HasSRGB();
    if ((IsFullscreen() && !hasWindowSize) || !hasColors)
        m_OffscreenBackBuffer.Create(GetWidth(), GetHeight());
    return true;
}

void ScreenManagerOSXStandalone::BlitOffscreenBackBuffer() const
{
    const GraphicsContextHandle context = m_MainView ? m_MainView->GetContext() : nullptr;
    if (const Host::GLSurface* surface = context ? context->context->GetSurface() : nullptr)
        m_OffscreenBackBuffer.Blit(*surface);
}

void ScreenManagerOSXStandalone::SavePreferences(int32_t width, int32_t height)
{
    using PlayerPrefs::SetInt;
    const PlayerSettings& settings = GetPlayerSettings();
    SetInt("Screenmanager Resolution Width Default", settings.defaultScreenWidth);
    SetInt("Screenmanager Resolution Height Default", settings.defaultScreenHeight);
    SetInt("Screenmanager Resolution Use Native Default", settings.defaultIsNativeResolution);
    SetInt("Screenmanager Fullscreen mode Default", settings.fullscreenMode);
    SetInt("Screenmanager Resolution Width", width);
    SetInt("Screenmanager Resolution Height", height);
    SetInt("Screenmanager Fullscreen mode", m_TargetMode);
    const Resolution desktop = GetDesktopResolution();
    SetInt("Screenmanager Resolution Use Native", width == desktop.width && height == desktop.height);
}

Resolution ScreenManagerOSXStandalone::GetCurrentResolution() const
{
    if (!IsFullscreen())
        return GetDesktopResolution();
    return {m_RenderWidth, m_RenderHeight, GetRefreshRate()};
}

bool ScreenManagerOSXStandalone::HasWideGamut() const
{
    const std::optional<Host::Screen> screen = m_Window ? m_Window->GetScreen() : std::nullopt;
    return screen && screen->hasWideGamut;
}

void ScreenManagerOSXStandalone::ApplyFullscreenPresentationOptions()
{
    Host::Application* application = Host::Application::Get();
    if (application && (m_TargetMode == kExclusiveFullscreen || m_TargetMode == kFullscreenWindow))
        application->presentationOptions =
            (application->presentationOptions & ~Host::kDockAndMenuBarOptions) | Host::kHideDock | Host::kHideMenuBar;
}

// --- The window ---

void ScreenManagerOSXStandalone::OpenWindow(Host::Size size, bool isFullscreen)
{
    uint32_t style = HasCommandLineArgument("popupwindow") ? Host::kBorderless
                                                           : Host::kTitled | Host::kClosable | Host::kMiniaturizable;
    if (IsWindowResizable())
        style |= Host::kResizable;
    const Host::Screen* screen = ScreenByDisplayID(GetDisplayID());
    const Host::Rect content = isFullscreen && screen ? screen->frame : Host::Rect{0, 0, size.width, size.height};

    m_Window = std::make_unique<PlayerWindow>(content, style);
    m_Window->SetTitle(GetApplicationName().c_str());
    m_MainView = std::make_unique<PlayerWindowView>();
    m_Window->SetContentView(m_MainView.get());
    SetView(0, m_MainView.get());
    PlaceWindow(isFullscreen);
    m_Delegate = std::make_unique<PlayerWindowDelegate>(*this, *m_Window);
    m_Window->SetDelegate(m_Delegate.get());
    m_Window->Show();
}

void ScreenManagerOSXStandalone::PlaceWindow(bool isFullscreen)
{
    const Host::Screen* screen = ScreenByDisplayID(GetDisplayID());
    if (isFullscreen || !screen)
        return m_Window->SetFrameOrigin(screen ? screen->visibleFrame.GetOrigin() : Host::Point());

    // In the middle, and a little below the upper edge if there is room.
    constexpr double kDistanceFromTop = 50, kLeastRoom = 60;
    const Host::Rect frame = m_Window->GetFrame();
    const double room = screen->frame.height - frame.height;
    m_Window->SetFrameOrigin({screen->frame.x + (screen->frame.width - frame.width) * 0.5,
                              screen->frame.y + (room > kLeastRoom ? room - kDistanceFromTop : room)});
}

std::optional<DisplayViewGeometry> ScreenManagerOSXStandalone::GetDisplayViewGeometry(uint32_t display) const
{
    const Host::View* view = GetView(display);
    if (!view)
        return std::nullopt;
    const DisplayRecord* record =
        int32_t(display) != GetMainDisplayIndex() ? GetDisplayInfo(int32_t(display)) : nullptr;
    const float width = float(record ? record->renderingWidth : GetWidth());
    const float height = float(record ? record->renderingHeight : GetHeight());
    const Host::Size size = view->GetSize();
    const float viewWidth = float(size.width), viewHeight = float(size.height);
    // In full screen the image keeps its proportions.
    const float paddingX = IsFullscreen() ? std::max(0.0F, viewWidth - width * viewHeight / height) : 0;
    const float paddingY = IsFullscreen() ? std::max(0.0F, viewHeight - height * viewWidth / width) : 0;
    return DisplayViewGeometry{Vector2f(paddingX / 2, paddingY / 2),
                               Vector2f(viewWidth - paddingX, viewHeight - paddingY), Vector2f(width, height)};
}

bool ScreenManagerOSXStandalone::ActivateDisplayFullscreenOnce()
{
    if (!m_HasActivatedDisplay)
    {
        const Resolution desktop = GetDesktopResolution();
        m_HasActivatedDisplay = SetResolutionImmediate(desktop.width, desktop.height, kFullscreenWindow, {});
    }
    return m_HasActivatedDisplay;
}

// --- Cursor ---

void ScreenManagerOSXStandalone::SetShowCursor(bool show)
{
    ScreenManager::SetShowCursor(show);
    Host::Desktop::Get().SetCursorVisible(show || !GetCursorInsideWindow());
}

void ScreenManagerOSXStandalone::SetCursorInsideWindow(bool isInside)
{
    ScreenManager::SetCursorInsideWindow(isInside && !(m_Window && m_Window->IsMiniaturized()));
}

Host::Point ScreenManagerOSXStandalone::GetCursorLockPoint() const
{
    if (!m_Window)
        return ScreenManagerOSX::GetCursorLockPoint();
    const Host::Rect frame = m_Window->GetFrame();
    return {frame.x + frame.width / 2, frame.y + frame.height / 2};
}

// --- Moving the window ---

void ScreenManagerOSXStandalone::MoveMainWindow(int32_t display, int32_t x, int32_t y)
{
    MoveMainWindow(BuildDisplayInfoList()[display], {x, y})->Release();
}

MoveWindowOperation* ScreenManagerOSXStandalone::MoveMainWindow(const DisplayInfo& display, WindowPosition position)
{
    if (!m_Move)
        m_Move = NewWithLabel<MoveWindowOperation>(kMemGfxDevice, kMemGfxDevice);
    m_Move->hasLeftFullscreen = false;
    m_Move->position = position;
    m_Move->display = display;
    m_Move->Retain();
    return m_Move;
}

void ScreenManagerOSXStandalone::UpdateMoveWindowOperation()
{
    if (!m_Move || (m_Delegate && m_Delegate->IsExitingFullscreen()))
        return;
    const Host::Screen* target = ScreenByDisplayID(uint32_t(m_Move->display.handle));
    if (!target || !m_Window)
        return FinishMove(); // the display is gone, or the window will open on it

    if (!m_Window->IsFullScreen()) // the image may not know yet
    {
        if (m_Move->hasLeftFullscreen)
        {
            m_Window->SetFrameOrigin(target->visibleFrame.GetOrigin());
            m_Window->ToggleFullScreen();
        }
        else
        {
            MoveWindowToTargetDisplay(*target);
        }
        SaveWindowPlacement();
        return FinishMove();
    }
    if (const std::optional<Host::Screen> screen = m_Window->GetScreen(); screen && screen->id == target->id)
        return FinishMove();
    if (!std::exchange(m_Move->hasLeftFullscreen, true))
        RequestResolution(int32_t(target->visibleFrame.width), int32_t(target->visibleFrame.height), kWindowed,
                          GetDisplayRefreshPeriod(target->id));
}

void ScreenManagerOSXStandalone::MoveWindowToTargetDisplay(const Host::Screen& screen)
{
    const Host::Size offset = ConvertPixelsToPoints(screen.id, nullptr, m_Move->position.x, m_Move->position.y);
    const Host::Rect frame = m_Window->GetFrame();
    const RectInt wanted(int32_t(screen.frame.x + offset.width),
                         int32_t(FlipRectYToMainDisplay(screen.frame) + offset.height), int32_t(frame.width),
                         int32_t(frame.height));
    dynamic_array<RectInt> displays;
    for (const Host::Screen& each : Host::Desktop::Get().GetScreens())
        displays.push_back(RectInt(int32_t(each.visibleFrame.x), FlipRectYToMainDisplay(each.visibleFrame),
                                   int32_t(each.visibleFrame.width), int32_t(each.visibleFrame.height)));
    const WindowPosition fitting = FitWindowToDisplays(wanted, displays);
    const Host::Rect moved = {double(fitting.x), double(fitting.y), frame.width, frame.height};
    m_Window->SetFrameOrigin({moved.x, double(FlipRectYToMainDisplay(moved))});
}

void ScreenManagerOSXStandalone::FinishMove()
{
    MoveWindowOperation* move = std::exchange(m_Move, nullptr); // its callback may begin another
    move->isDone = true;
    move->InvokeCompletionEvent();
    move->Release();
}

void ScreenManagerOSXStandalone::SaveWindowPlacement()
{
    const dynamic_array<DisplayInfo> displays = BuildDisplayInfoList();
    const auto isOurs = [this](const DisplayInfo& info) { return info.handle == m_DisplayID; };
    const auto* ours = std::find_if(displays.begin(), displays.end(), isOurs);
    PlayerPrefs::SetInt("QuarnSelectMonitor", ours != displays.end() ? int32_t(ours - displays.begin()) : 0);
    const WindowPosition position = GetMainWindowPosition();
    PlayerPrefs::SetInt("Screenmanager Window Position X", position.x);
    PlayerPrefs::SetInt("Screenmanager Window Position Y", position.y);
}
