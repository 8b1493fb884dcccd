#pragma once

#include "Modules/Animation/StateMachine/StateMachineEvaluation.h"

class AnimatorControllerPlayable;

inline constexpr int32_t kAllLayers = -1;

// Scripts that are attached to states and state machines of a controller. Main thread only.

/// While the module runs, script classes are asked for the methods.
void StartStateMachineBehaviours();
void StopStateMachineBehaviours();

/// Tells the scripts on the states of a layer what the state machines have noted of these messages. Whether any script
/// has heard one.
bool SendStateMessages(AnimatorControllerPlayable& playable, uint32_t messages, int32_t layer = kAllLayers);
/// When a machine inside the machine is entered or left.
bool SendStateMachineMessage(AnimatorControllerPlayable& playable, uint32_t fullPathID, int32_t layer,
                             StateMachineMessage message);

/// Whether a script on any state or machine answers the message.
bool HasBehaviourFor(const AnimatorControllerPlayable& playable, StateMachineMessage message);
