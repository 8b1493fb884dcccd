#pragma once

#include "Modules/Animation/Animator/AnimatorJobs.h"
#include "Modules/Animation/Animator/AnimatorRecorder.h"
#include "Modules/Animation/Animator/AnimatorRig.h"
#include "Modules/Animation/Animator/TargetMatch.h"
#include "Modules/Animation/Playables/AnimationPlayableOutput.h"
#include "Modules/Animation/Playables/AnimatorControllerPlayable.h"
#include "Modules/Animation/RendererWatch.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Jobs/JobFence.h"

class Avatar;

enum AnimatorCullingMode : int32_t
{
    kAnimatorAlwaysAnimates = 0,
    kAnimatorCullsTransforms = 1, ///< unseen, it goes on, but only moves the object as a whole
    kAnimatorCullsCompletely = 2  ///< unseen, it stands still
};

enum AnimatorUpdateMode : int32_t
{
    kAnimatorFollowsFrames = 0,
    kAnimatorAnimatesPhysics = 1, ///< follows the steps of the physics, which feel what it moves
    kAnimatorIgnoresTimeScale = 2
};

enum AnimatorRecorderMode : int32_t
{
    kRecorderOffline = 0,
    kRecorderPlayback = 1,
    kRecorderRecord = 2
};

/// How an animated object moves in a step. All values are in the world.
struct AnimatorMotion
{
    Vector3f deltaPosition = Vector3f::kZero;
    Quaternionf deltaRotation = Quaternionf::kIdentity; ///< as the object sees it
    Vector3f velocity = Vector3f::kZero;
    Vector3f angularVelocity = Vector3f::kZero;
    Vector3f pivotPosition = Vector3f::kZero;  ///< the point between the feet that stands still
    Vector3f targetPosition = Vector3f::kZero; ///< where a part of the body will be: see SetTarget
    Quaternionf targetRotation = Quaternionf::kIdentity;
};

/// Animates a game object and all below it: plays a controller, or what playable graphs make for it.
///
/// A controller gets a graph of its own, in which a playable runs its state machines. Scripts steer these:
///
///     animator.SetRuntimeAnimatorController(controller);
///     animator.ForEachController([&](auto& playable) { playable.SetFloat(speedID, 2); });
///
/// It binds clips and avatar when it is first needed, and again whenever one of them changes or another playable comes:
/// see AnimatorRig. Frames are in AnimatorUpdate.h. Main thread only, unless a function says otherwise.
class Animator final : public Behaviour
{
    DECLARE_NATIVE_CLASS(Animator, Behaviour, 95)
    DECLARE_OBJECT_TRANSFER()

public:
    static void InitializeClass();

