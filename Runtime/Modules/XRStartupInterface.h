#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

/// A head-mounted display that shows the splash screen itself.
class XRStartupInterface
{
public:
    virtual bool HandlesSplashScreen() = 0;
    /// Later it calls PlayerLoadFirstScene.
    virtual void BeginSplashScreen() = 0;

protected:
    ~XRStartupInterface() = default;
};
