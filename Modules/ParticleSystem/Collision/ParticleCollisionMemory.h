#pragma once

#include "Runtime/Core/HashMap.h"
#include "Runtime/Math/Plane.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"

/// A surface that particles bounce off, in their space.
struct ParticleCollisionPlane
{
    Plane plane;
    int32_t transformID;
};

/// Remembers what particles have met in the world, so that others that come the same way take it for granted. Places
/// are in world space.
class ParticleCollisionMemory
{
public:
    /// Finds a hit on this way. Returns null when nobody has come by.
    const ParticleCollision* Find(const Vector3f& start, const Vector3f& way, float voxelSize) const;
    void Add(const ParticleCollision& collision, const Vector3f& start, const Vector3f& way, float voxelSize);
    /// Forgets the hit that would have stopped a particle on this way. Somebody has found the way free.
    void Forget(const Vector3f& start, const Vector3f& way, float voxelSize);

private:
    core::hash_map<uint64_t, ParticleCollision> m_Collisions{kMemParticles};
};
