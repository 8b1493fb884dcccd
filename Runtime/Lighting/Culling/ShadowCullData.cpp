/*
 * Turns a camera and its culling parameters into a ShadowCullData, and works out how far shadows
 * reach and how they fade. SetupShadowCullData fills in the fields in an order that matters, since
 * its helpers read what was set before them. Shadows end at a sphere in front of the camera or at
 * a plane, and IsBoxInShadowRange tests against the one chosen. The parameters are kept by pointer
 * and must outlive the data.
 */
#include "Runtime/Lighting/Culling/ShadowCullData.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/StereoGlobalsState.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

enum
{
    kNearPlane = 4,
    kFarPlane = 5
};

float GetShadowCullingSphereOffset(const ShadowCullData& view)
{
    constexpr float kFarthest = 0.4F;
    // The wider the view, the nearer the sphere is to the camera. 60 degrees give 0.4 * (1 - 60 /
    // 180) = 0.27, so at a shadow distance of 100 the centre lies 27 ahead, the radius is 73, and
    // the sphere still ends 100 ahead.
    return view.isOrthographic ? kFarthest : kFarthest * std::clamp(1 - view.fieldOfView / 180, 0.0F, 1.0F);
}

/// Calculates the part of the camera's view that shadows reach.
static Matrix4x4f CalculateShadowClipToWorld(const ShadowCullData& view, const Matrix4x4f& worldToCamera)
{
    Matrix4x4f projection;
    if (view.isOrthographic)
    {
        // These are half sizes: 5 at an aspect of 2 gives a view of 20 by 10.
        const float height = view.orthographicSize, width = height * view.aspect;
        projection.SetOrtho(-width, width, -height, height, view.projectionNear, view.shadowDistance);
    }
    else
    {
        projection.SetPerspective(view.fieldOfView, view.aspect, view.projectionNear, view.shadowDistance);
    }
    Matrix4x4f clipToWorld;
    Matrix4x4f::Invert(projection * worldToCamera, clipToWorld);
    return clipToWorld;
}

/// Large screenshots and smooth edges are made of several pictures, each moved by a part of a pixel. Shadows must not
/// be fitted to each of them, or their edges would differ.
static void ForgetPartsOfPixels(const Rectf& viewport, bool isOrthographic, Matrix4x4f& projection)
{
    // In an orthographic matrix the offset is a translation. In a perspective one it's in the z
    // column, so that the division by depth leaves it constant across the picture.
    const int column = isOrthographic ? 3 : 2;
    // Clip space is 2 wide: at 1920 pixels one pixel is 0.00104, so an offset of half a pixel is
    // removed, while a lens shift of 0.1 stays.
    const float pixel[] = {2 / viewport.width, 2 / viewport.height}; // in clip space
    for (int row = 0; row < 2; ++row)
        if (std::abs(projection.Get(row, column)) < pixel[row])
            projection.Get(row, column) = 0;
}

