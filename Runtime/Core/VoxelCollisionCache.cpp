#include "Runtime/Core/VoxelCollisionCache.h"

#include "Runtime/Core/CityHash.h"

#include <cmath>

namespace
{
/// 0 and 1 for x upwards and downwards, then the same for y and z.
uint64_t GetMainAxis(const Vector3f& direction)
{
    const float x = fabsf(direction.x), y = fabsf(direction.y), z = fabsf(direction.z);
    const int axis = x >= y && x >= z ? 0 : y >= z ? 1 : 2;
    return 2 * axis + (direction[axis] > 0 ? 0 : 1);
}

uint64_t GetKey(const Vector3f& position, const Vector3f& direction, float voxelSize)
{
    const int32_t cell[] = {
        static_cast<int32_t>(floorf(position.x / voxelSize)),
        static_cast<int32_t>(floorf(position.y / (4 * voxelSize))),
        static_cast<int32_t>(floorf(position.z / voxelSize)),
    };
    return CityHash64(cell, sizeof(cell)) ^ GetMainAxis(direction);
}
} // namespace

void VoxelCollisionCache::Add(const Vector3f& position, const Vector3f& direction, float voxelSize,
                              const Collision& collision)
{
    m_Collisions.insert_or_assign(GetKey(position, direction, voxelSize), collision);
}

const VoxelCollisionCache::Collision* VoxelCollisionCache::TryGet(const Vector3f& position, const Vector3f& direction,
                                                                  float voxelSize) const
{
    const auto found = m_Collisions.find(GetKey(position, direction, voxelSize));
    return found != m_Collisions.end() ? &found->second : nullptr;
}
