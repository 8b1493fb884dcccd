#pragma once

#include "Runtime/Lighting/Culling/ActiveLight.h"

class SharedRendererScene;
class LightProbeContext;
struct RenderNode;

// Each object that is drawn gets a list of the lights that reach it, and one of the reflection probes around it. Jobs
// write them: wait for the fence of the list.

/// Makes the lists of lights for the scene's nodes. `position` is the camera's. When the camera shades deferred, only
/// objects that can't be drawn that way get lights.
void ScheduleCullPerObjectLights(SharedRendererScene& scene, uint32_t renderingPath, const Vector3f& position);
/// Makes the lists of reflection probes for the scene's nodes.
void ScheduleCullPerObjectReflectionProbes(SharedRendererScene& scene);

/// Whether deferred shading has a texture for baked shadows: some graphics cards draw into four at once, and no more.
bool CanStoreShadowMasks();
/// Whether a surface has baked light that must go together with the shadows of a light that is drawn, in a way that
/// deferred shading doesn't know.
bool NeedsForwardLight(const RenderNode& node, const LightProbeContext& probes, const ActiveLights& lights);

/// Whether the light leaves out an object, wherever it is: because of its layer, or because the object's lightmap has
/// the light.
bool IsLightExcludedFromObject(const ActiveLight& light, uint32_t layer, bool isLightmapped);
