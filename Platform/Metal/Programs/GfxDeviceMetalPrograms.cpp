#include "Platform/Metal/GfxDeviceMetal.h"

// Provisional: none of these does anything yet.

const DeviceBlendState* GfxDeviceMetalBase::CreateBlendState(const GfxBlendState& state)
{
    return {};
}

const DeviceDepthState* GfxDeviceMetalBase::CreateDepthState(const GfxDepthState& state)
{
    return {};
}

const DeviceStencilState* GfxDeviceMetalBase::CreateStencilState(const GfxStencilState& state)
{
    return {};
}

const DeviceRasterState* GfxDeviceMetalBase::CreateRasterState(const GfxRasterState& state)
{
    return {};
}

void GfxDeviceMetalBase::SetBlendState(const DeviceBlendState* state) {}

void GfxDeviceMetalBase::SetRasterState(const DeviceRasterState* state) {}

void GfxDeviceMetalBase::SetDepthState(const DeviceDepthState* state) {}

void GfxDeviceMetalBase::SetStencilState(const DeviceStencilState* state, int32_t stencilRef) {}

void GfxDeviceMetalBase::CreateGpuProgramParams(const GpuProgramWarmupRecord& record) {}

bool GfxDeviceMetalBase::IsShaderActive(ShaderType type)
{
    return {};
}

void GfxDeviceMetalBase::DestroySubProgram(SharedObject* subProgram) {}

void GfxDeviceMetalBase::DestroyGpuProgram(GpuProgram* program) {}

void GfxDeviceMetal::SetGpuProgramName(GpuProgram* program, const char* name) {}
