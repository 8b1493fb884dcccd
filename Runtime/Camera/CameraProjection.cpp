/*
 * Works out the camera's view, projection and culling matrices and turns them into culling planes
 * and parameters. The view comes from the transform and the projection from the lens settings,
 * unless a script has set its own; flags record which holds. World-to-clip is their product, the
 * culling matrix follows it by default, and CalculateCullingParameters takes its planes from
 * there. Getters refresh stored matrices as they go, so reading a member directly is right only
 * after its getter has run. Changes to the settings must mark the projections dirty, or the old
 * matrix stays in use.
 */
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/Culling/SceneCullingParameters.h"
#include "Runtime/Camera/RenderPipeline.h"
#include "Runtime/Camera/StereoView.h"
#include "Runtime/Camera/XRRenderInterface.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace
{
/// The view looks along the negative z axis, transforms along the positive one.
Matrix4x4f MirrorZ(Matrix4x4f worldToLocal)
{
    // Negating the row flips only the depth: a point 5 units in front of the transform has local z
    // 5 and view z -5.
    worldToLocal.SetRow(2, -worldToLocal.GetRow(2));
    return worldToLocal;
}

Matrix4x4f InvertedOrZero(const Matrix4x4f& matrix)
{
    Matrix4x4f inverse;
    Matrix4x4f::Invert(matrix, inverse);
    return inverse;
}

/// Along which side the sensor's image fills the viewport.
bool IsFittedHorizontally(GateFitMode mode, float viewportToSensorAspect)
{
    // The ratio is the viewport's aspect over the sensor's. A 36 by 24 sensor in a viewport of
    // aspect 2 gives 24 * 2 / 36 = 1.33, so fill fits the width and overscan the height. At
    // exactly 1 neither counts as horizontal.
    return mode == kGateFitHorizontal || (mode == kGateFitFill && viewportToSensorAspect > 1) ||
           (mode == kGateFitOverscan && viewportToSensorAspect < 1);
}

/// Places among the six planes of a view.
enum
{
    kNearPlane = 4,
    kFarPlane = 5
};

/// How far the plane lies from the camera, of a projection's near or far plane.
float GetPlaneDistance(const Vector4f& plane)
{
    // Dividing by the normal's length removes the row's scale, but the sign stays. With rows 2 and
    // 3 of (0, 0, -2, -3) and (0, 0, -1, 0), row 3 minus row 2 gives 3 for the far plane, and
    // their sum gives -1 for the near plane. That is why callers negate the near one.
    return plane.w / Magnitude(plane.GetXYZ());
}
} // namespace

bool IsCenteredProjection(const Matrix4x4f& projection)
{
    return projection.Get(0, 1) == 0 && projection.Get(0, 2) == 0 && projection.Get(1, 0) == 0 &&
           projection.Get(1, 2) == 0 && projection.Get(2, 0) == 0 && projection.Get(2, 1) == 0;
}

// --- View ---

Matrix4x4f Camera::ComputeImplicitWorldToCameraMatrix() const
{
    return MirrorZ(GetTransform().GetWorldToLocalMatrixNoScale());
}

// An implicit view is recomputed at each call because nothing here tells when the transform has
// moved. The reference is to the member, which the next call may overwrite.
const Matrix4x4f& Camera::GetWorldToCameraMatrix()
{
    if (m_ImplicitWorldToCameraMatrix)
        m_WorldToCameraMatrix = ComputeImplicitWorldToCameraMatrix();
    return m_WorldToCameraMatrix;
}

void Camera::SetWorldToCameraMatrix(const Matrix4x4f& matrix)
{
    m_WorldToCameraMatrix = matrix;
    m_ImplicitWorldToCameraMatrix = false;
}

Matrix4x4f Camera::GetCameraToWorldMatrix()
{
    return InvertedOrZero(GetWorldToCameraMatrix());
}

// --- Projection ---

