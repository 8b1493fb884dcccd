#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"

/// Describes a pipeline that has the function's name. `threadCount` is the number of threads in a threadgroup.
Gpu::ComputePipelineDescriptor MakeComputePipelineDescriptor(Gpu::Function& function, uint32_t threadCount);

/// Returns null when the GPU refuses, which the log tells.
Gpu::Ref<Gpu::ComputePipelineState> CreateComputePipelineState(const Gpu::ComputePipelineDescriptor& descriptor);
