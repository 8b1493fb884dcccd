#include "Modules/VR/Eyes/VREyeTextures.h"
#include "Modules/VR/Tracking/LegacyVRInputManager.h"
#include "Modules/VR/VRDevice.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/EachEye.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Camera/StereoView.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Mono/Plugins/NativePluginLoader.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

// The part of VRDevice that tells cameras where the eyes are, and what they see.

static float ToRadians(float degrees)
{
    return degrees * std::numbers::pi_v<float> / 180;
}

// --- Which part of its texture an eye sees ---

VREyeViewport VRDevice::GetDeviceEyeViewport() const
{
    return m_SDK.GetEyeViewport ? m_SDK.GetEyeViewport()
                                : VREyeViewport{{0, 0}, {m_RenderViewportScale, m_RenderViewportScale}};
}

bool VRDevice::AreEyesSideBySide() const
{
    return (m_EyeTextures && m_EyeTextures->GetCurrentLayout() == kVRLayoutDoubleWide) ||
           (!m_Record.usesSeparateEyeCameras && m_SDK.eyeTextures.setCount == 0);
}

Vector2f VRDevice::GetEyeTextureScale()
{
    const VREyeViewport viewport = GetDeviceEyeViewport();
    return Vector2f(viewport.size[0], viewport.size[1]);
}

Rectf VRDevice::GetTextureViewport(bool startsAtOrigin)
{
    const VREyeViewport viewport = GetDeviceEyeViewport();
    return Rectf(startsAtOrigin ? 0 : viewport.offset[0], startsAtOrigin ? 0 : viewport.offset[1], viewport.size[0],
                 viewport.size[1]);
}

/// Whether the viewport lies at the origin. Its size is whatever the device wants at the moment, so that only its place
/// counts. XRDisplayDevice looks at both.
static bool IsAtOrigin(const VREyeViewport& viewport)
{
    return IsSameVRScale(viewport.offset[0], 0) && IsSameVRScale(viewport.offset[1], 0);
}

bool VRDevice::EyeViewportCoversTarget()
{
    return !m_EyeCamera.isInHalf && IsAtOrigin(GetDeviceEyeViewport());
}

bool VRDevice::GetEyeViewport(StereoEye eye, SinglePassStereo mode, Rectf& viewport)
{
    if (mode != kSinglePassStereoSideBySide)
        return false;
    viewport.x = (float(eye) + viewport.x) * 0.5F;
    viewport.width *= 0.5F;
    return true;
}

/// The part of the whole texture that belongs to one eye, when both eyes share it.
static Rectf GetHalf(const Rectf& part, uint32_t eye)
{
    return Rectf((part.x + float(eye)) * 0.5F, part.y, part.width * 0.5F, part.height);
}

float VRDevice::GetEyeAspect(const Rectf& viewport, StereoEye, SinglePassStereo mode)
{
    if (m_Running && m_SDK.providesAspectRatio)
        return m_SDK.aspectRatio;
    const bool isHalfTheScreen =
        mode != kSinglePassStereoSideBySide && !m_Record.usesSeparateEyeCameras && m_SDK.eyeTextures.setCount == 0;
    const Vector2f scale = GetEyeTextureScale();
    const float width = float(GetEyeTextureWidth()) * scale.x * viewport.width;
    const float height = float(GetEyeTextureHeight()) * scale.y * viewport.height;
    return width * (isHalfTheScreen ? 0.5F : 1) / height;
}

// --- An eye ---

void VRDevice::BeginCamera(Camera&, bool isCulledOnce)
{
    if (m_Running)
        SendEvent(kVREventCulling, isCulledOnce);
}

void VRDevice::BeginEye(Camera& camera, StereoEye eye, SinglePassStereo mode)
{
    if (!m_Running)
        return;
    if (m_FirstEyeOfFrame)
    {
        SendEvent(kVREventViewportScale, std::bit_cast<uint32_t>(m_RenderViewportScale));
        SendEvent(kVREventFirstEye, m_SDK.frameIndex);
        m_FirstEyeOfFrame = false;
    }
    m_EyeCamera = {camera.GetInstanceID(), camera.GetWorldToCameraMatrix(), ClipToEye(camera.m_NormalizedViewPortRect)};
    m_CurrentEye = int32_t(eye);
    GfxDevice& device = *GetGfxDevice();
    TellShadersWhichEye(device, eye);
    if (mode == kSinglePassStereoNone)
        device.SetStereoActiveEye(1 << eye); // else the camera has said which
    CameraStackState* const stack = GetRenderManager().GetCurrentStackState();
    if (m_SDK.eyeTextures.setCount > 0 && stack)
        stack->SetEyeIndex(eye);
    else if (m_SDK.eyeTextures.setCount == 0 && m_Record.usesSeparateEyeCameras)
        device.SetStereoTarget(eye);

    const Rectf scaled = GetPlaceOfPart(m_EyeCamera.viewport, GetTextureViewport(false));
    const bool isHalf = AreEyesSideBySide() && mode != kSinglePassStereoSideBySide;
    m_EyeCamera.isInHalf = isHalf && m_EyeTextures;
    camera.SetNormalizedViewportRect(isHalf ? GetHalf(scaled, eye) : scaled);
}

