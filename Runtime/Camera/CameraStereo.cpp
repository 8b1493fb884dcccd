#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/GraphicsHelper.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

namespace
{
constexpr StereoEye kEyes[] = {kStereoEyeLeft, kStereoEyeRight};
} // namespace

bool Camera::GetStereoEnabled(bool isRequested) const
{
    const bool hasTexture = GetTargetTexture() || m_TargetColorBufferTextures[0]; // or only its buffers
    if (!m_IsSettingUpStereoEye && hasTexture)
        return false;
    VRDeviceInterface* vrDevice = GetVRDeviceInterface();
    return isRequested ||
           (vrDevice && vrDevice->IsDeviceActive() && m_TargetEye != kStereoTargetNone && vrDevice->RendersStereo());
}

bool Camera::GetStereoEnabledForScript() const
{
    XRSettingsInterface* settings = GetXRSettingsInterface();
    return GetStereoEnabled(settings && settings->IsDeviceActive() && m_TargetEye != kStereoTargetNone);
}

StereoEye Camera::GetStereoActiveEye() const
{
    constexpr uint32_t kRightEyeBit = 2;
    if (!GetStereoEnabled())
        return kStereoEyeMono;
    return GetGfxDevice()->GetStereoActiveEye() == kRightEyeBit ? kStereoEyeRight : kStereoEyeLeft;
}

namespace
{
/// Displays with a render pass for each eye answer for the one that is chosen.
class EyePassScope
{
public:
    explicit EyePassScope(StereoEye eye)
    {
        VRDeviceInterface* vrDevice = GetVRDeviceInterface();
        if (!vrDevice || vrDevice->GetStereoRenderingPath() != kStereoMultiPass)
            return;
        m_Device = vrDevice;
        m_Saved = vrDevice->GetRenderPassIndex();
        vrDevice->SetRenderPassIndex(int32_t(eye));
    }
    EyePassScope(const EyePassScope&) = delete;
    ~EyePassScope()
    {
        if (m_Device)
            m_Device->SetRenderPassIndex(m_Saved);
    }

private:
    VRDeviceInterface* m_Device = nullptr;
    int32_t m_Saved = 0;
};
} // namespace

// --- Matrices of the eyes: the display's, until a script sets others ---

const Matrix4x4f& Camera::GetStereoViewMatrix(StereoEye eye)
{
    if (m_StereoViewMatrixMode == kStereoViewsFromDisplay && GetStereoEnabled())
        m_StereoViewMatrices[eye] = GetVRDeviceInterface()->GetEyeViewMatrix(*this, eye);
    return m_StereoViewMatrices[eye];
}

void Camera::SetStereoViewMatrix(StereoEye eye, const Matrix4x4f& matrix)
{
    m_StereoViewMatrices[eye] = matrix;
    m_StereoViewMatrixMode = kStereoViewsFromScript;
}

const Matrix4x4f& Camera::GetStereoProjectionMatrix(StereoEye eye)
{
    if (m_ImplicitStereoProjectionMatrices && GetStereoEnabled())
    {
        m_StereoProjectionMatrices[eye] = GetVRDeviceInterface()->GetEyeProjectionMatrix(*this, eye);
        m_StereoProjectionMatrixValid[eye] = true;
    }
    return m_StereoProjectionMatrices[eye];
}

void Camera::SetStereoProjectionMatrix(StereoEye eye, const Matrix4x4f& matrix)
{
    VRDeviceInterface* vrDevice = GetVRDeviceInterface();
    if (vrDevice && vrDevice->GetStereoRenderingPath() != kStereoMultiPass)
    {
        LogWarningObject(GetInstanceID(), "Can't set custom eye projection matrix when not in multipass mode");
        return;
    }
    m_StereoProjectionMatrices[eye] = matrix;
    m_StereoProjectionMatrixValid[eye] = true;
    m_ImplicitStereoProjectionMatrices = false;
}

const Matrix4x4f& Camera::GetStereoViewProjectionMatrix(StereoEye eye)
{
    const EyePassScope scope(eye);
    return m_StereoViewProjectionMatrices[eye] = GetStereoProjectionMatrix(eye) * GetStereoViewMatrix(eye);
}

