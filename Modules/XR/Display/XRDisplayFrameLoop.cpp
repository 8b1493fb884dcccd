/*
 * Runs a display's frames by posting handlers to the render thread, where they call the plug-in,
 * and by bringing the results back when the two threads meet. Settings travel one way through
 * m_RequestedSettings; descriptions and error codes travel the other way in two frame buffers that
 * change places in TakeFrame. An error written on the render thread stays in its buffer until
 * CheckFrame sees it on the main thread and stops the display. Start registers the steps before it
 * synchronises, and Stop removes them afterwards. Mirror blits may run late, so they find their
 * loop by a ticket instead of a pointer.
 */
#include "Modules/XR/Display/XRDisplayFrameLoop.h"

#include "Modules/XR/Display/XRDisplaySubsystem.h"
#include "Modules/XR/Rendering/XRMirrorView.h"
#include "Modules/XR/XRModuleEvents.h"
#include "Modules/XR/XRScriptingClasses.h"
#include "Modules/XR/XRStats.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Threads/Mutex.h"

#include <algorithm>
#include <cmath>
#include <map>

static ProfilerMarker s_BlitMirrorView("XR.Display.BlitMirrorViewNative", kProfilerVr);

// --- What changes from frame to frame ---

static bool AreNear(const Vector3f& a, const Vector3f& b)
{
    constexpr float kTolerance = 0.0001F;
    // Compares squares and so needs no root: points count as equal up to a distance of 0.0001.
    return SqrMagnitude(a - b) <= kTolerance * kTolerance;
}

static bool AreNear(float a, float b, float tolerance = 0.0001F)
{
    return std::abs(a - b) <= tolerance;
}

// Builds the mask that tells the plug-in which settings to look at. If zFar goes from 1000 to 500
// and renderTargetScale from 1 to 0.8, the result is 256 + 4 = 260. A new setting needs a bit and
// a line here, or the plug-in is not told of its changes.
uint32_t XRDisplayFrameSettings::GetChanges(const XRDisplayFrameSettings& previous) const
{
    const Rectf& old = previous.viewport;
    const bool hasSameViewport = AreNear(viewport.x, old.x) && AreNear(viewport.y, old.y) &&
                                 AreNear(viewport.width, old.width) && AreNear(viewport.height, old.height);
    const bool hasSameFocusPlane = AreNear(focusPlanePoint, previous.focusPlanePoint) &&
                                   AreNear(focusPlaneNormal, previous.focusPlaneNormal) &&
                                   AreNear(focusPlaneVelocity, previous.focusPlaneVelocity);
    uint32_t changed = 0;
    const auto add = [&](Change change, bool isSame) { changed |= isSame ? 0U : uint32_t(change); };
    add(kTextureLayout, textureLayout == previous.textureLayout);
    add(kViewport, hasSameViewport);
    // The tolerance is a hundred times finer than for the viewport: a step of 0.00005 counts here
    // but not there.
    add(kRenderTargetScale, AreNear(renderTargetScale, previous.renderTargetScale, 1e-6F));
    add(kContentProtection, isContentProtected == previous.isContentProtected);
    add(kReprojectionMode, reprojectionMode == previous.reprojectionMode);
    add(kFocusPlane, hasSameFocusPlane);
    // The planes are compared exactly, so the smallest change is reported.
    add(kZNear, zNear == previous.zNear);
    add(kZFar, zFar == previous.zFar);
    add(kSRGB, isSRGB == previous.isSRGB);
    add(kFoveatedRenderingLevel, AreNear(foveatedRenderingLevel, previous.foveatedRenderingLevel));
    add(kFoveatedRenderingFlags, foveatedRenderingFlags == previous.foveatedRenderingFlags);
    return changed;
}

// --- The plug-in's functions ---

/// Calls a function of the plug-in. It succeeds if there is no such function.
template <class... Parameters, class... Arguments>
static int32_t Call(int32_t (*function)(Parameters...), Arguments... arguments)
{
    // A missing function gives 0, which is also the plug-in's code for success, so callers need no
    // null checks.
    return function ? function(arguments...) : 0;
}

// Keeps the earlier function when none is given. A plug-in can thus register in several steps,
// each adding some functions.
template <class Function>
static void Take(Function*& own, Function* given)
{
    if (given)
        own = given;
}

void XRDisplayFrameLoop::RegisterProvider(const XRDisplayProviderCallbacks& provider)
{
    // Replaced even when functions from an earlier registration stay. Those are then called with
    // the new data.
    m_Provider.userData = provider.userData;
    Take(m_Provider.PollDisplayState, provider.PollDisplayState);
    Take(m_Provider.FillMirrorViewBlitDesc, provider.FillMirrorViewBlitDesc);
}

