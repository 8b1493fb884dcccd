#pragma once

#include "Runtime/Core/String.h"

// The platform that the player was built for. Scripts know platforms and languages by numbers; the engine's services
// know them by names.

constexpr int32_t GetRuntimePlatform()
{
    return 1;
}
core::string GetRuntimePlatformName();
/// Returns "Unknown" for a number that no platform has.
core::string RuntimePlatformName(int32_t platform);

/// A code such as "de". Empty for a number that no language has.
core::string SystemLanguageCode(int32_t language);

constexpr int32_t GetOperatingSystemFamily()
{
    return 1;
}
constexpr bool SupportsAccelerometer()
{
    return false;
}
constexpr bool SupportsLocationService()
{
    return false;
}
constexpr bool SupportsVibration()
{
    return false;
}
bool SupportsAudio();
