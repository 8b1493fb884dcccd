#pragma once

#include "Modules/Animation/StateMachine/BlendTreeEvaluation.h"

struct StateConstant;
struct StateMachineMemory;

/// One of the two states that a StateMixer can play.
enum StatePlayer : uint32_t
{
    kCurrentPlayer,
    kNextPlayer
};

/// The times of a state, for the clips that it plays. They count 1 for each time through.
struct StateTimes
{
    double clipTime; ///< of the clips: that of the state, unless a parameter drives them
    bool isDrivenByParameter;
    double time;
    double previousTime;
    float duration;
    float speedMultiplier;
};

/// Plays what one layer shows of a state machine: the clips of the current state and, during a transition, those of the
/// next one. State machines steer it.
class StateMixer
{
public:
    /// The state's motion in this layer may be null.
    virtual void SetState(StatePlayer player, const StateConstant& state, const BlendTreeConstant* motion) = 0;
    /// Chooses the clips of the state that play, and how. Offset and mirror go on top of theirs.
    virtual void SetLeaves(StatePlayer player, std::span<const BlendTreeLeaf> leaves, float cycleOffset,
                           bool mirror) = 0;
    /// Returns whether any clip weighs something. The memory outlives the player's state.
    virtual bool SetTimes(StatePlayer player, const StateTimes& times, const StateMachineMemory& memory) = 0;
    /// Shows the last pose in place of the clips.
    virtual void SetEmpty(StatePlayer player, bool isEmpty) = 0;
    /// Whether the player shows anything: clips, or that pose.
    virtual bool HasMotion(StatePlayer player) const = 0;
    virtual void SetWeights(float current, float next) = 0;
    /// Tells that the current state gave way to the next one at that time, within this step. Until then, it has moved
    /// the object.
    virtual void LeaveCurrentAt(double time) = 0;

    /// Makes the next state the current one.
    virtual void FinishTransition() = 0;
    /// Puts the pose that is shown just now in the place of the current state. It stands still.
    virtual void FreezeSource(bool ikOnFeet, bool isEmpty) = 0;
    /// Makes the next pose that is shown the one to stand still in.
    virtual void CaptureSource() = 0;
    virtual bool HasFrozenSource() const = 0;
    virtual bool IsFrozenSourceEmpty() const = 0;

protected:
    ~StateMixer() = default;
};
