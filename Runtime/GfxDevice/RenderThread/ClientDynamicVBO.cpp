/*
 * Hands out memory for one chunk of vertices and indices at a time, then records the filled chunk
 * and its draws as commands, or leaves all of it to the real device when nothing is being
 * recorded. GetChunk makes that choice, and ReleaseChunk and DrawChunk follow it, so they must
 * come after it, in that order.
 */
#include "Runtime/GfxDevice/RenderThread/ClientDynamicVBO.h"

#include "Runtime/GfxDevice/RenderThread/GfxDeviceClient.h"

ClientDynamicVBO::ClientDynamicVBO(GfxDeviceClient& client) : DynamicVBO(client), m_Client(client) {}

bool ClientDynamicVBO::GetChunk(uint32_t vertexStride, uint32_t vertexCount, uint32_t indexSize, uint32_t indexCount,
                                GfxPrimitiveType mode, Chunk& chunk)
{
    // Kept for the chunk's later calls, which must reach the same place even if recording has
    // begun or ended since.
    m_IsRecorded = m_Client.IsRecording();
    if (!m_IsRecorded)
        return GetRealGfxDevice()->GetDynamicVBO().GetChunk(vertexStride, vertexCount, indexSize, indexCount, mode,
                                                            chunk);
    m_VertexStride = vertexStride;
    m_IndexSize = indexSize;
    m_Mode = mode;
    m_VertexData.resize_uninitialized(size_t(vertexCount) * vertexStride);
    m_IndexData.resize_uninitialized(size_t(indexCount) * indexSize);
    chunk.vertices = m_VertexData.empty() ? nullptr : m_VertexData.data();
    chunk.indices = m_IndexData.empty() ? nullptr : m_IndexData.data();
    return true;
}

void ClientDynamicVBO::ReleaseChunk(uint32_t vertexCount, uint32_t indexCount)
{
    if (!m_IsRecorded)
        return GetRealGfxDevice()->GetDynamicVBO().ReleaseChunk(vertexCount, indexCount);
    // If indices were asked for and none written, there is nothing to draw.
    m_VertexCount = indexCount > 0 || m_IndexData.empty() ? vertexCount : 0;
    // With 300 indices asked for and 0 written, the count is 0 whatever `vertexCount` says: no
    // chunk is recorded, and DrawChunk records no draw.
    if (m_VertexCount > 0)
        m_Client.RecordAndSubmit<kGfxCmd_DynamicVBOReleaseChunk>(m_VertexStride, m_IndexSize, vertexCount, indexCount,
                                                                 m_Mode, m_VertexData.data(), m_IndexData.data());
    // The count stays behind for DrawChunk.
    m_VertexData.clear_dealloc();
    m_IndexData.clear_dealloc();
}

void ClientDynamicVBO::DrawChunk(VertexDeclaration* declaration, bool usesDefaultStream)
{
    if (!m_IsRecorded)
        return GetRealGfxDevice()->GetDynamicVBO().DrawChunk(declaration, usesDefaultStream);
    m_Client.BeforeDrawCall();
    if (m_VertexCount > 0)
        m_Client.RecordAndSubmit<kGfxCmd_DynamicVBODrawChunk>(declaration, usesDefaultStream);
}

void ClientDynamicVBO::ReleaseBuffers()
{
    m_Client.RecordAndSubmit<kGfxCmd_DynamicVBOReleaseBuffers>();
}
