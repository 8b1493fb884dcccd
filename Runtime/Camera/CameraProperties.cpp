/*
 * Keeps a camera's settings within their ranges and converts between lens and field of view.
 * CheckConsistency repairs stored values in one go, while the setters pass new ones through the
 * same clamp helpers. In physical mode focal length, sensor size and lens shift go through SetLens
 * to ApplyPhysicalProperties, which derives the field of view, marks the projections dirty and
 * refits the gate; SetFov goes the other way and derives the focal length. While an XR device
 * dictates the field of view, SetFov refuses, GetEffectiveFieldOfView takes over the device's
 * value, and RestoreFieldOfViewAfterXR later puts the replaced one back.
 */
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// --- What the settings may be ---

namespace
{
// 2 * 180 / pi: the arctangents below yield half an angle in radians, and this doubles it and
// turns it into degrees in one step.
constexpr float kTwiceRadiansToDegrees = 114.59156F;

float ClampFieldOfView(float degrees)
{
    // Both ends stay away from angles where the lens formulas break down: at 0 the tangent of the
    // half angle is 0 and can't be divided by, and towards 180 it grows without bound.
    return std::clamp(degrees, 0.00001F, 179.0F);
}

int32_t ClampIso(int32_t iso)
{
    return std::max(iso, 1);
}

float ClampShutterSpeed(float seconds)
{
    return std::max(seconds, 0.0F);
}

constexpr float kLowestAperture = 0.7F;
constexpr float kHighestAperture = 32;
float ClampAperture(float aperture)
{
    return std::clamp(aperture, kLowestAperture, kHighestAperture);
}
// Each part has one limit only, x from below and y from above: (0.5, 40) becomes (0.7, 32).
Vector2f ClampCurvature(const Vector2f& curvature)
{
    return Vector2f(std::max(curvature.x, kLowestAperture), std::min(curvature.y, kHighestAperture));
}

float ClampFocusDistance(float distance)
{
    return std::max(distance, 0.1F);
}

int32_t ClampBladeCount(int32_t count)
{
    return std::clamp(count, 3, 11);
}

Vector2f ClampSensorSize(const Vector2f& size)
{
    // The height must stay above zero, because ApplyPhysicalProperties derives the limits of the
    // focal length from it.
    return Vector2f(std::max(size.x, 0.1F), std::max(size.y, 0.1F));
}
} // namespace

void Camera::CheckConsistency()
{
    Super::CheckConsistency();
    m_RenderingPath = std::clamp<int32_t>(m_RenderingPath, kRenderPathUsePlayerSettings, kRenderPathDeferred);
    // The legacy path lies within the clamped range, so it needs a test of its own.
    if (m_RenderingPath == kRenderPathLegacyDeferred)
        m_RenderingPath = kRenderPathForward;

    constexpr float kMinimumDistance = 0.01F;
    // Only a perspective camera needs a near plane in front of it. An orthographic one may keep
    // zero or a negative distance.
    if (!m_Orthographic)
        m_NearClip = std::max(m_NearClip, kMinimumDistance);
    // Has to follow the near plane's repair, since it builds on the result: near 5 and far 3 give
    // far 5.01.
    m_FarClip = std::max(m_FarClip, m_NearClip + kMinimumDistance);
    // An orthographic camera can have neither a physical nor an explicit projection. This is
    // settled before the physical properties are looked at below.
    if (m_Orthographic)
        m_projectionMatrixMode = kProjectionImplicit;

    // Comes before ApplyPhysicalProperties, which computes with the sensor's height. The clamps
    // further down have no such dependency.
    m_SensorSize = ClampSensorSize(m_SensorSize);
    if (GetUsePhysicalProperties())
    {
        if (m_ImplicitAspect)
            ResetAspect();
        ApplyPhysicalProperties();
    }
    if (m_projectionMatrixMode != kProjectionExplicit)
        m_ImplicitNonObliqueProjectionMatrix = true;

    m_Aperture = ClampAperture(m_Aperture);
    m_FocusDistance = ClampFocusDistance(m_FocusDistance);
    m_Iso = ClampIso(m_Iso);
    m_ShutterSpeed = ClampShutterSpeed(m_ShutterSpeed);
    m_BladeCount = ClampBladeCount(m_BladeCount);
    m_FieldOfView = ClampFieldOfView(m_FieldOfView);
    m_Curvature = ClampCurvature(m_Curvature);
    m_BarrelClipping = std::clamp(m_BarrelClipping, 0.0F, 1.0F);
    m_Anamorphism = std::clamp(m_Anamorphism, -1.0F, 1.0F);
}

