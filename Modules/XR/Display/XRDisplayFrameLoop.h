#pragma once

#include "Modules/XR/Display/XRDisplayPluginSDK.h"
#include "Runtime/Core/CallbackArray.h"

class XRDisplaySubsystem;

/// Exchanges frames with a display's plug-in while the display runs. Each frame the plug-in is told what the engine
/// wants (`settings`), and describes how it is to be drawn; once it is drawn, it shows it. Both happen on the render
/// thread, in order with the drawing:
///
///     loop.settings.zFar = 500;
///     ...                             // the next frame begins, and the plug-in describes it
///     loop.GetFrame().next.renderPasses
///
/// When the plug-in fails, the display stops. Main thread only, but for the handlers.
class XRDisplayFrameLoop
{
public:
    explicit XRDisplayFrameLoop(XRDisplaySubsystem& display) : m_Display(display) {}
    XRDisplayFrameLoop(const XRDisplayFrameLoop&) = delete;

    void Initialize();
    /// Ends the loop. Once the render thread has caught up, it calls nothing of it any more.
    void Shutdown();
    // These wait until the render thread is done with them.
    void Start();
    void Stop();

    void RegisterProvider(const XRDisplayProviderCallbacks& provider);
    void RegisterProviderForGraphicsThread(const XRGraphicsThreadProviderCallbacks& provider);

    /// The frame that is being drawn, or was drawn last.
    const XRDisplayFrameDesc& GetFrame() const { return *m_Frame; }
    const XRDisplayState& GetState() const { return m_State; }
    const XRDisplayProviderCallbacks& GetProvider() const { return m_Provider; }

    /// Finds where the eyes look: places in a picture of that size, counted from its middle. Returns false before the
    /// first frame.
    bool TryGetEyePoints(int32_t (&points)[4], int32_t width, int32_t height);
    // Has the plug-in draw what the window shows. Render thread; the event's number is the mode. Commands may be
    // executed when the display has long gone: they hold a ticket, which stands for the loop until it ends.
    static void BlitToMirrorViewOf(int32_t mode, void* ticket);
    static void BlitToMirrorViewAsOwner(int32_t mode, void* ticket);
    void* GetTicket() const { return reinterpret_cast<void*>(m_Ticket); }

    /// Has the plug-in describe a frame when the last one is shown, as old plug-ins do. Others do so when the frame's
    /// scripts are done. Counts from the next start on.
    void SetPopulatesAfterPresent() { m_PopulatesAfterPresent = true; }

    XRDisplayFrameSettings settings;

private:
    using Handler = void (XRDisplayFrameLoop::*)();
    enum Event : uint32_t
    {
        kStart = 0,
        kSubmit = 3,
        kPopulate = 4,
        kStop = 5,
        kEventCount = 6
    };

    /// Calls the handler in order with what the render thread draws.
    template <Handler kHandler>
    void Post(Event event, uint32_t flags);
    void SetRegistered(bool isRegistered);

    // Steps of a frame
    void PollDisplayState();
    void RequestNextFrame();
    void TakeFrame();
    void CheckFrame();
    void SubmitFrame();

    // On the render thread
    void HandleStart();
    void HandlePopulate();
    void HandleSubmit();
    void HandleStop();
    void BlitToMirrorView(int32_t mode) const;

    XRDisplaySubsystem& m_Display;
    XRDisplayProviderCallbacks m_Provider;
    XRGraphicsThreadProviderCallbacks m_GraphicsProvider;
    uint32_t m_FirstEventID = 0;
    uintptr_t m_Ticket = 0;
    bool m_PopulatesAfterPresent = false;
    CallbackArray<>* m_PopulateMoment = nullptr; // while it runs
    XRDisplayState m_State = {};

    // The render thread fills the next frame while the main thread reads the present one. They change places when the
    // render thread has caught up.
    XRDisplayFrameDesc m_Frames[2];
    XRDisplayFrameDesc* m_Frame = &m_Frames[0];
    XRDisplayFrameDesc* m_NextFrame = &m_Frames[1];
    XRDisplayFrameSettings m_RequestedSettings; // for the render thread, until it has caught up
    XRDisplayFrameSettings m_SentSettings;      // render thread

    bool m_WasPopulated = false;
    bool m_HasEyePoints = false; // of the frame that was described last
    Vector2f m_EyePoints[2] = {{0, 0}, {0, 0}};
};
