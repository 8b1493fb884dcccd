#pragma once

#include "Modules/Animation/Controller/RuntimeAnimatorController.h"
#include "Modules/Animation/Playables/AnimationLayerMixerPlayable.h"
#include "Modules/Animation/Playables/LayerStateMixer.h"
#include "Modules/Animation/StateMachine/StateMachineEvaluation.h"

class Animator;

/// The results of an access to a parameter. If an animator plays several controllers, their bits are combined.
enum ParameterAccessStatus : uint32_t
{
    kParameterDone = 1,
    kParameterHasOtherType = 2,
    kParameterDoesNotExist = 4,
    kParameterNotInitialized = 8,
    kParameterIsControlledByCurve = 16,
    kParameterHasNoPlayable = 64
};

struct AnimatorTransitionInfo
{
    int32_t fullPath;
    int32_t userName;
    int32_t name;
    int32_t hasFixedDuration;
    float duration;
    float normalizedTime;
    int32_t anyState;
    int32_t transitionType; ///< see TransitionFlags
};

struct AnimatorControllerParameter
{
    core::string name;
    uint32_t type = 0; ///< an AnimationValueType
    float defaultFloat = 0;
    int32_t defaultInt = 0;
    bool defaultBool = false;
};

/// A jump to a state that a script asks for. Times are in seconds, or in times through the state.
struct StateRequest
{
    static constexpr float kKeepTime = -__builtin_inff(); ///< as an offset: a state that plays already goes on

    uint32_t state; ///< by any of its names
    int32_t layer;  ///< -1: the first that has such a state
    float timeOffset;
    float transitionDuration;
    float transitionTime;
    bool isInSeconds;
};

/// Plays a controller: runs its state machines, and shows what they want with playables of its own, in the same graph:
/// a layer mixer, and a LayerStateMixer for each layer.
///
/// Main thread only, save that PrepareFrame runs on any thread when the controller allows that.
class AnimatorControllerPlayable final : public AnimationPlayable, private StateMachineListener
{
public:
    AnimatorControllerPlayable();
    ~AnimatorControllerPlayable() override;

    /// Sets the controller. Call it once the playable is in a graph. Null is fine.
    void SetController(RuntimeAnimatorController* controller);
    /// Replaces the controller by one with the same state machines, which go on.
    void ReplaceController(RuntimeAnimatorController& controller);
    RuntimeAnimatorController* GetController() const { return m_Controller; }
    void Rebuild();
    /// Starts over if the controller has changed since.
    void RebuildIfDirty()
    {
        if (m_IsDirty)
            Rebuild();
    }
    /// Call it when the controller plays other clips than before.
    void UpdateClips();

    bool IsInitialized() const { return m_Instance != nullptr; }
    void SetAnimatorSpeed(float speed) { m_AnimatorSpeed = GetUsableSpeed(speed); }
    /// The animator whose scripts hear events. Null while nobody plays it.
    Animator* GetAnimator() const { return m_Animator; }
    /// Moves on at once, even if it is held.
    void Advance(float deltaTime);
    /// Called once a frame, after scripts have heard of it.
    void FinishFirstUpdate();

    const ControllerMemory* GetControllerMemory() const;
    /// Puts a copy of the memory back, and holds it: nothing moves on by itself.
    void RestoreMemory(const ControllerMemory& memory);
    void SetHeld(bool isHeld);

    // --- Layers and states. Those that don't exist give nothing, and a warning. ---

    int32_t GetLayerCount() const;
    core::string GetLayerName(int32_t layer) const;
    int32_t GetLayerIndex(core::string_ref name) const; ///< or -1
    float GetLayerWeight(int32_t layer) const;
    void SetLayerWeight(int32_t layer, float weight);
    bool HasIKPass(int32_t layer) const; ///< without a warning
    bool UsesIK() const;                 ///< in any layer or state

    bool IsInTransition(int32_t layer) const;
    bool GetStateInfo(int32_t layer, StateSlot slot, AnimatorStateInfo& info) const;
    bool GetTransitionInfo(int32_t layer, AnimatorTransitionInfo& info) const;
    bool HasState(int32_t layer, uint32_t id) const;
    /// Counts the clips of the current state, or those of the next one.
    int32_t GetClipInfoCount(int32_t layer, bool current) const;
    bool GetClipInfo(int32_t layer, bool current, dynamic_array<AnimatorClipInfo>& clips) const;
    bool GotoState(const StateRequest& request);

