#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Runtime/GfxDevice/GraphicsFormat.h"

struct GraphicsCaps;

// These translate between the engine's formats and the GPU's. Formats without a counterpart give Invalid, or none.

Gpu::PixelFormat GetMetalPixelFormat(GraphicsFormat format);
/// `dataFormat` becomes the format in which the pixels must be supplied, which may be another one.
Gpu::PixelFormat GetMetalPixelFormat(GraphicsFormat format, GraphicsFormat& dataFormat);
/// Returns the format of a view that shows the stencil alone.
Gpu::PixelFormat GetMetalStencilViewFormat(GraphicsFormat format);
GraphicsFormat GetGraphicsFormatFromMetal(Gpu::PixelFormat format);

uint32_t GetMetalFormatBlockBytes(Gpu::PixelFormat format);
uint32_t GetMetalFormatBlockEdge(Gpu::PixelFormat format); ///< in pixels; 1 for formats without blocks
bool IsMetalFormatFilterable(Gpu::PixelFormat format);
bool IsMetalFormatBlendable(Gpu::PixelFormat format);
bool MetalFormatHasStencil(Gpu::PixelFormat format);
bool IsMetalStencilOnlyFormat(Gpu::PixelFormat format);
/// Whether a texture of one format can have a view of the other.
bool AreMetalFormatsViewCompatible(Gpu::PixelFormat a, Gpu::PixelFormat b);

/// `format` is a VertexFormat's number.
Gpu::VertexFormat GetMetalVertexFormat(uint32_t format, uint32_t dimension);
Gpu::VertexFormat GetMetalVertexFormatForDataType(Gpu::DataType type);
/// The size in bytes, rounded up to a power of two.
uint32_t GetMetalDataTypeSize(Gpu::DataType type, Gpu::VertexFormat* format = nullptr);

/// Fills in what the device can do with each format.
void FillMetalFormatUsage(GraphicsCaps& caps);
