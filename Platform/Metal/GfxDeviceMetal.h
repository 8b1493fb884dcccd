#pragma once

#include "Runtime/Core/DynamicArray.h"

class GfxThreadableDevice;
class GpuProgram;
struct GpuProgramCreationRecord;

// Provisional: there is no Metal device yet.

/// Null on a machine without Metal. Fills in GetGraphicsCaps() as well.
inline GfxThreadableDevice* CreateMetalGfxDevice()
{
    return nullptr;
}

/// A vertex or fragment program for this device.
inline GpuProgram* CreateGpuProgramMetal(uint32_t programType, const dynamic_array<uint8_t>& code,
                                         GpuProgramCreationRecord& output)
{
    return nullptr;
}
