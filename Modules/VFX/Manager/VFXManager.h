#pragma once

#include "Modules/VFX/Gpu/VFXBufferOperations.h"
#include "Modules/VFX/Gpu/VFXIndexBuffers.h"
#include "Modules/VFX/Gpu/VFXIndirectArgsBuilder.h"
#include "Modules/VFX/Manager/VFXCullVisibility.h"
#include "Modules/VFX/Manager/VFXUpdateContext.h"
#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/Core/MemoryPool.h"
#include "Runtime/Core/String.h"

class BaseRenderer;
class MonoBehaviour;
class Texture;
class VFXBatchedEffect;
class VisualEffect;
class VisualEffectAsset;
struct CullingViewInfo;
struct CullResults;

/// The settings with which a render pipeline draws a camera for headsets. Scripts pass them, and shaders get them.
struct VFXCameraXRSettings
{
    uint32_t viewTotal = 1; ///< views of the camera
    uint32_t viewCount = 1; ///< that are drawn together
    uint32_t viewOffset = 0;
};

/// Whether the graphics device can do what effects need.
bool IsVFXSupportedByDevice();

/// Runs all visual effects: once a frame it updates those that are enabled, on the main thread and on others, then has
/// the graphics device do their work. Its settings come with "globalgamemanagers".
///
/// What effects leave for the device lies in lists, one set for each thread, with keys that say when it runs:
///
///     end of the update                 ProcessCommandList
///     a render pipeline, each camera    PrepareCamera
///     the same, when it has culled      ProcessCameraCommand
///
/// Without a device that can compute, or without the shaders for it, effects stand still.
///
/// Main thread only.
class VFXManager final : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(VFXManager, GlobalGameManager, 937362698)
    DECLARE_OBJECT_TRANSFER()

public:
    VFXManager(MemLabelId label, ObjectCreationMode mode);
    static void InitializeClass();
    static void CleanupClass();

    void MainThreadCleanup() override;
    void CheckConsistency() override;
    void Reset() override;

    // --- Settings ---

    float GetFixedTimeStep() const { return m_FixedTimeStep; }
    void SetFixedTimeStep(float step);
    float GetMaxDeltaTime() const { return m_MaxDeltaTime; }
    void SetMaxDeltaTime(float delta);
    float GetMaxScrubTime() const { return m_MaxScrubTime; }
    void SetMaxScrubTime(float time);
    uint32_t GetMaxStepCount() const { return m_MaxStepCount; }
    uint32_t GetBatchEmptyLifetime() const { return m_BatchEmptyLifetime; } ///< in frames
    void SetBatchEmptyLifetime(uint32_t frames);
    const core::string& GetRenderPipeSettingsPath() const { return m_RenderPipeSettingsPath; }
    PPtr<MonoBehaviour> GetRuntimeResources() const { return m_RuntimeResources; }
    ComputeShader* GetStripUpdateShader() const { return m_StripUpdateShader; }

    // --- Effects. The enabled ones are in the list. ---

    void AddEffect(VisualEffect& effect) { m_Effects.push_back(&effect); }
    void RemoveEffect(VisualEffect& effect);
    const dynamic_array<VisualEffect*>& GetEffects() const { return m_Effects; }

    /// The effects of an asset. Null when no effect has used the asset yet.
    VFXBatchedEffect* FindBatchedEffect(int32_t assetID) const;
    VFXBatchedEffect& GetOrCreateBatchedEffect(const VisualEffectAsset& asset);
    const core::hash_map<int32_t, VFXBatchedEffect*>& GetBatchedEffects() const { return m_BatchedEffects; }
    MemoryPool& GetBatchPool() { return m_BatchPool; }
    void CleanupEmptyBatches(bool force);
    /// Called when an asset is deleted. Effects that use it have nothing to play any more.
    void NotifyDeletedAsset(const VisualEffectAsset& asset);

    // --- The frame ---

    void Update();
    /// Waits for other threads to be done with their effects. Called before scripts are called in the middle of an
    /// update.
    void CompleteUpdateJob() { SyncFence(m_UpdateFence); }
    /// Whether effects are being updated. They must not lose their systems then: those that should change do so when
    /// the update is over.
    bool IsUpdating() const { return m_IsUpdating; }
    void ChangeAfterUpdate(VisualEffect& effect);
    /// The number of updates so far.
    uint32_t GetFrameIndex() const { return m_FrameIndex; }
    /// Drops the commands for cameras, which may refer to systems that are about to be destroyed.
    void ClearCameraCommands();

    // --- Cameras, for render pipelines ---

    void PrepareCamera(Camera& camera, const VFXCameraXRSettings& settings);
    /// Has the device do the work for a camera, by the given commands, or at once without any. Without a cull, effects
    /// that the camera doesn't see do their work, too.
    void ProcessCameraCommand(Camera& camera, RenderingCommandBuffer* commands, const VFXCameraXRSettings& settings,
                              CullResults* cull);
    /// The kinds of buffers that effects read of the camera, as bits.
    uint32_t IsCameraBufferNeeded(const Camera& camera) const;
    void SetCameraBuffer(const Camera& camera, uint32_t type, const Texture* texture, int32_t x, int32_t y,
                         int32_t width, int32_t height);
    /// The camera whose commands run. Null between them.
    Camera* GetCurrentCamera() const { return m_CurrentCamera; }
    const VFXCameraXRSettings& GetCameraXRSettings() const { return m_CameraXRSettings; }

    /// The visibility of effects in a cull. It goes with the cull.
    VFXCullVisibility& GetOrCreateCullVisibility(const CullResults& cull);
    void ForgetCull(const CullResults& cull);
    /// Called when a cull has begun: this is the RendererTypeRecord::willRender of effects.
    static void NoteVisibleRenderers(BaseRenderer* const* renderers, size_t count, const CullingViewInfo& view);

    // --- The graphics device ---

    VFXBufferOperations& GetBufferOperations() { return m_BufferOperations; }
    const VFXIndirectArgsBuilder& GetIndirectArgs() const { return m_IndirectArgs; }
    /// The indices for a shape. They are there from the first update on. Any thread that draws may ask.
    GfxBuffer* GetIndexBuffer(VFXShape shape) const { return m_IndexBuffers[shape]; }
    /// A buffer with a single 0, which stands in for missing ones.
    GfxBufferID GetFallbackBufferID();

