#pragma once

#include "Runtime/Graphics/RenderTexture.h"

#include <string>

/// Draws a texture over the whole target. `sample` is the colour, made of _MainTex and of uv, which goes from 0 to 1:
///
///     ShowTexture(cube, "samplerCube", "texture(_MainTex, vec3(uv, 1))");
///
/// Needs the built-in textures and a registry of shaders.
void ShowTexture(Texture& texture, const std::string& sampler = "sampler2D",
                 const std::string& sample = "texture(_MainTex, uv)",
                 RenderTextureSubElement element = kRenderTextureDefault);
