#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/BaseClasses/EndOfFrameCallbacks.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Camera/UpdateAllRenderers.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/BehaviourManager.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/GfxDevice/FrameTimingManager.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/Graphics/BatchRendererGroup/BatchRendererGroup.h"
#include "Runtime/Graphics/CustomRenderTextures/CustomRenderTextureManager.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackManager.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/TextureStreamingManager.h"
#include "Runtime/Input/GUIEventManager.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Input/InputSystemInterface.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Lighting/LightProbeProxyVolumeManager.h"
#include "Runtime/Modules/ClusterRendererInterface.h"
#include "Runtime/Modules/TextRenderingModuleInterface.h"
#include "Runtime/Modules/UIRenderingInterface.h"
#include "Runtime/Modules/UIToolkitModuleInterface.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/FramePacing.h"
#include "Runtime/Player/GraphicsUploads.h"
#include "Runtime/Player/Loading/PreloadManager.h"
#include "Runtime/Player/PlayerLoop/FrameRendering.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/ProfilerManager.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Shaders/Shader.h"

#include <utility>

namespace
{
ProfilerMarker s_PlayerLoop("PlayerLoop", kProfilerPlayerLoop);
bool s_HadTextFieldInput;    // when the frame's scripts began
uint32_t s_LastSkippedFrame; // its fence; 0 when the last frame was rendered

void CallScripts(ScriptingMethodPtr method)
{
    if (method)
        ScriptingInvocation(method).Invoke();
}

// --- The frame, its time and its image ---

void WaitForLastPresentationAndUpdateTime()
{
    const ClusterRendererInterface* const cluster = GetClusterRendererInterface();
    const bool isTimeOurs = !cluster || cluster->IsMasterOfCluster() || cluster->IsDisconnected();
    TimeManager& time = GetTimeManager();
    if (isTimeOurs)
        time.NotifyFramePhase(FramePhase::TimeUpdate);
    const bool isShown = !IsBatchmode() && WillCurrentFrameRender();
    const double now = isShown ? GetGfxDevice()->GetLastPresentationTime() : GetTimeSinceStartup();
    if (isTimeOurs)
        time.Update(now);
    GetRealGfxDevice()->GetFrameTiming()->UpdateFrame();
}

void StartFrame()
{
    GfxDevice* device = GetGfxDevice();
    if (!device->SkipsPresentBeforeUpdate())
        EndProfilerFrame();
    s_PlayerLoop.EndSample();
    StartProfilerFrame();
    s_PlayerLoop.BeginSample();
    device->BeginFrameStats();
}

void EndFrameOfPresentAfterDraw()
{
    if (GetGfxDevice()->SkipsPresentBeforeUpdate())
        EndProfilerFrame();
}

void SynchronizeStats()
{
    GfxDevice* device = GetGfxDevice();
    device->EndFrameStats();
    device->SynchronizeStats();
}

void SendFrameStarted()
{
    GlobalCallbacks::Get().frameStarted.Invoke();
    if (InputSystemInterface* inputSystem = GetInputSystemInterface())
        inputSystem->UpdateBeforeRender();
    CallScripts(GetCoreScriptingClasses().Application_InvokeOnBeforeRender);
}

void RenderOffscreenUI()
{
    UIToolkitModuleInterface* const toolkit = GetUIToolkitModuleInterface();
    if (toolkit && WillCurrentFrameRender() && IsBatchmode())
        toolkit->RenderOffscreen();
}

/// Presenting hands over a frame's commands, and keeps the main thread from running ahead of the device. Frames that
/// aren't rendered present nothing: here they do both.
void FinishSkippedFrame()
{
    GfxDevice* device = GetGfxDevice();
    const uint32_t last = std::exchange(s_LastSkippedFrame, device->InsertCPUFence());
    device->WaitOnCPUFence(last);
}

void FinishFrameRendering()
{
    if (!WillCurrentFrameRender())
        return FinishSkippedFrame();
    s_LastSkippedFrame = 0;
    if (!IsBatchmode())
        PlayerRenderFrame();
}

void FinishFrameWithoutWindow()
{
    if (!WillCurrentFrameRender() || !IsBatchmode())
        return;
    GetRenderManager().DiscardCameraIntermediateRenderers();
    GfxDevice* device = GetGfxDevice();
    if (device->IsInsideFrame())
        device->EndFrame();
    device->PollCompletedFrames(); // nothing is presented, which would hand over the frame's commands
}

void SendFrameComplete()
{
    if (WillCurrentFrameRender())
        PlayerEndOfFrame();
}

void PresentDrawnFrame()
{
    if (WillCurrentFrameRender())
        PresentAfterDraw();
}

void SendFramePostPresent()
{
    if (WillCurrentFrameRender())
        GlobalCallbacks::Get().framePresented.Invoke();
}

// --- What the cameras need ---

/// An object that moves while frames aren't rendered has moved as far in the next one that is.
void UpdateCameraMotionVectors()
{
    if (s_LastSkippedFrame != 0)
        return;
    GetRendererUpdateManager().AdvanceFrameCount();
    GetRenderManager().StorePreviousCameraMatrices();
}

void NotifyInvisibleRenderers()
{
    if (WillCurrentFrameRender())
        GetRendererScene().NotifyInvisible();
}

void CleanupCachedData()
{
    constexpr uint32_t kUnusedFrames = 15;
    if (RenderBufferManager* buffers = RenderBufferManager::Get())
        buffers->GarbageCollect(kUnusedFrames);
    BatchRendererGroup::FlushAll();
    if (TextRenderingModuleInterface* text = GetTextRenderingModuleInterface())
        text->ExpireCachedTexts();
}

void UpdateCustomRenderTextures()
{
    if (WillCurrentFrameRender() && GetGfxDevice()->IsReadyToRender())
        GetCustomRenderTextureManager().Update();
}

// --- Input ---

void CheckTextFieldInput()
{
    s_HadTextFieldInput = GetInputManager().GetTextFieldInput();
}

/// A text field that takes the focus takes the keys that are held down, too.
void ResetInputOfNewTextField()
{
    InputManager& input = GetInputManager();
    if (input.GetTextFieldInput() && !s_HadTextFieldInput)
        input.ResetInputAxes();
}

// --- Scripts ---

template <uint32_t mode>
void RunDelayedCalls()
{
    GetDelayedCallManager().Update(mode);
}
} // namespace