void XRDisplayFrameLoop::RegisterProviderForGraphicsThread(const XRGraphicsThreadProviderCallbacks& provider)
{
    // The table is read on the render thread without a lock. Waiting for the fence lets handlers
    // that are already queued finish before the entries change.
    if (m_Display.IsRunning())
        GetGfxDevice()->WaitOnCPUFence(GetGfxDevice()->InsertCPUFence()); // it may be calling the old ones
    m_GraphicsProvider.userData = provider.userData;
    Take(m_GraphicsProvider.Start, provider.Start);
    Take(m_GraphicsProvider.SubmitCurrentFrame, provider.SubmitCurrentFrame);
    Take(m_GraphicsProvider.PopulateNextFrameDesc, provider.PopulateNextFrameDesc);
    Take(m_GraphicsProvider.Reserved, provider.Reserved);
    Take(m_GraphicsProvider.GetEyePoint, provider.GetEyePoint);
    Take(m_GraphicsProvider.Stop, provider.Stop);
    Take(m_GraphicsProvider.BlitToMirrorViewRenderTarget, provider.BlitToMirrorViewRenderTarget);
}

// --- Start and stop ---

namespace
{
/// Knows the displays that have been initialised, by their tickets. Any thread may ask.
class LivingLoops
{
public:
    // Counts up before use, so the first ticket is 1 and 0 can mean none. Tickets are not handed
    // out again, so an old command cannot reach a newer loop that happens to lie at the same
    // address.
    uintptr_t Add(const XRDisplayFrameLoop* loop)
    {
        const Mutex::AutoLock lock(m_Mutex);
        m_Loops[++m_LastTicket] = loop;
        return m_LastTicket;
    }
    void Remove(uintptr_t ticket)
    {
        const Mutex::AutoLock lock(m_Mutex);
        m_Loops.erase(ticket);
    }
    const XRDisplayFrameLoop* Find(uintptr_t ticket)
    {
        const Mutex::AutoLock lock(m_Mutex);
        const auto found = m_Loops.find(ticket);
        return found != m_Loops.end() ? found->second : nullptr;
    }

private:
    Mutex m_Mutex;
    std::map<uintptr_t, const XRDisplayFrameLoop*> m_Loops;
    uintptr_t m_LastTicket = 0;
};
LivingLoops s_Living;
} // namespace

void XRDisplayFrameLoop::Shutdown()
{
    // Setting the ticket to 0 makes a second call harmless, as nothing is stored under 0. Commands
    // recorded earlier still carry the old ticket and no longer find a loop.
    s_Living.Remove(std::exchange(m_Ticket, 0));
}

void XRDisplayFrameLoop::Initialize()
{
    m_Ticket = s_Living.Add(this);
    struct GraphicsInterface
    {
        // Holds the place of the three entries before the one that is called. Their number fixes
        // its offset and must not change.
        void* others[3];
        int32_t (*reserveEventIDRange)(int32_t count);
    };
    if (const void* const found =
            GetPluginInterfaceTable().getInterfaceByHalves(0x7CBA0A9CA4DDB544, 0x8C5AD4926EB17B11))
        m_FirstEventID = uint32_t(static_cast<const GraphicsInterface*>(found)->reserveEventIDRange(kEventCount));
}

template <XRDisplayFrameLoop::Handler kHandler>
void XRDisplayFrameLoop::Post(Event event, uint32_t flags)
{
    // The handler is a template argument, so the lambda captures nothing and can be passed as a
    // plain function. The loop travels as a bare pointer and must therefore outlive the posted
    // event.
    GetGfxDevice()->InsertCustomMarkerCallback([](int32_t, void* loop)
                                               { (static_cast<XRDisplayFrameLoop*>(loop)->*kHandler)(); },
                                               m_FirstEventID + event, flags, this, 0);
}

constexpr uint32_t kDefaultFlags = 11, kSubmitFlags = 42;

/// Begins or ends taking part in frames, at all moments that concern the display.
void XRDisplayFrameLoop::SetRegistered(bool isRegistered)
{
    // Registering and unregistering share one path, so that both pass the same function and the
    // same pointer for a step. Separate lambdas would be different functions, and the steps would
    // not be found again.
    const auto set = [&](CallbackArray<>& moment, CallbackArray<>::UserDataCallback step)
    {
        if (isRegistered)
            moment.Register(step, this);
        else
            moment.Unregister(step, this);
    };
    XRModuleEvents& events = XRModuleEvents::Get();
    set(events.earlyUpdate, [](void* loop) { static_cast<XRDisplayFrameLoop*>(loop)->PollDisplayState(); });
    set(events.frameStarted, [](void* loop) { static_cast<XRDisplayFrameLoop*>(loop)->CheckFrame(); });
    set(events.frameComplete, [](void* loop) { static_cast<XRDisplayFrameLoop*>(loop)->SubmitFrame(); });
    set(events.afterRenderThreadSync, [](void* loop) { static_cast<XRDisplayFrameLoop*>(loop)->TakeFrame(); });
    // The moment is chosen only when registering and then remembered. If SetPopulatesAfterPresent
    // is called while the display runs, Stop still unregisters from the array that was used.
    if (isRegistered)
        m_PopulateMoment = m_PopulatesAfterPresent ? &events.framePostPresent : &events.beforeFrameStarted;
    set(*m_PopulateMoment, [](void* loop) { static_cast<XRDisplayFrameLoop*>(loop)->RequestNextFrame(); });
}

