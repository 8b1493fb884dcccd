#pragma once

#include "Modules/Animation/StateMachine/ControllerMemory.h"
#include "Modules/Animation/StateMachine/StateMixer.h"

/// The messages that scripts on states and state machines hear: a bit for each.
enum StateMachineMessage : uint32_t
{
    kOnStateEnter = 1,
    kOnStateExit = 2,
    kOnStateUpdate = 4,
    kOnStateMove = 8,
    kOnStateIK = 16,
    kOnStateMachineEnter = 32,
    kOnStateMachineExit = 64
};

/// Hears at once when a machine inside the machine is entered or left. May end the evaluation, or ask for a state.
class StateMachineListener
{
public:
    virtual void OnStateMachineMessage(uint32_t fullPathID, int32_t layer, StateMachineMessage message) = 0;
    /// Whether what is being evaluated is gone.
    virtual bool IsStopped() const = 0;

protected:
    ~StateMachineListener() = default;
};

/// One of the layers that play a machine together.
struct StateMachineLayer
{
    StateMixer* mixer;
    LayerMemory* memory;
    uint32_t slot;       ///< which motion of each state it plays
    float timingWeight;  ///< how much its motions count for the length of a state
    bool isShown = true; ///< in the last frame
};

struct StateMachineInput
{
    float deltaTime;
    float speed;                               ///< of the animator
    std::span<const StateMachineLayer> layers; ///< by their slots
    int32_t layerIndex;                        ///< the layer that the others follow
    bool isFirstUpdate;
    const ControllerParameters& parameters;
    dynamic_array<bool>& consumedTriggers; ///< for each bool. To be reset once all machines have seen them
    const ClipBindingSet* clips;
    BlendTreeEvaluator& blendTrees;
    StateMachineListener& listener;
};

/// The results of a step of the machine.
struct StateMachineOutput
{
    // Sets of StateMachineMessage: for the state that was current before, for the next one, and for the one that an
    // interrupted transition led to.
    uint32_t currentMessages = 0;
    uint32_t nextMessages = 0;
    uint32_t interruptedMessages = 0;
    bool ikOnFeet = false;
    bool wasInterrupted = false; ///< a transition was interrupted by another one
    bool isFinished = false;     ///< a transition has ended
};

/// Makes one step: the current state goes on, and may be left for another one. Allocates nothing. The output is that of
/// the step before.
void EvaluateStateMachine(const StateMachineConstant& machine, const StateMachineInput& input,
                          StateMachineMemory& memory, StateMachineOutput& output);
/// Lets the current state play, without any transitions.
void EvaluateStateMachineCurrentState(const StateMachineConstant& machine, const StateMachineInput& input,
                                      StateMachineMemory& memory, StateMachineOutput& output);

/// Finds a state by its name, path or full path; -1 when there is none.
int32_t FindStateIndex(const StateMachineConstant& machine, uint32_t id);
/// Returns null for one that a script asked for, or without any.
const TransitionConstant* GetActiveTransition(const StateMachineConstant& machine, const StateMachineMemory& memory);
