/*
 * Describes compute pipelines and has the Metal device build them, reporting the errors it
 * returns.
 */
#include "Platform/Metal/Programs/ComputePipelines.h"

#include "Platform/Metal/Programs/MetalLibrary.h"
#include "Runtime/System/SystemInfo.h"

Gpu::ComputePipelineDescriptor MakeComputePipelineDescriptor(Gpu::Function& function, uint32_t threadCount)
{
    // Systems before Mojave don't know this limit, so they get 0, which is Metal's default and
    // states no limit.
    const bool hasLimit = GetOperatingSystemVersionNumber() >= kMacMojave;
    return {.label = function.label,
            .computeFunction = &function,
            .maxTotalThreadsPerThreadgroup = hasLimit ? threadCount : 0};
}

Gpu::Ref<Gpu::ComputePipelineState> CreateComputePipelineState(const Gpu::ComputePipelineDescriptor& descriptor)
{
    std::optional<Gpu::Error> error;
    Gpu::Ref<Gpu::ComputePipelineState> pipeline = GetMetalDevice()->NewComputePipelineState(descriptor, error);
    if (error)
        ReportMetalError("compute pipeline state", *error);
    return pipeline;
}