void Camera::CalculatePhysicalProjectionMatrix(Matrix4x4f& out, const Vector2f& sensorSize, Vector2f lensShift,
                                               GateFitMode gateFit, float focalLength, float zNear, float zFar,
                                               float aspect)
{
    const float ratio = sensorSize.y * aspect / sensorSize.x;
    float fieldOfView, imageAspect = aspect;
    if (ratio != 1 && IsFittedHorizontally(gateFit, ratio))
    {
        // The sensor's full width is shown, and its visible height follows from the viewport: 36 /
        // 2 = 18 instead of 24. The vertical shift is a fraction of the height, so 0.1 of 24
        // becomes 0.133 of 18.
        fieldOfView = FocalLengthToFieldOfView(focalLength, sensorSize.x / aspect);
        lensShift.y *= ratio;
    }
    else
    {
        fieldOfView = FocalLengthToFieldOfView(focalLength, sensorSize.y);
        // Here the full height is shown and the visible width is 24 * 2 = 48, so a horizontal
        // shift of 0.1 of 36 becomes 0.075 of 48. At a ratio of 1 the last branch changes nothing,
        // as both aspects are equal.
        if (ratio != 1 && (gateFit == kGateFitVertical || gateFit == kGateFitFill || gateFit == kGateFitOverscan))
            lensShift.x /= ratio;
        else
            imageAspect = sensorSize.x / sensorSize.y; // stretched over the viewport
    }
    out.SetPerspective(fieldOfView, imageAspect, zNear, zFar);
    // Clip space is 2 wide, so a shift by 0.1 of the image is 0.2 here. It must follow
    // SetPerspective, which fills the matrix.
    out.Get(0, 2) = 2 * lensShift.x;
    out.Get(1, 2) = 2 * lensShift.y;
}

Matrix4x4f Camera::CalculateProjectionMatrix(float zNear, float zFar, float fieldOfView, float aspect) const
{
    Matrix4x4f projection;
    if (m_Orthographic)
    {
        // The aspect and field of view passed in have no say here. A size of 5 with m_Aspect 2
        // gives a view 20 wide and 10 high.
        const float halfWidth = m_OrthographicSize * m_Aspect;
        projection.SetOrtho(-halfWidth, halfWidth, -m_OrthographicSize, m_OrthographicSize, zNear, zFar);
    }
    else
    {
        projection.SetPerspective(fieldOfView, aspect, zNear, zFar);
    }
    return projection;
}

/// Works the matrix out from the settings.
Matrix4x4f Camera::ComputeProjectionMatrix()
{
    if (!GetUsePhysicalProperties())
        return CalculateProjectionMatrix(m_NearClip, m_FarClip, GetEffectiveFieldOfView(), m_Aspect);
    Matrix4x4f projection;
    CalculatePhysicalProjectionMatrix(projection, m_SensorSize, m_LensShift, m_GateFitMode, m_FocalLength, m_NearClip,
                                      m_FarClip, m_Aspect);
    return projection;
}

const Matrix4x4f& Camera::GetProjectionMatrix()
{
    if (m_ProjectionMatrixDirty && m_projectionMatrixMode != kProjectionExplicit)
        m_ProjectionMatrix = ComputeProjectionMatrix();
    m_ProjectionMatrixDirty = false;
    return m_ProjectionMatrix;
}

void Camera::SetProjectionMatrix(const Matrix4x4f& matrix)
{
    m_ProjectionMatrix = matrix;
    m_projectionMatrixMode = kProjectionExplicit;
    // A slanted matrix is not taken over as the non-oblique one. The previous one stays, since
    // GetProjectionMatrixWithNearPlane needs a matrix whose depth range it can adjust.
    if (IsObliqueProjection(matrix))
        return;
    m_NonObliqueProjectionMatrix = matrix;
    m_ImplicitNonObliqueProjectionMatrix = false;
}

void Camera::ResetProjectionMatrix()
{
    m_projectionMatrixMode = kProjectionImplicit;
    MarkProjectionsDirty();
    m_ImplicitNonObliqueProjectionMatrix = true;
}

