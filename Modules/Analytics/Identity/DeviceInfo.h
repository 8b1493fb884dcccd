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
/// The places of all bits are fixed: the servers read them.
struct DeviceInfo
{
    // The machine
    core::string model;
    core::string deviceName;
    core::string cpu;
    uint32_t cpuCount = 0;
    uint32_t cpuFrequency = 0; ///< in MHz
    uint32_t ram = 0;          ///< in MB
    uint32_t vram = 0;
    core::string screen;        ///< "1920 x 1080": the main display
    core::string appResolution; ///< the same of the window
    uint32_t dpi = 0;
    core::string language; ///< such as "de"
    uint32_t sensors = 0;
    uint32_t flags = 0; ///< mostly what the processor can do

    // The game
    core::string appName;
    core::string buildVersion; ///< of the engine that built its data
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

/// Main thread.
DeviceInfo GatherDeviceInfo();

/// The bundle's identifier, else the company and the product.
core::string GetAnalyticsAppName();
core::string GetActiveVRDeviceName();
core::string GetActiveVRDeviceModel();

/// The engine's version, "_" and the revision of its sources.
core::string GetEngineFullVersion();
