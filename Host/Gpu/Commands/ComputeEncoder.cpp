/*
 * Records compute work: pipeline, bindings and dispatches become commands that change or use a
 * GpuState when the GPU runs them. The encoder also keeps the current pipeline itself, because the
 * size of a threadgroup is checked while encoding, long before that state exists. A pipeline must
 * therefore be set before the first dispatch.
 */
#include "Host/Gpu/Commands/Encoders.h"
#include "Host/Gpu/Raster/Rasterizer.h"

#include <cstring>

namespace Host::Gpu
{
namespace
{
class SoftwareComputeEncoder final : public SoftwareShaderEncoder<ComputeCommandEncoder>
{
public:
    explicit SoftwareComputeEncoder(SoftwareCommandBuffer& commandBuffer) : SoftwareShaderEncoder(commandBuffer)
    {
        // The first command of each compute encoder clears the state, so nothing that an earlier
        // encoder bound or set is seen by this one.
        Record([](GpuState& gpu) { gpu = GpuState(); });
    }

    void SetComputePipelineState(ComputePipelineState* state) override
    {
        if (!Note("SetComputePipelineState", state))
            return;
        // Remembered for CheckThreads, and held because both this pointer and the command's are
        // plain ones.
        Hold(m_Pipeline = state);
        Record([=](GpuState& gpu) { gpu.computePipeline = state; });
    }

    void SetStageInRegion(const Region& region) override
    {
        if (Note("SetStageInRegion", region.origin, region.size))
            Record([=](GpuState& gpu) { gpu.stageInRegion = region; });
    }

    void DispatchThreadgroups(const Extent& threadgroups, const Extent& threadsPerThreadgroup) override
    {
        if (Note("DispatchThreadgroups", threadgroups, threadsPerThreadgroup) && CheckThreads(threadsPerThreadgroup))
            Record([=](GpuState& gpu) { Dispatch(gpu, threadgroups, threadsPerThreadgroup); });
    }

    void DispatchThreadgroupsIndirect(Buffer* indirectBuffer, uint64_t indirectBufferOffset,
                                      const Extent& threadsPerThreadgroup) override
    {
        // The 12 bytes are three 32-bit counts: width, height and depth.
        if (!Note("DispatchThreadgroupsIndirect", indirectBuffer, indirectBufferOffset, threadsPerThreadgroup) ||
            !CheckThreads(threadsPerThreadgroup) ||
            !CheckRange("DispatchThreadgroupsIndirect", indirectBuffer, indirectBufferOffset, 12))
            return;
        Hold(indirectBuffer);
        const auto* words = static_cast<SoftwareBuffer*>(indirectBuffer)->GetGpuData() + indirectBufferOffset;
        Record(
            [=](GpuState& gpu)
            {
                Extent threadgroups;
                // The counts are read only now, so that work which runs before this command can
                // write them. Copying the bytes also spares the offset any demand for alignment.
                memcpy(&threadgroups, words, sizeof threadgroups);
                Dispatch(gpu, threadgroups, threadsPerThreadgroup);
            });
    }

    void MemoryBarrier(std::span<Resource* const> resources) override { Note("MemoryBarrier", resources.size()); }
    void WaitForFence(Fence* fence) override { Note("WaitForFence", fence); }
    void UpdateFence(Fence* fence) override { Note("UpdateFence", fence); }

private:
    bool CheckThreads(const Extent& threads) const
    {
        // Widening the first factor makes the whole product 64 bits wide. In 32 bits, 65536 x
        // 65536 x 1 would wrap to 0. A group of 8 x 8 x 1 counts as 64, and a 0 in any direction
        // makes the count 0, which is refused.
        const uint64_t count = uint64_t(threads.width) * threads.height * threads.depth;
        // Must be tested first, as the next condition asks the pipeline for its limit.
        if (!m_Pipeline)
            Fault("the encoder \"%s\" dispatches without a pipeline", label.c_str());
        else if (!count || count > m_Pipeline->GetMaxTotalThreadsPerThreadgroup())
            Fault("DispatchThreadgroups: %lu threads a group, where the pipeline \"%s\" allows 1 to %u", count,
                  m_Pipeline->GetDescriptor().label.c_str(), m_Pipeline->GetMaxTotalThreadsPerThreadgroup());
        else
            return true;
        return false;
    }

    const ComputePipelineState* m_Pipeline = nullptr; // kept alive by the work that uses it
};
} // namespace

Ref<ComputeCommandEncoder> MakeComputeEncoder(SoftwareCommandBuffer& commandBuffer)
{
    return new SoftwareComputeEncoder(commandBuffer);
}
} // namespace Host::Gpu