Matrix4x4f Camera::GetStereoProjectionMatrixWithNearPlane(StereoEye eye, float zNear)
{
    Matrix4x4f projection = GetStereoProjectionMatrix(eye);
    projection.AdjustDepthRange(zNear, m_FarClip);
    return projection;
}

const Matrix4x4f& Camera::GetStereoNonJitteredProjectionMatrix(StereoEye eye)
{
    return m_UseCustomStereoNonJitteredProjection[eye] ? m_StereoNonJitteredProjectionMatrices[eye]
                                                       : GetStereoProjectionMatrix(eye);
}

void Camera::CopyStereoDeviceProjectionMatrixToNonJittered(StereoEye eye)
{
    if (!GetStereoEnabled())
        return;
    m_UseCustomStereoNonJitteredProjection[eye] = true;
    m_StereoNonJitteredProjectionMatrices[eye] = GetVRDeviceInterface()->GetEyeProjectionMatrix(*this, eye);
}

float Camera::GetStereoSeparation() const
{
    XRSettingsInterface* settings = GetXRSettingsInterface();
    return settings && settings->IsDeviceActive() ? settings->GetStereoSeparation() : m_StereoSeparation;
}

Matrix4x4f Camera::GetStereoProjectionMatrixForScript(StereoEye eye)
{
    const EyePassScope scope(eye);
    const Matrix4x4f& projection = GetStereoProjectionMatrix(eye);
    if (!m_StereoProjectionMatrixValid[eye])
        LogWarningObject(GetInstanceID(), "Camera.GetStereoProjectionMatrix is returning an invalid valid value since "
                                          "the value has not been set.\n");
    return projection;
}

Matrix4x4f Camera::GetStereoViewMatrixForScript(StereoEye eye)
{
    const EyePassScope scope(eye);
    return GetStereoViewMatrix(eye);
}

// --- One pass for both eyes ---

/// Where one camera of a stack draws the eyes one after the other, all do: each eye has a texture then, with the depth
/// that the next camera goes on with.
static bool SharesStackWithEyesApart(const Camera& camera)
{
    const RenderManager* const manager = GetRenderManagerPtr();
    const CameraStackState* const stack = manager ? manager->GetCurrentStackState() : nullptr;
    return stack && stack->currentCamera == &camera && !stack->targetBuffers.hasEyesAtOnce;
}

SinglePassStereo Camera::GetSinglePassStereoMode() const
{
    VRDeviceInterface* vrDevice = GetVRDeviceInterface();
    if (!IsSinglePassStereoCullable() || !vrDevice->CanRenderBothEyesInOnePass())
        return kSinglePassStereoNone;
    return SharesStackWithEyesApart(*this)
               ? kSinglePassStereoNone
               : GetSinglePassStereoModeForRenderingPath(vrDevice->GetStereoRenderingPath());
}

bool Camera::IsSinglePassStereoCullable() const
{
    VRDeviceInterface* vrDevice = GetVRDeviceInterface();
    return GetStereoEnabled() && vrDevice &&
           (m_ImplicitStereoProjectionMatrices ||
            (m_UseCustomStereoNonJitteredProjection[0] && m_UseCustomStereoNonJitteredProjection[1])) &&
           m_StereoViewMatrixMode != kStereoViewsFromScript && !vrDevice->ExcludesSingleCull() &&
           (m_TargetEye == kStereoTargetBoth || vrDevice->CanRenderBothEyesInOnePass());
}

bool Camera::AreStereoViewMatricesWithinSingleCullTolerance()
{
    VRDeviceInterface* vrDevice = GetVRDeviceInterface();
    if (!vrDevice)
        return false;
    constexpr float kTolerance = 0.001F;
    const float greatestOffset = vrDevice->GetStereoSeparation() * 0.5F + kTolerance;
    const Matrix4x4f center = vrDevice->GetEyeViewMatrix(*this, kStereoEyeMono);
    const Vector3f scale = GetTransform().GetWorldScaleLossy();
    for (const Matrix4x4f& view : m_StereoViewMatrices)
    {
        for (int axis = 0; axis < 3; ++axis)
        {
            const Vector3f difference = view.GetAxis(axis) - center.GetAxis(axis);
            if (!(std::abs(difference.x) < kTolerance && std::abs(difference.y) < kTolerance &&
                  std::abs(difference.z) < kTolerance))
                return false;
        }
        const Vector3f offset = view.GetPosition() - center.GetPosition();
        if (!(SqrMagnitude(Vector3f(offset.x / scale.x, offset.y / scale.y, offset.z / scale.z)) <=
              greatestOffset * greatestOffset))
            return false;
    }
    return true;
}

