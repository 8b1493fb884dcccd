#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"

/// With the function's name. The threads are those of a threadgroup.
Gpu::ComputePipelineDescriptor MakeComputePipelineDescriptor(Gpu::Function& function, uint32_t threadCount);

/// Null when the GPU refuses, which the log tells.
Gpu::Ref<Gpu::ComputePipelineState> CreateComputePipelineState(const Gpu::ComputePipelineDescriptor& descriptor);
