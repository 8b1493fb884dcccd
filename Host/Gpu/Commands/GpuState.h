#pragma once

#include "Host/Gpu/Memory/SoftwareTexture.h"
#include "Host/Gpu/RenderCommandEncoder.h"

namespace Host::Gpu
{
constexpr uint32_t kMaxTextureBindings = 64;
constexpr uint32_t kMaxSamplerBindings = 32;

/// The resources that a stage's shader sees.
struct Bindings
{
    struct BufferPlace
    {
        SoftwareBuffer* buffer;
        uint64_t offset;
    };
    std::array<BufferPlace, kMaxBufferBindings> buffers;
    std::array<SoftwareTexture*, kMaxTextureBindings> textures;
    std::array<SamplerState*, kMaxSamplerBindings> samplers;
};

/// Everything that the present encoder has told the GPU so far. Only the queue's thread has one.
struct GpuState
{
    std::array<Bindings, 3> bindings = {}; ///< by Stage

    ComputePipelineState* computePipeline = nullptr;
    Region stageInRegion;

    const RenderPassDescriptor* pass = nullptr;
    RenderPipelineState* renderPipeline = nullptr;
    DepthStencilState* depthStencil = nullptr;
    uint32_t stencilReference = 0;
    Viewport viewport;
    ScissorRect scissor;
    CullMode cullMode = CullMode::None;
    Winding frontFacingWinding = Winding::Clockwise;
    float depthBias = 0;
    float depthSlopeScale = 0;
    float depthBiasClamp = 0;
    DepthClipMode depthClipMode = DepthClipMode::Clip;
    TriangleFillMode fillMode = TriangleFillMode::Fill;

    Bindings::BufferPlace tessellationFactors = {};
    uint64_t tessellationInstanceStride = 0;
    float tessellationFactorScale = 1;
};
} // namespace Host::Gpu
