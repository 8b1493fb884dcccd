#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

/// A head-mounted display that shows the splash screen itself.
class XRStartupInterface
{
public:
    virtual bool HandlesSplashScreen() { return false; }
    /// Shows the splash screen. When it is over, the display calls PlayerLoadFirstScene.
    virtual void BeginSplashScreen() {}
    virtual void UpdateSplashScreen() {}

protected:
    ~XRStartupInterface() = default;
};
