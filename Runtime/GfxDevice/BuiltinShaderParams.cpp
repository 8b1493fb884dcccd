#include "Runtime/GfxDevice/BuiltinShaderParams.h"

#include <algorithm>
#include <iterator>

BuiltinShaderParams::BuiltinShaderParams()
{
    std::fill(std::begin(vectors), std::end(vectors), Vector4f::kZero);
    std::fill(std::begin(matrices), std::end(matrices), Matrix4x4f::identity);
    vectors[kShaderVecProjectionParams].x = 1.0F; // the projection is not flipped
}
