#include "Platform/Metal/GfxDeviceMetal.h"

// Provisional: none of these does anything yet.

VertexDeclaration* GfxDeviceMetalBase::GetVertexDeclarationForLayout(const VertexChannelLayout& layout)
{
    return {};
}

GfxBuffer* GfxDeviceMetalBase::GetDefaultVertexBuffer(uint32_t index)
{
    return {};
}

void GfxDeviceMetalBase::DrawBuffers(const BatchedDraws& draws) {}

void GfxDeviceMetalBase::DrawBuffersWithArgs(GfxBuffer* indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                                             const uint32_t* strides, uint16_t streamCount,
                                             const DrawBuffersRange* ranges, uint32_t rangeCount,
                                             VertexDeclaration* declaration)
{
}

void GfxDeviceMetalBase::DrawBuffersWithArgsByID(GfxBufferID indexBuffer, uint8_t indexFormat,
                                                 GfxBuffer* const* streams, const uint32_t* strides,
                                                 uint16_t streamCount, const DrawBuffersRange* ranges,
                                                 uint32_t rangeCount, VertexDeclaration* declaration)
{
}

void GfxDeviceMetalBase::DrawBuffersIndirect(GfxBuffer* indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                                             const uint32_t* strides, uint16_t streamCount,
                                             VertexDeclaration* declaration, GfxPrimitiveType topology,
                                             GfxBufferID arguments, uint32_t argumentsOffset)
{
}

void GfxDeviceMetalBase::DrawBuffersIndirectByID(GfxBufferID indexBuffer, uint8_t indexFormat,
                                                 GfxBuffer* const* streams, const uint32_t* strides,
                                                 uint16_t streamCount, VertexDeclaration* declaration,
                                                 GfxPrimitiveType topology, GfxBufferID arguments,
                                                 uint32_t argumentsOffset)
{
}

void GfxDeviceMetalBase::DrawProcedural(GfxPrimitiveType topology, uint32_t vertexCount, uint32_t instanceCount) {}

void GfxDeviceMetalBase::DrawProceduralIndirect(GfxPrimitiveType topology, GfxBufferID arguments, uint32_t offset) {}

void GfxDeviceMetalBase::DrawProceduralIndexed(GfxPrimitiveType topology, GfxBufferID indexBuffer, uint32_t indexCount,
                                               uint32_t instanceCount, uint32_t firstIndex)
{
}

void GfxDeviceMetalBase::DrawProceduralIndexedIndirect(GfxPrimitiveType topology, GfxBufferID indexBuffer,
                                                       GfxBufferID arguments, uint32_t offset)
{
}

VertexDeclaration* GfxDeviceMetal::GetVertexDeclarationForLayout(const VertexChannelLayout& layout)
{
    return {};
}
