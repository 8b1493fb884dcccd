#pragma once

#include "Runtime/GfxDevice/GfxDrawTypes.h"
#include "Runtime/Graphics/SharedMeshData.h"
#include "Runtime/Graphics/SharedMeshRenderingData.h"

#include <algorithm>

class GfxDevice;
class VertexFormat;

/// The data for drawing a mesh: its geometry, and the device's buffers with it.
///
///     DrawMeshData data;
///     if (mesh.GetDrawData(data))
///     {
///         const DrawBuffersRange range = PrepareSubMeshDraw(device, data, 0);
///         DrawVertexBuffers(device, data, channelsOfThePass).Draw(&range, 1);
///     }
struct DrawMeshData
{
    static constexpr uint32_t kMaxStreams = MeshDrawBufferList::kMaxStreams;
    static constexpr uint32_t kMaxAdditionalMeshes = 2;

    // Hold references to draw later, since the meshes may change, or go.
    void AddRef() const;
    void ReleaseSharedMeshData() const;

    /// Returns false while the mesh is empty.
    bool CanBeDrawn() const { return !geometry->subMeshes.empty() && streamCount > 0; }
    bool HasSameBuffers(const DrawMeshData& other) const
    {
        return geometry == other.geometry && indexBuffer == other.indexBuffer && streamCount == other.streamCount &&
               std::equal(streams, streams + streamCount, other.streams);
    }

    SharedMeshData* geometry = nullptr;
    GfxBuffer* indexBuffer = nullptr;
    GfxBuffer* streams[kMaxStreams] = {};
    uint16_t streamCount = 0;
    SharedMeshRenderingData* renderingData = nullptr; ///< owns the mesh's own buffers. May be null.
    const VertexFormat* format = nullptr;             ///< null: that of the geometry

    /// Other meshes whose streams follow the mesh's own. Null when there are none.
    struct
    {
        const VertexFormat* format = nullptr;
        SharedMeshRenderingData* renderingData = nullptr;
    } additional[kMaxAdditionalMeshes];
};

/// A mesh's buffers for one pass, with the default vertices for what the mesh lacks.
class DrawVertexBuffers
{
public:
    DrawVertexBuffers(GfxDevice& device, const DrawMeshData& mesh, uint32_t channels);

    /// Draws the ranges, as far as there are indices. Empty ones are left out.
    void Draw(const DrawBuffersRange* ranges, uint32_t rangeCount) const;
    void DrawIndirect(GfxPrimitiveType topology, GfxBufferID arguments, uint32_t argumentsOffset) const;

    const VertexStreamSetup& GetStreams() const { return m_Streams; }

private:
    GfxDevice& m_Device;
    VertexStreamSetup m_Streams;
};

/// Cuts the range off where the indices end: scripts may set sub-meshes without a check. Returns false when nothing is
/// left.
bool FitRangeIntoIndices(const GfxBuffer* indexBuffer, DrawBuffersRange& range);

/// Whether the shaders that are set make their triangles of patches.
bool IsTessellationActive(GfxDevice& device);

/// Strips can't be patches, and quads can't be anything else.
DrawBuffersRange GetDrawRange(const SubMesh& subMesh, bool isTessellated);
/// Prepares the draw for the shaders that are set. Numbers beyond the last part stand for that one.
DrawBuffersRange PrepareSubMeshDraw(GfxDevice& device, const DrawMeshData& mesh, uint32_t subMesh);