void VRDevice::EndEye(Camera&, StereoEye)
{
    if (!m_Running)
        return;
    m_CurrentEye = -1;
    m_EyeCamera.instanceID = 0;
    m_EyeCamera.isInHalf = false;
    GfxDevice& device = *GetGfxDevice();
    TellShadersWhichEye(device, kStereoEyeLeft);
    device.SetSinglePassStereo(kSinglePassStereoNone);
    device.SetStereoActiveEye(kStereoActiveEyeBoth);
}

// --- Where the eyes are ---

/// While an eye is drawn, the camera has taken its place.
Matrix4x4f VRDevice::GetCameraView(const Camera& camera) const
{
    if (camera.GetInstanceID() == m_EyeCamera.instanceID)
        return m_EyeCamera.view;
    return camera.m_ImplicitWorldToCameraMatrix ? camera.ComputeImplicitWorldToCameraMatrix()
                                                : camera.m_WorldToCameraMatrix;
}

/// The camera's transform is between the eyes.
Matrix4x4f VRDevice::GetTrackedEyeView(const Camera& camera, StereoEye eye) const
{
    const TrackedPose center = m_InputManager->GetTrackedPose(kStereoEyeMono);
    const TrackedPose pose = m_InputManager->GetTrackedPose(eye);
    const Quaternionf toCenter = Conjugate(center.rotation);
    const Transform& transform = camera.GetTransform();
    Matrix4x4f view;
    view.SetTRInverse(transform.TransformPoint(RotateVectorByQuat(toCenter, pose.position - center.position)),
                      transform.GetRotation() * (toCenter * pose.rotation));
    view.SetRow(2, -view.GetRow(2)); // cameras look along the negative z axis
    return view;
}

Matrix4x4f VRDevice::GetEyeViewMatrix(const Camera& camera, StereoEye eye)
{
    if (m_InputManager && m_SDK.tracksCameras)
        return GetTrackedEyeView(camera, eye);
    Matrix4x4f view = GetCameraView(camera);
    if (eye != kStereoEyeMono)
    {
        const bool isLeft = (eye == kStereoEyeLeft) != m_SDK.swapsEyeOffsets;
        view.Get(0, 3) += camera.GetStereoSeparation() * (isLeft ? 0.5F : -0.5F);
    }
    return view;
}

// --- What they see ---

Matrix4x4f VRDevice::ComputeEyeProjection(const Camera& camera, StereoEye eye, float offset)
{
    const float zNear = camera.m_NearClip + offset, zFar = camera.m_FarClip + offset;
    Matrix4x4f projection;
    if (m_SDK.GetProjection && m_SDK.GetProjection(eye, &projection, zNear, zFar))
        return projection;
    const bool isRendering = camera.GetInstanceID() == m_EyeCamera.instanceID;
    const float fieldOfView = ProvidesFieldOfView() ? m_SDK.fieldOfView : camera.m_FieldOfView;
    const float top = std::tan(ToRadians(fieldOfView) / 2) * zNear;
    const float right = top * GetEyeAspect(isRendering ? m_EyeCamera.viewport : camera.m_NormalizedViewPortRect, eye,
                                           camera.GetSinglePassStereoMode());
    const float side = eye == kStereoEyeMono ? 0 : eye == kStereoEyeLeft ? 0.5F : -0.5F;
    const float shift = camera.GetStereoSeparation() * side * zNear / camera.m_StereoConvergence;
    projection.SetFrustum(shift - right, shift + right, -top, top, zNear, zFar);
    return projection;
}

/// Narrows what is seen to a part of the angles.
static Matrix4x4f ZoomProjection(const Matrix4x4f& projection, float factor)
{
    if (IsSameVRScale(factor, 1))
        return projection;
    const FrustumPlanes planes = projection.DecomposeProjection();
    const auto zoom = [&](float edge) { return planes.zNear * std::tan(std::atan2(edge, planes.zNear) / factor); };
    Matrix4x4f zoomed;
    zoomed.SetFrustum(zoom(planes.left), zoom(planes.right), zoom(planes.bottom), zoom(planes.top), planes.zNear,
                      planes.zFar);
    return zoomed;
}