void XRDisplayFrameLoop::Start()
{
    // Comes before the synchronisation, so that TakeFrame is already in place to bring over the
    // capabilities and the status from HandleStart.
    SetRegistered(true);
    Post<&XRDisplayFrameLoop::HandleStart>(kStart, kDefaultFlags);
    CaptureRenderThreadFence();
    SyncRenderThreadAndRaise();
    XRStats::Get().DiscardPendingStats();
}

void XRDisplayFrameLoop::Stop()
{
    Post<&XRDisplayFrameLoop::HandleStop>(kStop, kDefaultFlags);
    CaptureRenderThreadFence();
    SyncRenderThreadAndRaise();
    // Comes last, so that TakeFrame is still registered when the threads meet and can take over
    // the frame that HandleStop cleared.
    SetRegistered(false);
}

// --- A frame, in this order ---

void XRDisplayFrameLoop::PollDisplayState()
{
    // Has to be read before the call, because the plug-in writes straight into m_State.
    const uint8_t wasFocusLost = m_State.isFocusLost & 1;
    if (Call(m_Provider.PollDisplayState, m_Display.GetHandle(), m_Provider.userData, &m_State) != 0 ||
        m_State.isFocusLost == wasFocusLost)
        return;
    // Engine and scripts are told opposite values: when isFocusLost goes from 0 to 1, listeners
    // here get true, while the script method gets false, meaning that the focus is gone.
    XRModuleEvents::Get().providerStateChanged.Invoke(m_State.isFocusLost != 0);
    const ScriptingMethodPtr method = GetXRModuleScriptingClasses().XRDisplaySubsystem_InvokeDisplayFocusChanged;
    const ScriptingObjectPtr object = m_Display.GetScriptingObject();
    if (!method || !object)
        return;
    ScriptingInvocation call(object, method);
    call.AddBoolean(m_State.isFocusLost == 0);
    call.InvokeChecked();
}

void XRDisplayFrameLoop::RequestNextFrame()
{
    // A copy, because scripts may change the settings while the render thread still works on this
    // request.
    m_RequestedSettings = settings;
    Post<&XRDisplayFrameLoop::HandlePopulate>(kPopulate, kDefaultFlags);
    // Captured after posting, so that the fence lies behind the handler and waiting for it covers
    // the handler too.
    CaptureRenderThreadFence();
}

/// Called while the render thread has nothing to do.
void XRDisplayFrameLoop::TakeFrame()
{
    // After the swap m_Frame is the one just filled in. Copying it back gives the render thread a
    // full starting point: capabilities are written only at the start, and a buffer left from two
    // frames ago would lack newer values.
    std::swap(m_Frame, m_NextFrame);
    *m_NextFrame = *m_Frame;
    m_Display.textures.ProcessTextureRequests();
}

void XRDisplayFrameLoop::CheckFrame()
{
    // Zero is success. After a failure the display stops, and OnFrameStarted is not called for
    // this frame.
    if (m_Frame->status != 0)
    {
        PrintfConsole("Error on graphics thread: %d\n", m_Frame->status);
        m_Display.Stop();
        return;
    }
    m_Display.OnFrameStarted();
}

void XRDisplayFrameLoop::SubmitFrame()
{
    Post<&XRDisplayFrameLoop::HandleSubmit>(kSubmit, kSubmitFlags);
}

// --- On the render thread ---

void XRDisplayFrameLoop::HandleStart()
{
    // Written into the next frame, as the main thread may be reading the other one. TakeFrame
    // brings it across.
    m_NextFrame->status =
        Call(m_GraphicsProvider.Start, m_Display.GetHandle(), m_GraphicsProvider.userData, &m_NextFrame->capabilities);
}

