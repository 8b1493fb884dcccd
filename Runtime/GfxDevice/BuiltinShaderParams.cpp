#include "Runtime/GfxDevice/BuiltinShaderParams.h"

#include <algorithm>
#include <iterator>

BuiltinShaderParams::BuiltinShaderParams()
{
    std::fill(std::begin(vectors), std::end(vectors), Vector4f::kZero);
    std::fill(std::begin(matrices), std::end(matrices), Matrix4x4f::identity);
    vectors[kShaderVecProjectionParams].x = 1.0F;      // the projection is not flipped
    vectors[kShaderVecOcclusionMaskSelector].x = 1.0F; // the first channel
    for (uint32_t i = kShaderVecLightPosition0; i <= kShaderVecLightPosition7; ++i)
        vectors[i].x = 1.0F; // a light that is not there still lies in some direction
}
