#pragma once

#include "Modules/Terrain/Patches/PatchIndices.h"
#include "Runtime/GfxDevice/SharedObject.h"

#include <atomic>

class GfxBuffer;
class VertexFormat;

/// The buffers that all patches of a terrain share when many are drawn at once. A vertex has only its column and row;
/// the shader takes the heights from a texture. Buffers are made when they are asked for. The main thread asks; draws
/// hold references.
class TerrainPatchGeometry final : public SharedObject
{
public:
    TerrainPatchGeometry() : SharedObject(kMemTerrain) {}

    const VertexFormat& GetVertexFormat();
    /// The 17 by 17 vertices, row after row. Each has two floats with its column and row.
    GfxBuffer* GetVertexBuffer();
    GfxBuffer* GetIndexBuffer(uint32_t edges); ///< PatchEdge bits

    /// Draws call this when they leave the ground out, since a shader finds things by their matrices alone. `shaderID`
    /// is the ground's own shader, even if the shader of an effect is to blame. Any thread.
    void SetUnsuited(int32_t shaderID) { m_UnsuitedShaderID = shaderID; }
    /// The shader with which the ground has to be drawn patch by patch. 0: none.
    int32_t GetUnsuitedShaderID() const { return m_UnsuitedShaderID; }

private:
    ~TerrainPatchGeometry() override;

    const VertexFormat* m_VertexFormat = nullptr;
    GfxBuffer* m_VertexBuffer = nullptr;
    GfxBuffer* m_IndexBuffers[kAllPatchEdges + 1] = {};
    std::atomic<int32_t> m_UnsuitedShaderID = 0;
};
