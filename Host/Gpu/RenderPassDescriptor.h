#pragma once

#include "Host/Gpu/CounterSampleBuffer.h"
#include "Host/Gpu/PipelineState.h"
#include "Host/Gpu/RasterizationRateMap.h"
#include "Host/Gpu/Texture.h"

namespace Host::Gpu
{
enum class LoadAction : uint8_t
{
    DontCare,
    Load,
    Clear
};

enum class StoreAction : uint8_t
{
    DontCare,
    Store,
    MultisampleResolve,
    StoreAndMultisampleResolve,
    Unknown ///< the encoder must be told before it ends
};

/// One target of a render pass. Without a texture there is none.
struct RenderPassAttachment
{
    Ref<Texture> texture;
    uint32_t level = 0;
    uint32_t slice = 0;
    uint32_t depthPlane = 0;
    Ref<Texture> resolveTexture;
    uint32_t resolveLevel = 0;
    uint32_t resolveSlice = 0;
    uint32_t resolveDepthPlane = 0;
    LoadAction loadAction = LoadAction::DontCare;
    StoreAction storeAction = StoreAction::DontCare;
};

struct ColorAttachment : RenderPassAttachment
{
    std::array<double, 4> clearColor = {0, 0, 0, 1};
};

struct DepthAttachment : RenderPassAttachment
{
    double clearDepth = 1;
};

struct StencilAttachment : RenderPassAttachment
{
    uint32_t clearStencil = 0;
};

/// The targets that a render encoder draws into, and what becomes of them before and after.
struct RenderPassDescriptor
{
    std::array<ColorAttachment, kMaxColorAttachments> colorAttachments;
    DepthAttachment depthAttachment;
    StencilAttachment stencilAttachment;
    uint32_t renderTargetArrayLength = 0; ///< slices that vertex shaders may choose from; 0: they may not
    Ref<RasterizationRateMap> rasterizationRateMap;
    Ref<CounterSampleBuffer> sampleBuffer;
};
} // namespace Host::Gpu
