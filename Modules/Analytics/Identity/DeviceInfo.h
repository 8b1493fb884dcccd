#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/GfxDevice/HardwareReport.h"

#include <cstdint>

/// What the statistics and the crash reports tell of the machine, the game and the graphics device. What is unknown is
/// empty or 0.
///
///     const DeviceInfo info = GatherDeviceInfo();
///
/// The servers read the flags: their bits are fixed.
struct DeviceInfo
{
    // These describe the machine.
    core::string model;
    core::string deviceName;
    core::string cpu;
    uint32_t cpuCount = 0;
    uint32_t cpuFrequency = 0; ///< in MHz
    uint32_t ram = 0;          ///< in MB
    uint32_t vram = 0;
    core::string screen;        ///< the size of the main display, such as "1920 x 1080"
    core::string appResolution; ///< the size of the window, in the same form
    uint32_t dpi = 0;
    core::string language; ///< such as "de"
    uint32_t sensors = 0;
    uint32_t flags = 0; ///< tells mostly what the processor can do

    // These describe the game.
    core::string appName;
    core::string buildVersion; ///< the version of the engine that built its data
    dynamic_array<core::string> vrDevices;

    // The graphics device. All limits are in GraphicsCaps.
    core::string gfxVersion; ///< without the driver's, which has a text of its own
    uint32_t gfxShaderLevel = 0;
    uint32_t gfxApi = 0; ///< a GfxDeviceType; 0 without a device
    uint32_t gfxTextureFormats = 0;
    uint32_t gfxRenderTargetFormats = 0;
    uint32_t gfxFlags = 0;
    uint32_t gfxFlags2 = 0;
    uint32_t gfxTextureFlags = 0;
    uint32_t gfxBugFlags = 0;
    dynamic_array<HardwareReportField> gfxDetails; ///< what only one kind of device knows
};

/// Gathers all of it. Main thread only.
DeviceInfo GatherDeviceInfo();

/// Returns the bundle's identifier, or else the company and the product.
core::string GetAnalyticsAppName();
core::string GetActiveVRDeviceName();
core::string GetActiveVRDeviceModel();

/// Returns the engine's version, "_" and the revision of its sources.
core::string GetEngineFullVersion();
