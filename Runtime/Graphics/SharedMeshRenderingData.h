#pragma once

#include "Runtime/GfxDevice/GfxBuffer.h"
#include "Runtime/GfxDevice/SharedObject.h"

class GfxDevice;
class SharedMeshData;
struct BlendShapeData;

/// The buffers of a draw: those of a mesh, and of others that add streams to it.
struct MeshDrawBufferList
{
    static constexpr uint32_t kMaxStreams = 8;

    GfxBuffer* indexBuffer = nullptr;
    uint32_t streamCount = 0;
    GfxBuffer* streams[kMaxStreams] = {};
};

/// The description and the first contents of a buffer.
struct MeshBufferSource
{
    GfxBufferDesc desc; ///< without a target, no buffer is made
    const void* data = nullptr;
    uint32_t flags = 0; ///< TextureUploadFlags: kUploadTakeOverData when the data lasts
};

/// The buffers of some geometry on the graphics device: of a mesh, a sprite or a skinned renderer. Draws and scripts
/// may keep them longer than their owner does: see Mesh::UnshareMeshRenderingData.
///
///     buffers.UpdateVertexBuffer(device, 0, {desc, vertices}, "Sprite-Mesh-VB");   // as often as the data changes
///
/// The main thread changes it. The last reference may be dropped on any thread.
class SharedMeshRenderingData : public SharedObject
{
public:
    static constexpr uint32_t kMaxStreams = 4;

    using SharedObject::SharedObject;
    ~SharedMeshRenderingData() override { ReleaseAll(); }

    size_t GetTotalSize() const;

    /// Writes into the present buffer if it fits the description, else makes a new one.
    void UpdateIndexBuffer(GfxDevice& device, const MeshBufferSource& source, const char* name);
    void UpdateVertexBuffer(GfxDevice& device, uint32_t stream, const MeshBufferSource& source, const char* name);

    // The two steps of the call above, for owners who must know the answer beforehand.
    bool CanReuseIndexBuffer(const GfxBufferDesc& desc) const;
    bool CanReuseVertexBuffer(const GfxBufferDesc& desc, uint32_t stream) const;
    /// Remakes all buffers, and releases those that were there.
    void CreateBuffers(GfxDevice& device, const MeshBufferSource& indices, const MeshBufferSource* vertices,
                       const char* name);
    /// Takes over buffers that somebody else has made, four streams at most.
    void ReplaceBuffers(const MeshDrawBufferList& buffers);

    void ReleaseIndexBuffer();
    void ReleaseVertexBuffer(uint32_t stream);
    void ReleaseAll();

    GfxBuffer* indexBuffer = nullptr;
    GfxBuffer* vertexBuffers[kMaxStreams] = {}; ///< null: the stream is empty
};

/// Copies the index buffer, and the streams up to the first empty one.
void CopyVertexBufferList(const SharedMeshRenderingData& data, MeshDrawBufferList& list);
/// Adds the streams. Returns false when there are too many: then the list has those that fit.
bool AppendVertexBufferList(const SharedMeshRenderingData& data, MeshDrawBufferList& list);

/// Buffers that a mesh makes when somebody asks, besides those that are drawn: each in a record of its own, as the
/// first vertex buffer, so that scripts may keep it longer than the mesh does. Main thread only.
template <uint32_t kCount>
class MeshExtraBuffers
{
public:
    MeshExtraBuffers() = default;
    MeshExtraBuffers(const MeshExtraBuffers&) = delete;
    ~MeshExtraBuffers() { Release(); }
    void Release();

protected:
    SharedMeshRenderingData* m_Buffers[kCount] = {};
};

/// The data by which blend shapes move vertices: BlendShapeVertex records, or BlendShapeData::packedWords.
class BlendShapeGPUBuffers : public MeshExtraBuffers<2>
{
public:
    /// Layout 1 is packed by vertex. Null when no vertex moves.
    SharedMeshRenderingData* Get(BlendShapeData& data, uint32_t layout, uint32_t vertexCount);
};

/// See SharedMeshData::GetBoneWeights.
class BoneWeightGPUBuffers : public MeshExtraBuffers<4>
{
public:
    /// Returns null without bones.
    SharedMeshRenderingData* Get(const SharedMeshData& data, uint32_t bonesPerVertex);
};
