#pragma once

#include "Runtime/Math/Vector4f.h"

#include <cstdint>

// Colours above 1 are stored in several ways, which a texture's usage mode names. Shaders get a vector beside the
// texture that tells how to bring them back: the property with the texture's name and "_HDR" behind it.

/// `textureColorSpace` is what Texture::GetActiveTextureColorSpace gives.
Vector4f GetTextureDecodeValues(int32_t usageMode, int32_t textureColorSpace);

/// Makes reflections brighter or darker, by a number that the user has set.
Vector4f GetTextureDecodeValuesWithIntensity(int32_t usageMode, int32_t textureColorSpace, int32_t activeColorSpace,
                                             float intensity);
