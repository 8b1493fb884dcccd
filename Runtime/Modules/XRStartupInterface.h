#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

/// A head-mounted display that shows the splash screen itself.
class XRStartupInterface
{
public:
    virtual bool HandlesSplashScreen() { return false; }
    /// Later it calls PlayerLoadFirstScene.
    virtual void BeginSplashScreen() {}
    virtual void UpdateSplashScreen() {}

protected:
    ~XRStartupInterface() = default;
};
