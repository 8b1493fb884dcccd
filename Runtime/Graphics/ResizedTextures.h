#pragma once

#include "Runtime/GfxDevice/GfxResourceID.h"

// Materials, property blocks and renderers keep the texel size of each of their textures, for shaders. Textures whose
// size has changed are listed here, and all these copies are updated together before anything is drawn. Main thread.

void AddResizedTexture(TextureID texture);
void ForgetResizedTexture(TextureID texture); ///< call it when the texture is gone
void UpdateTexelSizesInMaterials();