// --- Setters ---

template <class T>
void Camera::SetLens(T& field, const T& value)
{
    // The result of Set is ignored, so a physical camera recomputes its field of view and gate fit
    // even if the value stays the same.
    Set(field, value);
    if (GetUsePhysicalProperties())
        ApplyPhysicalProperties();
}

// The length isn't checked here. ApplyPhysicalProperties limits it against the sensor, so a camera
// that isn't physical stores it as given until it becomes physical.
void Camera::SetFocalLength(float length)
{
    SetLens(m_FocalLength, length);
}

void Camera::SetLensShift(const Vector2f& shift)
{
    SetLens(m_LensShift, shift);
}

void Camera::SetSensorSize(const Vector2f& size)
{
    SetLens(m_SensorSize, ClampSensorSize(size));
}

void Camera::SetIso(int32_t iso)
{
    Set(m_Iso, ClampIso(iso));
}

void Camera::SetShutterSpeed(float seconds)
{
    Set(m_ShutterSpeed, ClampShutterSpeed(seconds));
}

void Camera::SetAperture(float aperture)
{
    Set(m_Aperture, ClampAperture(aperture));
}

void Camera::SetFocusDistance(float distance)
{
    Set(m_FocusDistance, ClampFocusDistance(distance));
}

void Camera::SetBladeCount(int32_t count)
{
    Set(m_BladeCount, ClampBladeCount(count));
}

void Camera::SetCurvature(const Vector2f& curvature)
{
    Set(m_Curvature, ClampCurvature(curvature));
}

void Camera::SetBarrelClipping(float clipping)
{
    Set(m_BarrelClipping, std::clamp(clipping, 0.0F, 1.0F));
}

void Camera::SetAnamorphism(float anamorphism)
{
    Set(m_Anamorphism, std::clamp(anamorphism, -1.0F, 1.0F));
}

void Camera::SetGateFitMode(GateFitMode mode)
{
    Set(m_GateFitMode, mode);
    m_ProjectionMatrixDirty = true;
    // The gate fit leaves focal length and field of view alone, so a refit is enough and
    // ApplyPhysicalProperties isn't needed.
    if (GetUsePhysicalProperties())
        RefitGate();
}

void Camera::SetUsePhysicalProperties(bool use)
{
    // Also protects other modes: a camera that isn't physical and is told not to be keeps its
    // mode, instead of falling back to the implicit one.
    if (use == GetUsePhysicalProperties())
        return;
    m_projectionMatrixMode = use ? kProjectionPhysical : kProjectionImplicit;
    ReportChange();
    MarkProjectionsDirty();
    if (use)
    {
        // Physical and orthographic exclude each other. If the flag stayed set, the next
        // CheckConsistency would put the mode back to implicit.
        m_Orthographic = false;
        ApplyPhysicalProperties();
    }
}

void Camera::SetOrthographic(bool isOrthographic)
{
    if (!Set(m_Orthographic, isOrthographic))
        return;
    // A change in either direction drops a physical or explicit projection. Setting the same value
    // again returns above and keeps it.
    m_projectionMatrixMode = kProjectionImplicit;
    MarkProjectionsDirty();
}

void Camera::SetDepth(float depth)
{
    Set(m_Depth, depth);
    if (IsAddedToManager())
        ReenterManager();
}

void Camera::SetTargetDisplay(int32_t display)
{
    Set(m_TargetDisplay, display);
    // An aspect that was set explicitly survives the change of display.
    if (m_ImplicitAspect)
        ResetAspect();
}

void Camera::SetTargetEye(StereoTargetEyeMask eyes)
{
    m_TargetEye = eyes;
    // Runs after the new mask is stored, so that whatever depends on the eyes sees the new ones. A
    // camera that XR no longer controls gets its earlier field of view back here.
    RestoreFieldOfViewAfterXR();
    if (m_ImplicitAspect)
        ResetAspect();
    VRDeviceInterface* vrDevice = GetVRDeviceInterface();
    if (!vrDevice)
        return;
    if (eyes != kStereoTargetNone)
        vrDevice->AttachCameraToTracking(*this);
    else
        vrDevice->DetachCameraFromTracking(*this);
}

bool Camera::GetAllowDynamicResolution() const
{
    return m_AllowDynamicResolution && GetGraphicsCaps().m_HasDynamicResolution;
}

