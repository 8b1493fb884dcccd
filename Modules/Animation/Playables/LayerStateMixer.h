#pragma once

#include "Modules/Animation/Playables/AnimationClipPlayable.h"
#include "Modules/Animation/Playables/AnimationMixerPlayable.h"
#include "Modules/Animation/Playables/AnimationPosePlayable.h"
#include "Modules/Animation/StateMachine/StateMixer.h"

/// The clips of one state, as many as the largest state has, and a pose for when none of them plays.
class StatePlayerPlayable final : public AnimationMixerPlayable
{
public:
    explicit StatePlayerPlayable(uint32_t clipCount) : m_ClipCount(clipCount) {}
    /// Makes the inputs, once the playable is in a graph.
    void CreateInputs();

    void SetState(const StateConstant& state, const BlendTreeConstant* motion, const ClipBindingSet& clips);
    /// Keeps the state, and plays the clips that are there now.
    void UpdateClips(const BlendTreeConstant* motion, const ClipBindingSet& clips);
    void Clear();

    void SetLeaves(std::span<const BlendTreeLeaf> leaves, float cycleOffset, bool mirror);
    bool SetTimes(const StateTimes& times, const StateMachineMemory& memory);
    void SetEmpty(bool isEmpty);
    void LeaveAt(double time);
    bool HasMotion() const;

    uint32_t GetClipCount() const { return m_ClipCount; }
    AnimationClipPlayable& GetClipPlayable(uint32_t index) const
    {
        return static_cast<AnimationClipPlayable&>(*GetInputs()[index].source);
    }

private:
    const uint32_t m_ClipCount;
    uint32_t m_UsedClipCount = 0;
    AnimatorStateInfo m_Info = {};
    bool m_IKOnFeet = false;
    bool m_WriteDefaultValues = true;
};

/// What one layer of a controller shows of its state machine: two states that take turns at being the current and the
/// next one, and a pose that stands for the current one when a transition interrupts another.
class LayerStateMixer final : public AnimationMixerPlayable, public StateMixer
{
public:
    void CreateInputs(uint32_t clipCount);

    /// Tells what the numbers of clips mean. To be called before anything is evaluated.
    void SetClips(std::shared_ptr<const ClipBindingSet> clips) { m_Clips = std::move(clips); }
    const ClipBindingSet* GetClips() const { return m_Clips.get(); }
    StatePlayerPlayable& GetPlayer(StatePlayer player) const
    {
        return static_cast<StatePlayerPlayable&>(*GetInputs()[GetPort(player)].source);
    }
    float GetPlayerWeight(StatePlayer player) const { return GetInputWeight(GetPort(player)); }
    /// Whether what was shown last is needed before the next frame.
    bool TakeWantsPose() { return std::exchange(m_WantsPose, false); }
    /// Goes back to what a recording says of the state machine.
    void RestoreSource(bool hasFrozenSource, bool ikOnFeet);

    void SetState(StatePlayer player, const StateConstant& state, const BlendTreeConstant* motion) override;
    void SetLeaves(StatePlayer player, std::span<const BlendTreeLeaf> leaves, float cycleOffset, bool mirror) override;
    bool SetTimes(StatePlayer player, const StateTimes& times, const StateMachineMemory& memory) override;
    void SetEmpty(StatePlayer player, bool isEmpty) override;
    bool HasMotion(StatePlayer player) const override;
    void SetWeights(float current, float next) override;
    void LeaveCurrentAt(double time) override;
    void FinishTransition() override;
    void FreezeSource(bool ikOnFeet, bool isEmpty) override;
    void CaptureSource() override { GetPose().mustReadPreviousPose = m_WantsPose = true; }
    bool HasFrozenSource() const override { return m_HasFrozenSource; }
    bool IsFrozenSourceEmpty() const override { return m_IsFrozenSourceEmpty; }

    void ProcessRootMotion(const AnimatorEvaluationContext& context, const AnimationPassInput& input,
                           AnimationNodeOutput& output) override;

private:
    static constexpr int32_t kPosePort = 2;

    int32_t GetPort(StatePlayer player) const { return (player == kNextPlayer) != m_IsSwapped; }
    AnimationPosePlayable& GetPose() const
    {
        return static_cast<AnimationPosePlayable&>(*GetInputs()[kPosePort].source);
    }

    std::shared_ptr<const ClipBindingSet> m_Clips;
    bool m_IsSwapped = false;
    bool m_HasFrozenSource = false;
    bool m_IsFrozenSourceEmpty = false;
    bool m_IsCurrentLeft = false; // within this step, and without a fade
    bool m_WantsPose = false;
};
