#pragma once

#include <cstdint>

/// The type is stored with each pass.
enum ShaderPassType : int32_t
{
    kPassTypeNormal,
    kPassTypeUse, ///< only in files: stands for a pass of another shader
    kPassTypeGrab ///< copies the screen into a texture
};
