/*
 * Creates, switches, presents and destroys the OpenGL contexts on macOS: one master, made on first
 * need, and window contexts that share objects with it. Each starts as a zero-terminated attribute
 * list from which the host makes it. The master and current handles are the shared state; a switch
 * updates the host, then the current handle, then the device. A current context gives way to the
 * master before it is destroyed.
 */
#include "Platform/OpenGL/GraphicsContext.h"

#include "Host/Desktop.h"
#include "Platform/OpenGL/GLApi.h"
#include "Platform/OpenGL/GfxDeviceGLES.h"
#include "Platform/OpenGL/State/DataBufferGLES.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/ScopedDeviceOwnership.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/XRDeviceInfoInterface.h"

#include <algorithm>

static GraphicsContextHandle s_Master = nullptr;
// The last context asked for, even if activating it failed. It can differ from what the host has
// current on the calling thread.
static GraphicsContextHandle s_Current = nullptr;
static uint32_t s_StoredLevel = kGfxLevelCore45;

// --- Pixel formats ---

uint32_t GetScreenDisplayID()
{
    // Display 0 stands for no choice, whether the manager is absent or has none. The first screen
    // then serves; without screens the result is 0.
    const ScreenManagerOSXStandalone* screenManager = ScreenManagerOSXStandalone::Get();
    const uint32_t display = screenManager ? screenManager->GetDisplayID() : 0;
    const std::vector<Host::Screen>& screens = Host::Desktop::Get().GetScreens();
    return display || screens.empty() ? display : screens[0].id;
}

/// A bit for each screen.
static uint32_t GetDisplayMask(uint32_t display)
{
    const std::vector<Host::Screen>& screens = Host::Desktop::Get().GetScreens();
    const auto found =
        std::find_if(screens.begin(), screens.end(), [=](const Host::Screen& s) { return s.id == display; });
    // The bit is the screen's place in the list, not its ID: the third screen gives 1 << 2 = 4. An
    // unlisted display gives 0.
    return found != screens.end() ? 1U << (found - screens.begin()) : 0;
}

void LoadGraphicsDriverAhead()
{
    const bool isOther = HasCommandLineArgument("force-gl-ref"); // another driver, which only its context tells of
    const bool isWanted = g_ForcedGfxDeviceType == kGfxDeviceNone || g_ForcedGfxDeviceType == kGfxDeviceOpenGLCore;
    if (isWanted && !isOther)
        Host::GLContext::LoadDriverAhead();
}

static uint32_t* AddRenderer(uint32_t* attribute)
{
    if (!HasCommandLineArgument("force-gl-ref"))
    {
        *attribute++ = Host::kGLNoRecovery;
        return attribute;
    }
    *attribute++ = Host::kGLRendererID;
    *attribute++ = Host::kGLReferenceRenderer;
    return attribute;
}

// Pairs of name and value mix with lone flags, and a 0 ends the list. At most 14 of the 16 entries
// are used: five pairs, the double buffer flag, two for the renderer and the 0.
void BuildPixelFormatAttributes(uint32_t colorBits, uint32_t depthBits, uint32_t stencilBits,
                                uint32_t (&attributes)[16], bool doubleBuffer, bool useDisplayMask)
{
    uint32_t* attribute = attributes;
    const auto add = [&](Host::GLPixelFormatAttribute name, uint32_t value)
    {
        *attribute++ = name;
        *attribute++ = value;
    };
    add(Host::kGLProfile, Host::kGLProfileCore32);
    if (useDisplayMask)
        add(Host::kGLDisplayMask, GetDisplayMask(GetScreenDisplayID()));
    add(Host::kGLColorSize, colorBits);
    if (depthBits)
        add(Host::kGLDepthSize, depthBits);
    if (stencilBits)
        add(Host::kGLStencilSize, stencilBits);
    if (doubleBuffer)
        *attribute++ = Host::kGLDoubleBuffer;
    *AddRenderer(attribute) = 0;
}

// --- Creating ---

static GraphicsContextHandle CreateContext(const uint32_t* attributes, GraphicsContextHandle sharesWith)
{
    std::string error;
    std::unique_ptr<Host::GLContext> context =
        Host::GLContext::Create(attributes, sharesWith ? sharesWith->context.get() : nullptr, error);
    if (!context)
    {
        LogError("Unable to create OpenGL context.");
        PrintfConsole("%s\n", error.c_str());
        return nullptr;
    }
    const GraphicsContextHandle handle = NewWithLabel<GraphicsContext>(kMemGfxDevice);
    handle->context = std::move(context);
    return handle;
}

