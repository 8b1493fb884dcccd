#include "Runtime/Graphics/DrawMeshData.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/VertexFormat.h"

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

DrawVertexBuffers::DrawVertexBuffers(GfxDevice& device, const DrawMeshData& mesh, uint32_t channels)
    : m_Device(device), m_IndexBuffer(mesh.indexBuffer), m_StreamCount(mesh.streamCount)
{
    std::copy_n(mesh.streams, mesh.streamCount, m_Streams);
    const VertexFormat* format = mesh.format;
    if (!format)
        format = GetMeshVertexFormatManager().GetVertexFormat(mesh.geometry->vertices.GetChannels());
    bool usesDefaultStream;
    m_Declaration = format->GetVertexDeclaration(device, channels, usesDefaultStream, mesh.additional[0].format,
                                                 mesh.additional[1].format);
    if (usesDefaultStream)
        m_Streams[m_StreamCount++] = device.GetDefaultVertexBuffer(0);
}

void DrawVertexBuffers::Draw(const DrawBuffersRange* ranges, uint32_t rangeCount) const
{
    const auto draw = [&](const DrawBuffersRange* first, const DrawBuffersRange* end)
    {
        if (first < end)
            m_Device.DrawBuffersWithArgs(m_IndexBuffer, 0, m_Streams, nullptr, m_StreamCount, first,
                                         uint32_t(end - first), m_Declaration);
    };
    if (!m_IndexBuffer)
        return draw(ranges, ranges + rangeCount);
    const uint64_t size = m_IndexBuffer->GetDesc().size, indexSize = m_IndexBuffer->GetDesc().stride;
    const DrawBuffersRange* first = ranges;
    for (const DrawBuffersRange* range = ranges; range < ranges + rangeCount; ++range)
    {
        const uint64_t available = (size - std::min<uint64_t>(size, range->firstIndexByte)) / indexSize;
        if (range->indexCount > 0 && range->indexCount <= available)
            continue;
        draw(first, range);
        first = range + 1;
        // Scripts may set sub-meshes without a check. And to the device, no indices would mean no index buffer.
        DrawBuffersRange rest = *range;
        rest.indexCount = uint32_t(std::min<uint64_t>(range->indexCount, available));
        draw(&rest, &rest + (rest.indexCount > 0));
    }
    draw(first, ranges + rangeCount);
}

void DrawVertexBuffers::DrawIndirect(GfxPrimitiveType topology, GfxBufferID arguments, uint32_t argumentsOffset) const
{
    m_Device.DrawBuffersIndirect(m_IndexBuffer, 0, m_Streams, nullptr, m_StreamCount, m_Declaration, topology,
                                 arguments, argumentsOffset);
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
