#pragma once

#include "Runtime/Core/CallbackArray.h"

/// The moments of a frame at which the parts of XR have their work done:
///
///     XRModuleEvents::Get().update.Register(&UpdateTrackedNodes);
///
/// The first call adds them to the player loop, where they stay. Main thread only.
struct XRModuleEvents
{
    static XRModuleEvents& Get();

    CallbackArray<> earlyUpdateFirst;
    CallbackArray<> earlyUpdate;
    CallbackArray<> update;
    CallbackArray<> fixedUpdate;
    CallbackArray<> postLateUpdate;
    CallbackArray<> frameStarted;       ///< the frame's scripts are done, and rendering begins
    CallbackArray<> frameComplete;      ///< only in frames that render, as the next
    CallbackArray<> framePostPresent;   ///< the frame is shown
    CallbackArray<> beforeFrameStarted; ///< the render thread may still be busy with the last frame
    CallbackArray<> preEndFrame;
    CallbackArray<bool> pauseChanged;         ///< as the player's own
    CallbackArray<bool> providerStateChanged; ///< by the display, when its plug-in reports it
    CallbackArray<> afterRenderThreadSync;    ///< the render thread has nothing to do
};

/// Remembers what the render thread has been told so far.
void CaptureRenderThreadFence();
/// Waits until the render thread has done what was captured, or everything if nothing was, and raises
/// afterRenderThreadSync.
void SyncRenderThreadAndRaise();
