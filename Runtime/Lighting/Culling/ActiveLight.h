#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Lighting/SharedLightData.h"
#include "Runtime/Math/AABB.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Math/Sphere.h"

/// A light as one cull sees it.
struct ActiveLight
{
    static constexpr int32_t kNoShadow = -1;

    SharedObjectRef<const SharedLightData> lightData;
    LightBakingOutput bakingOutput;
    int32_t shadowIndex = kNoShadow; ///< in the cull's `shadowedLights`
    bool castsShadows = false;
    bool isVisible = false; ///< else it lies just outside the view, and fades
    LightRuntimeRole runtimeRole = kLightRoleRealtime;
    uint32_t cullingMask = ~0U;
    LightType type = kLightPoint;
    int32_t renderMode = 0;
    AABB bounds;               ///< without end for directional lights
    Rectf screenRects[2] = {}; ///< for each eye, in parts of the viewport
    bool hasSecondRect = false;
    bool hasCookie = false;
    TextureBindingInfo cookie;
    float importance = 0; ///< how bright it is
    float fade = 1;

    // Only local lights have these.
    bool intersectsNearPlane = false;
    bool intersectsFarPlane = false;
    Sphere boundingSphere; ///< all that it reaches
    Vector3f position;
    float range = 0;
};

/// The lights of a cull: the main one and all other directional ones first, then those in view by their kind - spot,
/// point, area -, then those that fade, by their kind.
struct ActiveLights
{
    dynamic_array<ActiveLight> lights{kMemRenderer};
    bool hasMainLight = false;
    size_t directionalLightCount = 0;
    size_t spotLightCount = 0;
    size_t pointLightCount = 0;
    size_t areaLightCount = 0;
    size_t fadingSpotLightCount = 0;
    size_t fadingPointLightCount = 0;
    size_t fadingAreaLightCount = 0;
    bool hasShadowedDirectionalLight = false;
    // Whether one has a baked shadow mask.
    bool hasDirectionalShadowMaskLight = false;
    bool hasLocalShadowMaskLight = false;
    bool HasShadowMaskLight() const { return hasDirectionalShadowMaskLight || hasLocalShadowMaskLight; }
};
