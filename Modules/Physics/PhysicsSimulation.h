#pragma once

#include <cstdint>

// These let time pass in a physics scene. The player loop steps the default one; scripts may step any. Main thread
// only.

/// Moves everything on by so many seconds, brings transforms along, and tells scripts what has happened. It must not be
/// called from within such a message.
void SimulatePhysics(uint32_t scene, float step);

// Bodies can be shown between two steps, or ahead of the last one: then their transforms leave the places that the
// physics has given them, until the next step begins.

void InterpolateBodies(uint32_t scene);
void ResetInterpolationPoses(uint32_t scene);

void SetPhysicsPlayerLoopSteps(bool enabled);
