#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

/// What the engine asks of fonts and texts.
class TextRenderingModuleInterface
{
public:
    virtual void ClearCachedTexts() = 0;

protected:
    ~TextRenderingModuleInterface() = default;
};