    // --- Parameters, by the hashes of their names ---

    uint32_t GetFloat(uint32_t id, float& value) const;
    uint32_t SetFloat(uint32_t id, float value);
    uint32_t GetInteger(uint32_t id, int32_t& value) const;
    uint32_t SetInteger(uint32_t id, int32_t value);
    uint32_t GetBool(uint32_t id, bool& value) const;
    uint32_t SetBool(uint32_t id, bool value); ///< triggers, too
    uint32_t IsParameterControlledByCurve(uint32_t id) const;
    int32_t GetParameterCount() const;
    AnimatorControllerParameter GetParameter(int32_t index) const; ///< there must be one
    core::string ResolveHash(uint32_t id) const;

    // --- Scripts on states ---

    const dynamic_array<PPtr<MonoBehaviour>>& GetBehaviours() const { return m_Behaviours; }
    StateRange FindBehaviours(const StateKey& key) const;
    int32_t GetBehaviourIndex(uint32_t place) const; ///< of a place in the range
    StateMachineOutput* GetMachineOutput(uint32_t machine) const;
    uint32_t GetMachineOfLayer(int32_t layer) const;

    void PrepareFrame(const TraversalContext& context) override;
    void OnDestroy() override;
    Object* GetOutputObject() override { return m_Controller; }
    ScriptingClassPtr GetScriptingType() const override;
    bool IsOfType(ScriptingClassPtr type) const override;

    void ProcessRootMotion(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                           AnimationNodeOutput& output) override;
    void ProcessAnimation(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                          AnimationNodeOutput& output) override;
    void CollectAnimationClips(dynamic_array<AnimationClip*>& clips) override;
    void CapturePose(const AnimatorEvaluationContext& context, const AnimationNodeOutput& shown) override;
    void CollectAnimationEvents(dynamic_array<ClipEventStepInfo>& events, float weight) override;
    void CollectControllerPlayables(dynamic_array<AnimatorControllerPlayable*>& playables) override;
    void AddObjectUsers(NotificationLinks& users) override;
    void AllocateMemory(const AnimatorEvaluationContext& context) override;
    void DeallocateMemory() override;

private:
    struct Instance;
    struct ParameterCurves;
    struct StateOutlook
    {
        float length = 0;
        float speedMultiplier = 1;
        dynamic_array<AnimatorClipInfo> clips{kMemTempAlloc};
    };

    static void OnControllerChanged(void* playable, AssetChange change);

    void WatchController(RuntimeAnimatorController* controller);
    void TearDown();
    void CreateLayers();
    void InstantiateBehaviours();
    void DestroyBehaviours();
    void UpdateStateMachines(float deltaTime);
    void ApplyLayerSettings();
    void MarkRoot();

    bool ValidateLayer(int32_t layer) const;
    StateMachineMemory* GetMachineMemory(int32_t layer) const;
    const StateMachineConstant* GetMachine(int32_t layer) const;
    int32_t ResolveLayer(const StateRequest& request) const;
    LayerStateMixer* GetClipMixer(int32_t layer, bool current) const;
    StateOutlook LookAhead(int32_t layer, const StateConstant& state) const;
    template <class T>
    uint32_t AccessParameter(uint32_t id, bool isWritten, T*& value) const;

    void OnStateMachineMessage(uint32_t fullPathID, int32_t layer, StateMachineMessage message) override;
    bool IsStopped() const override { return m_Instance != m_EvaluatedInstance; }

    RuntimeAnimatorController* m_Controller = nullptr;
    AssetChangeListener m_ControllerListener;
    AssetReference m_ControllerReference;
    std::shared_ptr<Instance> m_Instance;          // null without a controller that can be played
    std::shared_ptr<Instance> m_EvaluatedInstance; // scripts may replace m_Instance meanwhile
    AnimationLayerMixerPlayable* m_LayerMixer = nullptr;
    PlayableHandle m_LayerMixerHandle; // the graph may destroy it first
    std::unique_ptr<ParameterCurves> m_ParameterCurves;
    dynamic_array<PPtr<MonoBehaviour>> m_Behaviours{kMemAnimation};
    Animator* m_Animator = nullptr;
    float m_AnimatorSpeed = 1;
    float m_PlaybackSpeed = 1; // together with the speeds of all above it, in this frame
    bool m_IsDirty = false;
};
