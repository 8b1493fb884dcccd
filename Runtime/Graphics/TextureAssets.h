#pragma once

#include "Runtime/GfxDevice/GfxResourceID.h"

// Property blocks, compute kernels and the properties of all shaders know a texture by its TextureID alone. This
// remembers which asset it is: one that a script has only unloaded is loaded again for those who draw with it. Main
// thread.

class Renderer;
class ShaderPropertySheet;
class Texture;

/// Call it when a script gives the texture to such a holder. Null and textures that are in no file are ignored.
void RememberTextureAsset(const Texture* texture);
bool IsTextureAssetRemembered(TextureID texture);
void ForgetTextureAssets(); ///< when the engine ends
/// Loads the asset again that had the number before it was unloaded. The result is null for everything else.
Texture* FindUnloadedTexture(TextureID texture);

/// Whether the sheet names a texture that was only unloaded.
bool HasUnloadedTexture(const ShaderPropertySheet& sheet);
/// Loads these textures again, and binds them. Nobody else may hold the sheet.
void RestoreUnloadedTextures(ShaderPropertySheet& sheet);
/// Does the same for the property blocks of a renderer that is about to be seen.
void RestoreUnloadedTextures(Renderer& renderer);
/// Does the same for all renderers in the scene, and for the properties of all shaders.
void RestoreUnloadedTexturesInScene();
