// How a mesh gets to the graphics device.

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/TriangleLists.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace
{
ProfilerMarker s_CreateMesh("Mesh.CreateMesh", kProfilerRender);
ProfilerMarker s_UploadMeshData("Mesh.UploadMeshData", kProfilerLoading);

uint32_t GetVertexTarget(const SharedMeshData& data, const StreamInfo& stream)
{
    constexpr uint32_t kSurface = 1 << kChannelPosition | 1 << kChannelNormal | 1 << kChannelTangent;
    constexpr uint32_t kSkinningInputs = kSurface | 1 << kChannelBlendWeight | 1 << kChannelBlendIndices;
    const GraphicsCaps& caps = GetGraphicsCaps();
    uint32_t target = kGfxBufferVertex | data.vertices.GetVertexBufferTarget();
    if (caps.m_HasComputeMeshBuffers ||
        (caps.m_HasComputeSkinningInputs && data.HasBoneWeights() && stream.channelMask & kSkinningInputs))
        target |= caps.m_ComputeBufferTargets;
    if (caps.m_MarksSurfaceStreams && stream.channelMask & kSurface)
        target |= kGfxBufferSurface;
    return target;
}

uint32_t GetIndexTarget(const SharedMeshData& data)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    return kGfxBufferIndex | data.vertices.GetIndexBufferTarget() |
           (caps.m_HasComputeMeshBuffers ? caps.m_ComputeBufferTargets : 0);
}

/// Compute shaders read words.
size_t RoundForCompute(size_t size, uint32_t target)
{
    return target & kGfxBufferComputeMask ? RoundUp(size, 4) : size;
}
} // namespace

void Mesh::CreateMesh()
{
    if (!HasPendingChanges())
        return;
    GfxDevice* device = GetUncheckedGfxDevice();
    if (!device)
        return;
    const ProfilerMarker::AutoSample sample(s_CreateMesh);
    if (!std::isfinite(SqrMagnitude(m_LocalAABB.GetCenter())))
    {
        const Vector3f min = m_LocalAABB.GetMin(), max = m_LocalAABB.GetMax();
        LogError("Mesh '%s': abnormal mesh bounds - most likely it has some invalid vertices (+/-inifinity or NANs) "
                 "due to errors exporting.\nMesh bounds min=(%.2f, %.2f, %.2f), max=(%.2f, %.2f, %.2f). Please make "
                 "sure the mesh is exported without any errors.",
                 GetName(), min.x, min.y, min.z, max.x, max.y, max.z);
        m_LocalAABB = AABB::kZero;
        Clear(true);
    }

    // Data that only the device has stay there as they are.
    const bool lacksVertices = GetVertexCount() != 0 && !m_SharedData->vertices.GetData();
    const bool lacksIndices = m_SharedData->indices.empty() && !m_IsReadable && m_RenderingData->indexBuffer;
    if (!lacksVertices && !lacksIndices)
        UploadBuffers(*device);
    m_VertexFormat = GetMeshVertexFormatManager().GetVertexFormat(m_SharedData->vertices.GetChannels());
    m_State &= ~(kVerticesDirty | kIndicesDirty);
    m_BoneWeightBuffers.Release();
}

