#include "Platform/macOS/PlayerWindowView.h"

#include "Platform/macOS/ChosenRenderer.h"
#include "Platform/macOS/EventTranslation.h"
#include "Platform/macOS/PlayerAppDelegate.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/GfxDevice/ScopedDeviceOwnership.h"
#include "Runtime/Input/GUIEventManager.h"

#include <utility>

PlayerWindowView::PlayerWindowView()
{
    if (GetChosenRenderer() != kGfxDeviceMetal)
        return;
    const ScopedDeviceOwnership ownership;
    InitMetalSurface(m_MetalSurface, m_MetalLayer);
    SetActiveMetalSurface(m_MetalSurface);
    UpdateMetalSurface(m_MetalSurface);
}

PlayerWindowView::~PlayerWindowView()
{
    if (m_MetalSurface.layer)
        ReleaseMetalSurface(m_MetalSurface);
    SetContext(nullptr);
}

void PlayerWindowView::SetContext(GraphicsContextHandle context)
{
    if (m_Context)
        DestroyGraphicsContext(m_Context);
    m_Context = context;
    if (m_Context)
        m_Context->view = this;
}

void PlayerWindowView::SetDrawableSize(int32_t width, int32_t height)
{
    if (!m_MetalSurface.layer)
        return;
    m_MetalSurface.size = {double(width), double(height)};
    UpdateMetalSurface(m_MetalSurface);
}

void PlayerWindowView::Draw()
{
    PlayerAppDelegate* delegate = PlayerAppDelegate::Get();
    if (!delegate)
        return;
    delegate->UpdatePlayer();
    if (GfxDevice* device = GetUncheckedGfxDevice())
        device->Flush();
}

void PlayerWindowView::SizeChanged()
{
    ScreenManagerOSXStandalone* screenManager = ScreenManagerOSXStandalone::Get();
    if (!screenManager)
        return;
    if (m_MetalSurface.layer)
    {
        const double scale = GetBackingScaleFactor(screenManager->GetDisplayID(), GetWindow(), false);
        const Host::Size size = {GetSize().width * scale, GetSize().height * scale};
        m_MetalLayer.contentsScale = scale;
        if (m_MetalLayer.drawableSize != size)
        {
            const ScopedDeviceOwnership ownership;
            m_MetalLayer.drawableSize = size;
        }
    }
    screenManager->SetTargetModeFromWindow(ScreenManagerOSXStandalone::kOnlySizeChanged);
}

void PlayerWindowView::LiveResizeChanged(bool isResizing)
{
    GetScreenManager().SetCursorLockSuspended(isResizing, kWindowIsBeingDragged);
}

/// A key that types something gives an event with the key, and then one with each character. What an input method has
/// made comes without a key, and may be long.
static void QueueKeyEvent(InputEvent event, const std::u16string& characters)
{
    GUIEventManager& queue = GetGUIEventManager();
    const uint16_t first = std::exchange(event.character, 0);
    const bool isTyping = first != 0 && (event.keyCode == 0 || !(event.modifiers & InputEvent::kCommand));
    if (event.keyCode != 0 || !isTyping)
        queue.QueueEvent(event);
    if (!isTyping)
        return;
    event.keyCode = 0;
    event.character = first;
    queue.QueueEvent(event);
    for (size_t i = 1; i < characters.size(); ++i)
    {
        event.character = characters[i];
        queue.QueueEvent(event);
    }
}

void PlayerWindowView::HandleEvent(const Host::Event& event)
{
    if (event.type == Host::kMouseEntered || event.type == Host::kMouseExited)
    {
        GetScreenManager().SetCursorInsideWindow(event.type == Host::kMouseEntered);
        return;
    }
    if (PlayerAppDelegate* delegate = PlayerAppDelegate::Get())
        delegate->DidSendEvent(event);
    if (event.type == Host::kKeyDown || event.type == Host::kKeyUp)
        QueueKeyEvent(CreateInputEventFromEvent(event, this, false), event.characters);
}
