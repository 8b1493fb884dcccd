#pragma once

#include "Runtime/Sprites/Sprite.h"

class SpriteRenderer;

// Scripts that deform sprites get the vertices, indices and bones where they lie. Before writing, the sprite gets
// triangles of its own; channels are ShaderChannel numbers. Main thread only.

/// Scripts have the same struct.
struct SpriteDataBufferInfo
{
    const void* buffer = nullptr;
    int32_t count = 0;
    int32_t offset = 0; ///< of the first element, in bytes
    int32_t stride = 0; ///< from one to the next
};

// These tell where things lie until somebody changes the sprite's triangles. A new texture or atlas leaves them there.

/// The texture coordinates are up to date.
SpriteDataBufferInfo GetSpriteChannelInfo(Sprite& sprite, int32_t channel);
SpriteDataBufferInfo GetSpriteIndicesInfo(Sprite& sprite);
SpriteDataBufferInfo GetSpriteBindPoseInfo(Sprite& sprite);
/// The bytes of all positions, normals and tangents.
uint32_t GetSpritePrimaryVertexStreamSize(const Sprite& sprite);

// For these, negative counts mean 0.

/// The channels stay. New vertices hold anything until they are written.
void SetSpriteVertexCount(Sprite& sprite, int32_t count);
/// There is an element for each vertex, back to back. The sprite keeps texture coordinates that are written like this.
void SetSpriteChannelData(Sprite& sprite, int32_t channel, const void* elements);
void SetSpriteIndicesData(Sprite& sprite, const uint16_t* indices, int32_t count);
void SetSpriteBindPoseData(Sprite& sprite, const Matrix4x4f* poses, int32_t count);

/// Sets the box around the vertices that scripts give the renderer; the order of these calls doesn't matter. The
/// renderer still flips the box and the vertices.
void SetDeformedSpriteBounds(SpriteRenderer& renderer, AABB bounds);

/// The arguments for deforming many renderers at once. An entry without vertices is left out; one of another size than
/// the sprite's only gets its bounds.
struct SpriteDeformation
{
    SpriteRenderer* renderer;
    const void* vertices;
    int32_t size;
    AABB bounds;
};
void DeformSprite(const SpriteDeformation& deformation);
