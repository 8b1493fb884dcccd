/*
 * Brings the device and the shaders' global values in line with a camera, binds its target and
 * fills its background. SetupRender takes matrices and position into a CameraRenderingParams, sets
 * viewport and device matrices, and then has SetCameraShaderProps derive the shader values from
 * them; the stereo code reuses the latter for single eyes. SetRenderTargets chooses between the
 * current texture, the camera's buffers and those of a script, and its answer tells SetupViewport
 * which rectangle applies. Clear and RenderSkybox share the test for a skybox material, so the
 * background is either cleared or painted over.
 */
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Camera/StereoView.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Billboards/BillboardCamera.h"
#include "Runtime/Graphics/GraphicsHelper.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Environment/Skybox.h"
#include "Runtime/Lighting/Environment/SkyboxRendering.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/TimeShaderParameters.h"

#include <algorithm>
#include <cmath>

static ProfilerMarker s_Clear("Clear", kProfilerRender);

// --- What shaders know of the camera ---

/// With these numbers shaders turn a depth into a distance: x and y give it in parts of the far plane's, z and w the
/// true one.
static Vector4f CalculateZBufferParams(float inverseNear, float zFar, float inverseFar, bool isEndless)
{
    // Shaders take 1 / (x * depth + y) and 1 / (z * depth + w). With near 0.5, far 100 and no
    // reversed buffer the ratio is 200 and the vector (-199, 200, -1.99, 2): depth 0 gives 1/200
    // of the far distance, or 0.5, and depth 1 gives 1, or 100. Reversed, it is (199, 1, 1.99,
    // 0.01), and the two ends change places.
    const double ratio = double(zFar) * inverseNear;
    // With 0 the farthest depth gives a divisor of 0, thus an infinite distance. The far value
    // then cancels out of z and w, which depend on the near plane alone.
    const float last = isEndless ? 0 : 1; // what the farthest depth belongs to, as zFar / distance
    return GetGraphicsCaps().m_UsesReversedZBuffer
               ? Vector4f(float(ratio - last), last, float((ratio - last) * inverseFar), last * inverseFar)
               : Vector4f(float(last - ratio), float(ratio), float((last - ratio) * inverseFar),
                          float(ratio * inverseFar));
}

void Camera::GetRenderingParams(CameraRenderingParams& params)
{
    params.worldToCameraMatrix = GetWorldToCameraMatrix();
    params.projectionMatrix = GetProjectionMatrix();
    Matrix4x4f cameraToWorld;
    // The position is taken from the view matrix, so a matrix set by a script or for an eye moves
    // it too.
    Matrix4x4f::Invert(params.worldToCameraMatrix, cameraToWorld);
    params.position = cameraToWorld.GetPosition();
    params.stereoSeparation = GetStereoSeparation();
}