Matrix4x4f Camera::GetProjectionMatrixWithNearPlane(float zNear)
{
    // The exchange reads and clears the flag in one step. While a script's matrix is in use it
    // isn't reached, so the flag survives until the matrix is implicit again.
    if (m_ImplicitNonObliqueProjectionMatrix && std::exchange(m_NonObliqueProjectionMatrixDirty, false))
        m_NonObliqueProjectionMatrix = ComputeProjectionMatrix();
    Matrix4x4f projection = m_NonObliqueProjectionMatrix;
    projection.AdjustDepthRange(zNear, m_FarClip);
    return projection;
}

Matrix4x4f Camera::CalculateObliqueMatrix(const Vector4f& clipPlane)
{
    Matrix4x4f projection = GetProjectionMatrix();
    if (IsObliqueProjection(projection))
        projection = CalculateProjectionMatrix(m_NearClip, m_FarClip, GetGateFittedFieldOfView(), m_Aspect);

    // The corner of the view volume that is the farthest from the plane comes to lie on the far plane.
    const auto sign = [](float x) { return float((x > 0) - (x < 0)); };
    const Vector4f corner =
        InvertedOrZero(projection).MultiplyVector4(Vector4f(sign(clipPlane.x), sign(clipPlane.y), 1, 1));
    // The near plane is row 3 plus row 2, so subtracting row 3 leaves just the scaled clip plane
    // there. At the corner row 3 gives 1 and the scaled plane gives 2, so the far plane, row 3
    // minus row 2, comes to 1 - (2 - 1) = 0.
    projection.SetRow(2, clipPlane * (2 / Dot(clipPlane, corner)) - projection.GetRow(3));
    return projection;
}

const Matrix4x4f& Camera::GetNonJitteredProjectionMatrix()
{
    return m_UseCustomNonJitteredProjection ? m_NonJitteredProjectionMatrix : GetProjectionMatrix();
}

void Camera::SetNonJitteredProjectionMatrix(const Matrix4x4f& matrix)
{
    m_NonJitteredProjectionMatrix = matrix;
    m_UseCustomNonJitteredProjection = true;
}

float Camera::GetProjectionNear()
{
    if (m_projectionMatrixMode == kProjectionImplicit)
        return m_NearClip;
    const Matrix4x4f& projection = GetProjectionMatrix();
    return IsCenteredProjection(projection) ? -GetPlaneDistance(projection.GetRow(3) + projection.GetRow(2))
                                            : m_NearClip;
}

float Camera::GetProjectionFar()
{
    if (m_projectionMatrixMode == kProjectionImplicit)
        return m_FarClip;
    const Matrix4x4f& projection = GetProjectionMatrix();
    return IsCenteredProjection(projection) ? GetPlaneDistance(projection.GetRow(3) - projection.GetRow(2)) : m_FarClip;
}

// --- Both together ---

const Matrix4x4f& Camera::GetWorldToClipMatrix()
{
    // Both factors are brought up to date in their members on the way, which GetConversionMatrices
    // relies on.
    return m_WorldToClipMatrix = GetProjectionMatrix() * GetWorldToCameraMatrix();
}

Matrix4x4f Camera::GetClipToWorldMatrix()
{
    return InvertedOrZero(GetWorldToClipMatrix());
}

void Camera::GetConversionMatrices(StereoEye eye, Matrix4x4f& cameraToWorld, Matrix4x4f& worldToClip)
{
    if (eye == kStereoEyeMono)
    {
        worldToClip = GetWorldToClipMatrix();
        cameraToWorld = InvertedOrZero(m_WorldToCameraMatrix); // which the line above has brought up to date
    }
    else
    {
        worldToClip = GetStereoViewProjectionMatrix(eye);
        Matrix4x4f::Invert3DAffine(m_StereoViewMatrices[eye], cameraToWorld);
    }
}

const Matrix4x4f& Camera::GetCullingMatrix()
{
    if (m_ImplicitCullingMatrix)
        m_CullingMatrix = GetWorldToClipMatrix();
    return m_CullingMatrix;
}

void Camera::SetCullingMatrix(const Matrix4x4f& matrix)
{
    m_CullingMatrix = matrix;
    m_ImplicitCullingMatrix = false;
}

