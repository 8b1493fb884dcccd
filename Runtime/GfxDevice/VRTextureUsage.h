#pragma once

#include <cstdint>

/// The eyes of a head-mounted display for which a texture is drawn. Scripts use the numbers.
enum VRTextureUsage : uint32_t
{
    kVRUsageNone,
    kVRUsageOneEye,
    kVRUsageTwoEyes,       ///< both at once
    kVRUsageDeviceSpecific ///< as the display has its own: see StereoView::hasBothEyesInOneTexture
};