Matrix4x4f VRDevice::GetEyeProjectionMatrix(const Camera& camera, StereoEye eye)
{
    return ZoomProjection(ComputeEyeProjection(camera, eye, 0), m_FovZoomFactor);
}

void VRDevice::GetStereoCullingMatrices(Camera& camera, Matrix4x4f& view, Matrix4x4f& projection, float& separation)
{
    view = GetEyeViewMatrix(camera, kStereoEyeMono);
    separation = m_InputManager && m_SDK.tracksCameras ? GetTrackedEyeDistance() : camera.GetStereoSeparation();
    if (m_SDK.GetCullingMatrices && m_SDK.GetCullingMatrices(&view, &projection))
        return;
    // From so far behind, one frustum holds those of both eyes.
    const float tangent = std::tan(ToRadians(camera.GetEffectiveFieldOfView()) / 2) * camera.m_Aspect;
    const float scale = std::abs(camera.GetTransform().GetWorldScaleLossy().x);
    const float distance = separation / 2 / tangent * scale;
    view.Get(2, 3) -= distance;
    projection = ZoomProjection(ComputeEyeProjection(camera, kStereoEyeMono, distance), m_FovZoomFactor);
}

float VRDevice::GetTrackedEyeDistance() const
{
    return Magnitude(m_InputManager->GetTrackedPose(kStereoEyeLeft).position -
                     m_InputManager->GetTrackedPose(kStereoEyeRight).position);
}

float VRDevice::GetUserDeviceIPD()
{
    return m_InputManager ? GetTrackedEyeDistance() : 0;
}

// --- What the lenses hide ---

/// Draws the occlusion mesh into a picture that shows this part of what the eye sees.
static void DrawOcclusionMeshOfEye(GfxDevice& device, const VRDeviceSDKTable& table, uint32_t eye, float scale,
                                   const Rectf& part, uint32_t channels)
{
    constexpr float kDepth = 0.1F;
    const Vector2f* vertices = nullptr;
    const uint32_t* indices = nullptr;
    uint32_t count = 0;
    table.GetOcclusionMesh(eye, &vertices, &indices, &count);
    if (!vertices || !indices || count == 0)
        return;
    const float offset = (scale - 1) / 2;
    device.ImmediateBegin(kPrimitiveTriangles, channels);
    device.ImmediateColor(0, 0, 0, 1);
    for (uint32_t i = 0; i < count; ++i)
    {
        const Vector2f& vertex = vertices[indices[i]];
        device.ImmediateVertex((vertex.x * scale - offset - part.x) / part.width,
                               (vertex.y * scale - offset - part.y) / part.height, kDepth);
    }
    device.ImmediateEnd();
}

void VRDevice::DrawOcclusionMesh(const Rectf&)
{
    constexpr int32_t kPluginsHideOcclusionMesh = 16;
    GfxDevice& device = *GetGfxDevice();
    if (!m_Running || m_CurrentEye < 0 || !m_UseOcclusionMesh || device.GetRenderer() == kGfxDeviceDirect3D12 ||
        QueryRenderingExtensions(kPluginsHideOcclusionMesh, kQueryAnyoneAgrees) || !IsAtOrigin(GetDeviceEyeViewport()))
        return;
    if (m_SDK.WillDrawOcclusionMesh)
        m_SDK.WillDrawOcclusionMesh(m_CurrentEye);
    Shader* const shader = m_SDK.GetOcclusionMesh ? Shader::GetClearShader() : nullptr;
    if (!shader)
        return;
    if (!m_OcclusionMaterial)
        m_OcclusionMaterial = Material::CreateMaterial(*shader, kHiddenAndNeverSaved);
    const SavedDeviceMatrices savedMatrices(device);
    const bool isOnePass = device.GetSinglePassStereo() != kSinglePassStereoNone;
    if (isOnePass)
    {
        device.SaveStereoConstants();
        LoadFullScreenOrthoMatrixStereo(device);
    }
    else
        LoadFullScreenOrthoMatrix(device);
    // Everything that lies behind it is hidden by its depth.
    const uint32_t channels = m_OcclusionMaterial->SetPass(kGfxClearColor | kGfxClearDepth);
    if (channels != Material::kCannotBeSet && !isOnePass)
        DrawOcclusionMeshOfEye(device, m_SDK, uint32_t(m_CurrentEye), m_OcclusionMaskScale, m_EyeCamera.viewport,
                               channels);
    if (!isOnePass)
        return;
    if (channels != Material::kCannotBeSet)
        DrawEachEye(
            device, [&](StereoEye eye)
            { DrawOcclusionMeshOfEye(device, m_SDK, eye, m_OcclusionMaskScale, m_EyeCamera.viewport, channels); });
    device.RestoreStereoConstants();
}
