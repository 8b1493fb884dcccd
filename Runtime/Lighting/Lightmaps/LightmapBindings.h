#pragma once

#include "Runtime/Lighting/Culling/ForwardLights.h"
#include "Runtime/Lighting/Lightmaps/LightmapSettingsData.h"

class GlobalKeywordState;
class ShaderPropertySheet;

// Gives shaders the baked light of the object that is drawn next. Its numbers lead to the lightmaps; see LightmapKind.

using LightmapIndices = uint16_t[kLightmapKindCount];

/// Only says which kinds of lightmaps the object has, for those who just choose a variant of the shader.
void SetLightmapKeywords(const LightmapState& lightmaps, const LightmapIndices& indices, GlobalKeywordState& keywords);
/// Also sets the textures.
void SetupLightmaps(const LightmapState& lightmaps, const LightmapIndices& indices, const LightShaderContext& context);

/// Tells shaders how a light's baked shadows go together with those that are drawn. With `isPlain`, static objects that
/// have baked shadows throw no others. Without a light there are no baked ones.
void SetupLightOcclusionMask(const LightState* light, bool isPlain, const LightShaderContext& context);
/// Does the same for one object, with the texture that has them.
void SetupLightShadowMask(const LightState* light, bool isPlain, const LightmapState& lightmaps,
                          const LightmapIndices& indices, const LightShaderContext& context);

/// Binds the baked shadows of all lights, for those who know the lights' channels themselves. White where there are
/// none.
void SetupShadowMaskTexture(const LightmapState& lightmaps, const LightmapIndices& indices,
                            const LightShaderContext& context);

/// The texture alone.
TextureID GetShadowMaskTexture(const LightmapState& lightmaps, const LightmapIndices& indices);

/// Tells shaders how colours above 1 are stored. This is the same for all objects.
void SetLightmapDecodeValues(const LightmapState& lightmaps, ShaderPropertySheet& properties);
