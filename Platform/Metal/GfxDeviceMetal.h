#pragma once

#include "Runtime/Core/DynamicArray.h"

class GfxThreadableDevice;
class GpuProgram;
struct GpuProgramCreationRecord;
struct RenderSurfaceBase;

// Provisional: there is no Metal device yet.

/// Null on a machine without Metal. Fills in GetGraphicsCaps() as well.
inline GfxThreadableDevice* CreateMetalGfxDevice()
{
    return nullptr;
}

/// The surfaces of a display's window. Without one these stay as they are.
inline void GetMetalDisplayRenderingBuffers(int32_t display, RenderSurfaceBase*& color, RenderSurfaceBase*& depth) {}

/// A vertex or fragment program for this device.
inline GpuProgram* CreateGpuProgramMetal(uint32_t programType, const dynamic_array<uint8_t>& code,
                                         GpuProgramCreationRecord& output)
{
    return nullptr;
}
