#pragma once

#include "Modules/VFX/Batches/VFXBatchedEffect.h"
#include "Modules/VFX/Values/VFXExposedValues.h"
#include "Modules/VFX/Values/VFXPropertySheet.h"
#include "Runtime/Core/AlignedGrowableBuffer.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Mono/ScriptingException.h"

class VFXEventAttribute;
class VFXRenderer;
class VFXSpawnerState;

/// Plays a VisualEffectAsset. The VFXManager updates it in each frame while it is enabled, and the VFXRenderer beside
/// it shows it.
///
///     effect.SetVisualEffectAsset(asset);
///     effect.SendEvent(FastPropertyName("OnExplode"), nullptr);
///     effect.Simulate(10, 1.0F / 60);
///
/// Events and steps that somebody asks for wait for the next update. Main thread only, but for the update itself.
class VisualEffect final : public Behaviour
{
    DECLARE_NATIVE_CLASS(VisualEffect, Behaviour, 2083052967)
    DECLARE_OBJECT_TRANSFER()

public:
    VisualEffect(MemLabelId label, ObjectCreationMode mode);
    static void InitializeClass();

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;
    void AddToManager() override;
    void RemoveFromManager() override;

    // --- Playing ---

    PPtr<VisualEffectAsset> GetVisualEffectAsset() const { return m_Asset; }
    /// Sets the asset. Values that scripts have set stay, where the new asset has them.
    void SetVisualEffectAsset(VisualEffectAsset* asset);
    /// Starts with an asset that was missing before: it may come with a bundle, or be unloaded and loaded again.
    void FindLateAsset();
    /// Plays from the beginning, with the same values.
    void Reinit(bool sendInitialEvent);
    /// Does the same, with the values as they are stored.
    void RecreateData();
    /// Sends an event. Without attributes, it has those of the asset.
    void SendEvent(FastPropertyName name, const VFXEventAttribute* attribute);
    void Simulate(uint32_t stepCount, float stepDeltaTime);
    void AdvanceOneFrame() { m_Flags.advanceOneFrame = true; } ///< moves a paused effect on by a frame

    bool IsPaused() const { return m_Flags.paused; }
    void SetPaused(bool paused) { m_Flags.paused = paused; }
    bool IsCulled() const { return m_Flags.culled; }
    float GetPlayRate() const { return m_PlayRate; }
    void SetPlayRate(float rate) { m_PlayRate = rate; }
    double GetTime() const { return m_Time; }
    uint32_t GetStartSeed() const { return m_StartSeed; }
    void SetStartSeed(uint32_t seed);
    bool GetResetSeedOnPlay() const { return m_Flags.resetSeedOnPlay; }
    void SetResetSeedOnPlay(bool reset);
    FastPropertyName GetInitialEventName() const;
    void SetInitialEventName(FastPropertyName name);

    // --- Values by name ---

    const VFXExposedValues& GetExposedValues() const { return m_ExposedValues; }
    VFXExposedValues& GetExposedValues() { return m_ExposedValues; }
    VFXValueContainer& GetValueStore() { return m_ExposedValues.values; }
    const VFXPropertySheet& GetPropertySheet() const { return m_PropertySheet; } ///< as they are stored
    /// The TextureDimension of a value, or -1 when it is no texture of a single dimension.
    int32_t GetTextureDimension(FastPropertyName name) const;
    /// Sets a value back to the asset's own.
    void ResetOverride(FastPropertyName name);

    // --- Its systems. False, or 0, when there is none of the name. ---

    bool GetParticleSystemInfo(FastPropertyName name, VFXParticleSystemInfo& info, ScriptingExceptionPtr* exception);
    bool GetSpawnSystemInfo(FastPropertyName name, VFXSpawnerState& state, ScriptingExceptionPtr* exception);
    bool GetComputedBounds(FastPropertyName name, MinMaxAABB& bounds) const;
    Vector3f GetCurrentBoundsPadding(FastPropertyName name) const;
    uint32_t GetAliveParticleCount() const;
    bool HasAnySystemAwake() const;

    const dynamic_array<VFXSystem*>& GetSystems() const { return m_Systems; }
    /// Finds a system by its place in the asset. Returns null when its description was wrong.
    VFXSystem* FindSystemByIndex(uint32_t index) const;

    // --- Its part of a batch ---

    VFXBatchedEffect* GetBatchedEffect() const { return m_BatchedEffect; } ///< null without an asset
    uint32_t GetInstanceHandle() const { return m_InstanceHandle; }
    bool HasInstance() const { return m_BatchedEffect && m_InstanceHandle != VFXBatchedEffect::kNoHandle; }
    /// The place of the effect in its batch. The effect must have an instance.
    VFXBatchedEffect::Location GetInstance() const { return m_BatchedEffect->FindInstance(m_InstanceHandle); }
    const VisualEffectAsset* GetAssetData() const { return m_BatchedEffect ? &m_BatchedEffect->GetAsset() : nullptr; }

