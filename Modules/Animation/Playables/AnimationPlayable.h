#pragma once

#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Playables/AnimatorEvaluationContext.h"
#include "Runtime/Director/Playable.h"

class AnimatorControllerPlayable;

/// A playable that makes or mixes animation. An animator takes it from its outputs, twice in a frame:
///
///     playable.AllocateMemory(context);                // when it binds
///     playable.ProcessRootMotion(context, input, output);  // how the object moves
///     playable.ProcessAnimation(context, input, output);   // everything else
///
/// Playables of other kinds in between hand on what comes in at the port of the same number.
///
/// The main thread changes them; the two passes run on any thread while it waits.
class AnimationPlayable : public Playable
{
public:
    AnimationPlayable() : Playable(kPlayableAnimation) {}

    void OnDestroy() override;
    bool ConnectInput(Playable* source, int32_t port, int32_t sourcePort) override;
    void DisconnectOutput(int32_t port) override;

    // The order of the virtual operations is part of the engine's interface. Most of them do the same to all inputs.

    virtual void ProcessRootMotion(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                   AnimationNodeOutput& output);
    virtual void ProcessAnimation(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                                  AnimationNodeOutput& output);
    virtual void CollectAnimationClips(dynamic_array<AnimationClip*>& clips);
    /// Called before the first pass of a frame in which a playable wants to go on from the pose that was shown last.
    virtual void CapturePose(const AnimatorEvaluationContext& context, const AnimationNodeOutput& shown);
    /// Adds the parts of clips that have been played since the last time.
    virtual void CollectAnimationEvents(dynamic_array<ClipEventStepInfo>& events, float weight);
    virtual void CollectControllerPlayables(dynamic_array<AnimatorControllerPlayable*>& playables);
    virtual void AddObjectUsers(NotificationLinks& users);
    virtual void AllocateMemory(const AnimatorEvaluationContext& context);
    virtual void DeallocateMemory();
    virtual void SetLastEventWeight(float weight) {}

    /// Returns null when there is none.
    AnimationPlayable* GetAnimationInput(int32_t index) const;
    /// Returns null also when another animator plays it.
    AnimationPlayable* GetAnimationInput(int32_t index, const AnimatorEvaluationContext& context) const
    {
        AnimationPlayable* input = GetAnimationInput(index);
        return input && input->IsBoundTo(context) ? input : nullptr;
    }

    /// Called when the playable starts to play something else. The animator then binds it again.
    void InvalidateBindings();
    bool NeedsMemory() const { return m_AreBindingsInvalid || !HasMemory(); }
    bool IsBoundTo(const AnimatorEvaluationContext& context) const { return m_BoundVersion == context.version; }
    /// Allocates memory for this playable and all behind it, as far as it is needed.
    void AllocateTree(const AnimatorEvaluationContext& context);
    void DeallocateTree();
    /// Whether anything behind it needs memory.
    bool NeedsRebinding() const { return m_NeedsRebinding || NeedsMemory(); }
    /// Also returns true when only something behind it was reconnected.
    bool DoesTreeNeedRebinding(const AnimatorEvaluationContext& context) const;
    void MarkForRebinding() { m_NeedsRebinding = true; }

    bool WantsPose() const { return m_WantsPose || m_HaveInputsChanged; }
    void SetWantsPose(bool wantsPose) { m_WantsPose = wantsPose; }

    /// Marks a playable that another one has made for itself: scripts neither change nor destroy it.
    void SetInternal() { m_Capabilities = kInputsAreFixed | kWeightsAreFixed | kIsIndestructible; }

    /// The one that an animator would take, starting from here.
    AnimationPlayable& FindRoot();

protected:
    template <class Function>
    void ForEachAnimationInput(Function function) const
    {
        for (int32_t i = 0; i < GetInputCount(); ++i)
            if (AnimationPlayable* input = GetAnimationInput(i))
                function(*input, i);
    }
    bool HasMemory() const { return m_BoundVersion != 0; }

private:
    friend void ConnectInside(AnimationPlayable& source, AnimationPlayable& destination, int32_t port);

    bool m_HaveInputsChanged = false;
    bool m_WantsPose = false;
    bool m_AreBindingsInvalid = false;
    bool m_NeedsRebinding = false;
    uint32_t m_BoundVersion = 0; // of the context that its memory is for
};

/// Connects playables that build their inputs themselves. This needs no new binding.
void ConnectInside(AnimationPlayable& source, AnimationPlayable& destination, int32_t port);

/// The first playable of animation behind a port of the playable. Null when there is none.
AnimationPlayable* FindAnimationPlayable(Playable* playable, int32_t port);