void CreateMasterGraphicsContext()
{
    const ScopedDeviceOwnership ownership;
    constexpr uint32_t kColorBits = 8, kDepthBits = 24;
    uint32_t attributes[16];
    BuildPixelFormatAttributes(kColorBits, kDepthBits, 0, attributes, true, false);
    s_Master = CreateContext(attributes, nullptr);
}

GraphicsContextHandle GetMasterGraphicsContext()
{
    if (!s_Master)
        CreateMasterGraphicsContext();
    return s_Master;
}

void SetMasterGraphicsContext(GraphicsContextHandle context)
{
    s_Master = context;
}

bool IsMasterGraphicsContextCreated()
{
    return s_Master != nullptr;
}

GraphicsContextHandle CreateWindowGraphicsContext(uint32_t level, bool useDisplayMask, bool doubleBuffer,
                                                  GraphicsFormat depthFormat)
{
    const ScopedDeviceOwnership ownership;
    // May create the master, which must come first because the new context shares its objects.
    const GraphicsContextHandle master = GetMasterGraphicsContext();
    if (!master)
        return nullptr;
    constexpr uint32_t kColorBits = 32, kStencilBits = 8;
    uint32_t attributes[16];
    BuildPixelFormatAttributes(kColorBits, uint32_t(GetDepthBits(depthFormat)),
                               IsStencilFormat(depthFormat) ? kStencilBits : 0, attributes, doubleBuffer,
                               useDisplayMask);
    const GraphicsContextHandle context = CreateContext(attributes, master);
    if (context)
        context->context->SetSwapInterval(0);
    return context;
}

// --- The current one ---

GraphicsContextHandle GetCurrentGraphicsContext()
{
    return s_Current;
}

void SetCurrentGraphicsContext(GraphicsContextHandle context)
{
    s_Current = context;
}

uint64_t GetCurrentCGLContextOrInvalid()
{
    const Host::GLContext* current = Host::GLContext::GetCurrent();
    return current ? current->GetNumber() : kInvalidGLContext;
}

bool ActivateGraphicsContext(GraphicsContextHandle context, uint32_t flags)
{
    // Work queued in the outgoing context is flushed first, so that contexts sharing its objects
    // can see the results. Without loaded GL functions there is nothing to flush with.
    const GLApi* const api = GetGLApiPtr();
    if (!(flags & kContextDoesNotFlush) && Host::GLContext::GetCurrent() && api && api->glFlush)
        api->glFlush();
    std::string error;
    if (context->context->MakeCurrent(error))
        return true;
    PrintfConsole("GLContext: CGLSetCurrentContext() failed: %s\n", error.c_str());
    return false;
}

static bool IsOpenGL(const GfxDevice& device)
{
    const GfxDeviceType type = device.GetRenderer();
    return type == kGfxDeviceOpenGLES2 || type == kGfxDeviceOpenGLES3 || type == kGfxDeviceOpenGLCore;
}

// Returns whether the host made the context current. Null returns false and changes nothing, while
// a failed activation still updates s_Current and, unless skipped, still tells an OpenGL device.
bool MakeGraphicsContextCurrent(GraphicsContextHandle context, bool skipDeviceNotify, uint32_t flags)
{
    if (!context)
        return false;
    bool isActive;
    {
        const ScopedDeviceOwnership ownership;
        isActive = ActivateGraphicsContext(context, flags);
        s_Current = context;
    }
    GfxDevice* const device = skipDeviceNotify                ? nullptr
                              : CurrentThread::IsMainThread() ? GetUncheckedGfxDevice()
                                                              : GetRealGfxDevice();
    if (device && IsOpenGL(*device))
        device->SetGraphicsContext(reinterpret_cast<uintptr_t>(context));
    return isActive;
}

bool ActivateGraphicsContextOnThread()
{
    // In direct mode the context was not released, so there is nothing to take back. Otherwise
    // this fails if no context is recorded.
    if (g_GfxThreadingMode == kGfxThreadingModeDirect)
        return true;
    std::string error;
    return s_Current && s_Current->context->MakeCurrent(error);
}

