#pragma once

#include "Runtime/Camera/Culling/SceneCullingParameters.h"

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
    float baseFarDistance;     ///< added to the far distances of the planes
    Plane viewPlanes[6];       ///< left, right, bottom, top, near, far
    Plane shadowViewPlanes[6]; ///< as far as shadows reach
    Vector3f shadowCullingSphereCenter;
    float shadowCullingSphereRadius;
    bool usesShadowCullingSphere;
    float shadowDistance;
    float nearOffset;
    float projectionNear, projectionFar;
    float nearPlane, farPlane; ///< of the camera
    float fieldOfView, aspect;
    float shadowFar;
    float viewDistance;
    float layerCullDistances[32]; ///< of shadows; 0: the layer's never end
    bool isLayerCullSpherical;
    // What may throw a shadow into each split. Rewritten for each light.
    uint32_t splitPlaneCounts[kMaximumSplits];
    Plane splitPlanes[kMaximumSplits][kMaximumSplitPlanes];
    bool hasFullScreenLightRects;
    bool usesShadowProjection;
    uint32_t cameraType;
    const SceneCullingParameters* parameters;
};
