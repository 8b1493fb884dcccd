#pragma once

#include "Runtime/Modules/XRCaptureInterface.h"
#include "Runtime/Modules/XRDeviceInfoInterface.h"
#include "Runtime/Modules/XRSettingsInterface.h"
#include "Runtime/Modules/XRStartupInterface.h"

#include <cstdint>

enum PlayerPauseState : uint32_t;

/// A head-mounted display, as the engine drives it.
class VRDeviceInterface : public XRSettingsInterface,
                          public XRDeviceInfoInterface,
                          public XRStartupInterface,
                          public XRCaptureInterface
{
public:
    /// It shows frames: each one has to be rendered.
    virtual bool HasEyeTexture() = 0;
    /// What it draws into has to be made anew.
    virtual void MarkEyeTexturesDirty() = 0;

    virtual bool AllowsPauseChange(PlayerPauseState current, PlayerPauseState requested) = 0;
    virtual void SetPaused(bool isPaused) = 0;

protected:
    ~VRDeviceInterface() = default;
};
