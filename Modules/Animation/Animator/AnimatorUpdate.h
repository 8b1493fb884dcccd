#pragma once

#include <span>

class PlayableOutput;

// The two passes of a frame, for all animators at once. The physics may run between them.

/// Moves the objects as a whole. Scripts hear of that, of events, and of states that are entered or left.
void UpdateAnimatorsFirstPass(std::span<PlayableOutput* const> outputs);
/// Shows the poses and all other values. Animators that nobody sees are left out.
void UpdateAnimatorsSecondPass(std::span<PlayableOutput* const> outputs);