void InstallPlayerLoopCallbacks()
{
    using System = PlayerLoopSystem;
    const auto set = SetPlayerLoopStep;

    set(System::TimeUpdate_WaitForLastPresentationAndUpdateTime, &WaitForLastPresentationAndUpdateTime);

    set(System::Initialization_ProfilerStartFrame, &StartFrame);
    set(System::Initialization_UpdateCameraMotionVectors, &UpdateCameraMotionVectors);
    set(System::Initialization_AsyncUploadTimeSlicedUpdate, [] { UploadToGraphicsDevice(); });

    set(System::EarlyUpdate_ExecuteMainThreadJobs,
        []
        {
            if (BackgroundJobQueue* queue = GetBackgroundJobQueue())
                queue->ExecuteMainThreadTasks();
        });
    set(System::EarlyUpdate_PresentBeforeUpdate, &PresentBeforeUpdate);
    set(System::EarlyUpdate_UpdateAsyncReadbackManager, [] { AsyncGPUReadbackManager::Get().UpdateFrame(); });
    set(System::EarlyUpdate_UpdateTextureStreamingManager, [] { GetTextureStreamingManager().Update(); });
    set(System::EarlyUpdate_UpdatePreloading, [] { GetPreloadManager().UpdatePreloading(); });
    set(System::EarlyUpdate_RendererNotifyInvisible, &NotifyInvisibleRenderers);
    set(System::EarlyUpdate_PlayerCleanupCachedData, &CleanupCachedData);
    set(System::EarlyUpdate_UpdateInputManager,
        [] { GetInputManager().ProcessInput(GetTimeManager().GetDeltaTime()); });
    set(System::EarlyUpdate_ScriptRunDelayedStartupFrame, &RunDelayedCalls<kRunStartupFrame>);

    set(System::FixedUpdate_ScriptRunBehaviourFixedUpdate, [] { GetFixedBehaviourManager().Update(); });
    set(System::FixedUpdate_ScriptRunDelayedFixedFrameRate, &RunDelayedCalls<kRunFixedFrameRate>);

    set(System::PreUpdate_CheckTexFieldInput, &CheckTextFieldInput);

    set(System::Update_ScriptRunBehaviourUpdate, [] { GetBehaviourManager().Update(); });
    set(System::Update_ScriptRunDelayedDynamicFrameRate, &RunDelayedCalls<kRunDynamicFrameRate>);
    set(System::Update_ScriptRunDelayedTasks,
        [] { CallScripts(GetCoreScriptingClasses().QuarnSynchronizationContext_ExecuteTasks); });

    set(System::PreLateUpdate_EndGraphicsJobsAfterScriptUpdate,
        [] { EndGraphicsJobs(kGraphicsJobsSyncAfterScriptUpdate); });
    set(System::PreLateUpdate_ScriptRunBehaviourLateUpdate, [] { GetLateBehaviourManager().Update(); });

    set(System::PostLateUpdate_PlayerSendFrameStarted, &SendFrameStarted);
    set(System::PostLateUpdate_ScriptRunDelayedDynamicFrameRate, &RunDelayedCalls<kRunDynamicFrameRate>);
    set(System::PostLateUpdate_PlayerUpdateCanvases,
        []
        {
            if (UIRenderingInterface* canvases = GetUIRenderingInterface())
                canvases->UpdateCanvasesForRendering(false);
        });
    set(System::PostLateUpdate_EndGraphicsJobsAfterScriptLateUpdate,
        [] { EndGraphicsJobs(kGraphicsJobsSyncAfterScriptLateUpdate); });
    set(System::PostLateUpdate_UpdateCustomRenderTextures, &UpdateCustomRenderTextures);
    set(System::PostLateUpdate_UpdateAllRenderers, &UpdateAllRenderers);
    set(System::PostLateUpdate_UpdateLightProbeProxyVolumes, [] { GetLightProbeProxyVolumeList().Update(); });
    set(System::PostLateUpdate_PlayerEmitCanvasGeometry,
        []
        {
            CameraDataMap::EndRepeatableDraws();
            if (UIRenderingInterface* canvases = GetUIRenderingInterface())
                canvases->EmitCanvasGeometry();
        });
    set(System::PostLateUpdate_PlayerRenderUIEBatchModeOffscreen, &RenderOffscreenUI);
    set(System::PostLateUpdate_FinishFrameRendering, &FinishFrameRendering);
    set(System::PostLateUpdate_BatchModeUpdate, &FinishFrameWithoutWindow);
    set(System::PostLateUpdate_PlayerSendFrameComplete, &SendFrameComplete);
    set(System::PostLateUpdate_PresentAfterDraw, &PresentDrawnFrame);
    set(System::PostLateUpdate_ClearImmediateRenderers,
        []
        {
            GetRendererScene().ClearIntermediateRenderers();
            CameraDataMap::ClearRepeatableDraws();
        });
    set(System::PostLateUpdate_PlayerSendFramePostPresent, &SendFramePostPresent);
    set(System::PostLateUpdate_GUIClearEvents, [] { GetGUIEventManager().Clear(); });
    set(System::PostLateUpdate_InputEndFrame, [] { GetInputManager().InputEndFrame(); });
    set(System::PostLateUpdate_TriggerEndOfFrameCallbacks, [] { EndOfFrameCallbacks::Get().Trigger(); });
    set(System::PostLateUpdate_ShaderHandleErrors, &Shader::HandleShaderErrors);
    set(System::PostLateUpdate_ResetInputAxis, &ResetInputOfNewTextField);
    set(System::PostLateUpdate_MemoryFrameMaintenance, [] { GetMemoryManager().FrameMaintenance(false); });
    set(System::PostLateUpdate_ProfilerSynchronizeStats, &SynchronizeStats);
    set(System::PostLateUpdate_ProfilerEndFrame, &EndFrameOfPresentAfterDraw);
}
