#include "Runtime/Graphics/SharedMeshRenderingData.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/SharedMeshData.h"

#include <utility>

namespace
{
bool IsSame(const GfxBuffer* buffer, const GfxBufferDesc& desc)
{
    if (!buffer)
        return false;
    const GfxBufferDesc& held = buffer->GetDesc();
    return held.size == desc.size && held.stride == desc.stride && held.target == desc.target &&
           held.mode == desc.mode && held.isNotCounted == desc.isNotCounted && held.id == desc.id;
}

void ReleaseSlot(GfxBuffer*& slot)
{
    RenderBufferManager::ReleaseGraphicsBufferDeferred(std::exchange(slot, nullptr));
}

void Recreate(GfxDevice& device, GfxBuffer*& slot, MeshBufferSource source, const char* name)
{
    GfxBuffer* buffer = nullptr;
    if (source.desc.target != 0)
    {
        source.desc.id = AllocateGfxResourceID(); // ReleaseSlot gives the old buffer's number back
        buffer = device.CreateAndInitBuffer(source.desc, source.data, source.flags);
        device.SetBufferName(buffer, name);
    }
    ReleaseSlot(slot);
    slot = buffer;
}

void Update(GfxDevice& device, GfxBuffer*& slot, const MeshBufferSource& source, const char* name)
{
    if (IsSame(slot, source.desc) && source.desc.mode != kGfxBufferModeImmutable)
        device.UpdateBufferImmediate(slot, source.data, source.flags);
    else
        Recreate(device, slot, source, name);
}
} // namespace

size_t SharedMeshRenderingData::GetTotalSize() const
{
    size_t size = indexBuffer ? indexBuffer->GetDesc().size : 0;
    for (const GfxBuffer* buffer : vertexBuffers)
        size += buffer ? buffer->GetDesc().size : 0;
    return size;
}

void SharedMeshRenderingData::UpdateIndexBuffer(GfxDevice& device, const MeshBufferSource& source, const char* name)
{
    Update(device, indexBuffer, source, name);
}

void SharedMeshRenderingData::UpdateVertexBuffer(GfxDevice& device, uint32_t stream, const MeshBufferSource& source,
                                                 const char* name)
{
    Update(device, vertexBuffers[stream], source, name);
}

bool SharedMeshRenderingData::CanReuseIndexBuffer(const GfxBufferDesc& desc) const
{
    return IsSame(indexBuffer, desc);
}

bool SharedMeshRenderingData::CanReuseVertexBuffer(const GfxBufferDesc& desc, uint32_t stream) const
{
    return IsSame(vertexBuffers[stream], desc);
}

void SharedMeshRenderingData::CreateBuffers(GfxDevice& device, const MeshBufferSource& indices,
                                            const MeshBufferSource* vertices, const char* name)
{
    for (uint32_t i = 0; i < kMaxStreams; ++i)
        Recreate(device, vertexBuffers[i], vertices[i], name);
    Recreate(device, indexBuffer, indices, name);
}

void SharedMeshRenderingData::ReplaceBuffers(const MeshDrawBufferList& buffers)
{
    ReleaseAll();
    indexBuffer = buffers.indexBuffer;
    for (uint32_t i = 0; i < buffers.streamCount && i < kMaxStreams; ++i)
        vertexBuffers[i] = buffers.streams[i];
}

void SharedMeshRenderingData::ReleaseIndexBuffer()
{
    ReleaseSlot(indexBuffer);
}

void SharedMeshRenderingData::ReleaseVertexBuffer(uint32_t stream)
{
    ReleaseSlot(vertexBuffers[stream]);
}

void SharedMeshRenderingData::ReleaseAll()
{
    for (GfxBuffer*& buffer : vertexBuffers)
        ReleaseSlot(buffer);
    ReleaseSlot(indexBuffer);
}

void CopyVertexBufferList(const SharedMeshRenderingData& data, MeshDrawBufferList& list)
{
    list = {data.indexBuffer};
    AppendVertexBufferList(data, list);
}

bool AppendVertexBufferList(const SharedMeshRenderingData& data, MeshDrawBufferList& list)
{
    for (GfxBuffer* buffer : data.vertexBuffers)
    {
        if (!buffer)
            break;
        if (list.streamCount == MeshDrawBufferList::kMaxStreams)
            return false;
        list.streams[list.streamCount++] = buffer;
    }
    return true;
}

// --- Extra buffers ---

namespace
{
SharedMeshRenderingData* CreateExtraBuffer(size_t size, uint32_t stride, uint32_t target, const void* data)
{
    GfxBufferDesc desc = {size, stride, target};
    desc.id = AllocateGfxResourceID();
    auto* holder = NewWithLabel<SharedMeshRenderingData>(kMemGeometry, kMemGeometry);
    holder->vertexBuffers[0] = GetGfxDevice()->CreateAndInitBuffer(desc, data);
    return holder;
}
} // namespace

template <uint32_t kCount>
void MeshExtraBuffers<kCount>::Release()
{
    for (SharedMeshRenderingData*& buffer : m_Buffers)
        if (buffer)
            std::exchange(buffer, nullptr)->Release();
}
template class MeshExtraBuffers<2>;
template class MeshExtraBuffers<4>;

SharedMeshRenderingData* BlendShapeGPUBuffers::Get(BlendShapeData& data, uint32_t layout, uint32_t vertexCount)
{
    const bool isPacked = layout == 1;
    SharedMeshRenderingData*& buffer = m_Buffers[isPacked];
    if (buffer || data.vertices.empty())
        return buffer;
    const uint32_t target = GetGraphicsCaps().m_ComputeBufferTargets;
    if (!isPacked)
        return buffer = CreateExtraBuffer(data.vertices.size() * sizeof(BlendShapeVertex), sizeof(BlendShapeVertex),
                                          target, data.vertices.data());
    if (data.packedWords.empty())
        data.BuildPackedWords(vertexCount);
    return buffer = CreateExtraBuffer(data.packedWords.size() * sizeof(uint32_t), sizeof(uint32_t), target,
                                      data.packedWords.data());
}

SharedMeshRenderingData* BoneWeightGPUBuffers::Get(const SharedMeshData& data, uint32_t bonesPerVertex)
{
    size_t size;
    const void* weights = data.GetBoneWeights(bonesPerVertex, size);
    if (!weights)
        return nullptr;
    const bool isVariable = bonesPerVertex == SharedMeshData::kVariableBoneCount;
    SharedMeshRenderingData*& buffer = m_Buffers[isVariable ? 3 : bonesPerVertex / 2];
    if (buffer)
        return buffer;
    const uint32_t stride = isVariable || bonesPerVertex == 1 ? sizeof(uint32_t) : bonesPerVertex * sizeof(BoneWeight1);
    const uint32_t target =
        kGfxBufferVertex | (GetGraphicsCaps().m_HasGPUSkinning ? GetGraphicsCaps().m_ComputeBufferTargets : 0);
    return buffer = CreateExtraBuffer(size, stride, target, weights);
}
