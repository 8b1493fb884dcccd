#include "Platform/Metal/Resources/MetalFormats.h"

// Provisional: no format is known yet.

Gpu::PixelFormat GetMetalPixelFormat(GraphicsFormat format)
{
    return GetMetalPixelFormat(format, format);
}

Gpu::PixelFormat GetMetalPixelFormat(GraphicsFormat format, GraphicsFormat& dataFormat)
{
    return Gpu::PixelFormat::Invalid;
}

Gpu::PixelFormat GetMetalStencilViewFormat(GraphicsFormat format)
{
    return Gpu::PixelFormat::Invalid;
}

GraphicsFormat GetGraphicsFormatFromMetal(Gpu::PixelFormat format)
{
    return kFormatNone;
}

uint32_t GetMetalFormatBlockBytes(Gpu::PixelFormat format)
{
    return 0;
}

uint32_t GetMetalFormatBlockEdge(Gpu::PixelFormat format)
{
    return 1;
}

bool IsMetalFormatFilterable(Gpu::PixelFormat format)
{
    return true;
}

bool IsMetalFormatBlendable(Gpu::PixelFormat format)
{
    return false;
}

bool MetalFormatHasStencil(Gpu::PixelFormat format)
{
    return false;
}

bool IsMetalStencilOnlyFormat(Gpu::PixelFormat format)
{
    return false;
}

bool AreMetalFormatsViewCompatible(Gpu::PixelFormat a, Gpu::PixelFormat b)
{
    return a == b;
}

Gpu::VertexFormat GetMetalVertexFormat(uint32_t format, uint32_t dimension)
{
    return Gpu::VertexFormat::Invalid;
}

Gpu::VertexFormat GetMetalVertexFormatForDataType(Gpu::DataType type)
{
    return Gpu::VertexFormat::Invalid;
}

uint32_t GetMetalDataTypeSize(Gpu::DataType type, Gpu::VertexFormat* format)
{
    return 0;
}

void FillMetalFormatUsage(GraphicsCaps& caps) {}
