#pragma once

#include "Runtime/Core/String.h"

// Properties of the machine, in the form that scripts and reports want. Those that it does not tell have fixed values.
// Any thread may ask.

float GetBatteryLevel(); ///< 0 to 1; -1 without a battery

enum BatteryStatus : int32_t
{
    kBatteryUnknown = 0, ///< or there is none
    kBatteryCharging = 1,
    kBatteryDischarging = 2,
    kBatteryNotCharging = 3, ///< although it could
    kBatteryFull = 4,
};
BatteryStatus GetBatteryStatus();

core::string GetOperatingSystem();
int32_t GetOperatingSystemVersionNumber(); ///< two digits for each part: 10.15.7 is 101507
/// Versions of macOS that the engine tells apart.
enum MacVersion : int32_t
{
    kMacSierra = 101200,
    kMacHighSierra = 101300,
    kMacMojave = 101400,
    kMacCatalina = 101500,
    kMacBigSur = 110000
};

core::string GetProcessorType();    ///< as its maker calls it, or "Unknown"
int32_t GetProcessorFrequencyMHz(); ///< 0: unknown
int32_t GetProcessorCount();

uint64_t GetPhysicalMemoryMB();
uint64_t GetUsedSystemMemoryMB();       ///< by all processes
uint64_t GetProcessPhysicalFootprint(); ///< in bytes

/// The memory of the graphics card whose name has most in common with the renderer's.
int32_t GetGraphicsMemoryMB(core::string_ref renderer);

// Returns an empty text when it is unknown.
core::string GetDeviceUniqueIdentifier();
core::string GetDeviceName();
core::string GetDeviceModel();
