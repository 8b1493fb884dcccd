#pragma once

#include "Runtime/GfxDevice/GfxDrawTypes.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Vector3f.h"

class GfxDevice;

/// Draws what scripts give vertex by vertex. A vertex takes along the normal, colour and texture coordinates that were
/// set last. The vertices go to the device's DynamicVBO, and are drawn when a chunk of it is full and at the end.
class GfxDeviceImmediate
{
public:
    explicit GfxDeviceImmediate(GfxDevice& device) : m_Device(device) {}

    /// Does nothing inside a primitive.
    void Begin(GfxPrimitiveType mode, uint32_t channels);
    void AddVertex(const Vector3f& position);
    void End();

    void SetNormal(const Vector3f& normal) { m_Current.normal = normal; }
    void SetColor(const ColorRGBAf& color) { m_Current.color = color; }
    /// There are four units.
    void SetTexCoord(uint32_t unit, const Vector3f& texCoord)
    {
        if (unit < 4)
            m_Current.texCoords[unit] = texCoord;
    }
    /// Goes back to white, and zeros.
    void Reset() { m_Current = Vertex(); }

private:
    /// A vertex as the shaders get it.
    struct Vertex
    {
        Vector3f position = Vector3f::kZero;
        Vector3f normal = Vector3f::kZero;
        ColorRGBAf color = ColorRGBAf::kWhite;
        Vector3f texCoords[4] = {Vector3f::kZero, Vector3f::kZero, Vector3f::kZero, Vector3f::kZero};
    };
    static_assert(sizeof(Vertex) == 88);
    static constexpr uint32_t kChunkSize = 768;

    void GetChunk();
    void DrawChunk();

    GfxDevice& m_Device;
    Vertex m_Current;
    Vertex m_ChunkEnd[2]; // the last vertices of a full chunk, which itself may not be readable
    GfxPrimitiveType m_Mode = kPrimitiveTriangles;
    uint32_t m_Channels = 0;      // that the shader reads
    Vertex* m_Vertices = nullptr; // of the chunk; null when there was no room
    uint32_t m_VertexCount = 0;
    bool m_IsOpen = false;
};
