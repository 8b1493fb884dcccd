#pragma once

#include "Runtime/Shaders/ShaderPropertySheet.h"

/// The values that all shaders read where neither the material nor the renderer has any.
// Provisional: nobody draws with them, and the keywords that hold for all shaders are missing.
struct GlobalShaderProperties
{
    explicit GlobalShaderProperties(MemLabelId label) : sheet(label) {}

    ShaderPropertySheet sheet;
};

GlobalShaderProperties& GetGlobalShaderProperties();
