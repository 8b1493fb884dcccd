#pragma once

#include <cstdint>

class Shader;
class SharedMaterialData;

/// A shader that draws many materials in place of their own. Each is drawn by the subshader that has the same value for
/// the tag, so that what glows or is transparent can look different from the rest.
struct ReplacementShader
{
    const Shader* shader = nullptr; ///< null: materials are drawn with their own
    int32_t tag = 0;                ///< 0: by the first sub-shader, all of them
};

/// The subshader that draws a material with this shader. -1 when it is not drawn at all.
int32_t GetReplacementSubShaderIndex(const Shader& shader, const ReplacementShader& replacement,
                                     const SharedMaterialData& material);
