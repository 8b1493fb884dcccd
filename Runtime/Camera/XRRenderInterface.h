#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

/// The XR display, for the render loops.
class XRRenderInterface
{
public:
    /// Whether there is a display that shows the frames.
    virtual bool IsActive() const = 0;

protected:
    ~XRRenderInterface() = default;
};