void Camera::SetTransparencySortMode(int32_t mode)
{
    m_TransparencySortMode = mode;
    // Mode and axis share this flag. Setting one of them makes the other count as the camera's own
    // too, with the value it has at that moment.
    m_ImplicitTransparencySortSettings = false;
}

void Camera::SetTransparencySortAxis(const Vector3f& axis)
{
    // An axis too short to be normalized becomes the z axis, so the stored one has a usable
    // direction.
    m_TransparencySortAxis = NormalizeSafe(axis, Vector3f::kZAxis);
    m_ImplicitTransparencySortSettings = false;
}

void Camera::SetLayerCullDistances(const float* distances, size_t count)
{
    // A shorter array leaves the remaining layers as they were, and what a longer one has too much
    // is cut off. The test for zero matters because memcpy must not get a null pointer, even for
    // no bytes.
    if (count > 0)
        memcpy(m_LayerCullDistances, distances, std::min(count, std::size(m_LayerCullDistances)) * sizeof(float));
}

void Camera::SetDepthTextureMode(uint32_t mode)
{
    // The missing flag is added rather than the request refused, so the stored mode never has
    // motion vectors without depth.
    if ((mode & kDepthTextureMotionVectors) && !(mode & kDepthTextureDepth))
    {
        LogWarningObject(GetInstanceID(),
                         "Motion vectors require depth texture for camera with name '%s'. Adding this flag to "
                         "depthTextureMode.",
                         GetName());
        mode |= kDepthTextureDepth;
    }
    m_DepthTextureMode = mode;
}

void Camera::SetReplacementShader(const Shader* shader, core::string_ref tag)
{
    m_ReplacementShader = shader;
    m_ReplacementTag = tag;
}

Shader* Camera::GetReplacementShader() const
{
    return m_ReplacementShader;
}

void Camera::SetScene(const RuntimeScene* scene)
{
    m_Scene = scene ? scene->GetHandle() : 0;
}

// The first source that has an answer wins: the override, where 0 means none, then the camera's
// scene, then a default by type. That default is bits 61 and 62 for a scene view and bit 63 for
// other cameras.
uint64_t Camera::GetSceneCullingMask() const
{
    if (m_SceneCullingMaskOverride != 0)
        return m_SceneCullingMaskOverride;
    if (const RuntimeScene* scene = GetScene())
        return scene->GetCullingMask();
    return m_CameraType == kCameraSceneView ? 0x6000000000000000 : 0x8000000000000000;
}

int32_t Camera::CalculateRenderingPath()
{
    int32_t path = m_RenderingPath;
    if (path == kRenderPathUsePlayerSettings)
        path = GetGraphicsSettings().GetCurrentTierSettings().renderingPath;
    // Tested after the tier's value has been taken, since that one doesn't pass through
    // CheckConsistency.
    if (path == kRenderPathLegacyDeferred)
        return kRenderPathForward;
    if (path != kRenderPathDeferred)
        return path;
    // Deferred is a wish that needs a capable device and a perspective projection that isn't
    // oblique. Otherwise the camera renders forward, and CameraStack::AddCamera counts it as such.
    const bool canBeDeferred =
        GetGraphicsCaps().m_HasDeferred && !m_Orthographic && !IsObliqueProjection(GetProjectionMatrix());
    return canBeDeferred ? kRenderPathDeferred : kRenderPathForward;
}

// --- The field of view, and what the lens makes of it ---

/// Set by the first refusal, until the game's clock restarts.
static bool s_HasWarnedOfFieldOfView = false;

void Camera::RearmFieldOfViewWarning()
{
    s_HasWarnedOfFieldOfView = false;
}

bool Camera::IsFieldOfViewControlledByXR() const
{
    VRDeviceInterface* vrDevice = GetVRDeviceInterface();
    return vrDevice && vrDevice->ProvidesFieldOfView() && GetStereoEnabled() &&
           (m_CameraType == kCameraVR || m_CameraType == kCameraGame);
}

void Camera::SetFov(float fieldOfView)
{
    if (IsFieldOfViewControlledByXR())
    {
        // The flag is shared by all cameras, so a script that sets the field of view every frame
        // logs one warning and not a flood.
        if (!std::exchange(s_HasWarnedOfFieldOfView, true))
            LogWarningObject(GetInstanceID(), "Cannot set field of view on camera with name '%s' while VR is enabled.",
                             GetName());
        return;
    }
    SetProjectionValue(m_FieldOfView, ClampFieldOfView(fieldOfView));
    if (GetUsePhysicalProperties())
    {
        // Here the angle leads and the length follows: a sensor height of 24 and 60 degrees give
        // 12 / tan(30°), about 20.8. ApplyPhysicalProperties would compute the angle back from the
        // length, so only the gate is refitted.
        m_FocalLength = FieldOfViewToFocalLength(m_FieldOfView, m_SensorSize.y);
        RefitGate();
    }
}