void Camera::SetStereoDeviceMatrices(GfxDevice& device, SinglePassStereo mode, bool appliesViewportScale)
{
    VRDeviceInterface* vrDevice = GetVRDeviceInterface();
    // The active texture may not be the camera's target: its depth, for example, is drawn into one of its own.
    const RenderTexture* const active = RenderTexture::GetActive();
    const RenderTexture* const target = active ? active : m_CurrentTargetTexture;
    for (const StereoEye eye : kEyes)
    {
        if (!(m_TargetEye & 1 << eye))
            continue;
        const Matrix4x4f& projection = GetStereoProjectionMatrix(eye);
        const Matrix4x4f& view = GetStereoViewMatrix(eye);
        Matrix4x4f inverseProjection, cameraToWorld, worldToCamera = view;
        Matrix4x4f::Invert(projection, inverseProjection);
        worldToCamera.SetRow(2, -worldToCamera.GetRow(2)); // scripts' cameras look along z
        Matrix4x4f::Invert3DAffine(worldToCamera, cameraToWorld);
        device.SetStereoMatrix(eye, kStereoProjection, projection);
        device.SetStereoMatrix(eye, kStereoView, view);
        device.SetStereoMatrix(eye, kStereoCameraProjection, projection);
        device.SetStereoMatrix(eye, kStereoCameraInvProjection, inverseProjection);
        device.SetStereoMatrix(eye, kStereoWorldToCamera, worldToCamera);
        device.SetStereoMatrix(eye, kStereoCameraToWorld, cameraToWorld);

        Rectf viewport = GetNormalizedViewportRect(target, true);
        if (!vrDevice || !vrDevice->GetEyeViewport(eye, mode, viewport))
        {
            device.SetStereoViewport(eye, device.GetViewport());
            continue;
        }
        const float width = float(device.GetCurrentTargetWidth());
        const float height = float(device.GetCurrentTargetHeight());
        const float scale = appliesViewportScale ? std::max(vrDevice->GetEyeTextureScale().x, 0.01F) : 1;
        device.SetStereoViewport(eye,
                                 RectfToRectInt(Rectf(viewport.x * width, viewport.y * height,
                                                      std::min(std::ceil(viewport.width * width / scale), width),
                                                      std::min(std::ceil(viewport.height * height / scale), height))));
    }
}

// --- Motion vectors ---

void Camera::StorePreviousViewProjectionMatrices()
{
    if (GetStereoEnabled())
        std::copy_n(m_StereoLastViewProjectionMatrices, 2, m_StereoPreviousViewProjectionMatrices);
    else
        m_PreviousViewProjectionMatrix = m_LastViewProjectionMatrix;
}

void Camera::ResetMotionVectorMatrices()
{
    GfxDevice* device = GetUncheckedGfxDevice();
    const auto toDevice = [&](Matrix4x4f projection)
    {
        if (device)
            device->ConvertToDeviceProjection(projection);
        return projection;
    };
    m_LastViewProjectionMatrix = toDevice(GetNonJitteredProjectionMatrix()) * GetWorldToCameraMatrix();
    m_PreviousViewProjectionMatrix = m_LastViewProjectionMatrix;
    if (!GetStereoEnabled())
        return;
    for (const StereoEye eye : kEyes)
    {
        m_StereoLastViewProjectionMatrices[eye] =
            toDevice(GetStereoNonJitteredProjectionMatrix(eye)) * GetStereoViewMatrix(eye);
        m_StereoPreviousViewProjectionMatrices[eye] = m_StereoLastViewProjectionMatrices[eye];
    }
}
