#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstdint>

/// What the engine asks of the UI canvases.
class UIRenderingInterface
{
public:
    virtual bool HasContentForDisplay(int32_t display) = 0;
    /// Canvases that stand among other things are drawn by the display's cameras once more: for another eye.
    virtual void EmitGeometryForDisplay(int32_t display) = 0;

protected:
    ~UIRenderingInterface() = default;
};
