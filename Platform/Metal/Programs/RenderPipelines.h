#pragma once

#include "Host/Gpu/RenderCommandEncoder.h"
#include "Platform/Metal/Programs/MetalPipelineCache.h"
#include "Runtime/GfxDevice/GfxDrawTypes.h"
#include "Runtime/GfxDevice/GfxStates.h"

#include <algorithm>

// Values on which render pipelines and the draws with them must agree.

/// The binding after those of the vertex streams. Its buffer has the values of channels that a mesh lacks, the same for
/// all vertices.
inline uint32_t GetMissingStreamBinding(uint32_t vertexBufferBase)
{
    return std::min(vertexBufferBase + MetalPipelineKey::kMostStreams, Gpu::kMaxBufferBindings - 1);
}

// Programs with kProgramFlagSplitHullKernels have these bindings for what the tessellation kernels write.
constexpr uint32_t kSplitControlPointBinding = 21;
constexpr uint32_t kSplitPatchBinding = 22;
constexpr uint32_t kSplitFactorBinding = 23;

/// Tessellation factors of a patch, which are 16-bit floats.
constexpr uint32_t kTriangleFactorBytes = 8;
constexpr uint32_t kQuadFactorBytes = 12;

/// Quads have been turned into triangles before.
Gpu::PrimitiveType GetMetalPrimitiveType(GfxPrimitiveType topology);
Gpu::PrimitiveTopologyClass GetTopologyClass(GfxPrimitiveType topology);

/// Returns the blending that counts for a target.
const GfxBlendTarget& GetBlendTarget(const GfxBlendState& state, uint32_t target);
/// Whether blending needs what is in the target already.
bool IsBlending(const GfxBlendTarget& target);
