#pragma once

#include <cstddef>

// The phases and systems of a frame, in their order. Scripts know both by these names.
// clang-format off
#define PLAYER_LOOP_SYSTEMS(SYSTEM) \
    SYSTEM(TimeUpdate, WaitForLastPresentationAndUpdateTime) \
    SYSTEM(Initialization, ProfilerStartFrame) \
    SYSTEM(Initialization, UpdateCameraMotionVectors) \
    SYSTEM(Initialization, DirectorSampleTime) \
    SYSTEM(Initialization, AsyncUploadTimeSlicedUpdate) \
    SYSTEM(Initialization, SynchronizeInputs) \
    SYSTEM(Initialization, SynchronizeState) \
    SYSTEM(Initialization, XREarlyUpdate) \
    SYSTEM(EarlyUpdate, PollPlayerConnection) \
    SYSTEM(EarlyUpdate, GpuTimestamp) \
    SYSTEM(EarlyUpdate, AnalyticsCoreStatsUpdate) \
    SYSTEM(EarlyUpdate, QuarnWebRequestUpdate) \
    SYSTEM(EarlyUpdate, ExecuteMainThreadJobs) \
    SYSTEM(EarlyUpdate, ProcessMouseInWindow) \
    SYSTEM(EarlyUpdate, ClearIntermediateRenderers) \
    SYSTEM(EarlyUpdate, ClearLines) \
    SYSTEM(EarlyUpdate, PresentBeforeUpdate) \
    SYSTEM(EarlyUpdate, ResetFrameStatsAfterPresent) \
    SYSTEM(EarlyUpdate, UpdateAsyncReadbackManager) \
    SYSTEM(EarlyUpdate, UpdateStreamingManager) \
    SYSTEM(EarlyUpdate, UpdateTextureStreamingManager) \
    SYSTEM(EarlyUpdate, UpdatePreloading) \
    SYSTEM(EarlyUpdate, UpdateContentLoading) \
    SYSTEM(EarlyUpdate, RendererNotifyInvisible) \
    SYSTEM(EarlyUpdate, PlayerCleanupCachedData) \
    SYSTEM(EarlyUpdate, UpdateMainGameViewRect) \
    SYSTEM(EarlyUpdate, UpdateCanvasRectTransform) \
    SYSTEM(EarlyUpdate, XRUpdate) \
    SYSTEM(EarlyUpdate, UpdateInputManager) \
    SYSTEM(EarlyUpdate, ProcessRemoteInput) \
    SYSTEM(EarlyUpdate, ScriptRunDelayedStartupFrame) \
    SYSTEM(EarlyUpdate, UpdateKinect) \
    SYSTEM(EarlyUpdate, DeliverIosPlatformEvents) \
    SYSTEM(EarlyUpdate, ARCoreUpdate) \
    SYSTEM(EarlyUpdate, DispatchEventQueueEvents) \
    SYSTEM(EarlyUpdate, Physics2DEarlyUpdate) \
    SYSTEM(EarlyUpdate, PhysicsResetInterpolatedTransformPosition) \
    SYSTEM(EarlyUpdate, SpriteAtlasManagerUpdate) \
    SYSTEM(EarlyUpdate, PerformanceAnalyticsUpdate) \
    SYSTEM(FixedUpdate, ClearLines) \
    SYSTEM(FixedUpdate, NewInputFixedUpdate) \
    SYSTEM(FixedUpdate, DirectorFixedSampleTime) \
    SYSTEM(FixedUpdate, AudioFixedUpdate) \
    SYSTEM(FixedUpdate, ScriptRunBehaviourFixedUpdate) \
    SYSTEM(FixedUpdate, DirectorFixedUpdate) \
    SYSTEM(FixedUpdate, LegacyFixedAnimationUpdate) \
    SYSTEM(FixedUpdate, XRFixedUpdate) \
    SYSTEM(FixedUpdate, PhysicsFixedUpdate) \
    SYSTEM(FixedUpdate, Physics2DFixedUpdate) \
    SYSTEM(FixedUpdate, PhysicsClothFixedUpdate) \
    SYSTEM(FixedUpdate, DirectorFixedUpdatePostPhysics) \
    SYSTEM(FixedUpdate, ScriptRunDelayedFixedFrameRate) \
    SYSTEM(PreUpdate, PhysicsUpdate) \
    SYSTEM(PreUpdate, Physics2DUpdate) \
    SYSTEM(PreUpdate, PhysicsClothUpdate) \
    SYSTEM(PreUpdate, CheckTexFieldInput) \
    SYSTEM(PreUpdate, IMGUISendQueuedEvents) \
    SYSTEM(PreUpdate, NewInputUpdate) \
    SYSTEM(PreUpdate, SendMouseEvents) \
    SYSTEM(PreUpdate, AIUpdate) \
    SYSTEM(PreUpdate, WindUpdate) \
    SYSTEM(PreUpdate, UpdateVideo) \
    SYSTEM(Update, ScriptRunBehaviourUpdate) \
    SYSTEM(Update, ScriptRunDelayedDynamicFrameRate) \
    SYSTEM(Update, ScriptRunDelayedTasks) \
    SYSTEM(Update, DirectorUpdate) \
    SYSTEM(PreLateUpdate, AIUpdatePostScript) \
    SYSTEM(PreLateUpdate, DirectorUpdateAnimationBegin) \
    SYSTEM(PreLateUpdate, LegacyAnimationUpdate) \
    SYSTEM(PreLateUpdate, DirectorUpdateAnimationEnd) \
    SYSTEM(PreLateUpdate, DirectorDeferredEvaluate) \
    SYSTEM(PreLateUpdate, UIElementsUpdatePanels) \
    SYSTEM(PreLateUpdate, EndGraphicsJobsAfterScriptUpdate) \
    SYSTEM(PreLateUpdate, ConstraintManagerUpdate) \
    SYSTEM(PreLateUpdate, ParticleSystemBeginUpdateAll) \
    SYSTEM(PreLateUpdate, Physics2DLateUpdate) \
    SYSTEM(PreLateUpdate, PhysicsLateUpdate) \
    SYSTEM(PreLateUpdate, ScriptRunBehaviourLateUpdate) \
    SYSTEM(PostLateUpdate, PlayerSendFrameStarted) \
    SYSTEM(PostLateUpdate, DirectorLateUpdate) \
    SYSTEM(PostLateUpdate, ScriptRunDelayedDynamicFrameRate) \
    SYSTEM(PostLateUpdate, PhysicsSkinnedClothBeginUpdate) \
    SYSTEM(PostLateUpdate, UpdateRectTransform) \
    SYSTEM(PostLateUpdate, PlayerUpdateCanvases) \
    SYSTEM(PostLateUpdate, UpdateAudio) \
    SYSTEM(PostLateUpdate, VFXUpdate) \
    SYSTEM(PostLateUpdate, ParticleSystemEndUpdateAll) \
    SYSTEM(PostLateUpdate, EndGraphicsJobsAfterScriptLateUpdate) \
    SYSTEM(PostLateUpdate, UpdateCustomRenderTextures) \
    SYSTEM(PostLateUpdate, XRPostLateUpdate) \
    SYSTEM(PostLateUpdate, UpdateAllRenderers) \
    SYSTEM(PostLateUpdate, UpdateLightProbeProxyVolumes) \
    SYSTEM(PostLateUpdate, EnlightenRuntimeUpdate) \
    SYSTEM(PostLateUpdate, UpdateAllSkinnedMeshes) \
    SYSTEM(PostLateUpdate, ProcessWebSendMessages) \
    SYSTEM(PostLateUpdate, SortingGroupsUpdate) \
    SYSTEM(PostLateUpdate, UpdateVideoTextures) \
    SYSTEM(PostLateUpdate, UpdateVideo) \
    SYSTEM(PostLateUpdate, DirectorRenderImage) \
    SYSTEM(PostLateUpdate, PlayerEmitCanvasGeometry) \
    SYSTEM(PostLateUpdate, PlayerRenderUIEBatchModeOffscreen) \
    SYSTEM(PostLateUpdate, PhysicsSkinnedClothFinishUpdate) \
    SYSTEM(PostLateUpdate, FinishFrameRendering) \
    SYSTEM(PostLateUpdate, BatchModeUpdate) \
    SYSTEM(PostLateUpdate, PlayerSendFrameComplete) \
    SYSTEM(PostLateUpdate, UpdateCaptureScreenshot) \
    SYSTEM(PostLateUpdate, PresentAfterDraw) \
    SYSTEM(PostLateUpdate, ClearImmediateRenderers) \
    SYSTEM(PostLateUpdate, PlayerSendFramePostPresent) \
    SYSTEM(PostLateUpdate, UpdateResolution) \
    SYSTEM(PostLateUpdate, InputEndFrame) \
    SYSTEM(PostLateUpdate, TriggerEndOfFrameCallbacks) \
    SYSTEM(PostLateUpdate, GUIClearEvents) \
    SYSTEM(PostLateUpdate, ShaderHandleErrors) \
    SYSTEM(PostLateUpdate, ResetInputAxis) \
    SYSTEM(PostLateUpdate, ThreadedLoadingDebug) \
    SYSTEM(PostLateUpdate, ProfilerSynchronizeStats) \
    SYSTEM(PostLateUpdate, MemoryFrameMaintenance) \
    SYSTEM(PostLateUpdate, ExecuteGameCenterCallbacks) \
    SYSTEM(PostLateUpdate, XRPreEndFrame) \
    SYSTEM(PostLateUpdate, ProfilerEndFrame) \
    SYSTEM(PostLateUpdate, GraphicsWarmupPreloadedShaders) \
    SYSTEM(PostLateUpdate, ObjectDispatcherPostLateUpdate)
// clang-format on

enum class PlayerLoopSystem
{
#define ENGINE_DECLARE_SYSTEM(phase, system) phase##_##system,
    PLAYER_LOOP_SYSTEMS(ENGINE_DECLARE_SYSTEM)
#undef ENGINE_DECLARE_SYSTEM
        kCount
};
constexpr size_t kPlayerLoopSystemCount = size_t(PlayerLoopSystem::kCount);

using PlayerLoopStep = void (*)();

/// The function of each system, or null. Loops refer to these cells: a change takes effect at once, in every loop.
inline PlayerLoopStep g_PlayerLoopStepTable[kPlayerLoopSystemCount];

/// Gives a system its work. A module does so when it is initialised:
///
///     SetPlayerLoopStep(PlayerLoopSystem::PreUpdate_SendMouseEvents, &SendMouseEvents);
///
/// From then on the main thread calls the function once a frame, or once a fixed step when the phase is FixedUpdate.
/// Null takes the work away again.
inline void SetPlayerLoopStep(PlayerLoopSystem system, PlayerLoopStep step)
{
    g_PlayerLoopStepTable[size_t(system)] = step;
}
