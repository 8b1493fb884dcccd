#pragma once

#include <cstdint>

/// The graphics interfaces that devices are built on. Stored data names them by number; those without a device here
/// only occur in data.
enum GfxDeviceType : uint32_t
{
    kGfxDeviceDirect3D11 = 2,
    kGfxDeviceNull = 4,
    kGfxDeviceOpenGLES2 = 8,
    kGfxDeviceOpenGLES3 = 11,
    kGfxDeviceMetal = 16,
    kGfxDeviceOpenGLCore = 17,
    kGfxDeviceDirect3D12 = 18,
    kGfxDeviceVulkan = 21,
    kGfxDeviceNVN = 22,
    kGfxDeviceTypeCount = 28,
    kGfxDeviceNone = 0xFFFFFFFF ///< as is everything from kGfxDeviceTypeCount on
};

/// Returns an empty text for numbers that never had a device.
const char* GetGfxDeviceTypeName(GfxDeviceType type);

/// The threads that run the calls of the main thread's device.
enum GfxThreadingMode : uint32_t
{
    kGfxThreadingModeDirect,      ///< the device itself is the main thread's
    kGfxThreadingModeNonThreaded, ///< a client in front of the device passes the calls on at once
    kGfxThreadingModeThreaded,    ///< the client records them for a render thread
    kGfxThreadingModeLegacyJobs,  ///< job threads record calls as well
    kGfxThreadingModeNativeJobs   ///< and the device carries out what they record in parallel
};

/// When the main thread waits for the frame's graphics jobs.
enum GraphicsJobsSyncPoint : uint32_t
{
    kGraphicsJobsSyncEndOfFrame,
    kGraphicsJobsSyncAfterScriptUpdate,
    kGraphicsJobsSyncAfterScriptLateUpdate,
    kGraphicsJobsSyncWaitForPresent,
    kGraphicsJobsSyncAlways ///< for EndGraphicsJobs alone
};
