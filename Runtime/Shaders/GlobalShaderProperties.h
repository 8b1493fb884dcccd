#pragma once

#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Shaders/Keywords/GlobalKeywordSpace.h"

/// The values and keywords that all shaders read where neither the material nor the renderer has any. Passes are
/// applied with everybody's, or with a copy that a command buffer or render loop has changed for itself.
struct GlobalShaderProperties
{
    explicit GlobalShaderProperties(MemLabelId label) : sheet(label), keywords(label) {}

    void CopyFrom(const GlobalShaderProperties& source)
    {
        keywords = source.keywords;
        sheet.CopyPropertiesFrom(source.sheet);
        setsStencilState = source.setsStencilState;
        remapsMaterialKeywords = source.remapsMaterialKeywords;
    }

    ShaderPropertySheet sheet;
    GlobalKeywordState keywords;
    bool setsStencilState = true;        ///< else passes only set the stencil reference
    bool remapsMaterialKeywords = false; ///< for materials that are drawn with another shader
};

/// The properties that everybody shares. Main thread only.
GlobalShaderProperties& GetGlobalShaderProperties();