void Mesh::UploadBuffers(GfxDevice& device)
{
    // The device's index buffer has strips and quads once more, as triangles.
    dynamic_array<uint8_t> ownIndices(kMemTempAlloc);
    if (std::ranges::any_of(m_SharedData->subMeshes, &NeedsTriangleList))
    {
        ownIndices = m_SharedData->indices;
        AppendTriangleLists(UnshareMeshData(), ownIndices);
    }
    SharedMeshData& data = *m_SharedData;
    const uint32_t indexTarget = GetIndexTarget(data);
    const size_t indexSize = ownIndices.empty() ? data.indices.size() : ownIndices.size();
    if (ownIndices.empty() && RoundForCompute(indexSize, indexTarget) != indexSize)
        ownIndices = data.indices;
    if (!ownIndices.empty())
        ownIndices.resize(RoundForCompute(indexSize, indexTarget));

    const GfxBufferMode mode = m_State & kDynamic ? kGfxBufferModeDiscard : kGfxBufferModeImmutable;
    MeshBufferSource indices;
    if (indexSize != 0)
    {
        indices.desc = {RoundForCompute(indexSize, indexTarget), data.GetIndexSize(), indexTarget, mode};
        indices.desc.id = GetBufferID(m_RenderingData->indexBuffer);
        indices.data = ownIndices.empty() ? data.indices.data() : ownIndices.data();
        indices.flags = ownIndices.empty() ? uint32_t(kUploadTakeOverData) : 0;
    }
    MeshBufferSource vertices[SharedMeshRenderingData::kMaxStreams];
    bool canReuse = m_RenderingData->CanReuseIndexBuffer(indices.desc);
    for (uint32_t i = 0; i < std::size(vertices); ++i)
    {
        const StreamInfo& stream = data.vertices.GetStream(i);
        if (stream.stride != 0 && data.vertices.GetVertexCount() != 0)
        {
            const uint32_t target = GetVertexTarget(data, stream);
            const size_t size = size_t(data.vertices.GetVertexCount()) * stream.stride;
            vertices[i].desc = {RoundForCompute(size, target), stream.stride, target, mode};
            vertices[i].desc.id = GetBufferID(m_RenderingData->vertexBuffers[i]);
            vertices[i].data = data.vertices.GetData() + stream.offset;
            vertices[i].flags = kUploadTakeOverData;
            canReuse = canReuse && m_RenderingData->CanReuseVertexBuffer(vertices[i].desc, i);
        }
        else
            canReuse = canReuse && !m_RenderingData->vertexBuffers[i];
    }

    data.AddRef(); // until the device has read it
    if (canReuse)
    {
        for (uint32_t i = 0; m_State & kVerticesDirty && i < std::size(vertices); ++i)
            if (vertices[i].data)
                device.UpdateBufferImmediate(m_RenderingData->vertexBuffers[i], vertices[i].data, vertices[i].flags);
        if (m_State & kIndicesDirty)
            device.UpdateBufferImmediate(m_RenderingData->indexBuffer, indices.data, indices.flags);
    }
    else
        UnshareMeshRenderingData().CreateBuffers(device, indices, vertices, GetName());
    device.ReleaseSharedMeshData(&data);
}

void Mesh::UploadMeshData(bool markNoLongerReadable)
{
    const ProfilerMarker::AutoSample sample(s_UploadMeshData);
    if (markNoLongerReadable)
        m_IsReadable = false;
    DropSkinCaches();
    ConvertToDeviceVertexFormats();
    CreateMesh();
    if (!HasPendingChanges())
        DropUploadedData();
}

void Mesh::DropUploadedData()
{
    if (m_IsReadable || m_SharedData->HasBoneWeights() || !m_SharedData->blendShapes.IsEmpty())
        return; // they move the vertices
    const bool dropsVertices = !m_KeepVertices && m_SharedData->vertices.GetData();
    const bool dropsIndices = !m_KeepIndices && !m_KeepVertices && !m_SharedData->indices.empty(); // clones need both
    if (m_SharedData->IsOnlyReference())
    {
        if (dropsVertices)
            m_SharedData->vertices.Deallocate();
        if (dropsIndices)
            m_SharedData->indices.clear_dealloc();
    }
    else if (dropsVertices || dropsIndices)
    {
        const MemLabelId label = GetMemoryLabel();
        auto* rest = NewWithLabel<SharedMeshData>(label, *m_SharedData, label, !dropsVertices, !dropsIndices);
        std::exchange(m_SharedData, rest)->Release();
    }
}

