#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Math/Vector3f.h"

#include <algorithm>
#include <iterator>
#include <xxhash.h>

/// Makes one vertex of those that lie nearer than a distance to each other.
///
///     VertexWelder<64> welder(vertices, 0.001F);
///     triangle.a = welder.Weld(position);
///
/// Looks in a grid, with `kBucketCount` places for its cells: a power of two.
template <uint32_t kBucketCount>
class VertexWelder
{
public:
    VertexWelder(dynamic_array<Vector3f>& vertices, float distance) : m_Verts(vertices), m_WeldDistance(distance)
    {
        std::fill(std::begin(m_Buckets), std::end(m_Buckets), -1);
    }
    VertexWelder(const VertexWelder&) = delete;

    /// Returns the index of the nearest vertex, or of a new one. With `snapsOutwards`, a vertex that was found keeps
    /// whichever x and z lie farther from the origin: what was cut off at a border stays at the border.
    int32_t Weld(const Vector3f& position, bool snapsOutwards = false)
    {
        const uint32_t key = XXH32(&position, sizeof(position), 0x8F37154B);
        if (const auto known = m_ExactCache.find(key);
            known != m_ExactCache.end() && known->second.position == position)
            return known->second.vertex;

        int32_t nearest = -1;
        float best = m_WeldDistance * m_WeldDistance;
        const Vector3f reach(m_WeldDistance, m_WeldDistance, m_WeldDistance);
        const Cell first = GetCell(position - reach), last = GetCell(position + reach);
        for (int32_t z = first.z; z <= last.z; ++z)
            for (int32_t y = first.y; y <= last.y; ++y)
                for (int32_t x = first.x; x <= last.x; ++x)
                    for (int32_t i = m_Buckets[GetBucket({x, y, z})]; i != -1; i = m_Next[i])
                        if (const float distance = SqrMagnitude(m_Verts[i] - position); distance < best)
                        {
                            best = distance;
                            nearest = i;
                        }
        if (nearest == -1)
            return AddVertex(position);
        if (snapsOutwards)
            for (const int axis : {0, 2})
            {
                float& value = m_Verts[nearest][axis];
                if (value < 0 ? position[axis] < value : value > 0 && position[axis] > value)
                    value = position[axis];
            }
        m_ExactCache.insert_or_assign(key, Known{position, nearest});
        return nearest;
    }

    /// Adds a vertex without comparing it with the others.
    int32_t AddVertex(const Vector3f& position)
    {
        const int32_t index = m_Verts.size();
        int32_t& bucket = m_Buckets[GetBucket(GetCell(position))];
        m_Verts.push_back(position);
        m_Next.push_back(bucket);
        bucket = index;
        return index;
    }

private:
    struct Cell
    {
        int32_t x, y, z;
    };
    struct Known
    {
        Vector3f position;
        int32_t vertex;
    };

    Cell GetCell(const Vector3f& position) const
    {
        const auto getCoordinate = [&](float value)
        {
            constexpr float kFarthest = 1e9F; // fits into an integer
            return int32_t(std::clamp(__builtin_floorf(value / (10 * m_WeldDistance)), -kFarthest, kFarthest));
        };
        return {getCoordinate(position.x), getCoordinate(position.y), getCoordinate(position.z)};
    }
    static uint32_t GetBucket(const Cell& cell)
    {
        return (uint32_t(cell.x) * 0x8DA6B343 + uint32_t(cell.y) * 0xD8163841 + uint32_t(cell.z) * 0xCB1AB31F) &
               (kBucketCount - 1);
    }

    dynamic_array<Vector3f>& m_Verts;
    const float m_WeldDistance;
    dynamic_array<int32_t> m_Next{kMemTempAlloc}; // for each vertex the next one in its bucket; -1 ends the chain
    int32_t m_Buckets[kBucketCount];
    core::hash_map<uint32_t, Known> m_ExactCache; // the results for positions that were welded before
};