void Camera::SetCameraShaderProps(GlobalShaderProperties& shaderContext, const CameraRenderingParams& params)
{
    static const FastPropertyName s_Reflection("_Reflection");

    GfxDevice& device = *GetGfxDevice();
    BuiltinShaderParams& builtin = device.GetBuiltinParams();
    constexpr float kNow = -1;
    SetTimeShaderParameters(kNow);
    const Vector3f& position = params.position;
    builtin.SetVector(kShaderVecWorldSpaceCameraPos, Vector4f(position.x, position.y, position.z, 0));

    // A point 5 units ahead has z = -5 in the camera's matrix and 5 after the change of sign. The
    // inverse is taken afterwards, so that the two matrices the shaders get still undo each other.
    Matrix4x4f worldToCamera = params.worldToCameraMatrix, cameraToWorld;
    worldToCamera.SetRow(2, -worldToCamera.GetRow(2)); // shaders' cameras look along z
    Matrix4x4f::Invert3DAffine(worldToCamera, cameraToWorld);
    builtin.SetMatrix(kShaderMatWorldToCamera, worldToCamera);
    builtin.SetMatrix(kShaderMatCameraToWorld, cameraToWorld);

    Matrix4x4f reflection = worldToCamera;
    // A reflection depends on direction alone, so the camera's place is dropped.
    reflection.SetPosition(Vector3f::kZero);
    Matrix4x4f flip;
    flip.SetScale(Vector3f(1, -1, 1));
    shaderContext.sheet.SetMatrix(s_Reflection, reflection * flip);

    UpdateDeviceFrustumPlanes(device);

    // A projection set by a script need not agree with the clip fields, so near and far are then
    // read from the matrix.
    const bool isImplicit = m_projectionMatrixMode == kProjectionImplicit;
    const float zNear = isImplicit ? m_NearClip : GetProjectionNear();
    const float projectionFar = isImplicit ? m_FarClip : GetProjectionFar();
    const bool isEndless = std::isinf(projectionFar); // scripts may do without a far plane
    // An infinite far plane would make the ratio infinite and its inverse 0, and their product is
    // not a number. The far clip stands in to keep the values finite.
    const float zFar = isEndless ? m_FarClip : projectionFar;
    // A near plane at 0 is possible, for instance in an orthographic view, and must not lead to a
    // division by zero.
    const float inverseNear = zNear == 0 ? 1 : 1 / zNear;
    const float inverseFar = zFar == 0 ? 1 : 1 / zFar;
    builtin.SetVector(kShaderVecProjectionParams,
                      Vector4f(device.GetInvertProjectionMatrix() ? -1 : 1, zNear, zFar, inverseFar));
    const Rectf rect = GetPixelRect(kScaled);
    // The last two hold 1 plus the size of a pixel: a width of 800 gives 1.00125.
    builtin.SetVector(kShaderVecScreenParams,
                      Vector4f(rect.width, rect.height, 1 + 1 / rect.width, 1 + 1 / rect.height));
    builtin.SetVector(kShaderVecZBufferParams, CalculateZBufferParams(inverseNear, zFar, inverseFar, isEndless));
    // The matrix itself is asked, so one set by a script counts as well. With this last row w
    // stays 1 and there is no perspective division.
    const bool isOrthographic = params.projectionMatrix.GetRow(3) == Vector4f(0, 0, 0, 1);
    // Half the width and half the height of the view: a size of 5 with an aspect of 1.6 gives 8
    // and 5.
    builtin.SetVector(kShaderVecOrthoParams,
                      Vector4f(m_OrthographicSize * m_Aspect, m_OrthographicSize, 0, isOrthographic));

    Matrix4x4f inverseProjection;
    Matrix4x4f::Invert(params.projectionMatrix, inverseProjection);
    builtin.SetMatrix(kShaderMatCameraProjection, params.projectionMatrix);
    builtin.SetMatrix(kShaderMatCameraInvProjection, inverseProjection);
    device.SetStereoMatrix(kStereoEyeMono, kStereoCameraInvProjection, inverseProjection);
    device.SetStereoMatrix(kStereoEyeMono, kStereoWorldToCamera, worldToCamera);
    device.SetStereoMatrix(kStereoEyeMono, kStereoCameraToWorld, cameraToWorld);

    if (shaderContext.keywords.IsEnabled(kBuiltinKeywordStereoCubemapRenderOn))
    {
        const bool isLeftEye = builtin.vectors[kShaderVecStereoEyeIndex].x == 0;
        // Each eye lies half the separation from the middle: 0.064 gives -0.032 for the left and
        // 0.032 for the right.
        builtin.SetVector(kShaderVecHalfStereoSeparation,
                          Vector4f((isLeftEye ? -0.5F : 0.5F) * params.stereoSeparation, 0, 0, 0));
    }
}

