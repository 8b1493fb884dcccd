#include "Runtime/GfxDevice/DynamicVBO.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>

// --- Memory ---

const DynamicVBO::Range& DynamicVBO::Allocate(uint32_t kind, uint64_t count, uint32_t stride)
{
    const bool isVertices = kind == kGfxBufferVertex;
    const uint64_t leastSize = isVertices ? 1 << 20 : 128 << 10;
    const uint64_t sizeStep = isVertices ? 64 << 10 : 2 << 10;
    Range& range = isVertices ? m_Vertices : m_Indices;
    const uint64_t size = count * stride;
    if (size > INT32_MAX || stride == 0)
        return range = {range.buffer, 0, 0};

    if (!range.buffer || range.buffer->GetDesc().size < size)
    {
        if (range.buffer)
            m_Device.DeleteBuffer(range.buffer);
        GfxBufferDesc desc;
        desc.size = (std::max(size, leastSize) + sizeStep - 1) / sizeStep * sizeStep;
        desc.target = isVertices ? kGfxBufferVertex : kGfxBufferIndex;
        desc.mode = GetGraphicsCaps().m_HasAppendBuffers ? kGfxBufferModeAppend : kGfxBufferModeDiscard;
        range = {m_Device.CreateAndInitBuffer(desc, nullptr)};
    }
    uint64_t begin = 0;
    if (range.buffer->GetDesc().mode == kGfxBufferModeAppend)
        begin = RoundUp(uint64_t(range.end), stride);
    if (begin + size > range.buffer->GetDesc().size)
        begin = 0;
    range.begin = uint32_t(begin);
    range.end = uint32_t(begin + size);
    return range;
}

DynamicVBO::Range DynamicVBO::Resolve(GfxDevice& device, const GeometryBufferReference& reference)
{
    if (reference.isResolved || reference.kind == 0)
        return {reference.buffer, 0, reference.buffer ? uint32_t(reference.buffer->GetDesc().size) : 0};
    const DynamicVBO& vbo = device.GetDynamicVBO();
    return reference.kind == kGfxBufferVertex ? vbo.m_Vertices : vbo.m_Indices;
}

void* DynamicVBO::Map(uint32_t kind, uint32_t count, uint32_t stride)
{
    const Range& range = Allocate(kind, count, stride);
    return range.end > range.begin ? m_Device.BeginBufferWrite(range.buffer, range.begin, range.end - range.begin)
                                   : nullptr;
}

void DynamicVBO::ReleaseBuffers()
{
    for (Range* range : {&m_Vertices, &m_Indices})
    {
        if (range->buffer)
            m_Device.DeleteBuffer(range->buffer);
        *range = {};
    }
}

// --- Chunks ---

bool DynamicVBO::GetChunk(uint32_t vertexStride, uint32_t vertexCount, uint32_t indexSize, uint32_t indexCount,
                          GfxPrimitiveType mode, Chunk& chunk)
{
    chunk = {};
    m_VertexStride = vertexStride;
    m_VertexCount = 0;
    m_IndexSize = indexSize;
    m_IndexCount = 0;
    m_Mode = mode;
    m_HasIndices = indexCount > 0;
    m_ConvertsQuads = mode == kPrimitiveQuads && !GetGraphicsCaps().m_HasHardwareQuadTopology;
    if (m_ConvertsQuads && m_HasIndices && indexSize != sizeof(uint16_t))
        return false;

    if (vertexCount > 0 && !(chunk.vertices = Map(kGfxBufferVertex, vertexCount, vertexStride)))
        return false;
    if (m_ConvertsQuads && m_HasIndices)
    {
        m_QuadIndices.resize_uninitialized(indexCount);
        chunk.indices = m_QuadIndices.data();
    }
    else if (m_HasIndices && !(chunk.indices = Map(kGfxBufferIndex, indexCount, indexSize)))
    {
        if (chunk.vertices)
            m_Device.EndBufferWrite(m_Vertices.buffer, 0);
        chunk = {};
        return false;
    }
    return true;
}

