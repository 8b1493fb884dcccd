#pragma once

#include "Runtime/GfxDevice/GfxDeviceType.h"

class GfxDevice;

// The way to the graphics device. Each thread has its own: the main thread the main device, the render thread the real
// one behind it, a graphics job the one it records into, and other threads none.

/// Returns null, with an error, when the thread has none.
GfxDevice* GetGfxDevice();
/// The thread's device, or else the main one. Null when there are no graphics.
GfxDevice* GetUncheckedGfxDevice();
bool IsGfxDevice();

/// The device that carries out the commands.
GfxDevice* GetRealGfxDevice();
bool IsRealGfxDeviceThread();

/// Returns kGfxDeviceNull when there is no device.
GfxDeviceType GetGfxDeviceRendererType();

/// Stays the same once there is a device.
extern GfxThreadingMode g_GfxThreadingMode;
/// Whether the device itself takes the work of several threads.
bool AreNativeGraphicsJobsActive();

// Only the device code itself uses these.
GfxDevice* GetGfxDeviceThreadLocal();
void SetGfxDeviceThreadLocal(GfxDevice* device);
void SetGfxDevice(GfxDevice* device);
void SetRealGfxDevice(GfxDevice* device);
