#pragma once

#include "Runtime/GfxDevice/GfxResourceID.h"

// Materials keep what they bind ready for their batches. Once a texture is destroyed they choose anew, for many
// textures at a time. All others look its number up when they draw, and find nothing. Main thread.

void AddDestroyedTexture(TextureID texture);
/// Before anything is drawn.
void ForgetDestroyedTextures();
/// Since the start. Whoever keeps draws for many frames looks for destroyed textures in them once there are more.
uint32_t GetDestroyedTextureCount();
