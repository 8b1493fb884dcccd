#pragma once

#include "Runtime/Graphics/SharedMeshData.h"

/// A place in memory that scripts read and write by themselves.
struct SpriteShapeDataInfo
{
    void* buffer = nullptr;
    int32_t count = 0;
    int32_t offset = 0; ///< of the first element, in bytes
    int32_t stride = 0;
};

/// A part of a shape, as scripts write it. Its vertices and indices follow those of the segment before; index 0 is its
/// own first vertex.
struct ScriptShapeSegment
{
    int32_t unused;
    int32_t indexCount;
    int32_t vertexCount;
    int32_t sprite; ///< index into the renderer's sprites; -1: the inside
};
static_assert(sizeof(ScriptShapeSegment) == 16);

/// Arrays that scripts, or their jobs, fill with the triangles of a shape.
class ScriptedShape
{
public:
    /// Positions and texture coordinates are always there.
    static constexpr uint32_t kLeastChannels = 1 << kChannelPosition | 1 << kChannelTexCoord0;

    ScriptedShape();
    ScriptedShape(const ScriptedShape&) = delete;
    ~ScriptedShape() { m_Mesh->Release(); }

    // Sets the size of the arrays. Negative counts stand for 0. Data that still fit stay.
    void SetMeshSize(int32_t vertexCount, int32_t indexCount, uint32_t channels);
    /// Sets the number of segments. There are never fewer than before.
    void SetSegmentCount(int32_t count);

    SpriteShapeDataInfo GetIndices();
    SpriteShapeDataInfo GetSegments();
    /// The data of a vertex channel. They are empty for a channel that doesn't exist.
    SpriteShapeDataInfo GetChannel(int32_t channel);

    /// Sorts the segments by their sprites, and joins those with the same texture, of which `textures` has one for each
    /// sprite. The inside, if it has a texture, stands alone. Segments that don't fit into the arrays, and what follows
    /// them, are left out. Returns the sprites of the new mesh's parts.
    dynamic_array<int32_t> Pack(SharedMeshData& target, const void* fillTexture,
                                const dynamic_array<const void*>& textures) const;

private:
    struct Place;
    dynamic_array<Place> FindDrawnSegments(size_t& drawnIndexCount, size_t& drawnVertexCount) const;

    SharedMeshData* m_Mesh;
    dynamic_array<ScriptShapeSegment> m_Segments{kMemSprites};
};
