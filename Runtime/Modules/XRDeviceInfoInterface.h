#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

/// What a head-mounted display does by itself.
class XRDeviceInfoInterface
{
public:
    virtual bool HandlesPresent() = 0; ///< shows the frames
    virtual bool ControlsVSync() = 0;  ///< tells how fast they follow each other

protected:
    ~XRDeviceInfoInterface() = default;
};
