#pragma once

#include "Runtime/Math/Vector3f.h"

/// A particle's hit, in world space. Scripts get all but the last field.
struct ParticleCollisionEvent
{
    Vector3f intersection;
    Vector3f normal;
    Vector3f velocity; ///< before the collision
    int32_t colliderInstanceID;
    int32_t componentInstanceID; ///< who gets the message
};
static_assert(sizeof(ParticleCollisionEvent) == 44);