void Camera::SetTemporaryTextureStereoUsage() const
{
    VRTextureUsage usage = kVRUsageNone;
    if (GetStereoEnabled())
    {
        const bool isSinglePass = GetGfxDevice()->GetSinglePassStereo() != kSinglePassStereoNone;
        // A display with textures of its own kind comes first, whatever the pass; after that it
        // matters whether one texture serves both eyes.
        usage = GetStereoView().hasTexturesOfItsOwnKind ? kVRUsageDeviceSpecific
                : isSinglePass                          ? kVRUsageTwoEyes
                                                        : kVRUsageOneEye;
    }
    RenderBufferManager::Get()->SetStereoUsage(usage);
}

void Camera::SetupRender(GlobalShaderProperties& shaderContext, uint32_t flags)
{
    CameraRenderingParams params;
    GetRenderingParams(params);

    SetTemporaryTextureStereoUsage();
    // Only a floating-point colour format counts as HDR, and without a texture there is none.
    m_UsingHDR = m_CurrentTargetTexture && IsIEEE754Format(m_CurrentTargetTexture->GetColorFormat());
    shaderContext.keywords.Set(kBuiltinKeywordHDROn, m_UsingHDR);
    GfxDevice& device = *GetGfxDevice();
    device.SetSRGBWrite(GetActiveColorSpace() == kLinearColorSpace);
    // Without the flag the targets and viewport that the caller has bound stay as they are.
    if (flags & kRenderFlagSetRenderTarget)
        SetupViewport();
    // The matrices go to the device before SetCameraShaderProps, which updates the device's
    // frustum planes and asks it whether the projection is inverted.
    device.SetProjectionMatrix(params.projectionMatrix);
    device.SetViewMatrix(params.worldToCameraMatrix);
    SetCameraShaderProps(shaderContext, params);
    SetBillboardCameraParams(shaderContext, device.GetBuiltinParams(),
                             GetQualitySettings().GetCurrent().billboardsFaceCameraPosition, params.worldToCameraMatrix,
                             params.position);
    // Temporary textures asked for after this are no longer made for eyes until someone sets the
    // usage again, as RenderCulled does for image effects.
    RenderBufferManager::Get()->SetStereoUsage(0);
}

// --- Where it draws ---

void Camera::SetupViewport()
{
    // If the texture cannot be created, SetRenderTargets falls back on the camera's own buffers.
    if (m_CurrentTargetTexture && !m_CurrentTargetTexture->Create())
        m_CurrentTargetTexture = nullptr;
    // Targets come first, since binding them tells whether the back buffer is in use: that takes
    // the scaled pixel rectangle, a texture the render rectangle.
    const bool isBackBuffer = SetRenderTargets();
    GetGfxDevice()->SetViewport(RectfToRectInt(isBackBuffer ? GetPixelRect(kScaled) : GetRenderRectangle()));
}

bool Camera::SetRenderTargets()
{
    constexpr int32_t kNoFace = -1;
    const int32_t slice = GetSliceOfEye(*this, m_CurrentTargetTexture);
    // Buffers set by a script win over the current texture.
    if (m_CurrentTargetTexture && !m_TargetBuffersSetByScript)
    {
        const RenderSurfaceHandle color = m_CurrentTargetTexture->GetColorSurface();
        RenderTexture::SetRenderTargets(1, &color, m_CurrentTargetTexture->GetDepthSurface(), m_CurrentTargetTexture, 0,
                                        kNoFace, slice, kSetTargetKeepViewport);
        // Without a colour surface the target counts as the back buffer.
        return !color || color->isBackBuffer;
    }
    RenderTexture::SetRenderTargets(uint32_t(m_TargetColorBufferCount), m_TargetColorBuffers, m_TargetDepthBuffer,
                                    m_TargetColorBufferTextures[0], 0, kNoFace, slice, kSetTargetKeepViewport);
    // The current texture follows the first buffer, which also mends a texture that SetupViewport
    // has just given up.
    if (!m_TargetBuffersSetByScript)
        m_CurrentTargetTexture = m_TargetColorBufferTextures[0];
    return !m_TargetColorBuffers[0] || m_TargetColorBuffers[0]->isBackBuffer;
}

