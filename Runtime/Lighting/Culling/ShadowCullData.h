#pragma once

#include "Runtime/Camera/Culling/SceneCullingParameters.h"
#include "Runtime/Math/Sphere.h"

class Camera;

/// A view as lights and shadows need it. Made once for each cull with lighting, which owns it.
struct ShadowCullData
{
    static constexpr int kMaximumSplits = 6; ///< cascades of a directional light, or the faces of a point light
    static constexpr int kMaximumSplitPlanes = 16;

    Matrix4x4f cameraToWorld;
    Matrix4x4f clipToWorld;
    Matrix4x4f cameraWorldToClip; ///< with the camera's own near and far planes
    Matrix4x4f worldToClip;
    Matrix4x4f eyeWorldToClip[2]; ///< of stereo views alone
    Matrix4x4f projectionMatrix;
    Matrix4x4f shadowClipToWorld; ///< as far as shadows reach
    Matrix4x4f cullingMatrix;
    uint32_t cullingMask;
    Vector3f cameraPosition;
    Vector3f cameraForward;
    Vector3f cameraVelocity;
    Vector3f cameraEulerAngles;
    float viewportWidth;
    float viewportHeight;
    bool isStereo;
    bool isOrthographic;
    float orthographicSize;
    float pixelHeight;
    float baseFarDistance;        ///< added to the far distances of the planes
    Plane viewPlanes[6];          ///< left, right, bottom, top, near, far
    Plane shadowViewPlanes[6];    ///< as far as shadows reach
    Sphere shadowCullingSphere;   ///< shadows end at its surface, if it is used
    bool usesShadowCullingSphere; ///< else at the far plane of the shadow view planes
    float shadowDistance;
    float nearOffset;
    float projectionNear, projectionFar;
    float nearPlane, farPlane; ///< of the camera
    float fieldOfView, aspect;
    float shadowFar;
    float layerCullDistances[32]; ///< of shadows; 0: the layer's never end
    bool isLayerCullSpherical;
    // The planes around what may throw a shadow into each split. They are computed for each light.
    uint32_t splitPlaneCounts[kMaximumSplits];
    Plane splitPlanes[kMaximumSplits][kMaximumSplitPlanes];
    bool hasFullScreenLightRects;
    bool usesShadowProjection;
    uint32_t cameraType;
    const SceneCullingParameters* parameters;
};

/// With `usesSphere`, shadows end at a sphere in front of the camera, and otherwise at a plane.
void SetupShadowCullData(Camera& camera, const SceneCullingParameters& parameters, bool usesSphere,
                         float shadowDistance, ShadowCullData& out);

/// How far the centre of the sphere, at whose surface shadows end, lies in front of the camera: in shadow distances.
float GetShadowCullingSphereOffset(const ShadowCullData& view);

/// How far a view's shadows reach.
inline float GetShadowCullingRadius(const ShadowCullData& view)
{
    return view.usesShadowCullingSphere ? view.shadowCullingSphere.radius : view.shadowDistance;
}

/// Whether a box is near enough to receive shadows.
bool IsBoxInShadowRange(const ShadowCullData& view, const AABB& box);

/// Calculates the constants of shaders for shadows that fade: how much light a shadow lets through, the far plane in
/// shadow distances, and the scale and the offset by which a distance becomes the part of the shadow that has faded.
/// Fading begins at a fifth before the end.
Vector4f CalculateShadowFadeParameters(float farPlane, float strength, float shadowDistance, float cullingRadius);
