#pragma once

#include "Platform/Metal/Programs/MetalPipelineCache.h"
#include "Runtime/GfxDevice/GfxDrawTypes.h"

/// Describes a draw. Its vertices come from buffers; when there are none, the shader makes them itself.
struct DrawArgumentsMetal
{
    static constexpr uint32_t kMostStreams = MetalPipelineKey::kMostStreams;

    DrawArgumentsMetal() = default;
    /// An index size of 0 is the buffer's own. Null strides are the streams' own.
    DrawArgumentsMetal(GfxBuffer* indexBuffer, uint32_t indexSize, GfxBuffer* const* streams, const uint32_t* strides,
                       uint32_t streamCount, const VertexDeclaration* declaration);

    uint32_t GetStride(uint32_t stream) const;

    const VertexDeclaration* declaration = nullptr;
    GfxBuffer* indexBuffer = nullptr; ///< null: draws the vertices in their order
    uint32_t indexSize = 0;
    GfxBuffer* const* streams = nullptr;
    const uint32_t* strides = nullptr;
    uint32_t streamCount = 0;
    const DrawBuffersRange* ranges = nullptr;
    uint32_t rangeCount = 0;
};
