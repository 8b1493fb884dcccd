#include "Platform/Metal/GfxDeviceMetal.h"

// Provisional: none of these does anything yet.

ComputeProgramHandle GfxDeviceMetal::CreateComputeProgram(const void* code, size_t size, const char* name)
{
    return {};
}

void GfxDeviceMetal::DestroyComputeProgram(ComputeProgramHandle& program) {}

void GfxDeviceMetal::UpdateComputeConstantBuffers(uint32_t count, ConstantBuffer* const* buffers, uint32_t dirtyMask,
                                                  size_t dataSize, const void* data, const uint32_t* sizes,
                                                  const uint32_t* offsets, const int32_t* bindings)
{
}

void GfxDeviceMetal::UpdateComputeResources(const ComputeResourceBindings& bindings) {}

void GfxDeviceMetal::PrepareComputeProgram(ComputeProgramHandle program) {}

void GfxDeviceMetal::DispatchComputeProgram(ComputeProgramHandle program, uint32_t x, uint32_t y, uint32_t z) {}

void GfxDeviceMetal::DispatchComputeProgramIndirect(ComputeProgramHandle program, GfxBufferID arguments,
                                                    uint32_t offset)
{
}
