#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Platform/Metal/Programs/StateObjectCache.h"

class GpuProgramMetal;
class VertexDeclaration;

/// Identifies the pipeline of a kernel that reads vertices, one for each thread.
struct StageInputPipelineKey
{
    Gpu::Function* function = nullptr;
    GpuProgramMetal* vertexProgram = nullptr; ///< tells what is read of each vertex; null: nothing
    const VertexDeclaration* declaration = nullptr;
    uint32_t programNumber = 0; ///< since a later program may get the same address
    uint16_t threadCount = 0;   ///< of a threadgroup
    uint8_t indexSize = 0;      ///< 0: there are no indices
    uint8_t firstBinding = 0;   ///< of the vertex streams. The indices have the binding before it.
    uint8_t strides[8] = {};    ///< as in MetalPipelineKey
};
static_assert(sizeof(StageInputPipelineKey) == 40);

/// Keeps failures as null, so that they aren't tried again.
using StageInputPipelineCache = StateObjectCache<StageInputPipelineKey, Gpu::Ref<Gpu::ComputePipelineState>>;

/// Returns null when the GPU refuses, which the log tells.
Gpu::Ref<Gpu::ComputePipelineState> CreateStageInputPipeline(const StageInputPipelineKey& key);
