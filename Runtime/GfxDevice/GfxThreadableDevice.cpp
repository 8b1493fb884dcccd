#include "Runtime/GfxDevice/GfxThreadableDevice.h"

#include "Runtime/Logging/LogEntry.h"

void GfxThreadableDevice::SetGeometryRayTracingShaderMainThread()
{
    LogError("Don't call SetGeometryRayTracingShaderMainThread on threadable device! Use GraphicsHelper instead");
}

void GfxThreadableDevice::SetShadersMainThread(const GpuProgram* const (&)[kShaderTypeCount],
                                               const GpuProgramParameters* const (&)[kShaderTypeCount],
                                               const ShaderPropertySheet*, const ShaderPropertySheet*)
{
    LogError("Don't call SetShadersMainThread on threadable device! Use GraphicsHelper instead");
}
