#pragma once

#include "Modules/Animation/Legacy/AnimationStateMixer.h"
#include "Modules/Animation/RendererWatch.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/Behaviour.h"

#include <limits>
#include <set>

class AnimationClip;

/// When a queued copy plays.
enum AnimationQueueMode : int32_t
{
    kQueueUntilOthersEnd = 0,
    kPlayNow = 2, ///< so do all other numbers
};

/// Chooses the states that make room for one that plays.
enum AnimationPlayMode : int32_t
{
    kStopSameLayer = 0,
    kQueueBehindOthers = 1, ///< none: the new one waits for them. Only for Play and PlayDefaultAnimation.
    kStopAll = 4,
};

enum AnimationCullingMode : int32_t
{
    kAlwaysAnimate = 0,
    kAnimateWhenVisible = 1, ///< while a renderer on the game object or below it is seen
};

/// Plays clips on a game object and all below it. Every legacy clip in its list has an AnimationState, by the name of
/// the clip; scripts play them by that name, and blend them by their weights and layers:
///
///     animation.AddClip(walk, "walk");
///     animation.CrossFade("walk", 0.3F, kStopSameLayer);
///
/// It advances with the frames, or with the steps of the physics. Clips fire events on the way, in which scripts may do
/// anything to the component but destroy it at once. Main thread only.
class Animation final : public Behaviour
{
    DECLARE_NATIVE_CLASS(Animation, Behaviour, 111)
    DECLARE_OBJECT_TRANSFER()

public:
    Animation(MemLabelId label, ObjectCreationMode mode) : Behaviour(label, mode, true) {}

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void Reset() override;
    void Deactivate(DeactivateOperation operation) override;
    void AddToManager() override;
    void RemoveFromManager() override { m_ManagerNode.Unlink(); }

    const PPtr<AnimationClip>& GetClip() const { return m_Animation; } ///< plays when the component awakes
    void SetClip(PPtr<AnimationClip> clip);
    int32_t GetWrapMode() const { return m_WrapMode; } ///< for clips without one of their own
    void SetWrapMode(int32_t wrapMode);
    bool GetPlayAutomatically() const { return m_PlayAutomatically; }
    void SetPlayAutomatically(bool play);
    bool GetAnimatePhysics() const { return m_AnimatePhysics; }
    void SetAnimatePhysics(bool animate);
    int32_t GetCullingType() const { return m_CullingType; }
    void SetCullingType(int32_t cullingType);
    RendererWatch& GetRendererWatch() { return m_Renderers; }

    // --- Clips ---

    static constexpr int32_t kFirstFrame = std::numeric_limits<int32_t>::min();
    static constexpr int32_t kLastFrame = std::numeric_limits<int32_t>::max();
    /// Adds a clip, which replaces the one of that name. A part of a clip, or one under another name, becomes a clip of
    /// its own.
    void AddClip(AnimationClip& clip, const core::string& name, int32_t firstFrame = kFirstFrame,
                 int32_t lastFrame = kLastFrame, bool addLoopFrame = false);
    void RemoveClip(const AnimationClip& clip);
    void RemoveClip(const core::string& name);
    int32_t GetClipCount() const { return int32_t(m_Animations.size()); }

    // --- States. Null, or an error in the log, when none has the name. ---

    AnimationState* GetState(const core::string& name);
    /// All states, with the copies that were queued.
    const AnimationStateList& GetStates()
    {
        BuildStates();
        return m_States;
    }

    void CrossFade(const core::string& name, float fadeLength, int32_t playMode);
    void Play(const core::string& name, int32_t playMode);
    /// Returns false when there is no default clip to play.
    bool PlayDefaultAnimation(int32_t playMode);
    /// Fades a state to a weight. All others play on.
    void Blend(const core::string& name, float targetWeight, float fadeLength);
    /// Plays a copy of the state.
    AnimationState* PlayQueued(const core::string& name, int32_t queueMode, int32_t playMode, float fadeLength);

    void Stop();
    void Stop(const core::string& name); ///< with its copies
    void Rewind();
    void Rewind(const core::string& name);
    bool IsPlaying() const;
    bool IsPlaying(const core::string& name); ///< or a copy of it
    /// From now on, the states of this layer run in step.
    void SyncLayer(int32_t layer) { m_SyncedLayers.insert(layer); }
    /// Shows the states as they are now.
    void Sample();

    /// Advances the states, and moves the game objects. Called by the AnimationManager. A pose that nobody else needs
    /// may wait for the manager's WritePoses.
    void UpdateAnimation(double globalTime, bool poseMayWait = false);
    /// Any thread that has the hierarchy for itself may call this. Returns whether the hierarchy has changed, and must
    /// be queued.
    bool WritePose();

private:
    struct QueuedAnimation
    {
        int32_t playMode;
        float fadeLength;
        AnimationState* state; // a copy of the one that was asked for
    };

    void BuildStates();
    void AddState(AnimationClip& clip, const core::string& name);
    AnimationClip* CheckLegacyClip(AnimationClip* clip) const;
    template <class Match>
    void RemoveClips(Match matches);
    void RemoveState(AnimationState& state);
    void DropRemovedStates();

    AnimationState* GetStateOrLog(const core::string& name);
    void CrossFade(AnimationState& state, int32_t playMode, bool clearsQueue, float fadeLength);
    AnimationState& Queue(AnimationState& original, int32_t queueMode, int32_t playMode, float fadeLength);
    template <class Match>
    void ClearQueue(Match matches);
    float GetRemainingTime(const QueuedAnimation& entry) const;
    void ProcessQueue();

    void SyncLayerTime(int32_t layer);
    bool HasStateToSample() const;
    void SampleStates(const dynamic_array<AnimationState*>& stopped, bool poseMayWait);

    void OwnClip(int32_t clip);
    void ShareClip(int32_t clip); // adds an owner, if the clip has any

    bool IsVisible() const { return m_IsVisible || m_CullingType == kAlwaysAnimate; }
    void WatchRenderers(bool watch);
    void SetVisible(bool visible);
    static void OnRendererEvent(void* animation, ObjectEvent event);

    PPtr<AnimationClip> m_Animation;
    dynamic_array<PPtr<AnimationClip>> m_Animations;
    int32_t m_WrapMode = kWrapDefault;
    bool m_PlayAutomatically = true;
    bool m_AnimatePhysics = false;
    int32_t m_CullingType = kAlwaysAnimate;

    AnimationStateList m_States{kMemAnimation};        // in the order of their layers, once they are sampled
    AnimationStateList m_RemovedStates{kMemAnimation}; // kept while one of them may be firing an event
    dynamic_array<QueuedAnimation> m_Queue{kMemAnimation};
    std::set<int32_t> m_SyncedLayers;
    std::set<int32_t> m_OwnedClips; // made by AddClip, and gone with their last owner
    AnimationStateMixer m_Mixer;
    uint32_t m_Nesting = 0; // of updates, during which removed states stay
    bool m_IsSampling = false;

    bool m_IsVisible = false;
    RendererWatch m_Renderers{&OnRendererEvent, this};
    ListNode<Animation> m_ManagerNode{this};
};
