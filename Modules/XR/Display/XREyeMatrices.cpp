#include "Modules/XR/Display/XREyeMatrices.h"

#include "Modules/XR/Display/XRDisplaySubsystem.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

Matrix4x4f ConvertXRProjection(const XRProjectionDesc& projection, float zNear, float zFar)
{
    constexpr float kNoAngle = 0.0001F;
    const float* const values = projection.values;
    Matrix4x4f matrix = Matrix4x4f::identity;
    if (projection.kind == XRProjectionDesc::kHalfAngles)
    {
        const float left = values[0], right = values[1], top = values[2], bottom = values[3];
        if (!std::all_of(values, values + 4, [](float tangent) { return std::abs(tangent) <= kNoAngle; }))
            matrix.SetFrustum(left * zNear, right * zNear, bottom * zNear, top * zNear, zNear, zFar);
    }
    else if (projection.kind == XRProjectionDesc::kMatrix)
    {
        const FrustumPlanes planes = Matrix4x4f(values).DecomposeProjection();
        const float scale = zNear / planes.zNear;
        matrix.SetFrustum(planes.left * scale, planes.right * scale, planes.bottom * scale, planes.top * scale, zNear,
                          zFar);
    }
    return matrix;
}

Matrix4x4f GetXRViewMatrix(const XRDisplaySubsystem& display, const Vector3f& position, const Quaternionf& rotation,
                           const Camera* camera)
{
    const Transform* origin = camera ? camera->GetGameObject().GetTransform() : nullptr;
    if (origin && display.useParentTransformForPoses)
        origin = origin->GetParent();
    Matrix4x4f view;
    if (origin)
        view.SetTRInverse(origin->TransformPoint(position), Normalize(origin->GetRotation() * rotation));
    else
        view.SetTRInverse(position, rotation);
    view.SetRow(2, -view.GetRow(2)); // cameras look along -z
    return view;
}

static float Zoom(float edge, float zNear, float factor)
{
    return zNear * std::tan(std::atan2(edge, zNear) / factor);
}

Matrix4x4f GetXRProjectionMatrix(const XRDisplaySubsystem& display, const XRProjectionDesc& projection,
                                 const Camera& camera)
{
    constexpr float kNoZoom = 1e-6F;
    Matrix4x4f matrix = ConvertXRProjection(projection, camera.m_NearClip, camera.m_FarClip);
    const float factor = display.fovZoomFactor;
    if (std::abs(factor - 1) <= kNoZoom)
        return matrix;
    const auto [left, right, bottom, top, zNear, zFar] = matrix.DecomposeProjection();
    matrix.SetFrustum(Zoom(left, zNear, factor), Zoom(right, zNear, factor), Zoom(bottom, zNear, factor),
                      Zoom(top, zNear, factor), zNear, zFar);
    return matrix;
}
