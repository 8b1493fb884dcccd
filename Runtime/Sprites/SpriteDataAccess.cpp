/*
 * Gives direct access to a sprite's vertices, indices and bind poses: one group of functions
 * describes where they lie, the other replaces them. Writing to the vertices starts with
 * UnshareMeshData, so that the sprite changes a mesh of its own, and ends by marking the render
 * data dirty. The last two functions set the box and the vertices of a deformed renderer.
 */
#include "Runtime/Sprites/SpriteDataAccess.h"

#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Sprites/SpriteRenderer.h"

#include <algorithm>

SpriteDataBufferInfo GetSpriteChannelInfo(Sprite& sprite, int32_t channel)
{
    // Refreshing may rewrite the coordinates, so it precedes taking the address.
    if (channel == kChannelTexCoord0)
        sprite.RefreshRenderData(Sprite::kUploadBuffers);
    const VertexData& vertices = sprite.GetRenderDataForWriting().LendMeshData().vertices;
    // Channel -1 or one past the end is answered with the positions, so the offset and stride are
    // those of a real channel.
    const uint32_t known = uint32_t(channel) < kShaderChannelCount ? uint32_t(channel) : kChannelPosition;
    // The address is the start of all vertex data: with offset 12 and stride 40, vertex 2 has its
    // element at byte 92.
    return {vertices.GetData(), int32_t(vertices.GetVertexCount()), int32_t(vertices.GetChannelOffset(known)),
            int32_t(vertices.GetStreamOfChannel(known).stride)};
}

SpriteDataBufferInfo GetSpriteIndicesInfo(Sprite& sprite)
{
    const SharedMeshData& mesh = sprite.GetRenderDataForWriting().LendMeshData();
    return {mesh.indices.data(), int32_t(mesh.GetIndexCount()), 0, sizeof(uint16_t)};
}

SpriteDataBufferInfo GetSpriteBindPoseInfo(Sprite& sprite)
{
    const SharedMeshData& mesh = sprite.GetRenderDataForWriting().LendMeshData();
    return {mesh.bindPoses.data(), int32_t(mesh.bindPoses.size()), 0, sizeof(Matrix4x4f)};
}

uint32_t GetSpritePrimaryVertexStreamSize(const Sprite& sprite)
{
    const VertexData& vertices = sprite.GetRenderData().GetMeshData().vertices;
    return vertices.GetVertexCount() * vertices.GetStream(0).stride;
}

void SetSpriteVertexCount(Sprite& sprite, int32_t count)
{
    SharedMeshData& mesh = sprite.GetRenderDataForWriting().UnshareMeshData();
    ResizeSpriteVertexChannels(mesh, uint32_t(std::max(count, 0)), 0);
    if (!mesh.subMeshes.empty())
    {
        mesh.subMeshes[0].vertexCount = mesh.vertices.GetVertexCount();
        mesh.subMeshes[0].topology = kPrimitiveTriangles;
    }
    sprite.SetRenderDataDirty();
}

void SetSpriteChannelData(Sprite& sprite, int32_t channel, const void* elements)
{
    SpriteRenderData& data = sprite.GetRenderDataForWriting();
    if (!WriteSpriteChannel(data.UnshareMeshData(), channel, elements))
        LogErrorObject(sprite.GetInstanceID(), "Trying to write to an invalid channel from Sprite");
    // Without this flag, the uv property of scripts would compute coordinates afresh instead of
    // returning these.
    if (channel == kChannelTexCoord0)
        data.SetSetting(SpriteAtlasData::kOwnUVs, true);
    data.SetDirty();
}

void SetSpriteIndicesData(Sprite& sprite, const uint16_t* indices, int32_t count)
{
    sprite.GetRenderDataForWriting().SetIndices(indices, uint32_t(std::max(count, 0)));
    sprite.SetRenderDataDirty();
}

void SetSpriteBindPoseData(Sprite& sprite, const Matrix4x4f* poses, int32_t count)
{
    sprite.GetRenderDataForWriting().UnshareMeshData().bindPoses.assign(poses, poses + std::max(count, 0));
}

void SetDeformedSpriteBounds(SpriteRenderer& renderer, AABB bounds)
{
    // Mirroring moves the centre, say from 2 to -2, but not the size of the box.
    if (renderer.GetFlipX())
        bounds.m_Center.x *= -1;
    if (renderer.GetFlipY())
        bounds.m_Center.y *= -1;
    renderer.SetLocalBounds(bounds);
}

void DeformSprite(const SpriteDeformation& deformation)
{
    // The test for a positive size also keeps the cast below from turning a negative one into a
    // huge number.
    if (!deformation.renderer || !deformation.vertices || deformation.size <= 0)
        return;
    deformation.renderer->SetDeformableBufferChecked(deformation.vertices, size_t(deformation.size));
    SetDeformedSpriteBounds(*deformation.renderer, deformation.bounds);
}
