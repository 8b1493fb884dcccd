/*
 * Turns the indices of submeshes into plain triangle lists, either as 32-bit indices for a caller
 * or as extra lists appended to an index buffer for submeshes that need one. Strips and quads go
 * through one shared visitor, which both ways use, so they agree on the triangles and their
 * winding.
 */
#include "Runtime/Graphics/Mesh/TriangleLists.h"

// Counts by visiting, so the number agrees with what the other functions extract from the same
// strip.
uint32_t CountStripTriangles(const MeshIndices& strip)
{
    uint32_t triangles = 0;
    strip.Visit([&](auto* first, size_t count)
                { ForEachStripTriangle(first, count, [&](uint32_t, uint32_t, uint32_t) { ++triangles; }); });
    return triangles;
}

namespace
{
/// Visits the triangles of strips and quads.
template <class Index, class Function>
void ForEachTriangle(GfxPrimitiveType topology, const Index* first, size_t count, Function function)
{
    if (topology == kPrimitiveTriangleStrip)
        return ForEachStripTriangle(first, count, function);
    // Up to three indices left over at the end are ignored: seven give one quad. The corners 0, 1,
    // 2, 3 become 0, 1, 2 and 0, 2, 3, which keeps the winding.
    for (const Index* quad = first; quad < first + count / 4 * 4; quad += 4)
    {
        function(quad[0], quad[1], quad[2]);
        function(quad[0], quad[2], quad[3]);
    }
}
} // namespace

SubMeshTrianglesResult ExtractSubMeshTriangles(dynamic_array<uint32_t>& triangles, uint32_t subMesh,
                                               const SharedMeshData& data, bool applyBaseVertex)
{
    if (subMesh >= data.subMeshes.size())
        return kSubMeshOutOfRange;
    const SubMesh& part = data.subMeshes[subMesh];
    // Relies on triangles, strips and quads coming first in the enumeration. The visitor treats
    // whatever is not a strip as quads, so other topologies must stop here.
    if (part.topology > kPrimitiveQuads)
        return kSubMeshHasNoTriangles;
    const uint32_t base = applyBaseVertex ? part.baseVertex : 0;
    data.GetSubMeshIndices(part).Visit(
        [&](auto* first, size_t count)
        {
            if (part.topology != kPrimitiveTriangles)
                return ForEachTriangle(part.topology, first, count,
                                       [&](uint32_t a, uint32_t b, uint32_t c)
                                       {
                                           for (const uint32_t corner : {a, b, c})
                                               triangles.push_back(corner + base);
                                       });
            // The triangles are added behind what the array already holds. The sum is made in 32
            // bits, so 16-bit index 65535 with base 10 gives 65545 and does not wrap.
            const size_t begin = triangles.size();
            triangles.resize_uninitialized(begin + count);
            for (size_t i = 0; i < count; ++i)
                triangles[begin + i] = first[i] + base;
        });
    return kSubMeshTrianglesDone;
}

void AppendTriangleLists(SharedMeshData& data, dynamic_array<uint8_t>& indices)
{
    for (SubMesh& subMesh : data.subMeshes)
    {
        // Submeshes without a list must not keep the values of an earlier call.
        subMesh.triangleFirstIndexByte = subMesh.triangleIndexCount = 0;
        if (!NeedsTriangleList(subMesh))
            continue;
        data.GetSubMeshIndices(subMesh).Visit(
            [&]<class Index>(const Index* first, size_t count)
            {
                const bool isStrip = subMesh.topology == kPrimitiveTriangleStrip;
                // A strip of 5 gives up to 3 triangles or 9 indices, 8 quad indices give 12. The
                // test for fewer than 3 keeps the unsigned count - 2 from wrapping.
                const size_t room = isStrip ? (count < 3 ? 0 : (count - 2) * 3) : count / 4 * 6;
                if (room == 0)
                    return;
                subMesh.triangleFirstIndexByte = uint32_t(indices.size());
                indices.resize(indices.size() + room * sizeof(Index));
                // Taken only after the resize, which may move the bytes.
                auto* out = reinterpret_cast<Index*>(indices.data() + subMesh.triangleFirstIndexByte);
                // The count rises with each index written, so it tells how much of the room is
                // really used. The list keeps the submesh's own index size.
                ForEachTriangle(subMesh.topology, first, count,
                                [&](Index a, Index b, Index c)
                                {
                                    out[subMesh.triangleIndexCount++] = a;
                                    out[subMesh.triangleIndexCount++] = b;
                                    out[subMesh.triangleIndexCount++] = c;
                                });
            });
    }
}
