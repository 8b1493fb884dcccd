#pragma once

#include "Platform/Metal/GpuProgramMetal.h"

/// A kernel, from a compute shader's data.
class ComputeProgramMetal final : public ComputeProgram
{
public:
    /// Returns null when the program can't run on this device. The log tells why, unless the device has no kernels at
    /// all.
    static ComputeProgramMetal* Create(const void* code, size_t size, const char* name);

    Gpu::ComputePipelineState* GetPipeline() const { return m_Pipeline; }
    const Gpu::Extent& GetThreadsPerThreadgroup() const { return m_Threads; }
    /// A binding together with that of the buffer's counter, if it has one: see GfxDeviceMetalBase::BindComputeBuffer.
    uint32_t PackBinding(uint32_t binding) const
    {
        return binding < m_Counters.size() ? binding | m_Counters[binding] << 16 : binding;
    }

private:
    Gpu::Ref<Gpu::ComputePipelineState> m_Pipeline;
    Gpu::Extent m_Threads;
    MetalCounterTable m_Counters = {};
};
