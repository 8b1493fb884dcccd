#pragma once

#include "Modules/Terrain/Patches/PatchIndices.h"
#include "Runtime/GfxDevice/SharedObject.h"

class GfxBuffer;
class VertexFormat;

/// The buffers that all patches of a terrain share when many are drawn at once. Their vertices know only which one they
/// are, and the shader takes the heights from a texture. Buffers are made when they are asked for. The main thread
/// asks; draws hold references.
class TerrainPatchGeometry final : public SharedObject
{
public:
    TerrainPatchGeometry() : SharedObject(kMemTerrain) {}

    const VertexFormat& GetVertexFormat();
    /// The 17 by 17 vertices, row after row. Each has two floats with its column and row.
    GfxBuffer* GetVertexBuffer();
    GfxBuffer* GetIndexBuffer(uint32_t edges); ///< PatchEdge bits

private:
    ~TerrainPatchGeometry() override;

    const VertexFormat* m_VertexFormat = nullptr;
    GfxBuffer* m_VertexBuffer = nullptr;
    GfxBuffer* m_IndexBuffers[kAllPatchEdges + 1] = {};
};
