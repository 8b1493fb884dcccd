#pragma once

#include "Runtime/GfxDevice/GfxDrawTypes.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/Math/Vector4f.h"
#include "Runtime/Sprites/SpriteMaskInteraction.h"

class ParticleInstances;
class RenderNodeMemory;
class VertexFormat;
class ViewGeometryBuffers;
struct RenderNode;

/// The draw of a particle system in one view: it tells where the vertices lie in the view's buffers.
struct ParticleDrawData
{
    /// Triangles with indices of their own.
    struct Triangles
    {
        const VertexFormat* format = nullptr;
        uint32_t vertexSize = 0;
        uint32_t indexSize = 0;
        DrawBuffersRange range; ///< nothing without indices
    };

    bool IsEmpty() const
    {
        return quadCount == 0 && meshes.range.indexCount == 0 && trails.range.indexCount == 0 && !instances;
    }
    /// Makes the node draw a copy of this, which takes references.
    void AttachTo(RenderNode& node, void* block, RenderNodeMemory& memory) const;

    ViewGeometryBuffers* buffers = nullptr; ///< of all but instances. May be null.
    const VertexFormat* quadFormat = nullptr;
    uint32_t quadVertexSize = 0;
    uint32_t firstQuadVertex = 0;
    uint32_t quadCount = 0;
    Triangles meshes;
    ParticleInstances* instances = nullptr;
    Triangles trails;                       ///< with the second material
    TextureID spriteTexture = kNoTextureID; ///< none: that of the material
    Vector4f spriteTexelSize = {0, 0, 0, 0};
    SpriteMaskInteraction maskInteraction = kSpriteIgnoresMasks;
};