void Mesh::ConvertToDeviceVertexFormats()
{
    if (!m_SharedData->vertices.GetData())
        return;
    uint32_t changed;
    const VertexAttributeFormats formats =
        GetDeviceSupportedVertexFormats(GetGraphicsCaps(), m_SharedData->vertices, changed);
    const VertexChannelOrder order = ChooseChannelOrder(GetAvailableChannels());
    VertexDataLayout wanted = m_SharedData->vertices;
    wanted.SetLayout(GetVertexCount(), changed, 0, order, formats);
    if (wanted.HasSameChannels(m_SharedData->vertices))
        return;
    UnshareMeshData().vertices.Resize(GetVertexCount(), changed, 0, order, formats);
    WarnIfTooLarge();
    m_State |= kVerticesDirty;
}

// --- What the buffers are for ---

void Mesh::SetVertexBufferTarget(uint32_t target)
{
    if ((target | kGfxBufferVertex) == m_SharedData->vertices.GetVertexBufferTarget())
        return;
    UnshareMeshData().vertices.SetVertexBufferTarget(target);
    m_State |= kVerticesDirty;
    ReportChange();
}

void Mesh::SetIndexBufferTarget(uint32_t target)
{
    if ((target | kGfxBufferIndex) == m_SharedData->vertices.GetIndexBufferTarget())
        return;
    UnshareMeshData().vertices.SetIndexBufferTarget(target);
    m_State |= kIndicesDirty;
    ReportChange();
}

void Mesh::AddVertexBufferComputeTarget()
{
    SetVertexBufferTarget(m_SharedData->vertices.GetVertexBufferTarget() | GetGraphicsCaps().m_ComputeBufferTargets);
}

void Mesh::AddIndexBufferComputeTarget()
{
    SetIndexBufferTarget(m_SharedData->vertices.GetIndexBufferTarget() | GetGraphicsCaps().m_ComputeBufferTargets);
}

// --- Drawing ---

bool Mesh::GetMeshBuffers(MeshDrawBufferList& buffers, const Mesh* additional)
{
    if (m_IsReadable || m_KeepVertices)
        CreateMesh();
    CopyVertexBufferList(*m_RenderingData, buffers);
    if (!additional || AppendVertexBufferList(*additional->m_RenderingData, buffers))
        return true;
    LogError("Meshes '%s' and '%s' combined use too many vertex streams (maximum is %d).", GetName(),
             additional->GetName(), MeshDrawBufferList::kMaxStreams);
    return false;
}

bool Mesh::GetMeshBuffersWithAdditionalStreams(MeshDrawBufferList& buffers, const Mesh* first, const Mesh* second)
{
    if (!GetMeshBuffers(buffers, first))
        return false;
    if (!second || AppendVertexBufferList(*second->m_RenderingData, buffers))
        return true;
    if (first)
        LogError("Meshes '%s' and '%s' and '%s' combined use too many vertex streams (maximum is %d).", GetName(),
                 first->GetName(), second->GetName(), MeshDrawBufferList::kMaxStreams);
    else
        LogError("Meshes '%s' and '%s' combined use too many vertex streams (maximum is %d).", GetName(),
                 second->GetName(), MeshDrawBufferList::kMaxStreams);
    return false;
}

bool Mesh::GetDrawData(DrawMeshData& data, Mesh* additional, Mesh* secondAdditional)
{
    data = {};
    for (Mesh* mesh : {additional, secondAdditional})
        if (mesh)
            mesh->CreateMesh();
    MeshDrawBufferList buffers;
    GetMeshBuffersWithAdditionalStreams(buffers, additional, secondAdditional);
    data.geometry = m_SharedData;
    data.renderingData = m_RenderingData;
    data.format = m_VertexFormat;
    data.indexBuffer = buffers.indexBuffer;
    data.streamCount = uint16_t(buffers.streamCount);
    std::ranges::copy(buffers.streams, data.streams);
    uint32_t count = 0;
    for (const Mesh* mesh : {additional, secondAdditional})
        if (mesh)
            data.additional[count++] = {mesh->m_VertexFormat, mesh->m_RenderingData};
    return m_RenderingData->vertexBuffers[0] && !m_SharedData->subMeshes.empty();
}
