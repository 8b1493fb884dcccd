#include "Modules/VFX/Gpu/VFXIndexBuffers.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GfxDevice.h"

#include <span>

namespace
{
constexpr uint8_t kQuad[] = {0, 2, 1, 1, 2, 3};
constexpr uint8_t kOctagon[] = {0, 1, 7, 1, 2, 7, 2, 6, 7, 2, 3, 6, 3, 5, 6, 3, 4, 5};
constexpr uint8_t kHexahedron[] = {0, 2, 3, 0, 3, 1, 1, 4, 0, 1, 5, 4, 2, 0, 4, 2, 4, 6,
                                   5, 6, 4, 5, 7, 6, 6, 3, 2, 6, 7, 3, 7, 1, 3, 7, 5, 1};

struct Shape
{
    std::span<const uint8_t> indices;
    uint32_t vertexCount;
};
constexpr Shape kShapes[kVFXShapeCount] = {{kQuad, 4}, {kOctagon, 8}, {kHexahedron, 8}};
} // namespace

GfxBuffer* CreateVFXIndexBuffer(VFXShape shape)
{
    constexpr uint32_t kVertexCount = 65536;
    const Shape& description = kShapes[shape];
    dynamic_array<uint16_t> indices(kMemTempAlloc);
    indices.reserve(kVertexCount / description.vertexCount * description.indices.size());
    for (uint32_t first = 0; first < kVertexCount; first += description.vertexCount)
        for (const uint8_t index : description.indices)
            indices.push_back(uint16_t(first + index));

    GfxBufferDesc desc;
    desc.size = indices.size() * sizeof(uint16_t);
    desc.stride = sizeof(uint16_t);
    desc.target = kGfxBufferIndex;
    desc.id = AllocateGfxResourceID();
    return GetGfxDevice()->CreateAndInitBuffer(desc, indices.data());
}
