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
    /// The threads' elements of the buffers that the pipeline's stage input describes.
    virtual void SetStageInRegion(const Region& region) = 0;

    virtual void DispatchThreadgroups(const Extent& threadgroups, const Extent& threadsPerThreadgroup) = 0;
    /// The buffer has three words: the threadgroups.
    virtual void DispatchThreadgroupsIndirect(Buffer* indirectBuffer, uint64_t indirectBufferOffset,
                                              const Extent& threadsPerThreadgroup) = 0;

    /// Kernels that follow see everything that was written there.
    virtual void MemoryBarrier(std::span<Resource* const> resources) = 0;

    virtual void WaitForFence(Fence* fence) = 0;
    virtual void UpdateFence(Fence* fence) = 0;
};
} // namespace Host::Gpu
