#pragma once

#include "Modules/Animation/StateMachine/StateMachineEvaluation.h"

class AnimatorControllerPlayable;

inline constexpr int32_t kAllLayers = -1;

// Scripts that are attached to states and state machines of a controller. Main thread only.

/// Makes script classes look up their methods for these messages, as long as the module runs.
void StartStateMachineBehaviours();
void StopStateMachineBehaviours();

/// Tells the scripts on the states of a layer what the state machines have noted of these messages. Returns whether any
/// script has heard one.
bool SendStateMessages(AnimatorControllerPlayable& playable, uint32_t messages, int32_t layer = kAllLayers);
/// Tells the scripts on a state machine inside of another one that it is entered or left.
bool SendStateMachineMessage(AnimatorControllerPlayable& playable, uint32_t fullPathID, int32_t layer,
                             StateMachineMessage message);

/// Whether a script on any state or machine answers the message.
bool HasBehaviourFor(const AnimatorControllerPlayable& playable, StateMachineMessage message);
