#pragma once

#include <span>

class PlayableOutput;

// What AnimationPlayableOutputs do in a frame, for all animators at once. Between the two passes the physics may run.

/// How objects move as a whole. Scripts hear of it, of events, and of states that are entered or left.
void UpdateAnimatorsFirstPass(std::span<PlayableOutput* const> outputs);
/// Everything else. Animators that nobody sees go without.
void UpdateAnimatorsSecondPass(std::span<PlayableOutput* const> outputs);