void Camera::SaveMatrixState(CameraMatrixState& state) const
{
    // The values must keep the order of CameraMatrixState's members: three are matrices, and
    // swapping them would still compile.
    state = {m_WorldToCameraMatrix,         m_ProjectionMatrix,     m_NonObliqueProjectionMatrix,
             m_ImplicitWorldToCameraMatrix, m_projectionMatrixMode, m_ImplicitNonObliqueProjectionMatrix};
}

void Camera::RestoreMatrixState(const CameraMatrixState& state)
{
    m_WorldToCameraMatrix = state.worldToCameraMatrix;
    m_ProjectionMatrix = state.projectionMatrix;
    m_NonObliqueProjectionMatrix = state.nonObliqueProjectionMatrix;
    m_ImplicitWorldToCameraMatrix = state.implicitWorldToCameraMatrix;
    m_projectionMatrixMode = state.projectionMatrixMode;
    m_ImplicitNonObliqueProjectionMatrix = state.implicitNonObliqueProjectionMatrix;
    // Implicit projections are thereby rebuilt from the present settings, while an explicit matrix
    // stays as restored.
    MarkProjectionsDirty();
}

// --- Proportions ---

void Camera::SetAspect(float aspect)
{
    m_Aspect = aspect;
    m_ImplicitAspect = false;
    MarkProjectionsDirty();
    if (GetUsePhysicalProperties())
        RefitGate();
}

void Camera::ResetAspect()
{
    const Rectf rect = GetPixelRect(kScaled);
    const bool holdsBothEyes =
        GetSinglePassStereoMode() == kSinglePassStereoSideBySide && GetStereoView().eyeTextures[0];
    // A target that holds both eyes side by side gives each half the width: 2000 by 1000 yields 1,
    // not 2. An empty height yields 1 rather than a division by zero.
    m_Aspect = rect.height != 0 ? rect.width / rect.height * (holdsBothEyes ? 0.5F : 1) : 1;
    m_ImplicitAspect = true;
    MarkProjectionsDirty();
    if (GetUsePhysicalProperties())
        RefitGate();
}

/// Fits the part of the sensor's image that the viewport shows.
void Camera::RefitGate()
{
    // Starts from the plain shift each time, so that repeated fitting doesn't add up.
    m_GateFittedLensShift = m_LensShift;
    const float ratio = m_SensorSize.y * m_Aspect / m_SensorSize.x;
    if (IsFittedHorizontally(m_GateFitMode, ratio))
    {
        m_GateFittedFieldOfView = FocalLengthToFieldOfView(m_FocalLength, m_SensorSize.x / m_Aspect);
        m_GateFittedLensShift.y *= ratio;
    }
    else
    {
        m_GateFittedFieldOfView = FocalLengthToFieldOfView(m_FocalLength, m_SensorSize.y);
        m_GateFittedLensShift.x /= ratio;
    }
    m_NonObliqueProjectionMatrixDirty = true;
}

// --- Culling ---

bool Camera::IsValidToRender()
{
    constexpr float kSmallest = 0.00001F;
    const Rectf& rect = m_NormalizedViewPortRect;
    if (rect.width <= kSmallest || rect.height <= kSmallest || rect.x >= 1 || rect.GetRight() <= 0 || rect.y >= 1 ||
        rect.GetBottom() <= 0 || m_NearClip >= m_FarClip)
        return false;
    // A perspective needs a near plane in front of the eye; an orthographic view may start at or
    // behind it.
    if (!m_Orthographic)
        return m_NearClip > 0 && std::abs(m_FieldOfView) >= 0.000001F;
    if (std::abs(m_OrthographicSize) < 0.000001F)
        return false;
    VRDeviceInterface* vrDevice = GetVRDeviceInterface();
    return m_TargetEye == kStereoTargetNone || GetTargetTexture() || !vrDevice || !vrDevice->IsDeviceActive();
}

