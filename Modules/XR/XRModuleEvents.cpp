#include "Modules/XR/XRModuleEvents.h"

#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"

#include <utility>

static constinit XRModuleEvents s_Events = {};
static uint32_t s_RenderThreadFence; // 0: none

static void StartFrame()
{
    s_Events.beforeFrameStarted.Invoke();
    if (s_Events.afterRenderThreadSync.GetCount() > 0)
        SyncRenderThreadAndRaise();
    s_Events.frameStarted.Invoke();
}

static bool JoinPlayerLoop()
{
    SetPlayerLoopStep(PlayerLoopSystem::Initialization_XREarlyUpdate,
                      []
                      {
                          s_Events.earlyUpdateFirst.Invoke();
                          s_Events.earlyUpdate.Invoke();
                      });
    SetPlayerLoopStep(PlayerLoopSystem::EarlyUpdate_XRUpdate, [] { s_Events.update.Invoke(); });
    SetPlayerLoopStep(PlayerLoopSystem::FixedUpdate_XRFixedUpdate, [] { s_Events.fixedUpdate.Invoke(); });
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_XRPostLateUpdate, [] { s_Events.postLateUpdate.Invoke(); });
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_XRPreEndFrame, [] { s_Events.preEndFrame.Invoke(); });
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.frameStarted.Register(&StartFrame);
    callbacks.frameRendered.Register([] { s_Events.frameComplete.Invoke(); });
    callbacks.framePresented.Register([] { s_Events.framePostPresent.Invoke(); });
    callbacks.pauseChanged.Register([](bool isPaused) { s_Events.pauseChanged.Invoke(isPaused); });
    return true;
}

XRModuleEvents& XRModuleEvents::Get()
{
    [[maybe_unused]] static const bool s_HasJoined = JoinPlayerLoop();
    return s_Events;
}

void CaptureRenderThreadFence()
{
    s_RenderThreadFence = GetGfxDevice()->InsertCPUFence();
}

void SyncRenderThreadAndRaise()
{
    EndGraphicsJobs(kGraphicsJobsSyncWaitForPresent);
    if (s_RenderThreadFence == 0)
        CaptureRenderThreadFence();
    GetGfxDevice()->WaitOnCPUFence(std::exchange(s_RenderThreadFence, 0));
    s_Events.afterRenderThreadSync.Invoke();
}
