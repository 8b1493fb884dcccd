#pragma once

#include "Runtime/GfxDevice/NullGfxDevice.h"

// Provisional: there is no OpenGL device yet. The null device takes its place, and says so in the log.

/// For OpenGL ES 2, ES 3 or Core. Null when the machine has no such context. Fills in GetGraphicsCaps() as well.
inline GfxThreadableDevice* CreateGLESGfxDevice(GfxDeviceType type)
{
    return CreateNullGfxDevice();
}

/// All stages of a shader, linked for this device.
inline GpuProgram* CreateGpuProgramGLES(const dynamic_array<uint8_t>& source, GpuProgramCreationRecord& output)
{
    return nullptr;
}