void XRDisplayFrameLoop::HandlePopulate()
{
    XRDisplayFrameSettings request = m_RequestedSettings;
    // Compares with what was sent last, or with the defaults the first time. The field for the
    // changes is itself no part of the comparison.
    request.changes = request.GetChanges(m_SentSettings);
    m_SentSettings = request;
    XRDisplayFrameDesc& frame = *m_NextFrame;
    // A populate that succeeded now would overwrite the error, and CheckFrame would not learn of
    // it.
    if (frame.status != 0)
        return; // the main thread has yet to see it
    // The points belong to one description, so the next question about them goes to the plug-in
    // again.
    m_HasEyePoints = false;
    frame.status = Call(m_GraphicsProvider.PopulateNextFrameDesc, m_Display.GetHandle(), m_GraphicsProvider.userData,
                        &std::as_const(request), &frame.next);
    // Kept with the frame, because the settings may have moved on by the time it is drawn.
    frame.viewport = request.viewport;
    m_WasPopulated = true;
}

void XRDisplayFrameLoop::HandleSubmit()
{
    // Skipped after an error, so that the first code is the one reported.
    if (m_NextFrame->status == 0)
        m_NextFrame->status =
            Call(m_GraphicsProvider.SubmitCurrentFrame, m_Display.GetHandle(), m_GraphicsProvider.userData);
}

void XRDisplayFrameLoop::HandleStop()
{
    *m_NextFrame = {};
    // The buffer was emptied just above, so passes, capabilities and errors of this run do not
    // carry over into the next one.
    m_NextFrame->status = Call(m_GraphicsProvider.Stop, m_Display.GetHandle(), m_GraphicsProvider.userData);
}

void XRDisplayFrameLoop::BlitToMirrorView(int32_t mode) const
{
    GfxDevice& device = *GetRealGfxDevice();
    const DeviceSample sample(device, s_BlitMirrorView);
    // The target is whatever colour surface is active when the event runs, so the right one must
    // be bound before the blit.
    const RenderSurfaceBase& surface = *device.GetActiveRenderColorSurface(0);
    XRMirrorTargetDesc target = GetMirrorTargetDesc(surface);
    target.nativeColorSurface = device.GetNativeTexturePointer(surface.textureID);
    const XRMirrorRequest request = {&target, mode};
    // The request and the target live on the stack, so the plug-in may use them only during the
    // call. The answer is dropped: a failed blit does not stop the display.
    Call(m_GraphicsProvider.BlitToMirrorViewRenderTarget, m_Display.GetHandle(), m_GraphicsProvider.userData, &request);
}

void XRDisplayFrameLoop::BlitToMirrorViewOf(int32_t mode, void* ticket)
{
    // Does nothing when the loop has ended since the command was recorded.
    if (const XRDisplayFrameLoop* const loop = s_Living.Find(uintptr_t(ticket)))
        loop->BlitToMirrorView(mode);
}

void XRDisplayFrameLoop::BlitToMirrorViewAsOwner(int32_t mode, void* ticket)
{
    GfxDevice& device = *GetRealGfxDevice();
    // Ownership is held just around the blit and must be given back on the same path.
    device.AcquireThreadOwnership();
    BlitToMirrorViewOf(mode, ticket);
    device.ReleaseThreadOwnership();
}

// --- For graphics devices that draw more finely where the eyes look ---

bool XRDisplayFrameLoop::TryGetEyePoints(int32_t (&points)[4], int32_t width, int32_t height)
{
    if (!m_WasPopulated)
        return false;
    // Asks the plug-in once for each described frame. Later calls scale the kept points to the
    // size that is given.
    if (!std::exchange(m_HasEyePoints, true))
    {
        // Without passes the points stay at the middle, and the function still returns true.
        std::ranges::fill(m_EyePoints, Vector2f(0, 0));
        const int32_t passCount = m_NextFrame->next.renderPassCount;
        const auto ask = [&](Vector2f& point, int32_t pass, int32_t parameter)
        {
            m_NextFrame->status = Call(m_GraphicsProvider.GetEyePoint, m_Display.GetHandle(),
                                       m_GraphicsProvider.userData, &point, pass, parameter);
        };
        if (passCount >= 1)
        {
            ask(m_EyePoints[0], 0, 0);
            // The second eye is in pass 1, parameter 0 when there are several passes, and in pass
            // 0, parameter 1 when one pass holds both. The comparisons supply these zeros and
            // ones.
            ask(m_EyePoints[1], passCount > 1, passCount == 1);
        }
    }
    // Points run from -1 to 1 across the picture, hence the half: 0.25 at a width of 1000 gives
    // 125 to the side of the middle. The conversion cuts off fractions towards zero.
    points[0] = int32_t(m_EyePoints[0].x * float(width) * 0.5F);
    points[1] = int32_t(m_EyePoints[0].y * float(height) * 0.5F);
    points[2] = int32_t(m_EyePoints[1].x * float(width) * 0.5F);
    points[3] = int32_t(m_EyePoints[1].y * float(height) * 0.5F);
    return true;
}
