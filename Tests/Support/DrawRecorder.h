/*
 * Acts as the engine's graphics device and turns draw calls into lists of x coordinates that a
 * test can compare. The constructor makes the object both the real and the current device, and the
 * destructor undoes this, so it must outlive whatever draws through it. Buffers keep their content
 * in a byte vector, which the update methods fill and DrawBuffersWithArgs reads at the time of the
 * call. Later changes to a buffer therefore don't alter draws already recorded.
 */
#pragma once

#include "Runtime/GfxDevice/NullGfxDevice.h"

#include <cstring>
#include <utility>
#include <vector>

/// A graphics device with buffers in plain memory. It keeps what it is told to draw as the x of each vertex, in the
/// order of the indices; positions come first in the first stream.
///
///     DrawRecorder device;
///     ...
///     EXPECT_EQ(device.TakeDraws(), (std::vector<DrawRecorder::Draw>{{kPrimitiveTriangles, {0, 1, 2}}}));
class DrawRecorder final : public NullGfxDevice
{
public:
    struct Draw
    {
        GfxPrimitiveType topology;
        std::vector<float> x;
        // Stays 0 in an expected Draw that doesn't name it, and takes part in the comparison.
        uint32_t instanceCount = 0;
        bool operator==(const Draw&) const = default;
    };

    DrawRecorder() : NullGfxDevice(kMemGfxDevice)
    {
        SetRealGfxDevice(this);
        SetGfxDevice(this);
        CreateDefaultVertexBuffers();
    }
    ~DrawRecorder() override
    {
        // Comes first, while this is still the current device and its buffers can be given back to
        // it.
        ReleaseSharedResources();
        SetGfxDevice(nullptr);
        SetRealGfxDevice(nullptr);
    }

    std::vector<Draw> TakeDraws() { return std::exchange(m_Draws, {}); }
    // The cast holds only for buffers that CreateBuffer() of this class has made.
    static std::vector<uint8_t>& GetBytes(GfxBuffer& buffer) { return static_cast<Buffer&>(buffer).bytes; }

    GfxBuffer* CreateBuffer(const GfxBufferDesc& desc) override { return NewWithLabel<Buffer>(kMemGfxDevice, desc); }
    void UpdateBuffer(GfxBuffer* buffer, const void* data, uint32_t flags) override
    {
        NullGfxDevice::UpdateBuffer(buffer, data, flags);
        // Copies the buffer's whole size, so data must be at least that long. Null leaves the
        // bytes as they are.
        if (data)
            memcpy(GetBytes(*buffer).data(), data, buffer->GetDesc().size);
    }
    void UpdateBufferImmediate(GfxBuffer* buffer, const void* data, uint32_t flags) override
    {
        memcpy(GetBytes(*buffer).data(), data, buffer->GetDesc().size);
    }
    void* BeginBufferWrite(GfxBuffer* buffer, size_t offset, size_t) override
    {
        // Hands out the storage itself, so what the caller writes is in the buffer at once. The
        // pointer is offset bytes behind its start.
        return GetBytes(*buffer).data() + offset;
    }
    bool IsShaderActive(ShaderType type) override { return type == kShaderVertex; }

    void DrawBuffersWithArgs(GfxBuffer* indexBuffer, uint8_t, GfxBuffer* const* streams, const uint32_t* strides,
                             uint16_t, const DrawBuffersRange* ranges, uint32_t rangeCount, VertexDeclaration*) override
    {
        // Without strides from the caller, the one that the buffer was made with counts.
        const uint32_t stride = strides ? strides[0] : streams[0]->GetDesc().stride;
        for (const DrawBuffersRange* range = ranges; range < ranges + rangeCount; ++range)
        {
            Draw& draw = m_Draws.emplace_back(Draw{range->topology, {}, range->instanceCount});
            const std::vector<uint8_t>& vertices = GetBytes(*streams[0]);
            for (uint32_t i = 0; i < (indexBuffer ? range->indexCount : range->vertexCount); ++i)
            {
                // An index is relative to baseVertex: index 2 with a base of 4 reads vertex 6.
                // Without an index buffer the vertices simply follow each other from firstVertex.
                const size_t vertex = indexBuffer ? GetIndex(*indexBuffer, range->firstIndexByte, i) + range->baseVertex
                                                  : range->firstVertex + i;
                float& x = draw.x.emplace_back(); // 0 behind the last vertex
                // With 10 vertices of 12 bytes, vertex 9 reads at 108, while vertex 10 would need
                // 124 of 120 bytes and keeps its 0.
                if (vertex * stride + sizeof(x) <= vertices.size())
                    memcpy(&x, &vertices[vertex * stride], sizeof(x));
            }
        }
    }

private:
    struct Buffer final : GfxBuffer
    {
        explicit Buffer(const GfxBufferDesc& desc) : GfxBuffer(desc), bytes(desc.size) {}
        std::vector<uint8_t> bytes;
    };
    static uint32_t GetIndex(GfxBuffer& buffer, uint32_t firstByte, uint32_t index)
    {
        // The start is counted in bytes, the index in elements: with 16-bit indices, byte 6 and
        // index 1 give the fifth one. The buffer's stride tells 32-bit indices from 16-bit ones.
        const uint8_t* first = &GetBytes(buffer)[firstByte];
        return buffer.GetDesc().stride == sizeof(uint32_t) ? reinterpret_cast<const uint32_t*>(first)[index]
                                                           : reinterpret_cast<const uint16_t*>(first)[index];
    }

    std::vector<Draw> m_Draws;
};
