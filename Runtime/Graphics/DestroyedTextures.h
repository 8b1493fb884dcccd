#pragma once

#include "Runtime/GfxDevice/GfxResourceID.h"

// Materials and sprites keep what they bind ready. Once a texture is destroyed they choose again, for many textures at
// a time: one that was only unloaded is loaded again when they are drawn. What scripts draw with beside these follows
// as TextureAssets.h tells. All others look its number up when they draw, and find nothing. Main thread.

class ShaderPropertySheet;

void AddDestroyedTexture(TextureID texture);
/// Call it before anything is drawn. It may load textures.
void ForgetDestroyedTextures();
/// How many were destroyed since the start. If you keep draws for many frames, look for destroyed textures in them
/// whenever this has grown.
uint32_t GetDestroyedTextureCount();
/// Whether it still names one.
bool HasDestroyedTexture(const ShaderPropertySheet& properties);
