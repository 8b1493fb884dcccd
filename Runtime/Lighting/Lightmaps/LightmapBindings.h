#pragma once

#include "Runtime/Lighting/Culling/ForwardLights.h"
#include "Runtime/Lighting/Lightmaps/LightmapSettingsData.h"

class GlobalKeywordState;
class ShaderPropertySheet;

// Gives shaders the baked light of the object that is drawn next. Its numbers lead to the lightmaps; see LightmapKind.

using LightmapIndices = uint16_t[kLightmapKindCount];

/// Which kinds of lightmaps the object has: for those who only choose a variant of the shader.
void SetLightmapKeywords(const LightmapState& lightmaps, const LightmapIndices& indices, GlobalKeywordState& keywords);
/// With the textures.
void SetupLightmaps(const LightmapState& lightmaps, const LightmapIndices& indices, const LightShaderContext& context);

/// How the shadows of a light that were baked go together with those that are drawn. `isPlain`: where there are baked
/// ones, static objects throw no others. Without a light there are none.
void SetupLightOcclusionMask(const LightState* light, bool isPlain, const LightShaderContext& context);
/// The same for one object, with the texture that has them.
void SetupLightShadowMask(const LightState* light, bool isPlain, const LightmapState& lightmaps,
                          const LightmapIndices& indices, const LightShaderContext& context);

/// The baked shadows of all lights, for whoever knows the lights' channels by himself. White where there are none.
void SetupShadowMaskTexture(const LightmapState& lightmaps, const LightmapIndices& indices,
                            const LightShaderContext& context);

/// The texture alone.
TextureID GetShadowMaskTexture(const LightmapState& lightmaps, const LightmapIndices& indices);

/// How colours above 1 are stored, for all objects.
void SetLightmapDecodeValues(const LightmapState& lightmaps, ShaderPropertySheet& properties);