    /// The slot of each of the asset's buffers: events that the graphics device counts are kept there for other systems
    /// in this frame.
    uint32_t GetBufferSlot(uint32_t buffer) const { return m_BufferSlots[buffer]; }
    void SetBufferSlot(uint32_t buffer, uint32_t slot) { m_BufferSlots[buffer] = slot; }

    // --- For the manager, which updates it ---

    /// Does the parts of a step that the VFXStepTasks select.
    void SimulateStep(uint32_t tasks, VFXStepParameters& step, VFXUpdateContext& context);
    /// Whether something has to happen even if nobody sees the effect.
    bool IsForcedStepPending() const { return m_Flags.forcedStepPending; }

    enum LifecycleState : uint32_t
    {
        kNotInitialized,
        kInitialEventQueued,
        kPlayed
    };
    LifecycleState GetState() const { return LifecycleState(m_Flags.state); }
    VFXRenderer* GetRenderer() const { return m_Renderer; }
    void SetRenderer(VFXRenderer* renderer) { m_Renderer = renderer; }
    AABB GetBounds() const { return m_Bounds.ToAABB(); } ///< in its own space
    /// Lets go of its systems, and of its place in the batch.
    void ReleaseRuntime(bool clearValues, bool detachRenderer);
    static constexpr bool kKeepValues = false, kClearValues = true;
    static constexpr bool kKeepRenderer = false, kDetachRenderer = true;

private:
    friend class VFXManager;

    struct Flags
    {
        uint16_t state : 2;
        uint16_t forcedStepPending : 1;
        uint16_t culled : 1;
        uint16_t paused : 1;
        uint16_t advanceOneFrame : 1;
        uint16_t resetSeedOnPlay : 1;
        uint16_t initialEventNameOverridden : 1;
        uint16_t allowInstancing : 1;
    };

    /// The changes that a script may ask for in the midst of an update, and gets when it is over. The later ones
    /// include the others.
    enum PendingChange : uint8_t
    {
        kNoChange,
        kReinit,
        kReinitWithEvent,
        kNewAsset,
        kRecreateData
    };
    bool WaitForUpdate(PendingChange change);
    void ApplyPendingChange();

    void ResolveBatch();
    void CreateSystems();
    void ResetSimulation(const VFXPropertySheet& sheet, bool sendInitialEvent);
    void QueueStart(bool sendInitialEvent);
    static uint32_t DrawSeed();
    VFXPropertySheet GetPresentValues() const;
    VFXSystem* FindSystem(FastPropertyName name, VFXSystemType type) const;
    ScriptingExceptionPtr ExplainMissingSystem(FastPropertyName name) const;
    void AttachRenderer();

    // See VisualEffectStep.cpp.
    enum CommandType : uint32_t;
    struct Command;
    bool TakesCommands() const;
    void WriteCommand(const Command& command, const uint32_t* payload = nullptr);
    void ClearCommands();
    void ProcessCommands(VFXStepParameters& step, VFXUpdateContext& context);
    void RunSteps(uint32_t count, float delta, VFXStepParameters& step, VFXUpdateContext& context);
    void SendEventToSystems(FastPropertyName name, const uint32_t* words, uint32_t wordCount, VFXStepParameters& step,
                            VFXUpdateContext& context);
    void EvaluateCommonExpressions(VFXStepParameters& step, VFXUpdateContext& context);
    void GatherBounds(VFXUpdateContext& context);
    void DeliverOutputEvents();

    VFXPropertySheet m_PropertySheet; // the values as they are stored
    VFXExposedValues m_ExposedValues; // the present values
    dynamic_array<VFXSystem*> m_Systems;
    AlignedGrowableBuffer m_Commands[2]; // one is filled while the other is read
    uint32_t m_CurrentCommands = 0;      // which of m_Commands is being filled
    size_t m_CommandPlace = 0;           // where the reading of the other one goes on
    uint32_t m_StepsDone = 0;            // how many steps of the command at that place are done
    dynamic_array<VFXOutputEvent> m_OutputEvents;
    dynamic_array<uint32_t> m_BufferSlots;
    PPtr<VisualEffectAsset> m_Asset;
    VFXBatchedEffect* m_BatchedEffect = nullptr;
    uint32_t m_InstanceHandle = VFXBatchedEffect::kNoHandle;
    FastPropertyName m_InitialEventName = FastPropertyName("OnPlay");
    Matrix4x4f m_LocalToWorld = Matrix4x4f::identity; // kept up to date only if the asset wants it
    MinMaxAABB m_Bounds{Vector3f::kZero, Vector3f::kZero};
    float m_PlayRate = 1;
    double m_Time = 0;
    uint32_t m_StartSeed = 0;
    uint32_t m_CurrentSeed = 0;
    XorshiftRandom m_Random;
    VFXRenderer* m_Renderer = nullptr;
    PendingChange m_PendingChange = kNoChange;
    Flags m_Flags = {.culled = true, .resetSeedOnPlay = true, .allowInstancing = true};
};
