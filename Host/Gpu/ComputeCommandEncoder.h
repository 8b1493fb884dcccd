#pragma once

#include "Host/Gpu/CommandEncoder.h"

namespace Host::Gpu
{
/// Runs kernels: one after the other, each with as many threads as it is told.
///
///     encoder->SetComputePipelineState(pipeline);
///     encoder->SetBuffer(Stage::Compute, numbers, 0, 0);
///     encoder->DispatchThreadgroups({16, 1, 1}, {64, 1, 1});
///     encoder->EndEncoding();
class ComputeCommandEncoder : public ShaderCommandEncoder
{
public:
    virtual void SetComputePipelineState(ComputePipelineState* state) = 0;
    /// Chooses the elements that the threads read from the buffers of the pipeline's stage input.
    virtual void SetStageInRegion(const Region& region) = 0;

    virtual void DispatchThreadgroups(const Extent& threadgroups, const Extent& threadsPerThreadgroup) = 0;
    /// Reads the number of threadgroups from the buffer, as three words.
    virtual void DispatchThreadgroupsIndirect(Buffer* indirectBuffer, uint64_t indirectBufferOffset,
                                              const Extent& threadsPerThreadgroup) = 0;

    /// Lets all kernels that follow see what was written into these resources.
    virtual void MemoryBarrier(std::span<Resource* const> resources) = 0;

    virtual void WaitForFence(Fence* fence) = 0;
    virtual void UpdateFence(Fence* fence) = 0;
};
} // namespace Host::Gpu
