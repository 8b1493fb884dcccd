#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

/// Tells what a head-mounted display does by itself. Any thread may call it.
class XRDeviceInfoInterface
{
public:
    virtual bool HandlesPresent() { return false; } ///< shows the frames
    virtual bool ControlsVSync() { return false; }  ///< tells how fast they follow each other
    virtual float GetRefreshRate() { return 0; }    ///< a second

protected:
    ~XRDeviceInfoInterface() = default;
};
