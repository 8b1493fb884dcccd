#pragma once

#include "Runtime/GfxDevice/GfxResourceID.h"

// Materials and sprites hold their textures ready for drawing. When textures have been destroyed, they look all of
// theirs up again: one that was only unloaded is loaded again when they are drawn. TextureAssets.h does the same for
// what else scripts draw with. All others look a texture's number up when they draw, and find nothing. Main thread.

class ShaderPropertySheet;

void AddDestroyedTexture(TextureID texture);
/// Call it before anything is drawn. It may load textures.
void ForgetDestroyedTextures();
/// How many were destroyed since the start. If you keep draws for many frames, look for destroyed textures in them
/// whenever this has grown.
uint32_t GetDestroyedTextureCount();
/// Whether the properties still name a destroyed texture.
bool HasDestroyedTexture(const ShaderPropertySheet& properties);
