#pragma once

#include "Runtime/Camera/StereoGlobalsState.h"

class GfxDeviceMetalBase;

/// What the device does for rendering in stereo, and for all draws out of vertex buffers: without stereo there is one
/// eye that sees them.
// Provisional: nothing is drawn yet.
class StereoWriterMetal final : public StereoGlobalsWriter
{
public:
    explicit StereoWriterMetal(GfxDeviceMetalBase& device) : m_Device(device) {}

private:
    [[maybe_unused]] GfxDeviceMetalBase& m_Device;
};
