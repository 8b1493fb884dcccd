#include "Modules/ParticleSystem/Geometry/ParticleMesh.h"

#include "Runtime/Graphics/Mesh/TriangleLists.h"

#include <algorithm>

ParticleMesh::ParticleMesh(const SharedMeshData& inSource, MemLabelId label) : SharedObject(label), source(&inSource)
{
    const uint32_t count = source->vertices.GetVertexCount();
    const auto extract = [&](auto& out, uint32_t channel, VertexAttributeFormat format, uint32_t dimension)
    {
        out.resize_uninitialized(count);
        source->ExtractChannelToArray(channel, format, dimension, out.data());
    };
    extract(positions, kChannelPosition, kVertexFloat, 3);
    extract(normals, kChannelNormal, kVertexFloat, 3);
    extract(tangents, kChannelTangent, kVertexFloat, 4);
    if (source->vertices.HasChannel(kChannelColor))
        extract(colors, kChannelColor, kVertexUNorm8, 4);
    else
        colors.resize(count, ColorRGBA32(255, 255, 255, 255));
    for (uint32_t i = 0; i < kMaxUVs; ++i)
        if (i == 0 || source->vertices.HasChannel(kChannelTexCoord0 + i))
            extract(uvs[i], kChannelTexCoord0 + i, kVertexFloat, 2);
        else
            uvs[i] = uvs[i - 1];

    ExtractSubMeshTriangles(triangles, 0, *source, true);
    // Whole triangles, of vertices that exist.
    size_t end = 0;
    for (size_t i = 0; i + 2 < triangles.size(); i += 3)
        if (std::max({triangles[i], triangles[i + 1], triangles[i + 2]}) < count)
            for (size_t k = 0; k < 3; ++k)
                triangles[end++] = triangles[i + k];
    triangles.resize_uninitialized(end);
}
