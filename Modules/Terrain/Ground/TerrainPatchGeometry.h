#pragma once

#include "Modules/Terrain/Patches/PatchIndices.h"
#include "Runtime/GfxDevice/SharedObject.h"

class GfxBuffer;
class VertexFormat;

/// What all patches of a terrain share when many are drawn at once: their vertices know only which one they are, and
/// the shader takes the heights from a texture. Buffers are made when they are asked for. The main thread asks; draws
/// hold references.
class TerrainPatchGeometry final : public SharedObject
{
public:
    TerrainPatchGeometry() : SharedObject(kMemTerrain) {}

    const VertexFormat& GetVertexFormat();
    /// 17 by 17, row after row: two floats with the column and the row.
    GfxBuffer* GetVertexBuffer();
    GfxBuffer* GetIndexBuffer(uint32_t edges); ///< PatchEdge bits

private:
    ~TerrainPatchGeometry() override;

    const VertexFormat* m_VertexFormat = nullptr;
    GfxBuffer* m_VertexBuffer = nullptr;
    GfxBuffer* m_IndexBuffers[kAllPatchEdges + 1] = {};
};