void SetupShadowCullData(Camera& camera, const SceneCullingParameters& parameters, bool usesSphere,
                         float shadowDistance, ShadowCullData& out)
{
    constexpr float kNoEnd = 1e15F;
    const Matrix4x4f worldToCamera = camera.GetWorldToCameraMatrix();
    out.parameters = &parameters;
    out.cameraToWorld = camera.GetCameraToWorldMatrix();
    out.projectionMatrix = camera.GetProjectionMatrix();
    out.worldToClip = camera.GetWorldToClipMatrix();
    out.clipToWorld = camera.GetClipToWorldMatrix();
    const Matrix4x4f straightProjection = camera.GetProjectionMatrixWithNearPlane(camera.m_NearClip);
    out.cameraWorldToClip = straightProjection * worldToCamera;
    // Checked before a script's projection is replaced below, which would hide the slant.
    const bool isSlanted = IsObliqueProjection(out.projectionMatrix);
    // The corners of a script's view lie anywhere, but shadows are fitted to them.
    if (camera.m_projectionMatrixMode == kProjectionExplicit)
        out.projectionMatrix = straightProjection;
    if (isSlanted)
    {
        out.worldToClip = out.cameraWorldToClip;
        Matrix4x4f::Invert(out.worldToClip, out.clipToWorld);
    }
    out.isStereo = parameters.isStereo;
    // Without stereo both eyes get the view's own matrix, so this has to follow the correction for
    // slanted planes.
    for (const StereoEye eye : {kStereoEyeLeft, kStereoEyeRight})
        out.eyeWorldToClip[eye] = out.isStereo ? camera.GetStereoViewProjectionMatrix(eye) : out.worldToClip;
    out.cullingMatrix = parameters.cullingMatrix;
    out.cullingMask = parameters.cullingMask;

    const Vector3f backward = NormalizeSafe(out.cameraToWorld.GetAxis(2));
    out.cameraPosition = camera.m_ImplicitWorldToCameraMatrix ? parameters.position : camera.GetPosition();
    out.cameraForward = -backward;
    out.cameraVelocity = camera.GetVelocityWithoutCuts();
    out.cameraEulerAngles = QuaternionToEuler(camera.GetTransform().GetRotation());
    const Rectf viewport = camera.GetPixelRect();
    ForgetPartsOfPixels(viewport, camera.m_Orthographic, out.projectionMatrix);
    out.viewportWidth = viewport.width;
    out.viewportHeight = viewport.height;
    out.cameraType = uint32_t(camera.m_CameraType);

    const LODParameters& lod = parameters.lodParameters;
    out.isOrthographic = lod.isOrthographic;
    out.orthographicSize = lod.orthoSize;
    out.pixelHeight = float(lod.cameraPixelHeight);
    out.fieldOfView = lod.fieldOfView;
    out.aspect = camera.m_Aspect;
    out.nearPlane = camera.m_NearClip;
    out.farPlane = camera.m_FarClip;
    out.projectionNear = camera.GetProjectionNear();
    out.projectionFar = camera.GetProjectionFar();
    out.nearOffset = parameters.shadowNearPlaneOffset;
    out.shadowDistance = shadowDistance;

    camera.CalculateFarPlaneCullingPlanes(out.viewPlanes, out.cullingMatrix, out.baseFarDistance, false, out.farPlane);
    std::copy(std::begin(out.viewPlanes), std::end(out.viewPlanes), out.shadowViewPlanes);
    if (isSlanted) // distances count from the camera, not from the slanted plane
        out.shadowViewPlanes[kNearPlane] = {-backward, Dot(backward, out.cameraToWorld.GetPosition()) - out.nearPlane};
    // Distances are positive on the inner side, so subtracting a positive offset moves the near
    // plane forwards, into the view.
    out.shadowViewPlanes[kNearPlane].distance -= out.nearOffset;
    // Shadows don't reach beyond the camera's far plane: a shadow distance of 150 with a far plane
    // at 100 counts as 100.
    out.shadowViewPlanes[kFarPlane].distance = out.baseFarDistance + std::min(shadowDistance, out.farPlane);

    out.usesShadowProjection = camera.m_projectionMatrixMode == kProjectionImplicit;
    // Reads the size, the aspect and the distances set above. Projections that aren't implicit
    // keep their own matrix and far end instead.
    out.shadowClipToWorld = out.usesShadowProjection ? CalculateShadowClipToWorld(out, worldToCamera) : out.clipToWorld;
    out.shadowFar = out.usesShadowProjection ? shadowDistance : out.projectionFar;
    // The rectangle of a light is wrong where the near plane is slanted.
    out.hasFullScreenLightRects = isSlanted;

    out.usesShadowCullingSphere = usesSphere;
    const float offset = GetShadowCullingSphereOffset(out);
    out.shadowCullingSphere =
        usesSphere ? Sphere{out.cameraPosition - backward * (offset * shadowDistance), (1 - offset) * shadowDistance}
                   : Sphere{Vector3f::kZero, kNoEnd};

    std::copy(std::begin(camera.m_LayerCullDistances), std::end(camera.m_LayerCullDistances), out.layerCullDistances);
    out.isLayerCullSpherical = camera.m_LayerCullSpherical;
    std::fill(std::begin(out.splitPlaneCounts), std::end(out.splitPlaneCounts), 0);
}

bool IsBoxInShadowRange(const ShadowCullData& view, const AABB& box)
{
    if (!view.usesShadowCullingSphere)
        return IntersectAABBPlane(box, view.shadowViewPlanes[kFarPlane]);
    const Sphere& sphere = view.shadowCullingSphere;
    // A centre within the sphere settles it without the test of the whole box.
    return SqrMagnitude(box.GetCenter() - sphere.center) < sphere.radius * sphere.radius ||
           IntersectAABBSphere(box, sphere);
}

Vector4f CalculateShadowFadeParameters(float farPlane, float strength, float shadowDistance, float cullingRadius)
{
    // A scale of 0 and an offset of 1 make shadows count as fully faded at any distance.
    if (!(cullingRadius > 0))
        return Vector4f(1 - strength, __builtin_inff(), 0, 1);
    // With a radius and a shadow distance of 100, fading starts at 80, the scale is 0.05 and the
    // offset -4: a distance of 80 gives 0, 90 gives 0.5 and 100 gives 1.
    const float start = cullingRadius - 0.2F * shadowDistance;
    const float scale = 1 / (cullingRadius - start);
    return Vector4f(1 - strength, farPlane / shadowDistance, scale, -start * scale);
}