private:
    bool CanRun();
    void CreateGraphicsResources();
    void ReleaseGraphicsResources();
    static void OnGraphicsResourcesReleased();
    static void OnGraphicsResourcesRecreated();
    void RecomputeStepLimits();
    void FindLateAssets();
    VFXFrameTime AdvanceTime();
    VFXFrameTime::Clock AdvanceClock(float delta, float& accumulator) const;

    void ApplyPendingChanges();
    struct Frame;
    struct UpdateJob;
    void WakeEffectsInSight();
    void CollectEffects(Frame& frame);
    void PrepareEffectTransform(VisualEffect& effect);
    void UpdateEffects(const Frame& frame);
    VFXUpdateContext GetUpdateContext(uint32_t slot);
    void UpdateEffect(VisualEffect& effect, VFXUpdateContext& context);

    void ResetThreadSlots();
    void ProcessCommandList();
    void ExecuteCommands();
    using CommandList = VFXTaskCommandList VFXThreadSlot::*;
    bool HasCommands(CommandList list) const;
    void RunTaskLists(CommandList list, const VFXCullVisibility* camera);
    void BeginCamera(Camera& camera, const VFXCameraXRSettings& settings, RenderingCommandBuffer& commands);
    void EndCamera();
    bool CanProcessCameras() const;
    const VFXCullVisibility* CollectCullResults(CullResults& cull);

    // These are stored, as are the shaders of m_BufferOperations.
    PPtr<ComputeShader> m_StripUpdateShader;
    PPtr<MonoBehaviour> m_RuntimeResources;
    core::string m_RenderPipeSettingsPath;
    float m_FixedTimeStep = 1.0F / 60;
    float m_MaxDeltaTime = 0.05F;
    float m_MaxScrubTime = 30;
    uint32_t m_CompiledVersion = 0;
    uint32_t m_RuntimeVersion = 0;
    uint32_t m_BatchEmptyLifetime = 300;

    uint32_t m_MaxStepCount = 3; // follows from m_MaxDeltaTime and m_FixedTimeStep
    float m_TimeAccumulator = 0; // what fixed steps have left, or taken too early
    float m_UnscaledTimeAccumulator = 0;
    uint32_t m_FrameIndex = 0;

    dynamic_array<VisualEffect*> m_Effects{kMemVFX};
    core::hash_map<int32_t, VFXBatchedEffect*> m_BatchedEffects{kMemVFX}; // by asset
    MemoryPool m_BatchPool;
    core::hash_map<const CullResults*, VFXCullVisibility*> m_CullVisibility{kMemVFX};

    dynamic_array<VFXThreadSlot> m_ThreadSlots{kMemVFX}; // the first is the main thread's, each of the others a job's
    JobFence m_UpdateFence;
    bool m_IsUpdating = false;
    dynamic_array<PPtr<VisualEffect>> m_EffectsToChange{kMemVFX};
    bool m_HasRenderTimeIndirectArgs = false;

    VFXCameraRecord m_MainCamera;
    uint32_t m_NeededCameraBuffers = 0;
    Camera* m_CurrentCamera = nullptr;
    VFXCameraXRSettings m_CameraXRSettings;

    VFXBufferOperations m_BufferOperations;
    VFXIndirectArgsBuilder m_IndirectArgs;
    GfxBuffer* m_IndexBuffers[kVFXShapeCount] = {};
    OwnedGraphicsBuffer m_FallbackBuffer;
    RenderingCommandBuffer* m_DefaultCommandBuffer = nullptr;
};

/// The manager. Null in games whose data have none.
VFXManager* GetVFXManager();