void DynamicVBO::ReleaseChunk(uint32_t vertexCount, uint32_t indexCount)
{
    m_VertexCount = vertexCount;
    m_IndexCount = indexCount;
    if (m_Vertices.buffer)
        m_Device.EndBufferWrite(m_Vertices.buffer, size_t(vertexCount) * m_VertexStride);
    if (vertexCount > 0)
        m_Vertices.end = m_Vertices.begin + vertexCount * m_VertexStride; // the next chunk gets the rest
    if (m_ConvertsQuads && m_HasIndices)
        ConvertQuads();
    else if (m_HasIndices)
        m_Device.EndBufferWrite(m_Indices.buffer, size_t(indexCount) * m_IndexSize);
}

void DynamicVBO::ConvertQuads()
{
    const uint32_t quadCount = std::min(m_IndexCount, uint32_t(m_QuadIndices.size())) / 4;
    m_Mode = kPrimitiveTriangles;
    m_IndexCount = quadCount * 6;
    auto* triangles = static_cast<uint16_t*>(m_IndexCount > 0 ? Map(kGfxBufferIndex, m_IndexCount, 2) : nullptr);
    if (triangles)
    {
        for (const uint16_t* quad = m_QuadIndices.begin(); quad < m_QuadIndices.begin() + quadCount * 4; quad += 4)
            for (const int corner : {0, 1, 2, 0, 2, 3})
                *triangles++ = quad[corner];
        m_Device.EndBufferWrite(m_Indices.buffer, m_IndexCount * sizeof(uint16_t));
    }
    else
        m_IndexCount = 0;
    m_QuadIndices.clear_dealloc();
}

void DynamicVBO::DrawChunk(VertexDeclaration* declaration, bool usesDefaultStream)
{
    if (m_VertexCount == 0 || (m_HasIndices && m_IndexCount == 0))
        return;
    GfxBuffer* const defaultStream = usesDefaultStream ? m_Device.GetDefaultVertexBuffer(0) : nullptr;
    GfxBuffer* const streams[] = {m_Vertices.buffer, defaultStream};
    const uint32_t strides[] = {m_VertexStride, defaultStream ? defaultStream->GetDesc().stride : 0};
    const uint16_t streamCount = defaultStream ? 2 : 1;
    if (m_ConvertsQuads && !m_HasIndices)
        return DrawQuadsWithoutIndices(streams, strides, streamCount, declaration);

    DrawBuffersRange range;
    range.topology = m_Mode;
    range.vertexCount = m_VertexCount;
    const uint32_t firstVertex = m_Vertices.begin / m_VertexStride;
    if (m_HasIndices)
    {
        range.firstIndexByte = m_Indices.begin;
        range.indexCount = m_IndexCount;
        range.baseVertex = firstVertex;
    }
    else
        range.firstVertex = firstVertex;
    m_Device.DrawBuffersWithArgs(m_HasIndices ? m_Indices.buffer : nullptr, uint8_t(m_HasIndices ? m_IndexSize : 0),
                                 streams, strides, streamCount, &range, 1, declaration);
}

void DynamicVBO::DrawQuadsWithoutIndices(GfxBuffer* const* streams, const uint32_t* strides, uint16_t streamCount,
                                         VertexDeclaration* declaration)
{
    constexpr uint32_t kMostQuads = 16384; // that indices of 16 bits can name
    const uint32_t quadCount = m_VertexCount / 4;
    for (uint32_t first = 0; first < quadCount; first += kMostQuads)
    {
        const uint32_t count = std::min(quadCount - first, kMostQuads);
        DrawBuffersRange range;
        range.indexCount = count * 6;
        range.baseVertex = m_Vertices.begin / m_VertexStride + first * 4;
        range.vertexCount = count * 4;
        m_Device.DrawBuffersWithArgs(m_Device.GetProceduralQuadIndexBuffer(count), sizeof(uint16_t), streams, strides,
                                     streamCount, &range, 1, declaration);
    }
}
