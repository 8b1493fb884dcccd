#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstdint>

/// What the engine asks of the UI canvases.
class UIRenderingInterface
{
public:
    virtual bool HasContentForDisplay(int32_t display) = 0;

protected:
    ~UIRenderingInterface() = default;
};
