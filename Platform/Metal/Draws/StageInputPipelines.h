#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Platform/Metal/Programs/StateObjectCache.h"

class GpuProgramMetal;
class VertexDeclaration;

/// Identifies the pipeline of a kernel that reads vertices, one for each thread.
struct StageInputPipelineKey
{
    Gpu::Function* function = nullptr;
    GpuProgramMetal* vertexProgram = nullptr; ///< knows what is read of each vertex. Null: nothing
    const VertexDeclaration* declaration = nullptr;
    uint32_t programNumber = 0; ///< since a later program may lie where this one did
    uint16_t threadCount = 0;   ///< of a threadgroup
    uint8_t indexSize = 0;      ///< 0: the vertices as they follow each other
    uint8_t firstBinding = 0;   ///< of the streams. The indices have the one before.
    uint8_t strides[8] = {};    ///< as in MetalPipelineKey
};
static_assert(sizeof(StageInputPipelineKey) == 40);

/// Holds nulls, too, so that nobody tries in vain a second time.
using StageInputPipelineCache = StateObjectCache<StageInputPipelineKey, Gpu::Ref<Gpu::ComputePipelineState>>;

/// Returns null when the GPU refuses, which the log tells.
Gpu::Ref<Gpu::ComputePipelineState> CreateStageInputPipeline(const StageInputPipelineKey& key);
