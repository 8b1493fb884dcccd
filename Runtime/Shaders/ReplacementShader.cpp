/*
 * Picks the subshader that draws a material under a replacement shader, by comparing the value of
 * one tag on both sides.
 */
#include "Runtime/Shaders/ReplacementShader.h"

#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

int32_t GetReplacementSubShaderIndex(const Shader& shader, const ReplacementShader& replacement,
                                     const SharedMaterialData& material)
{
    const RuntimeShader* own = shader.GetRuntimeShader();
    if (!replacement.shader)
        return own ? own->GetActiveSubShaderIndex() : -1;
    if (replacement.tag <= 0)
        return replacement.shader->GetRuntimeShader() ? 0 : -1; // the graphics card may not be able to run it
    // The material's own override goes first. A value of 0 or less counts as none, and then the
    // tag of its shader decides.
    int32_t value = material.overrideTags.Get(replacement.tag);
    if (value <= 0 && own)
        value = own->GetTagValue(replacement.tag, true);
    return value > 0 ? replacement.shader->FindSubShaderWithTag(replacement.tag, value) : -1;
}
