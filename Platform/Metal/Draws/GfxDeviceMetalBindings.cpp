#include "Platform/Metal/GfxDeviceMetal.h"

// Provisional: none of these does anything yet.

void GfxDeviceMetalBase::SetShadersThreadable(GpuProgram* const (&programs)[kShaderTypeCount],
                                              const GpuProgramParameters* const (&params)[kShaderTypeCount],
                                              const uint8_t* const (&data)[kShaderTypeCount])
{
}

void GfxDeviceMetalBase::SetTextures(ShaderType shaderType, int32_t count, const GfxTextureParam* textures) {}

void GfxDeviceMetalBase::SetShaderPropertiesCopied(const ShaderPropertySheet& properties) {}

void GfxDeviceMetalBase::UpdateConstantBuffer(ConstantBuffer* buffer, const void* data, size_t size) {}

void GfxDeviceMetalBase::SetConstantBuffers(size_t count, ConstantBuffer* const* buffers, const uint64_t* replacements,
                                            uint32_t instancingKey)
{
}

void GfxDeviceMetalBase::SetConstantBufferRanges(size_t count, const uint64_t* keys) {}

void GfxDeviceMetalBase::BindComputeBuffer(Gpu::Stage stage, GfxBufferID buffer, uint32_t packedBinding, bool isWritten)
{
}

void GfxDeviceMetalBase::BeforeDrawCall() {}

void GfxDeviceMetalBase::AfterDrawCallState() {}

void GfxDeviceMetalBase::ApplyDeviceBufferBindings(bool isAccumulated, Gpu::Stage first, Gpu::Stage last) {}

void GfxDeviceMetalBase::ApplyDeviceTextureBindings(bool isAccumulated) {}

void GfxDeviceMetalBase::MarkEncoderStateDirty() {}

void GfxDeviceMetalBase::ResetBindingsForStages(Gpu::Stage first, Gpu::Stage last) {}
