#pragma once

#include "Runtime/Lighting/Culling/ActiveLight.h"
#include "Runtime/Math/Plane.h"

struct CullResults;
struct ShadowCullData;

/// Finds the lights that a view needs, for a cull with lighting. Directional ones are in its active lights at once, all
/// others after `lightsFinishedFence`; then those that throw shadows have their casters looked for.
void CullAllVisibleLights(CullResults& cull);

/// How many times as important a directional light is that throws shadows.
constexpr float kPreferenceOfShadows = 16;

/// Whether a light that shines on these layers makes a difference at all.
bool IsLightActive(const LightState& light, uint32_t cullingMask);

/// Finds where a light is on the viewport of each eye. Bit i of the result says that eye i sees some of it.
uint32_t ComputeLightScreenRects(const ShadowCullData& view, const LightState& light, const Sphere& sphere,
                                 Rectf (&rects)[2]);

/// Fills in a light that isn't directional. It is also for lights that are no components. `fade` is below 1 for lights
/// that are not quite in view.
void FillLocalActiveLight(ActiveLight& out, const SharedLightData& light, const ShadowCullData& view,
                          const Sphere& sphere, const Rectf (&rects)[2], bool isVisible, float fade);

/// A sphere around all that the light reaches.
Sphere CalculateLightSphere(const LightState& light);

/// Calculates the planes around a spot light's cone. They are for positions relative to the origin: far from that of
/// the world, other positions lose their last digits.
void CalculateSpotLightPlanes(const LightState& light, const Vector3f& origin, Plane (&planes)[6]);
/// Does the same for any projection of what the light sees.
void CalculateLightPlanes(const LightState& light, const Matrix4x4f& projection, const Vector3f& origin,
                          Plane (&planes)[6]);