// --- What lies behind everything ---

uint32_t Camera::GetGfxClearFlags(bool isColorOnly) const
{
    const uint32_t all = isColorOnly ? kGfxClearColor : kGfxClearAll;
    switch (m_ClearFlags)
    {
    case kCameraClearSkybox:
        // The skybox will cover the colours, so only depth and stencil are cleared, and with
        // isColorOnly nothing is left to clear. Without a material the background colour has to
        // do.
        return GetSkyboxMaterial() ? all & kGfxClearDepthStencil : all;
    case kCameraClearSolidColor:
        return all;
    case kCameraClearDepth:
        return all & kGfxClearDepthStencil;
    default:
        return 0;
    }
}

ColorRGBAf Camera::GetClearColor() const
{
    if (m_ClearFlags == kCameraClearSkybox && GetSkyboxMaterial())
        return ColorRGBAf::kClear;
    const GfxDeviceType renderer = GetGfxDeviceRendererType();
    // Metal and OpenGL ES 3 go by the project's colour space; elsewhere the device's current sRGB
    // write state decides, so SetupRender must have set it before.
    const bool isLinear = renderer == kGfxDeviceMetal || renderer == kGfxDeviceOpenGLES3
                              ? GetActiveColorSpace() == kLinearColorSpace
                              : GetGfxDevice()->GetSRGBWrite();
    return isLinear ? GammaToLinearSpace(m_BackGroundColor) : m_BackGroundColor;
}

void Camera::Clear(const ColorRGBAf& color, bool isColorOnly)
{
    if (m_ClearFlags == kCameraClearNothing)
        return;
    GfxDevice& device = *GetGfxDevice();
    const DeviceSample sample(device, s_Clear);
    const Rectf rect = GetRenderRectangle();
    const SinglePassStereo stereoMode = device.GetSinglePassStereo();
    if (stereoMode == kSinglePassStereoNone)
    {
        // The scissor keeps the clear inside this camera's rectangle, so that what other cameras
        // drew beside it survives.
        device.SetScissorRect(RectfToRectInt(rect));
    }
    else
    {
        const bool isSideBySide = stereoMode == kSinglePassStereoSideBySide;
        const int32_t halfTarget = int32_t(device.GetCurrentTargetWidth()) / 2;
        const RectInt size = RectfToRectInt(Rectf(0, 0, rect.width, rect.height));
        // Side by side an eye gets at most half of the target: 2000 pixels for a rectangle and
        // target alike give two scissors of 1000, at 0 and 1000. In the other modes the eyes have
        // slices of their own, and both scissors start at 0.
        const int32_t width = isSideBySide ? std::min(size.width, halfTarget) : size.width;
        device.SetStereoScissor({{0, 0, width, size.height}, {isSideBySide ? width : 0, 0, width, size.height}});
    }
    GraphicsHelper::Clear(GetGfxClearFlags(isColorOnly), color, 1, 0);
    device.DisableScissor();
}

Material* Camera::GetSkyboxMaterial() const
{
    const Skybox* skybox = GetGameObject().GetComponent<Skybox>();
    // A component that is disabled or has no material does not hide the scene's skybox, which is
    // used instead.
    Material* material = skybox && skybox->GetEnabled() ? skybox->GetMaterial() : nullptr;
    return material ? material : GetRenderSettings().GetSkyboxMaterial();
}

void Camera::RenderSkybox()
{
    // The buffers for the skybox events run only if there is a skybox to draw.
    Material* material = m_ClearFlags == kCameraClearSkybox ? GetSkyboxMaterial() : nullptr;
    if (!material)
        return;
    ExecuteCommandBuffers(kBeforeSkybox);
    ::RenderSkybox(*material, *this);
    ExecuteCommandBuffers(kAfterSkybox);
}
