#include "Modules/ParticleSystem/Collision/ParticleCollisionMemory.h"

#include <cmath>

/// The voxel, and the main direction. Voxels are higher than wide.
static uint64_t GetKey(const Vector3f& start, const Vector3f& way, float voxelSize)
{
    constexpr float kHeight = 4;
    const float sizes[] = {voxelSize, voxelSize * kHeight, voxelSize};
    uint64_t key = 0;
    int mainAxis = 0;
    for (int axis = 0; axis < 3; ++axis)
    {
        const float cell = std::floor(start[axis] / sizes[axis]);
        key = key << 20 | (std::abs(cell) < 1e9F ? uint32_t(int32_t(cell)) & 0xFFFFF : 0);
        if (std::abs(way[axis]) > std::abs(way[mainAxis]))
            mainAxis = axis;
    }
    return key << 3 | uint64_t(mainAxis * 2 + !(way[mainAxis] > 0));
}

const ParticleCollision* ParticleCollisionMemory::Find(const Vector3f& start, const Vector3f& way,
                                                       float voxelSize) const
{
    const auto found = m_Collisions.find(GetKey(start, way, voxelSize));
    return found == m_Collisions.end() ? nullptr : &found->second;
}

void ParticleCollisionMemory::Add(const ParticleCollision& collision, const Vector3f& start, const Vector3f& way,
                                  float voxelSize)
{
    constexpr size_t kMost = 1 << 16;
    if (m_Collisions.size() >= kMost)
        m_Collisions.clear(); // the system has moved on
    m_Collisions[GetKey(start, way, voxelSize)] = collision;
}

void ParticleCollisionMemory::Forget(const Vector3f& start, const Vector3f& way, float voxelSize)
{
    const auto found = m_Collisions.find(GetKey(start, way, voxelSize));
    if (found == m_Collisions.end())
        return;
    // Half a voxel further, there may be an edge.
    constexpr float kSamePlace = 0.25F;
    const ParticleCollision& known = found->second;
    const float time = Dot(known.normal, known.position - start) / Dot(known.normal, way);
    if (time >= 0 && time <= 1 && Magnitude(start + way * time - known.position) < kSamePlace * voxelSize)
        m_Collisions.erase(found);
}
