#pragma once

#include "Runtime/Lighting/Culling/ForwardLights.h"

class Camera;
class RenderTexture;
struct CachedShadowMap;

/// Finds out for every pixel of the camera's image how much of a directional light gets there: shadow maps of several
/// cascades are read once for the whole image, not by every object. The camera has its depth texture. Gives a lent
/// texture, or null where the project does without. Changes the render target and the matrices.
RenderTexture* CollectShadows(Camera& camera, const SharedLightData& light, const CachedShadowMap& map,
                              const LightShaderContext& context);

/// Tells shaders where to find the cascades.
void SetCascadedShadowShaderParams(const CachedShadowMap& map, const LightShaderContext& context);