void DeactivateGraphicsContextOnThread()
{
    // s_Current is kept, which is how ActivateGraphicsContextOnThread knows what to bind again.
    if (g_GfxThreadingMode != kGfxThreadingModeDirect)
        Host::GLContext::ReleaseCurrent();
}

// --- Destroying ---

static void Free(GraphicsContextHandle& context)
{
    DeleteWithLabel(context, kMemGfxDevice);
    context = nullptr;
}

// Sets the caller's handle to null once the context is gone. Null is ignored, and the master is
// refused with its handle unchanged; DestroyMasterGraphicsContext is for that one.
void DestroyGraphicsContext(GraphicsContextHandle& context)
{
    if (!context)
        return;
    if (context == s_Master)
        return LogError("GetMasterGraphicsContext() == contextHandle");
    const ScopedDeviceOwnership ownership;
    // Without this switch the host and s_Current would still refer to the context being deleted.
    if (context == s_Current)
        MakeGraphicsContextCurrent(s_Master);
    GfxDevice* const device = GetRealGfxDevice();
    context->context->SetSurface(nullptr); // which may have gone with its window
    // The device is given the context's address, which a later allocation may reuse, so it must
    // forget it before the memory is freed.
    if (device && IsOpenGL(*device))
        static_cast<GfxDeviceGLES*>(device)->ForgetGraphicsContext(reinterpret_cast<uintptr_t>(context));
    Free(context);
}

void DestroyCurrentGraphicsContextAndUseMaster()
{
    const ScopedDeviceOwnership ownership;
    if (s_Current == s_Master)
        return;
    // A copy is needed because the switch below makes s_Current the master. DestroyGraphicsContext
    // would refuse that, and the old context would leak.
    GraphicsContextHandle old = s_Current;
    if (old && GetGLApiPtr())
        GetGLApi().glFinish();
    MakeGraphicsContextCurrent(GetMasterGraphicsContext());
    if (old)
        DestroyGraphicsContext(old);
}

void DestroyMasterGraphicsContext()
{
    if (!s_Master)
        return;
    const ScopedDeviceOwnership ownership;
    Host::GLContext::ReleaseCurrent(); // which flushes
    // Another context stays recorded as current, though the host has just released it on this
    // thread.
    if (s_Current == s_Master)
        s_Current = nullptr;
    Free(s_Master);
}

// --- Presenting ---

int32_t SetGraphicsContextSwapIntervalClamped(GraphicsContextHandle context, int32_t interval)
{
    const ScopedDeviceOwnership ownership;
    // The return value is the interval asked for, not the one set: with a maximum of 4, asking for
    // 6 sets 4 and returns 6.
    context->context->SetSwapInterval(std::min(interval, GetGraphicsCaps().m_MaxVSyncCount));
    return interval;
}

void SetGraphicsContextSwapInterval(GraphicsContextHandle context, int32_t interval)
{
    XRDeviceInfoInterface* xrDevice = GetXRDeviceInfoInterface();
    // An XR device that presents by itself sets the pace, so the window must not wait for vertical
    // sync as well.
    SetGraphicsContextSwapIntervalClamped(context, xrDevice && xrDevice->HandlesPresent() ? 0 : interval);
}

void SetCurrentContextSwapInterval(int32_t interval)
{
    if (s_Current)
        SetGraphicsContextSwapInterval(s_Current, interval);
}

void PresentGraphicsContext(GraphicsContextHandle context)
{
    if (!context)
        return;
    const ScopedDeviceOwnership ownership;
    if (const ScreenManagerOSXStandalone* screenManager = ScreenManagerOSXStandalone::Get())
        screenManager->BlitOffscreenBackBuffer();
    context->context->Present();
    // The buffer pool moves on once per present, after it, and only when the GL functions are
    // loaded.
    if (GetGLApiPtr())
        AdvanceDataBufferPoolFrame();
}

void PresentCurrentGraphicsContext()
{
    PresentGraphicsContext(s_Current);
}

// --- What the device asks ---

uint32_t GetRequestedGLContextLevel()
{
    return g_ForcedOpenGLLevel ? g_ForcedOpenGLLevel : s_StoredLevel;
}

void SetStoredGLContextLevel(uint32_t level)
{
    s_StoredLevel = level;
}

bool GetGraphicsContextLost(bool& outLost)
{
    // Loss is never reported here, whatever the state of the contexts.
    outLost = false;
    return true;
}
