#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/DynamicVBO.h"

class GfxDeviceClient;

/// The client device's own: callers write to plain memory, which then goes to the render thread as a command.
class ClientDynamicVBO final : public DynamicVBO
{
public:
    explicit ClientDynamicVBO(GfxDeviceClient& client);

    bool GetChunk(uint32_t vertexStride, uint32_t vertexCount, uint32_t indexSize, uint32_t indexCount,
                  GfxPrimitiveType mode, Chunk& chunk) override;
    void ReleaseChunk(uint32_t vertexCount, uint32_t indexCount) override;
    void DrawChunk(VertexDeclaration* declaration, bool usesDefaultStream) override;
    void ReleaseBuffers() override;

private:
    GfxDeviceClient& m_Client;
    dynamic_array<uint8_t> m_VertexData{kMemTempAlloc};
    dynamic_array<uint8_t> m_IndexData{kMemTempAlloc};
    bool m_IsRecorded = false; // the chunk; else it is the real device's
    uint32_t m_VertexStride = 0;
    uint32_t m_IndexSize = 0;
    GfxPrimitiveType m_Mode = kPrimitiveInvalid;
    uint32_t m_VertexCount = 0; // of the chunk released last
};
