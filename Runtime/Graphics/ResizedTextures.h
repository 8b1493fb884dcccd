#pragma once

#include "Runtime/GfxDevice/GfxResourceID.h"

// Beside each of their textures, materials, property blocks and renderers keep the size of its texels for shaders.
// Textures that have got another size are listed here, and all follow at once before anything is drawn. Main thread.

void AddResizedTexture(TextureID texture);
void ForgetResizedTexture(TextureID texture); ///< call it when the texture is gone
void UpdateTexelSizesInMaterials();