void Camera::CalculateFarPlaneCullingPlanes(Plane (&planes)[6], const Matrix4x4f& worldToClip, float& base,
                                            bool forceExact, float farDistance)
{
    ExtractProjectionPlanes(worldToClip, planes);
    // Where the near plane is slanted, as in mirrors, the matrix has a far plane that says nothing of distances.
    const Matrix4x4f& projection = GetProjectionMatrix();
    const bool isSlanted = IsObliqueProjection(projection);
    const bool isEndless = (projection.GetRow(3) - projection.GetRow(2)).GetXYZ() == Vector3f::kZero;
    const bool isExact = m_ImplicitWorldToCameraMatrix || forceExact || isSlanted || isEndless;
    if (!m_ImplicitCullingMatrix || (!isExact && GetStereoEnabled())) // headsets see from behind the eyes
    {
        // In each branch, base is chosen so that a distance plus base is the offset of a plane
        // parallel to the far one. Here the far plane stays as the matrix has it.
        base = planes[kFarPlane].distance - farDistance;
        return;
    }
    const Matrix4x4f cameraToWorld = GetCameraToWorldMatrix();
    if (!isExact)
    {
        base = -Dot(planes[kFarPlane].normal, cameraToWorld.GetPosition());
        return;
    }
    // A far plane that is taken from the matrix loses most of its digits.
    const Vector3f backward = NormalizeSafe(cameraToWorld.GetAxis(2));
    const float position = Dot(backward, cameraToWorld.GetPosition());
    float nearDistance = m_NearClip;
    if (m_projectionMatrixMode == kProjectionExplicit && !isSlanted) // scripts may show more than the camera's own
    {
        // Taking the smaller near and the larger far distance keeps the volume from being cut
        // short by either the settings or the script's matrix.
        nearDistance = std::min(nearDistance, -GetPlaneDistance(projection.GetRow(3) + projection.GetRow(2)));
        if (!isEndless)
            farDistance = std::max(farDistance, GetPlaneDistance(projection.GetRow(3) - projection.GetRow(2)));
    }
    if (!isSlanted)
        planes[kNearPlane] = {-backward, position - nearDistance};
    planes[kFarPlane] = {backward, farDistance - position};
    // For a camera at z 10 looking along positive z, position is -10 and base 10. A far distance
    // of 100 gives an offset of 110, which is the plane at z 110.
    base = -position;
}

LODParameters Camera::GetLODParameters()
{
    LODParameters lod;
    lod.isOrthographic = m_Orthographic;
    const bool isSeenFromEyes =
        GetXRRenderInterface() && (IsScriptableRenderPipelineActive() || IsSinglePassStereoCullable());
    lod.cameraPosition = isSeenFromEyes ? GetCameraToWorldMatrix().GetPosition() : GetPosition();
    lod.fieldOfView = GetGateFittedFieldOfView();
    lod.orthoSize = m_OrthographicSize;
    lod.cameraPixelHeight = int32_t(GetPixelRect(kScaled).height);
    return lod;
}

void Camera::CalculateCullingParameters(SceneCullingParameters& parameters)
{
    parameters.cullingMatrix = GetCullingMatrix();

    Plane planes[6];
    float base;
    CalculateFarPlaneCullingPlanes(planes, parameters.cullingMatrix, base, false, m_FarClip);
    parameters.Set(GetLODParameters(), m_CullingMask.m_Bits, GetSceneCullingMask(), planes, int(std::size(planes)));
    parameters.cameraInstanceID = GetInstanceID();
    parameters.position = GetTransform().GetPosition(); // mirrors' eyes lie behind walls that hide all
    for (size_t i = 0; i < std::size(m_LayerCullDistances); ++i)
    {
        const float distance = m_LayerCullDistances[i];
        // Spherical distances are passed on as they are, planar ones become plane offsets. With a
        // base of 10, a distance of 50 turns into 60, and 0 takes the far plane's own offset. The
        // mode set below must match the form chosen here.
        if (m_LayerCullSpherical)
            parameters.layerCullDistances[i] = distance;
        else
            parameters.layerCullDistances[i] = distance != 0 ? distance + base : planes[kFarPlane].distance;
    }
    parameters.layerCullMode = m_LayerCullSpherical ? kLayerCullSpherical : kLayerCullPlanar;
}
