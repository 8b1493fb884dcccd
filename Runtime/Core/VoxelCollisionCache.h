#pragma once

#include "Runtime/Core/HashMap.h"
#include "Runtime/Math/Vector3f.h"

/// Remembers what particles hit, by where they were and where they headed. Looking it up here is cheaper than asking
/// the physics scene again for each particle of a cloud.
///
/// Space is cut into cells as wide as a voxel and four times as high; a direction counts by its main axis.
class VoxelCollisionCache
{
public:
    /// A plane, and what the caller keeps with it.
    struct Collision
    {
        Vector3f point;
        Vector3f normal;
        uint32_t values[2];
    };

    /// Replaces what was there.
    void Add(const Vector3f& position, const Vector3f& direction, float voxelSize, const Collision& collision);
    /// Returns null when nothing is known.
    const Collision* TryGet(const Vector3f& position, const Vector3f& direction, float voxelSize) const;

    size_t GetCount() const { return m_Collisions.size(); }

private:
    /// The keys are hashes already.
    struct UpperHalf
    {
        uint32_t operator()(uint64_t key) const { return static_cast<uint32_t>(key >> 32); }
    };

    core::hash_map<uint64_t, Collision, UpperHalf> m_Collisions;
};
