#include "Runtime/Graphics/DrawMeshData.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/VertexFormat.h"

void DrawMeshData::AddRef() const
{
    geometry->AddRef();
    if (renderingData)
        renderingData->AddRef();
    for (const auto& mesh : additional)
        if (mesh.renderingData)
            mesh.renderingData->AddRef();
}

void DrawMeshData::ReleaseSharedMeshData() const
{
    geometry->Release();
    if (renderingData)
        renderingData->Release();
    for (const auto& mesh : additional)
        if (mesh.renderingData)
            mesh.renderingData->Release();
}

DrawVertexBuffers::DrawVertexBuffers(GfxDevice& device, const DrawMeshData& mesh, uint32_t channels) : m_Device(device)
{
    static_assert(VertexStreamSetup::kMostStreams > DrawMeshData::kMaxStreams);
    m_Streams.indexBuffer = mesh.indexBuffer;
    m_Streams.streamCount = mesh.streamCount;
    std::copy_n(mesh.streams, mesh.streamCount, m_Streams.streams);
    const VertexFormat* format = mesh.format;
    if (!format)
        format = GetMeshVertexFormatManager().GetVertexFormat(mesh.geometry->vertices.GetChannels());
    const VertexFormat *first = mesh.additional[0].format, *second = mesh.additional[1].format;
    // Without a first one, the second has the places of a skin's vertices in the last frame. Few passes read them.
    if (!first && second && !(channels & second->GetChannelMask()))
    {
        second = nullptr;
        --m_Streams.streamCount;
    }
    bool usesDefaultStream;
    m_Streams.declaration = format->GetVertexDeclaration(device, channels, usesDefaultStream, first, second);
    if (usesDefaultStream)
        m_Streams.streams[m_Streams.streamCount++] = device.GetDefaultVertexBuffer(0);
}

bool FitRangeIntoIndices(const GfxBuffer* indexBuffer, DrawBuffersRange& range)
{
    if (!indexBuffer)
        return true;
    const uint64_t size = indexBuffer->GetDesc().size;
    const uint64_t available = (size - std::min<uint64_t>(size, range.firstIndexByte)) / indexBuffer->GetDesc().stride;
    range.indexCount = uint32_t(std::min<uint64_t>(range.indexCount, available));
    return range.indexCount > 0; // to the device, no indices would mean no index buffer
}

void DrawVertexBuffers::Draw(const DrawBuffersRange* ranges, uint32_t rangeCount) const
{
    const auto draw = [&](const DrawBuffersRange* first, const DrawBuffersRange* end)
    {
        if (first < end)
            m_Device.DrawBuffersWithArgs(m_Streams.indexBuffer, 0, m_Streams.streams, nullptr,
                                         uint16_t(m_Streams.streamCount), first, uint32_t(end - first),
                                         m_Streams.declaration);
    };
    const DrawBuffersRange* first = ranges;
    for (const DrawBuffersRange* range = ranges; range < ranges + rangeCount; ++range)
    {
        DrawBuffersRange rest = *range;
        const bool hasRest = FitRangeIntoIndices(m_Streams.indexBuffer, rest);
        if (hasRest && rest.indexCount == range->indexCount)
            continue;
        draw(first, range);
        first = range + 1;
        draw(&rest, &rest + hasRest);
    }
    draw(first, ranges + rangeCount);
}

void DrawVertexBuffers::DrawIndirect(GfxPrimitiveType topology, GfxBufferID arguments, uint32_t argumentsOffset) const
{
    m_Device.DrawBuffersIndirect(m_Streams.indexBuffer, 0, m_Streams.streams, nullptr, uint16_t(m_Streams.streamCount),
                                 m_Streams.declaration, topology, arguments, argumentsOffset);
}

bool IsTessellationActive(GfxDevice& device)
{
    return device.IsShaderActive(kShaderHull) || device.IsShaderActive(kShaderDomain);
}

DrawBuffersRange GetDrawRange(const SubMesh& subMesh, bool isTessellated)
{
    DrawBuffersRange range;
    const bool asTriangles = subMesh.topology == (isTessellated ? kPrimitiveTriangleStrip : kPrimitiveQuads);
    range.topology = asTriangles ? kPrimitiveTriangles : subMesh.topology;
    range.firstIndexByte = asTriangles ? subMesh.triangleFirstIndexByte : subMesh.firstIndexByte;
    range.indexCount = asTriangles ? subMesh.triangleIndexCount : subMesh.indexCount;
    range.baseVertex = subMesh.baseVertex;
    range.firstVertex = subMesh.firstVertex;
    range.vertexCount = subMesh.vertexCount;
    return range;
}

DrawBuffersRange PrepareSubMeshDraw(GfxDevice& device, const DrawMeshData& mesh, uint32_t subMesh)
{
    const dynamic_array<SubMesh>& subMeshes = mesh.geometry->subMeshes;
    if (subMeshes.empty())
        return {};
    return GetDrawRange(subMeshes[std::min<size_t>(subMesh, subMeshes.size() - 1)], IsTessellationActive(device));
}
