/*
 * Begin opens a primitive and takes a chunk, AddVertex writes into that chunk, and End draws what
 * is left in it. A null m_Vertices is the shared sign that there is nowhere to write, and
 * AddVertex and End then skip their work on vertices. When a strip outgrows a chunk, its last
 * vertices are repeated from m_ChunkEnd at the start of the next one, so that the pieces join up.
 */
#include "Runtime/GfxDevice/GfxDeviceImmediate.h"

#include "Runtime/GfxDevice/DynamicVBO.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Runtime/Logging/LogEntry.h"

namespace
{
// Leftover vertices count for nothing: 7 vertices make 2 triangles. The strips test for small
// counts first, because the unsigned subtraction would wrap round to a huge number.
uint32_t GetPrimitiveCount(GfxPrimitiveType mode, uint32_t vertexCount)
{
    switch (mode)
    {
    case kPrimitiveTriangles:
        return vertexCount / 3;
    case kPrimitiveTriangleStrip:
        return vertexCount < 2 ? 0 : vertexCount - 2;
    case kPrimitiveQuads:
        return vertexCount / 4;
    case kPrimitiveLines:
        return vertexCount / 2;
    case kPrimitiveLineStrip:
        return vertexCount < 1 ? 0 : vertexCount - 1;
    case kPrimitivePoints:
        return vertexCount;
    default:
        return 0;
    }
}
} // namespace

void GfxDeviceImmediate::Begin(GfxPrimitiveType mode, uint32_t channels)
{
    if (m_IsOpen)
        return;
    m_IsOpen = true;
    m_Mode = mode;
    m_Channels = channels;
    // Attributes set before Begin are dropped here, so they must be set after it to have an
    // effect.
    Reset();
    GetChunk();
}

void GfxDeviceImmediate::GetChunk()
{
    DynamicVBO::Chunk chunk;
    const bool hasRoom = m_Device.GetDynamicVBO().GetChunk(sizeof(Vertex), kChunkSize, 0, 0, m_Mode, chunk);
    m_Vertices = hasRoom ? static_cast<Vertex*>(chunk.vertices) : nullptr;
    m_VertexCount = 0;
}

void GfxDeviceImmediate::AddVertex(const Vector3f& position)
{
    if (!m_Vertices)
        return;
    if (m_VertexCount == kChunkSize)
    {
        DrawChunk();
        GetChunk();
        if (!m_Vertices)
            return;
        // Strips go on where they were. A chunk holds an even number of vertices, so triangles keep their winding.
        if (m_Mode == kPrimitiveTriangleStrip)
            m_Vertices[m_VertexCount++] = m_ChunkEnd[0];
        if (m_Mode == kPrimitiveTriangleStrip || m_Mode == kPrimitiveLineStrip)
            m_Vertices[m_VertexCount++] = m_ChunkEnd[1];
    }
    m_Current.position = position;
    // With chunks of 768 vertices, vertex 766 goes to m_ChunkEnd[0] and vertex 767 to
    // m_ChunkEnd[1].
    if (m_VertexCount >= kChunkSize - 2)
        m_ChunkEnd[m_VertexCount - (kChunkSize - 2)] = m_Current;
    m_Vertices[m_VertexCount++] = m_Current;
}

void GfxDeviceImmediate::End()
{
    if (m_Vertices)
        DrawChunk();
    m_IsOpen = false;
}

void GfxDeviceImmediate::DrawChunk()
{
    const bool hasShader = m_Device.IsShaderActive(kShaderVertex);
    if (!hasShader)
        LogError("GL.End requires material.SetPass before!");
    DynamicVBO& vbo = m_Device.GetDynamicVBO();
    // The chunk goes back with the count really written, even when a missing shader or too few
    // vertices mean that no draw follows.
    vbo.ReleaseChunk(m_VertexCount, 0);
    if (hasShader && GetPrimitiveCount(m_Mode, m_VertexCount) != 0)
    {
        // The offsets must match Vertex: position at 0, normal at 12, colour at 24, and texture
        // coordinates from 40 in steps of 12. The empty entry is a channel that Vertex has no data
        // for.
        static constexpr VertexChannelLayout kLayout = {{{0, 0, kVertexFloat, 3},
                                                         {0, 12, kVertexFloat, 3},
                                                         {},
                                                         {0, 24, kVertexFloat, 4},
                                                         {0, 40, kVertexFloat, 3},
                                                         {0, 52, kVertexFloat, 3},
                                                         {0, 64, kVertexFloat, 3},
                                                         {0, 76, kVertexFloat, 3}}};
        bool usesDefaultStream;
        VertexDeclaration* declaration =
            m_Device.GetVertexDeclaration(BuildChannelLayout(kLayout, m_Channels, 1, usesDefaultStream), kMeshVertices);
        vbo.DrawChunk(declaration, usesDefaultStream);
    }
    m_Vertices = nullptr;
    m_VertexCount = 0;
}
