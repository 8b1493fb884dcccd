#include "Runtime/Graphics/VertexWelding.h"

#include <bit>

static uint32_t HashPosition(const Vector3f& position)
{
    const uint32_t x = std::bit_cast<uint32_t>(position.x);
    const uint32_t y = std::bit_cast<uint32_t>(position.y);
    const uint32_t z = std::bit_cast<uint32_t>(position.z);
    const uint32_t hash = (11 * y + x - 17 * z) & 0x7FFFFFFF;
    return hash ^ hash >> 12 ^ hash >> 22;
}

bool WeldVerticesPositionsOnly(dynamic_array<Vector3f>& positions, dynamic_array<uint32_t>& indices,
                               dynamic_array<uint32_t>& remap)
{
    constexpr uint32_t kEnd = ~0u;
    const uint32_t count = uint32_t(positions.size());
    const uint32_t bucketCount = std::bit_ceil(count);
    dynamic_array<uint32_t> table(kMemTempAlloc);
    table.resize(size_t(bucketCount) + count, kEnd);
    uint32_t* const buckets = table.data();
    uint32_t* const next = buckets + bucketCount; // of each vertex that is kept, in its bucket

    remap.resize_uninitialized(count);
    uint32_t kept = 0;
    for (uint32_t i = 0; i < count; ++i)
    {
        const Vector3f position = positions[i];
        uint32_t& bucket = buckets[HashPosition(position) & (bucketCount - 1)];
        uint32_t match = bucket;
        while (match != kEnd && !(positions[match] == position))
            match = next[match];
        if (match == kEnd)
        {
            positions[kept] = position;
            next[kept] = bucket;
            match = bucket = kept++;
        }
        remap[i] = match;
    }
    if (kept == count)
        return false;

    positions.resize(kept);
    for (uint32_t& index : indices)
        index = remap[index];
    return true;
}