// Not const, because asking has an effect: a differing value from the device is written to
// m_FieldOfView, and the replaced one moves to m_FieldOfViewBeforeXR. GetGateFittedFieldOfView
// reads the device's value without taking it over.
float Camera::GetEffectiveFieldOfView()
{
    if (IsFieldOfViewControlledByXR())
    {
        const float fieldOfView = GetVRDeviceInterface()->GetFieldOfView();
        if (fieldOfView != m_FieldOfView)
            m_FieldOfViewBeforeXR = std::exchange(m_FieldOfView, fieldOfView);
    }
    return m_FieldOfView;
}

void Camera::RestoreFieldOfViewAfterXR()
{
    // Zero means that there is nothing to restore. XR control must have ended first: SetFov would
    // refuse otherwise, and the exchange would already have cleared the stored value.
    if (std::abs(m_FieldOfViewBeforeXR) > 0.000001F && !IsFieldOfViewControlledByXR())
        SetFov(std::exchange(m_FieldOfViewBeforeXR, 0.0F));
}

void Camera::ApplyPhysicalProperties()
{
    // Tangents of half the greatest and the least field of view.
    constexpr float kGreatestTangent = 114.58831F;
    constexpr float kLeastTangent = 8.7266457e-8F;
    const float halfHeight = m_SensorSize.y * 0.5F;
    // A wider angle means a shorter lens, so the greatest tangent gives the lower limit. A sensor
    // height of 24 allows lengths from about 0.105, and a length of 50 then yields 2 * atan(12 /
    // 50), about 27 degrees. Zero and negative lengths are raised to the lower limit.
    m_FocalLength = std::clamp(m_FocalLength, halfHeight / kGreatestTangent, halfHeight / kLeastTangent);
    m_FieldOfView = FocalLengthToFieldOfView(m_FocalLength, m_SensorSize.y);
    MarkProjectionsDirty();
    RefitGate();
}

float Camera::FieldOfViewToFocalLength(float fieldOfView, float sensorSize)
{
    return fieldOfView == 0 ? 0 : sensorSize * 0.5F / std::tan(fieldOfView * kDegreesToRadians * 0.5F);
}

float Camera::FocalLengthToFieldOfView(float focalLength, float sensorSize)
{
    return focalLength == 0 ? 0 : std::atan(sensorSize * 0.5F / focalLength) * kTwiceRadiansToDegrees;
}

// Tangents of the half angles scale with the aspect, the angles themselves don't: 90 degrees at
// 16:9 give atan(1 / 1.778) * 2, about 58.7 and not 50.6.
float Camera::HorizontalToVerticalFieldOfView(float horizontal, float aspect)
{
    return aspect == 0 ? 0
                       : std::atan(std::tan(horizontal * kDegreesToRadians * 0.5F) / aspect) * kTwiceRadiansToDegrees;
}

float Camera::VerticalToHorizontalFieldOfView(float vertical, float aspect)
{
    return std::atan(std::tan(vertical * kDegreesToRadians * 0.5F) * aspect) * kTwiceRadiansToDegrees;
}

float Camera::GetGateFittedFieldOfView() const
{
    if (GetUsePhysicalProperties())
        return m_GateFittedFieldOfView;
    // The camera takes it over only when somebody asks for its projection.
    return IsFieldOfViewControlledByXR() ? GetVRDeviceInterface()->GetFieldOfView() : m_FieldOfView;
}

Vector2f Camera::GetGateFittedLensShift() const
{
    return GetUsePhysicalProperties() ? m_GateFittedLensShift : Vector2f(0, 0);
}

Vector3f Camera::GetLocalSpaceAim() const
{
    if (!GetUsePhysicalProperties())
        return Vector3f::kZAxis;
    // Height of the picture at distance 1; the aspect turns it into the width. The shift is in
    // parts of the picture: with 90 degrees, aspect 2 and a shift of (0.5, 0) the height is 2 and
    // the result (2, 0, 1), the middle of the right edge. The result isn't normalized.
    const float height = 2 * std::tan(m_GateFittedFieldOfView * kDegreesToRadians * 0.5F);
    return Vector3f(m_GateFittedLensShift.x * height * m_Aspect, m_GateFittedLensShift.y * height, 1);
}
