#pragma once

#include "Modules/Animation/Controller/ControllerConstant.h"

#include <cmath>

/// A speed that is NaN, as when a script divides by 0, stands for 0: an infinite time could never change again.
inline float GetUsableSpeed(float speed)
{
    return std::isfinite(speed) ? speed : 0;
}

/// A state that plays, or has played last.
struct StateProgress
{
    uint32_t index = 0;
    double time = 0; ///< 1 for each time through
    double previousTime = 0;
    float duration = 0; ///< of one time through in seconds, at the present speed
    float speedMultiplier = 0;

    bool HasPlayed() const { return duration != 0; }
};

enum StateSlot : uint32_t
{
    kCurrentState,
    kNextState,        ///< while there is a transition
    kPreviousState,    ///< that a transition has left
    kInterruptedState, ///< that a transition led to before another one interrupted it
    kStateSlotCount
};

/// Tells where the next state begins. Scripts ask for a state by its ID; a transition that is taken leaves an ID of 0.
struct GotoStateInfo
{
    uint32_t stateID = 0;
    float normalizedTime = 0;
    float timeOffset = 0; ///< in seconds, added to normalizedTime
    float duration = 0;   ///< of the transition
    float transitionTime = 0;
    bool hasFixedDuration = false; ///< in seconds, not in times through the state that is left
};

/// How the transition that is under way was entered.
enum TransitionFlags : uint32_t
{
    kTransitionNormal = 1,
    kTransitionEntered = 2, ///< it leads into a machine inside the machine
    kTransitionLeft = 4     ///< it leads out of one
};

/// The state of one state machine of an animator. StateMachineEvaluation.h brings it forward.
struct StateMachineMemory
{
    StateProgress& Current() { return states[kCurrentState]; }
    StateProgress& Next() { return states[kNextState]; }

    StateProgress states[kStateSlotCount];
    float nextMotionDuration = 0; ///< of the next state, whatever the speed

    GotoStateInfo gotoState;
    bool hasPendingStart = false; ///< what `gotoState` says is still to be done

    bool isInTransition = false;
    bool isForcedTransition = false; ///< asked for by a script. No other transition interrupts it
    bool hasFrozenSource = false;    ///< fades from a pose, since it has interrupted another one
    int32_t transitionIndex = -1;    ///< in the list of the state below; -1 for a forced one
    int32_t transitionSource = -1;   ///< -1 for the transitions out of any state
    uint32_t transitionFlags = kTransitionNormal;
    float transitionStartTime = 0; ///< of the state that is left
    float transitionTime = 0;      ///< from 0 to 1
    float transitionDuration = 0;
    float transitionOffset = 0;
    bool hasFixedDuration = false; ///< see GotoStateInfo

    bool mustResetMixers = false;
    bool mustRebuildPlayers = false; ///< the memory has been replaced: what plays doesn't fit any more
};

struct LayerMemory
{
    float weight = 0; ///< as scripts set it. The first layer always counts as 1
    // How much the layer has to say by itself: 0 while its states have no motion.
    float autoWeight = 0;
    // The weight when the running transition interrupted another one.
    float lastAutoWeight = 0;
    bool wasShown = false; ///< false: there is no pose to fade from
};

/// Each type for itself. Triggers lie among the bools.
struct ControllerParameters
{
    dynamic_array<float> floats{kMemAnimation};
    dynamic_array<float> restingFloats{kMemAnimation}; ///< as they were set, whatever curves make of them
    dynamic_array<int32_t> ints{kMemAnimation};
    dynamic_array<bool> bools{kMemAnimation};
};

/// All that changes while one animator plays a controller. A copy can be put back later.
struct ControllerMemory
{
    explicit ControllerMemory(const ControllerConstant& controller);

    uint32_t controller; ///< its number: the memory fits no other
    dynamic_array<StateMachineMemory> stateMachines{kMemAnimation};
    dynamic_array<LayerMemory> layers{kMemAnimation};
    ControllerParameters parameters;

    enum Phase : uint32_t
    {
        kNotStarted,
        kFirstUpdate, ///< time has passed for the first time
        kRunning
    };
    uint32_t phase = kNotStarted;
    bool isHeld = false; ///< comes from a recording: nothing moves on by itself
};
