#pragma once

#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/GfxDevice/TextureDimension.h"

class Cubemap;
class Texture;
class Texture2D;
struct TexturePropertyBinding;

// Small textures that the engine makes for itself: for shaders that have nothing else to read, and tables for lighting.
// They exist from the start of the graphics to their end; before and after there are none.
//
//     material->SetTexture(s_MainTex, image ? image : GetBuiltinWhiteTexture());

void InitializeBuiltinTextures();
void ResetBuiltinTextures();

Texture2D* GetBuiltinWhiteTexture();
Texture2D* GetBuiltinBlackTexture(); ///< without any opacity
Texture2D* GetBuiltinRedTexture();
Texture2D* GetBuiltinGreyTexture();
Texture2D* GetBuiltinLinearGreyTexture();  ///< the same bytes, also where colours are linear
Texture2D* GetBuiltinNormalTexture();      ///< a flat surface
Texture2D* GetBuiltinAttenuationTexture(); ///< how lights fall off, from their middle to their range
Texture2D* GetBuiltinHaloTexture();
Cubemap* GetBuiltinBlackCubeTexture();

TextureID GetBuiltinBlackTextureID();
TextureID GetBuiltinBlackCubeTextureID();

// These stand in for a missing texture, by the dimension that the shader expects. Null and 0 where the device has no
// such textures.

Texture* GetDefaultTextureForDimension(TextureDimension dimension);
TextureID GetDefaultTextureIDForDimension(TextureDimension dimension);
const TexturePropertyBinding& GetDefaultTexEnv(TextureDimension dimension, bool isMultiSampled);