    Animator(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void Deactivate(DeactivateOperation operation) override;
    void AddToManager() override;
    void RemoveFromManager() override;

    // --- Settings ---

    RuntimeAnimatorController* GetRuntimeAnimatorController() const { return m_Controller; }
    /// Sets what the animator plays, which may be null. An override controller without a controller is refused, with an
    /// error.
    void SetRuntimeAnimatorController(RuntimeAnimatorController* controller);
    Avatar* GetAvatar() const;
    void SetAvatar(Avatar* avatar);
    int32_t GetCullingMode() const { return m_CullingMode; }
    void SetCullingMode(int32_t mode);
    RendererWatch& GetRendererWatch() { return m_Renderers; }
    int32_t GetUpdateMode() const { return m_UpdateMode; }
    void SetUpdateMode(int32_t mode);
    bool GetApplyRootMotion() const { return m_ApplyRootMotion; }
    void SetApplyRootMotion(bool apply);
    bool GetLinearVelocityBlending() const { return m_AvatarInput.linearVelocityBlending; }
    void SetLinearVelocityBlending(bool blend);
    bool GetStabilizeFeet() const { return m_AvatarInput.stabilizeFeet; }
    void SetStabilizeFeet(bool stabilize);
    /// How much the feet of a human that stand on the ground lead the motion. 0 unless it is initialised.
    float GetFeetPivotActive() const { return IsInitialized() ? m_AvatarInput.feetPivotActive : 0; }
    void SetFeetPivotActive(float active) { m_AvatarInput.feetPivotActive = active; }
    /// Whether a human's upper layers shift its balance. Returns false unless it is initialised.
    bool GetLayersAffectMassCenter() const { return IsInitialized() && m_AvatarInput.layersAffectMassCenter; }
    void SetLayersAffectMassCenter(bool affect) { m_AvatarInput.layersAffectMassCenter = affect; }
    bool GetAllowConstantClipSamplingOptimization() const { return m_AllowConstantClipSamplingOptimization; }
    void SetAllowConstantClipSamplingOptimization(bool allow);
    bool HasTransformHierarchy() const { return m_HasTransformHierarchy; }
    /// Sets whether the avatar's transforms are all there. Otherwise only the exposed ones are left, and the avatar's
    /// skeleton stands for the others.
    void SetHasTransformHierarchy(bool has);
    bool GetKeepAnimatorStateOnDisable() const { return m_KeepAnimatorStateOnDisable; }
    void SetKeepAnimatorStateOnDisable(bool keep);
    bool GetWriteDefaultValuesOnDisable() const { return m_WriteDefaultValuesOnDisable; }
    void SetWriteDefaultValuesOnDisable(bool write) { m_WriteDefaultValuesOnDisable = write; }
    float GetSpeed() const { return m_Speed; }
    /// Sets the speed. It can only be below 0 while a recording is made or played.
    void SetSpeed(float speed);
    bool GetFireEvents() const { return m_FireEvents; }
    void SetFireEvents(bool fire) { m_FireEvents = fire; }
    bool GetLogWarnings() const { return m_LogWarnings; }
    void SetLogWarnings(bool log) { m_LogWarnings = log; } ///< kept for scripts; changes nothing

    // --- Binding ---

    bool IsInitialized() const { return m_Rig && m_Rig->IsBound(); }
    /// Binds the avatar. Nothing happens while the game object is inactive.
    void Initialize();
    void Rebind(bool writeDefaultValues);
    void WriteDefaultValues();
    /// Forgets the controller's playable. The state machines start over with the next binding.
    void ClearInternalControllerPlayable();
    /// The avatar as it is animated. Null unless the animator is initialised.
    AvatarInstance* GetAvatarInstance() { return IsInitialized() ? &m_Rig->avatar : nullptr; }
    /// The avatar's instance, or null when the avatar is not human.
    AvatarInstance* GetHumanInstance();
    const AnimatorBindings* GetBindings() const { return IsInitialized() ? &m_Rig->GetBindings() : nullptr; }
    /// The avatar's data, whether the animator is initialised or not. Null without an avatar.
    const AvatarConstant* GetAvatarConstant() const;
    /// Jobs that read what the animator has evaluated add themselves here: it waits for them before it goes on.
    JobFence& GetConsumerFence() { return m_ConsumerFence; }
    /// The transform where the avatar's begin: the object itself, or one below it.
    Transform& GetAvatarRoot();
    /// Returns a human's bone, also while nothing animates it. Null while the game object is inactive.
    Transform* GetBoneTransform(int32_t bone);
    bool IsBoneTransform(const Transform& transform) const;
    /// Gives matrices of the avatar's skeleton, as seen from another space than the world. They exist only without a
    /// transform hierarchy; returns false when there is nothing to show.
    bool GetSkeletonMatrices(std::span<const uint16_t> nodes, const Matrix4x4f& worldToSpace, Matrix4x4f* matrices);

    // --- Playables ---

    bool HasBoundPlayables() const { return !m_Outputs.empty(); }
    PlayableGraphHandle GetOwnGraph() const { return m_Graph; }
    /// The playable of the animator's own graph. Null without a controller.
    AnimatorControllerPlayable* GetOwnControllerPlayable() const
    {
        return static_cast<AnimatorControllerPlayable*>(m_ControllerPlayable.Get());
    }
    /// Calls the function for all controllers that play for the animator, those of other graphs included.
    template <class Function>
    void ForEachController(Function function) const
    {
        for (const PlayableHandle& handle : dynamic_array<PlayableHandle>(m_ControllerPlayables))
            if (Playable* playable = handle.Get())
                function(static_cast<AnimatorControllerPlayable&>(*playable));
    }
    /// The controller that answers questions about parameters and states. Null when there is none.
    AnimatorControllerPlayable* GetFirstController() const;

    // Called by the outputs.

    void AddBoundPlayable(AnimationPlayableOutput& output);
    void RemoveBoundPlayable(AnimationPlayableOutput& output);
    void OnBoundOutputSourceChanged(AnimationPlayableOutput& output);

    // --- Jobs of scripts: see AnimationScriptPlayable ---

    /// The record of what scripts' jobs need. It is made when somebody first asks.
    AnimatorJobs& GetJobs();
    /// Changes which transforms and properties jobs can reach. The animator binds again before it goes on.
    template <class Function>
    auto ChangeHandles(Function function)
    {
        struct Unbinding
        {
            ~Unbinding() { animator.ClearControllerDataSet(); }
            Animator& animator;
        };
        const Unbinding afterwards{*this};
        return function(GetJobs().handles);
    }
    // These do nothing unless the animator is initialised.
    void ResolveHandles(bool inScene);
    void UnbindHandles(bool inScene);
    /// Opens the present pose, outside of a frame. Changes of transforms are lost when it is closed. Returns false when
    /// there is nothing that it could play.
    bool OpenAnimationStream(AnimationStream& stream);
    void CloseAnimationStream(AnimationStream& stream);

    // --- Playing by hand ---

    /// Plays a whole frame of the controller's graph at once.
    void Update(float deltaTime);
    /// Moves the state machines on, without showing anything.
    void EvaluateController(float deltaTime);
    /// Shows the clip's pose at this time, in seconds. Returns false when the clip cannot be shown, and for legacy
    /// clips.
    bool SampleClip(AnimationClip& clip, float time);

    // --- Motion ---

    const AnimatorMotion& GetMotion() const { return m_Motion; }
    /// Moves the object as it would move without the script. To be called in OnAnimatorMove.
    void ApplyBuiltinRootMotion();
    bool SupportsOnAnimatorMove() const;
    bool IsInIKPass() const { return m_IsInIKPass; }
    /// From now on, each step tells where this part of the body will be at a time of the state. See AvatarInput.
    void SetTarget(int32_t bodyPart, float normalizedTime);
    void MatchTarget(const TargetMatch::Request& request, bool completes);
    TargetMatch& GetTargetMatch() { return m_TargetMatch; }

    // --- Recording ---

    int32_t GetRecorderMode() const { return m_RecorderMode; }
    const AnimatorRecorder& GetRecorder() const { return m_Recorder; }
    void StartRecording(int32_t frameCount); ///< see AnimatorRecorder. Not during playback
    void StartPlayback();                    ///< does nothing while it records
    void StopRecording();                    ///< ends playback, too
    float GetPlaybackTime() const { return m_RecorderMode == kRecorderPlayback ? m_PlaybackTime : -1; }
    void SetPlaybackTime(float time);

    core::string GetStats();

private:
    friend class AnimatorUpdate;
    class PropertyWriting;
    template <class T>
    void SetField(T& field, T value);

    // Called by the objects on which the animator depends.
    void OnControllerChanged();
    void OnOverrideClipsChanged();
    void OnClipChanged();
    void OnClipDeleted(AnimationClip* clip) { OnClipChanged(); }
    void OnClipEventsChanged(AnimationClip* clip);
    void OnAvatarChanged();
    void OnComponentAdded(Component* component);

    /// Forgets all that was bound. If the animator is writing right now, it does so later.
    void ClearInternalState();
    void ClearControllerDataSet();
    /// Waits for the jobs on which the next pass depends.
    void PrepareJobs();
    void SetupControllerBindings();
    template <class TransferFunction>
    void TransferDefaultValues(TransferFunction& transfer);
    void KeepDefaultValues();
    void BindPlayables();
    void RebindClips();
    void ReleaseAnimatedRenderers();

    void CreateControllerPlayable();
    void ApplyUpdateMode();
    TransformWriteOptions GetWriteOptions() const;
    dynamic_array<AnimationClip*> CollectAnimationClips();
    void CollectControllerPlayables();
    /// Calls the function for each output, with the playable that it leads to.
    template <class Function>
    void ForEachSource(Function function) const
    {
        for (const AnimationPlayableOutput* output : dynamic_array<AnimationPlayableOutput*>(m_Outputs))
            if (AnimationPlayable* source = output->GetAnimationSource())
                function(*source);
    }

    void StartVisibility();
    void OnVisibilityChanged(bool isVisible);
    static void OnRendererEvent(void* animator, ObjectEvent event);
    void ApplyPlayableCulling();

    bool IsPlayingBack() const
    {
        return m_RecorderMode == kRecorderPlayback || (m_RecorderMode == kRecorderRecord && m_Speed < 0);
    }
    void SeekRecorder(float time);

    // Stored.
    PPtr<Avatar> m_Avatar;
    PPtr<RuntimeAnimatorController> m_Controller;
    int32_t m_CullingMode = kAnimatorAlwaysAnimates;
    int32_t m_UpdateMode = kAnimatorFollowsFrames;
    bool m_ApplyRootMotion = false;
    bool m_HasTransformHierarchy = true;
    bool m_AllowConstantClipSamplingOptimization = true;
    bool m_KeepAnimatorStateOnDisable = false;
    bool m_WriteDefaultValuesOnDisable = false;

    float m_Speed = 1;
    bool m_FireEvents = true;
    bool m_LogWarnings = true;

    std::unique_ptr<AnimatorRig> m_Rig; // null until it has an avatar, or needs none
    AvatarInput m_AvatarInput;          // settings that every rig gets. Some are stored
    AvatarMemory m_LastMemory;          // of the previous rig: tells the next one where the feet stand
    int32_t m_AvatarRoot = 0;           // instance ID; 0 until somebody asks
    JobFence m_ConsumerFence;
    std::shared_ptr<const KeptDefaultValues> m_KeptValues;     // of the previous rig, while the animator is disabled
    std::shared_ptr<const KeptDefaultValues> m_OriginalValues; // of a clone's original, until the clone first awakes
    std::unique_ptr<AnimatorBindings> m_LastBindings;          // of the previous rig, until the new one is bound

    // Playables
    dynamic_array<AnimationPlayableOutput*> m_Outputs{kMemAnimation}; // the animator's own comes first
    PlayableGraphHandle m_Graph;
    PlayableOutputHandle m_Output;
    PlayableHandle m_ControllerPlayable;
    dynamic_array<PlayableHandle> m_ControllerPlayables{kMemAnimation};
    dynamic_array<PlayableHandle> m_CulledPlayables{kMemAnimation}; // paused while nobody sees the object
    dynamic_array<int32_t> m_AnimatedRenderers{kMemAnimation};      // those with material properties of their own
    NotificationLinkNode m_AvatarLink{*this};
    NotificationLinks m_ClipLinks{*this};
    NotificationLinks m_ControllerLinks{*this};
    bool m_HasAnimationEvents = false;
    bool m_HasStateMachineBehaviours = false;
    bool m_HasStateMoveBehaviours = false; // scripts on states that move the object

    RendererWatch m_Renderers{&OnRendererEvent, this};
    bool m_IsVisible = false;

    // The present step
    dynamic_array<AnimatorSource> m_Sources{kMemAnimation};
    dynamic_array<ClipEventStepInfo> m_Events{kMemAnimation};
    uint32_t m_Step = 0; // for which m_Sources were collected
    AnimatorMotion m_Motion;
    TargetMatch m_TargetMatch;
    bool m_IsMoving = false; // while OnAnimatorMove runs
    bool m_IsInIKPass = false;
    bool m_IsFiringEvents = false;
    bool m_IsWritingProperties = false;
    bool m_MustClear = false;       // clears its state as soon as it has finished writing
    bool m_IsUpdatedByHand = false; // Update was called by a script; it works even if the animator is disabled

    std::unique_ptr<AnimatorJobs> m_Jobs;

    AnimatorRecorder m_Recorder;
    int32_t m_RecorderMode = kRecorderOffline;
    float m_PlaybackDelta = 0; // from the frame that was found to the time that was asked for
    float m_PlaybackTime = 0;
};
