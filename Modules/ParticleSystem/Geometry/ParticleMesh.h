#pragma once

#include "Runtime/Graphics/SharedMeshData.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Vector2f.h"

/// A mesh in the form in which particles copy it. Each channel has one format, and there are only triangles, whatever
/// the mesh had. Jobs have references.
class ParticleMesh : public SharedObject
{
public:
    static constexpr int kMaxUVs = 4;

    ParticleMesh(const SharedMeshData& source, MemLabelId label);

    uint32_t GetVertexCount() const { return uint32_t(positions.size()); }
    uint32_t GetIndexCount() const { return uint32_t(triangles.size()); }

    const SharedObjectRef<const SharedMeshData> source; ///< never changed: edits make a new one
    dynamic_array<Vector3f> positions{kMemParticles};
    dynamic_array<Vector3f> normals{kMemParticles};
    dynamic_array<Vector4f> tangents{kMemParticles};
    dynamic_array<ColorRGBA32> colors{kMemParticles}; ///< white without any
    dynamic_array<Vector2f> uvs[kMaxUVs];             ///< missing sets are like the one before them
    dynamic_array<uint32_t> triangles{kMemParticles};
};
