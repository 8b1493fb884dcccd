#include "Platform/OpenGL/GfxDeviceGLES.h"

#include "Runtime/GfxDevice/NullGfxDevice.h"

// Provisional: the device cannot be made yet. The null device takes its place, and says so in the log.
GfxThreadableDevice* CreateGLESGfxDevice(GfxDeviceType type)
{
    return CreateNullGfxDevice();
}
