#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

/// What scripts and the engine may know of a head-mounted display.
class XRSettingsInterface
{
public:
    virtual bool IsDeviceActive() = 0;
    /// The game goes on while the application is inactive.
    virtual bool ShouldRunInBackground() = 0;
    virtual float GetStereoSeparation() { return 0.022F; } ///< between the eyes

protected:
    ~XRSettingsInterface() = default;
};
