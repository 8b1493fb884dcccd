/*
 * Sets shaders on the calling thread, with their values prepared on the spot. SetShadersMainThread
 * joins the two property sheets with the device's builtin values, SetShaders turns them into one
 * image for each stage, and SetShadersThreadable takes the images.
 */
#include "Runtime/GfxDevice/GfxThreadableDevice.h"

#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/Logging/LogEntry.h"

void GfxThreadableDevice::SetGeometryRayTracingShaderMainThread()
{
    LogError("Don't call SetGeometryRayTracingShaderMainThread on threadable device! Use GraphicsHelper instead");
}

void GfxThreadableDevice::SetShadersMainThread(const GpuProgram* const (&programs)[kShaderTypeCount],
                                               const GpuProgramParameters* const (&params)[kShaderTypeCount],
                                               const ShaderPropertySheet* properties,
                                               const ShaderPropertySheet* globalProperties)
{
    SetShaders(programs, params, {properties, globalProperties, &m_BuiltinParams, this});
}

void GfxThreadableDevice::SetShaders(const GpuProgram* const (&programs)[kShaderTypeCount],
                                     const GpuProgramParameters* const (&params)[kShaderTypeCount],
                                     const PropertyValueSources& sources)
{
    // The sizes are upper bounds, so a single allocation holds the images of all stages one behind
    // the other, and doesn't move while `images` points into it.
    size_t size = 0;
    for (uint32_t type = 0; type < kShaderTypeCount; ++type)
        size += programs[type] ? params[type]->GetImageSize() : 0;
    dynamic_array<uint8_t> memory(kMemTempAlloc);
    memory.resize_uninitialized(size);

    GpuProgram* ownPrograms[kShaderTypeCount] = {};
    const uint8_t* images[kShaderTypeCount] = {};
    uint8_t* place = memory.data();
    for (uint32_t type = 0; type < kShaderTypeCount; ++type)
    {
        if (!programs[type])
            continue;
        ownPrograms[type] = const_cast<GpuProgram*>(programs[type]);
        images[type] = place;
        place = params[type]->PrepareValues(sources, place);
    }
    // The images lie in temporary memory that ends with this call, so the device must have read or
    // copied them when it returns.
    SetShadersThreadable(ownPrograms, params, images);
    ResetTransformChangedFlags();
}
