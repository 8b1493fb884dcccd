/*
 * Answers the VR device's operations from the passes, textures and settings of one XR display.
 * SetServesCameras registers forwarding functions as callbacks, which lead back into the device
 * that serves. Answers about drawing go from a pass index to its description, and from there to an
 * eye's parameter, viewport or texture. Two members steer this: the present pass, which callers
 * set, and the present eye, which BeginEye sets and EndEye clears to -1. SubmitStack needs the
 * pass still set, and uses the camera part that BeginEye has noted.
 */
#include "Modules/XR/Rendering/XRDisplayDevice.h"

#include "Modules/XR/Device/VRDeviceCallbacks.h"
#include "Modules/XR/Display/XRDisplaySubsystem.h"
#include "Modules/XR/Display/XRDisplaySubsystemDescriptor.h"
#include "Modules/XR/Display/XREyeMatrices.h"
#include "Modules/XR/Rendering/XRSplashScreen.h"
#include "Modules/XR/XRModuleEvents.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/EachEye.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Camera/StereoView.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/StereoRenderTexture.h"
#include "Runtime/Player/Settings/QualitySettings.h"

#include <algorithm>
#include <cmath>
#include <numbers>

static ProfilerMarker s_BlitDepth("XR.BlitDepth", kProfilerVr);

// --- In the place of the VR device ---

// clang-format off
#define TAKEN_OVER(OPERATION) \
    OPERATION(GetLoadedDeviceName) OPERATION(BeginEye) OPERATION(GetEyeTexture) OPERATION(GetEyeRenderTarget) \
    OPERATION(GetDeviceEyeTextureDimension) OPERATION(GetEyeTextureDimension) OPERATION(CanRenderBothEyesInOnePass) \
    OPERATION(GetEnabled) OPERATION(IsDeviceActive) OPERATION(HasEyeTexture) OPERATION(GetEyeViewMatrix) \
    OPERATION(GetEyeProjectionMatrix) OPERATION(GetEyeAspect) OPERATION(GetStereoCullingMatrices) \
    OPERATION(GetEyeTextureWidth) OPERATION(GetEyeTextureHeight) OPERATION(SetShowDeviceView) \
    OPERATION(GetShowDeviceView) OPERATION(GetGameViewRenderMode) OPERATION(SetGameViewRenderMode) \
    OPERATION(MirrorToGameView) OPERATION(GetStereoTextureDesc) OPERATION(GetEyeTextureDesc) \
    OPERATION(GetLocalPosition) OPERATION(GetLocalRotation) OPERATION(GetEyeViewport) \
    OPERATION(GetEyeTextureDepthStencilFormat) OPERATION(WantsDepthExposed) OPERATION(SubmitStack) \
    OPERATION(EyeViewportCoversTarget) OPERATION(IsRenderingEye) OPERATION(DrawOcclusionMesh) OPERATION(EndEye) \
    OPERATION(ShouldRunInBackground) OPERATION(HasEyeTexturesOfItsOwnKind) OPERATION(ExcludesSingleCull) \
    OPERATION(GetStereoRenderingPath) OPERATION(TryGetGPUTimeLastFrame) OPERATION(TryGetDroppedFrameCount) \
    OPERATION(TryGetFramePresentCount) OPERATION(GetRenderViewportScale) OPERATION(SetRenderViewportScale) \
    OPERATION(SetStackRendersForward) OPERATION(IsRenderViewportScaleEnabled) OPERATION(GetEyeTextureResolutionScale) \
    OPERATION(SetEyeTextureResolutionScale) OPERATION(GetTextureViewport) OPERATION(GetNativePtr) \
    OPERATION(RendersStereo) OPERATION(ProvidesFieldOfView) OPERATION(GetFieldOfView) OPERATION(PrepareCulling) \
    OPERATION(IsActive) OPERATION(SetCaptureParameters) OPERATION(Capture) OPERATION(ApplyCameraMSAA) \
    OPERATION(UpdateEyeTextureMSAASetting) OPERATION(GetUseOcclusionMesh) OPERATION(SetUseOcclusionMesh) \
    OPERATION(GetOcclusionMaskScale) OPERATION(SetOcclusionMaskScale) OPERATION(GetStereoRenderingMode) \
    OPERATION(GetFovZoomFactor) OPERATION(SetFovZoomFactor) OPERATION(GetRenderPassCount) OPERATION(GetNextRenderPass) \
    OPERATION(GetRenderPassIndex) OPERATION(SetRenderPassIndex) OPERATION(GetFirstEye) OPERATION(GetEndEye) \
    OPERATION(GetStereoSeparation)
// clang-format on

namespace
{
/// Has a function for each operation, which calls it on this device.
namespace Forward
{
// The device comes first as a plain pointer. It must have been an XRDisplayDevice pointer when it
// was registered, as the cast back doesn't adjust for a base class.
#define DEFINE_FORWARD(index, Result, Name, parameters, arguments)                                                     \
    [[maybe_unused]] Result Name(void* device VR_DEVICE_FOLLOWED_BY parameters)                                        \
    {                                                                                                                  \
        return static_cast<XRDisplayDevice*>(device)->Name arguments;                                                  \
    }
// This makes a function for each VR device operation, but one that TAKEN_OVER doesn't list is
// never registered. A new operation has to be added there too before it reaches this device.
VR_DEVICE_OPERATIONS(DEFINE_FORWARD)
#undef DEFINE_FORWARD
} // namespace Forward

XRDisplayDevice* s_Serving; // the one that serves cameras
} // namespace

// SetServesCameras comes first and clears the settings interface if it is this device, since
// scripts' settings then go through the callbacks. The other three interfaces are set directly.
void XRDisplayDevice::Install()
{
    SetServesCameras(true);
    XRModuleEvents::Get().earlyUpdate.Register(
        [](void* device) { static_cast<XRDisplayDevice*>(device)->UpdateSplashScreen(); }, this);
    SetXRStartupInterface(this);
    SetXRDeviceInfoInterface(this);
    SetXRCaptureInterface(this);
}

void XRDisplayDevice::Uninstall()
{
    // The parameter is generic so that each comparison converts this device to the interface's own
    // type. Only interfaces that still point here are cleared, so those of a display installed
    // later stay.
    const auto isOwn = [this](auto* installed) { return installed == this; };
    if (isOwn(GetXRDeviceInfoInterface()))
        SetXRDeviceInfoInterface(nullptr);
    if (isOwn(GetXRStartupInterface()))
        SetXRStartupInterface(nullptr);
    if (isOwn(GetXRCaptureInterface()))
        SetXRCaptureInterface(nullptr);
    // This can make the device the settings interface, so that interface must be cleared after it
    // and not with the others above. Otherwise the settings would still point at this device.
    SetServesCameras(false);
    if (isOwn(GetXRSettingsInterface()))
        SetXRSettingsInterface(nullptr);
    SetVRDeviceInterface(GetVRDeviceInterface()); // so that it serves the four interfaces again
    DestroyXRSplashScreen();
}

// Switches between two states. While serving, the device gets the VR device's callbacks. When it
// stops, it gives them back and becomes the settings interface instead, so that scripts can still
// reach the settings.
void XRDisplayDevice::SetServesCameras(bool isServing)
{
    VRDeviceCallbacks& callbacks = VRDeviceCallbacks::Get();
    CallbackArray<>& beforeFrame = XRModuleEvents::Get().beforeFrameStarted;
    if (isServing)
    {
        if (GetXRSettingsInterface() == this)
            SetXRSettingsInterface(nullptr);
        // Unregistering first keeps a single registration when this is called twice with true.
        // Without it, the settings would be refreshed twice before each frame.
        beforeFrame.Unregister(&RefreshSettings, this);
        beforeFrame.Register(&RefreshSettings, this);
        s_Serving = this;
// Taking over and handing back both expand TAKEN_OVER, so the same operations are reset later as
// are set here.
#define TAKE_OVER(Name) callbacks.SetCallback<VRDeviceOperation::Name>(&Forward::Name, this);
        TAKEN_OVER(TAKE_OVER)
#undef TAKE_OVER
        UpdateEyeTextureMSAASetting();
        // The MSAA level has been brought up to date by now, so the textures don't wait for the
        // next change of the quality settings.
        return;
    }
    beforeFrame.Unregister(&RefreshSettings, this);
    // The callbacks then belong to the other display, and resetting them would cut it off. A
    // second call with false ends here as well, because s_Serving is already null.
    if (s_Serving != this)
        return; // another display has come since
    s_Serving = nullptr;
#define HAND_BACK(Name) callbacks.ResetCallback<VRDeviceOperation::Name>();
    TAKEN_OVER(HAND_BACK)
#undef HAND_BACK
    SetXRSettingsInterface(this);
}

void XRDisplayDevice::RefreshSettings(void* device)
{
    static_cast<XRDisplayDevice*>(device)->m_Display.RefreshSettings();
}

// --- What the plug-in has described ---

const XRRenderPassDesc* XRDisplayDevice::FindPass(int32_t pass) const
{
    return m_Display.frameLoop.GetFrame().FindPass(pass);
}

// Falls back to the pass before when the asked one is missing and that one holds both eyes. With a
// single pass 0 of two parameters, GetPass(1) returns pass 0, so code that steps by pass for the
// right eye still finds it. The reference is never null-like: without a match it is a static,
// zeroed description.
const XRRenderPassDesc& XRDisplayDevice::GetPass(int32_t pass) const
{
    static const XRRenderPassDesc s_None = {};
    const XRRenderPassDesc* found = FindPass(pass);
    // Devices that can't draw both eyes at once draw them one after the other, even if the eyes share a pass.
    if (const XRRenderPassDesc* const previous = found ? nullptr : FindPass(pass - 1);
        previous && previous->parameterCount > 1)
        found = previous;
    return found ? *found : s_None;
}

static bool HasBothEyes(const XRRenderPassDesc& pass)
{
    return pass.parameterCount > 1;
}

// Tells whether a parameter draws into a slice other than 0. Two eyes side by side in slice 0 give
// false, while slices 0 and 1 give true. The count comes from the description, so it is clamped to
// the array's size before the search.
static bool DrawsIntoSlices(const XRRenderPassDesc& pass)
{
    const int32_t count = std::clamp(pass.parameterCount, 0, int32_t(XRRenderPassDesc::kMostParameters));
    return std::any_of(pass.parameters, pass.parameters + count,
                       [](const XRRenderParameterDesc& parameter) { return parameter.textureArraySlice != 0; });
}

// Either way is enough: choosing the slice in the vertex shader, or multiview.
bool CanDrawBothEyesAtOnce()
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    return caps.m_HasRenderTargetArrayIndexFromVertexShader || caps.m_MultiviewKind == kSinglePassStereoMultiview;
}

constexpr int32_t kFirstEyeThatNamesItsPass = 2;

// For eyes 0 and 1 the pass is the present one, and the comparison in brackets becomes the index:
// 1 for eye 1 of a pass with both eyes, otherwise 0. Eye 3 reads parameter 0 of pass 3. An eye of
// -1, as after EndEye, gets the first parameter of the present pass.
const XRRenderParameterDesc& XRDisplayDevice::GetParameter(int32_t eye) const
{
    const bool namesPass = eye >= kFirstEyeThatNamesItsPass;
    const XRRenderPassDesc& pass = GetPass(namesPass ? eye : m_Pass);
    return pass.parameters[!namesPass && eye > 0 && HasBothEyes(pass)];
}

// A viewport without an area counts as the whole texture, so the zeroed description from GetPass
// gives the full rectangle. GetEyeAspect divides by the height and relies on it being above zero.
static Rectf GetViewportOf(const XRRenderParameterDesc& parameter)
{
    constexpr float kNothing = 1e-5F;
    const Rectf& viewport = parameter.viewport;
    return viewport.width <= kNothing || viewport.height <= kNothing ? Rectf(0, 0, 1, 1) : viewport;
}

Rectf XRDisplayDevice::GetViewport(int32_t eye) const
{
    return GetViewportOf(GetParameter(eye));
}

Rectf XRDisplayDevice::GetPlace(int32_t eye) const
{
    return GetPlaceOfPart(m_CameraPart, GetViewport(eye));
}

RenderTexture* XRDisplayDevice::GetPassTexture(int32_t pass) const
{
    return m_Display.textures.GetRenderTexture(GetPass(pass).textureID);
}

// Between eyes m_Eye is -1, so this gives the texture of the present pass.
RenderTexture* XRDisplayDevice::GetPresentTexture() const
{
    return GetPassTexture(m_Eye >= kFirstEyeThatNamesItsPass ? m_Eye : m_Pass);
}

// --- Settings ---

bool XRDisplayDevice::IsDeviceActive()
{
    return m_Display.IsRunning();
}

// The mirror view counts its modes downwards from zero, while callers get them as positive
// numbers: -2 is returned as 2. Zero means that there is none to report, so a mirror mode of 0 is
// returned as 1.
int32_t XRDisplayDevice::GetGameViewRenderMode()
{
    const int32_t mode = m_Display.mirrorView.GetMode();
    if (!m_Display.IsRunning() || mode > 0 || mode < kXRMirrorDistort)
        return 0;
    return std::max(-mode, 1);
}

// Turns the caller's positive mode into the mirror view's negative one, so 2 is kept as -2. Zero
// and below choose no mirroring. Modes beyond the last one are refused, and nothing changes.
bool XRDisplayDevice::SetGameViewRenderMode(int32_t mode)
{
    if (!m_Display.IsRunning() || mode > -kXRMirrorDistort)
        return false;
    m_Display.mirrorView.preferredMode = mode > 0 ? -mode : kXRMirrorNone;
    return true;
}

bool XRDisplayDevice::GetShowDeviceView()
{
    return m_Display.mirrorView.isShown;
}

void XRDisplayDevice::SetShowDeviceView(bool isShown)
{
    m_Display.mirrorView.isShown = isShown;
}

float XRDisplayDevice::GetEyeTextureResolutionScale()
{
    return m_Display.frameLoop.settings.renderTargetScale;
}

void XRDisplayDevice::SetEyeTextureResolutionScale(float scale)
{
    m_Display.frameLoop.settings.renderTargetScale = scale;
}

int32_t XRDisplayDevice::GetEyeTextureWidth()
{
    const RenderTexture* const texture = GetPresentTexture();
    return texture ? texture->GetDataWidth() : 0;
}

int32_t XRDisplayDevice::GetEyeTextureHeight()
{
    const RenderTexture* const texture = GetPresentTexture();
    return texture ? texture->GetDataHeight() : 0;
}

static RenderTextureDesc GetDesc(const RenderTexture* texture)
{
    return texture ? texture->GetDescriptor() : RenderTextureDesc();
}

// Describes the texture of pass 0, whichever pass is being drawn. Without a texture it is a
// default description, which still gets the flag.
RenderTextureDesc XRDisplayDevice::GetEyeTextureDesc()
{
    RenderTextureDesc desc = GetDesc(GetPassTexture(0));
    desc.flags |= kRTFlagAllowVerticalFlip;
    return desc;
}

float XRDisplayDevice::GetRenderViewportScale()
{
    return m_Display.frameLoop.settings.viewport.width;
}

// Ignores the call while scaling isn't allowed or when the change is too small to matter. That
// comparison uses the scale before it is rounded.
void XRDisplayDevice::SetRenderViewportScale(float scale)
{
    constexpr float kLeast = 0.01F, kNoChange = 1e-6F;
    scale = std::clamp(scale, kLeast, 1.0F);
    if (!m_Display.allowViewportScale || std::abs(scale - GetRenderViewportScale()) <= kNoChange)
        return;
    // In a texture 1000 pixels wide, 0.7777 becomes floor(777.7 + 0.5) = 778 pixels, and so 0.778.
    // Without a texture the width is 0, and the scale is left unrounded to avoid dividing by it.
    if (const int32_t width = GetEyeTextureWidth(); width > 0)
        scale = std::floor(scale * float(width) + 0.5F) / float(width); // whole pixels
    m_Display.SetScaleOfAllViewports(scale);
}

float XRDisplayDevice::GetOcclusionMaskScale()
{
    return m_Display.occlusionMeshes.GetScale();
}

void XRDisplayDevice::SetOcclusionMaskScale(float scale)
{
    m_Display.occlusionMeshes.SetScale(scale);
}

bool XRDisplayDevice::GetUseOcclusionMesh()
{
    return m_Display.useOcclusionMesh;
}

void XRDisplayDevice::SetUseOcclusionMesh(bool isUsed)
{
    m_Display.useOcclusionMesh = isUsed;
}

core::string XRDisplayDevice::GetLoadedDeviceName()
{
    return m_Display.GetDescriptor().id;
}

// Checks slices before the number of eyes, unlike GetStereoRenderingPath. A pass with one
// parameter in slice 1 is reported as instanced here, but as multi-pass there.
int32_t XRDisplayDevice::GetStereoRenderingMode()
{
    const XRRenderPassDesc* const pass = FindPass(m_Pass);
    if (!pass)
        return kStereoMultiPass;
    return DrawsIntoSlices(*pass) ? kStereoSinglePassInstanced
           : HasBothEyes(*pass)   ? kStereoSinglePass
                                  : kStereoMultiPass;
}

void* XRDisplayDevice::GetNativePtr()
{
    return m_Display.frameLoop.GetState().nativePtr;
}

void XRDisplayDevice::UpdateEyeTextureMSAASetting()
{
    m_Display.textures.SetMSAALevel(GetQualitySettings().GetCurrent().antiAliasing);
}

// A camera that doesn't allow MSAA leaves the level as it was and doesn't lower it, since the
// eyes' textures are shared by the cameras.
void XRDisplayDevice::ApplyCameraMSAA(Camera* camera)
{
    if (m_Display.IsRunning() && camera && camera->m_AllowMSAA)
        UpdateEyeTextureMSAASetting();
}

// Factors below 1 are raised to 1, so 0.5 has the same effect as no zoom.
void XRDisplayDevice::SetFovZoomFactor(float factor)
{
    m_Display.fovZoomFactor = std::max(factor, 1.0F);
}

float XRDisplayDevice::GetFovZoomFactor()
{
    return m_Display.fovZoomFactor;
}

bool XRDisplayDevice::TryGetGPUTimeLastFrame(float& seconds)
{
    return m_Display.TryGetStat("GPUAppLastFrameTime", seconds);
}

bool XRDisplayDevice::TryGetDroppedFrameCount(int32_t& count)
{
    return m_Display.TryGetCount("droppedFrameCount", count);
}

bool XRDisplayDevice::TryGetFramePresentCount(int32_t& count)
{
    return m_Display.TryGetCount("framePresentCount", count);
}

// --- What the display does by itself ---

bool XRDisplayDevice::HandlesPresent()
{
    return m_Display.frameLoop.GetFrame().capabilities.handlesPresent;
}

bool XRDisplayDevice::ControlsVSync()
{
    // Only the lowest bit of isFocusLost is looked at. Other bits don't take the control away.
    return m_Display.IsRunning() && !(m_Display.frameLoop.GetState().isFocusLost & 1);
}

float XRDisplayDevice::GetRefreshRate()
{
    float rate = 0;
    m_Display.TryGetStat("displayRefreshRate", rate);
    return rate;
}

bool XRDisplayDevice::HandlesSplashScreen()
{
    return HasXRSplashImage();
}

void XRDisplayDevice::BeginSplashScreen()
{
    BeginXRSplashScreen(!m_Display.GetDisplayDescriptor().splashScreenIsWorldLocked);
}

void XRDisplayDevice::UpdateSplashScreen()
{
    UpdateXRSplashScreen();
}

// --- Where the eyes are ---

enum Node : uint32_t
{
    kLeftEye,
    kRightEye,
    kCenterEye
};

// The center lies halfway between the eyes. Nodes other than these three are at the origin.
Vector3f XRDisplayDevice::GetLocalPosition(uint32_t node)
{
    const Vector3f& left = GetParameter(kLeftEye).position;
    const Vector3f& right = GetParameter(kRightEye).position;
    return node == kLeftEye     ? left
           : node == kRightEye  ? right
           : node == kCenterEye ? (left + right) * 0.5F
                                : Vector3f::kZero;
}

Quaternionf XRDisplayDevice::GetLocalRotation(uint32_t node)
{
    const Quaternionf left = GetParameter(kLeftEye).rotation;
    const Quaternionf right = GetParameter(kRightEye).rotation;
    if (node == kLeftEye || node == kRightEye)
        return NormalizeSafe(node == kLeftEye ? left : right);
    if (node != kCenterEye)
        return Quaternionf::kIdentity;
    // A quaternion and its negative are the same rotation. If the two point to opposite sides, the
    // right one is negated, or else the sum of nearly equal rotations would cancel out to almost
    // zero. The normalized sum is then the rotation halfway between.
    return NormalizeSafe(NormalizeSafe(left) + NormalizeSafe(right) * (Dot(left, right) < 0 ? -1.0F : 1.0F));
}

// Measures the distance along the eyes' own sideways axis. Each position is turned back by its
// eye's rotation, so turning the head doesn't change the result: sides of -0.032 and 0.032 give
// 0.064. The right eye is the second parameter of pass 0, or the first of pass 1 when the eyes
// have a pass each.
float XRDisplayDevice::GetStereoSeparation()
{
    const XRRenderPassDesc& first = GetPass(0);
    const XRRenderParameterDesc& right = HasBothEyes(first) ? first.parameters[1] : GetPass(1).parameters[0];
    const auto getSide = [](const XRRenderParameterDesc& eye)
    { return RotateVectorByQuat(Conjugate(eye.rotation), eye.position).x; };
    return std::abs(getSide(right) - getSide(first.parameters[0]));
}

// --- Passes ---

int32_t XRDisplayDevice::GetRenderPassCount()
{
    // The count comes from the frame's description, and is kept within the number of passes that
    // it has room for.
    return std::clamp(m_Display.frameLoop.GetFrame().next.renderPassCount, 0, int32_t(XRNextFrameDesc::kMostPasses));
}

/// Two passes with an eye each are drawn together.
static bool AreEyesApart(const XRDisplayFrameDesc& frame)
{
    const XRRenderPassDesc* const left = frame.FindPass(0);
    const XRRenderPassDesc* const right = frame.FindPass(1);
    return left && right && !HasBothEyes(*left) && !HasBothEyes(*right);
}

// Pass 0 also covers pass 1 when each holds one eye, so the next one is 2. GetEndEye must agree:
// it returns 2 for pass 0 in that case, so that both eyes are drawn before pass 1 is skipped.
int32_t XRDisplayDevice::GetNextRenderPass(int32_t pass)
{
    return pass == 0 && AreEyesApart(m_Display.frameLoop.GetFrame()) ? 2 : pass + 1;
}

int32_t XRDisplayDevice::GetEndEye()
{
    if (m_Pass == 0 && AreEyesApart(m_Display.frameLoop.GetFrame()))
        return 2;
    const XRRenderPassDesc* const pass = FindPass(m_Pass);
    // A pass that draws into a slice other than 0 also counts as two eyes, even with one
    // parameter. A missing pass counts as one eye.
    return pass && (HasBothEyes(*pass) || DrawsIntoSlices(*pass)) ? 2 : 1;
}

// Single-pass drawing needs both eyes in the pass. Slices then decide between instanced and side
// by side.
StereoRenderingPath XRDisplayDevice::GetStereoRenderingPath()
{
    const XRRenderPassDesc* const pass = FindPass(m_Pass);
    return !pass || !HasBothEyes(*pass) ? kStereoMultiPass
           : DrawsIntoSlices(*pass)     ? kStereoSinglePassInstanced
                                        : kStereoSinglePass;
}

// Both sides have to agree: the plug-in must support an array or a wide texture, and the graphics
// device must be able to draw into both eyes at once.
bool XRDisplayDevice::CanRenderBothEyesInOnePass()
{
    return (m_Display.frameLoop.GetFrame().capabilities.supportedTextureLayouts & (kXRTextureArray | kXRTextureWide)) &&
           CanDrawBothEyesAtOnce();
}

bool XRDisplayDevice::ExcludesSingleCull()
{
    const XRRenderPassDesc* const pass = FindPass(m_Pass);
    // Passes from 2 on are never culled together with the first two, and neither is a missing one
    // at or beyond the end of the count.
    if (m_Pass > 1 || (!pass && m_Pass >= GetRenderPassCount()))
        return true;
    if (!pass || HasBothEyes(*pass) || GetRenderPassCount() < 2)
        return false;
    // Two passes with an eye each can share a cull only when they name the same culling pass.
    return GetPass(0).cullingPassIndex != GetPass(1).cullingPassIndex;
}

// --- What the eyes see ---

Matrix4x4f XRDisplayDevice::GetEyeViewMatrix(const Camera& camera, StereoEye eye)
{
    const XRRenderParameterDesc& parameter = GetParameter(eye);
    return GetXRViewMatrix(m_Display, parameter.position, parameter.rotation, &camera);
}

Matrix4x4f XRDisplayDevice::GetEyeProjectionMatrix(const Camera& camera, StereoEye eye)
{
    return GetXRProjectionMatrix(m_Display, GetParameter(eye).projection, camera);
}

// Takes the matrices of the culling pass that the render pass names, which several render passes
// may share. PrepareCulling with an eye of 2 or more chooses that render pass by itself, and stays
// in effect until the next PrepareCulling. With 0 or 1 the present pass decides.
void XRDisplayDevice::GetStereoCullingMatrices(Camera& camera, Matrix4x4f& view, Matrix4x4f& projection,
                                               float& separation)
{
    static const XRCullingPassDesc s_None = {};
    const uint32_t pass = m_CullingPassOverride >= kFirstEyeThatNamesItsPass ? m_CullingPassOverride : uint32_t(m_Pass);
    const uint32_t index = GetPass(int32_t(pass)).cullingPassIndex;
    // An index outside the array selects the zeroed description, so nothing is read past the end.
    const XRCullingPassDesc& culling =
        index < XRNextFrameDesc::kMostPasses ? m_Display.frameLoop.GetFrame().next.cullingPasses[index] : s_None;
    view = GetXRViewMatrix(m_Display, culling.position, culling.rotation, &camera);
    projection = GetXRProjectionMatrix(m_Display, culling.projection, camera);
    separation = culling.stereoSeparation;
}

/// The field of view in degrees.
static float GetFieldOfViewOf(const XRProjectionDesc& projection)
{
    constexpr float kUsual = 60;
    constexpr int kTop = 2, kBottom = 3, kCotangent = 5;
    float angle = 0;
    // The larger of the two sides is doubled, so the symmetrical angle covers both: tangents of 1
    // and 0.8 give 45 degrees, and a result of 90. In a matrix the element is a cotangent, so
    // 1.732 gives 30 degrees, and 60 in the end.
    if (projection.kind == XRProjectionDesc::kHalfAngles)
        angle = std::max(std::atan(std::abs(projection.values[kTop])), std::atan(std::abs(projection.values[kBottom])));
    else if (projection.kind == XRProjectionDesc::kMatrix && projection.values[kCotangent] != 0)
        angle = std::atan(1 / projection.values[kCotangent]);
    // An angle of 0 means that the description had nothing usable, and the usual field of view is
    // returned.
    return angle != 0 ? 2 * angle * 180 / std::numbers::pi_v<float> : kUsual;
}

// Takes the wider of the eyes in pass 0. With a single eye the index is 0 both times, so the same
// parameter is simply compared with itself.
float XRDisplayDevice::GetFieldOfView()
{
    const XRRenderPassDesc& pass = GetPass(0);
    return std::max(GetFieldOfViewOf(pass.parameters[0].projection),
                    GetFieldOfViewOf(pass.parameters[HasBothEyes(pass)].projection));
}

// The viewport's share of the texture counts, not the whole texture. A side by side texture of
// 2000 by 1000 with a viewport half as wide gives 1000 / 1000 = 1.
float XRDisplayDevice::GetEyeAspect(const Rectf&, StereoEye eye, SinglePassStereo)
{
    const RenderTexture* const texture = GetEyeTexture(eye);
    const Rectf viewport = GetViewport(eye);
    return texture
               ? float(texture->GetDataWidth()) * viewport.width / (float(texture->GetDataHeight()) * viewport.height)
               : 0;
}

// --- Drawing for an eye ---

static bool IsWhole(const Rectf& viewport)
{
    constexpr float kTolerance = 1e-6F;
    return std::abs(viewport.x) <= kTolerance && std::abs(viewport.y) <= kTolerance &&
           std::abs(viewport.width - 1) <= kTolerance && std::abs(viewport.height - 1) <= kTolerance;
}

void XRDisplayDevice::BeginEye(Camera& camera, StereoEye eye, SinglePassStereo mode)
{
    m_Eye = int32_t(eye);
    TellShadersWhichEye(*GetGfxDevice(), eye);
    // The mask has a bit for each eye: 1 for the left, 2 for the right. In single-pass modes it is
    // left alone, since both eyes are drawn together.
    if (mode == kSinglePassStereoNone)
        GetGfxDevice()->SetStereoActiveEye(1U << eye);
    if (CameraStackState* const state = GetRenderManager().GetCurrentStackState())
        state->SetEyeIndex(eye);
    // The camera's rectangle has to be noted before the next line overwrites it with its place in
    // the eye's texture. GetPlace reads m_CameraPart, so the order can't be swapped.
    m_CameraPart = ClipToEye(camera.m_NormalizedViewPortRect);
    camera.SetNormalizedViewportRect(GetPlace(m_Eye));
}

// Clears the eye, so that IsRenderingEye and EyeViewportCoversTarget are false again. m_CameraPart
// stays, because SubmitStack still needs it to place the depth.
void XRDisplayDevice::EndEye(Camera&, StereoEye)
{
    m_Eye = -1;
    TellShadersWhichEye(*GetGfxDevice(), kStereoEyeLeft);
    GetGfxDevice()->SetStereoActiveEye(kStereoActiveEyeBoth);
}

bool XRDisplayDevice::EyeViewportCoversTarget()
{
    return m_Eye >= 0 && IsWhole(GetPlace(m_Eye));
}

// The caller's rectangle isn't used. The mesh is fitted to the camera part that BeginEye has
// noted, and nothing is drawn outside BeginEye and EndEye.
void XRDisplayDevice::DrawOcclusionMesh(const Rectf&)
{
    if (m_Eye < 0 || !m_Display.useOcclusionMesh)
        return;
    GfxDevice& device = *GetGfxDevice();
    const XROcclusionMeshes& meshes = m_Display.occlusionMeshes;
    if (device.GetSinglePassStereo() == kSinglePassStereoNone)
    {
        meshes.Draw(device, GetParameter(m_Eye).occlusionMeshID, m_CameraPart);
        return;
    }
    // In single-pass drawing each eye gets the mesh of its own parameter, as one call for m_Eye
    // would cover only one of them.
    DrawEachEye(device,
                [&](StereoEye eye) { meshes.Draw(device, GetParameter(int32_t(eye)).occlusionMeshID, m_CameraPart); });
}

Rectf XRDisplayDevice::GetTextureViewport(bool)
{
    return GetViewport(m_Eye);
}

static Rectf GetHalf(int32_t eye)
{
    return Rectf(float(eye) * 0.5F, 0, 0.5F, 1);
}

/// Cameras' own place, as BeginEye has said it, stands for each eye's. On the way there, the picture fills its
/// textures.
bool XRDisplayDevice::GetEyeViewport(StereoEye eye, SinglePassStereo mode, Rectf& viewport)
{
    // A rectangle that is already a part, or an eye that fills its texture, gets the eye's place.
    // What remains is a full rectangle whose eye has only a part: side by side that becomes a
    // half, so the right eye gets x 0.5 and width 0.5. In other modes it stays whole.
    if (!IsWhole(viewport) || IsWhole(GetPlace(kStereoEyeLeft)))
        viewport = GetPlace(eye);
    else if (mode == kSinglePassStereoSideBySide)
        viewport = GetHalf(eye);
    return true;
}

void XRDisplayDevice::SetStackRendersForward(bool isForward)
{
    // Goes back to full size while turning scaling off, because SetRenderViewportScale ignores
    // calls from then on and the smaller viewports would remain.
    if (!isForward)
        m_Display.SetScaleOfAllViewports(1);
    m_Display.allowViewportScale = isForward;
}

bool XRDisplayDevice::IsRenderViewportScaleEnabled()
{
    return m_Display.allowViewportScale;
}

// --- The eyes' textures ---

bool XRDisplayDevice::HasEyeTexture()
{
    return GetPassTexture(m_Pass) != nullptr;
}

RenderTexture* XRDisplayDevice::GetEyeTexture(StereoEye eye)
{
    return GetPassTexture(eye >= kFirstEyeThatNamesItsPass ? int32_t(eye) : m_Pass);
}

int32_t XRDisplayDevice::GetEyeTextureDimension()
{
    const RenderTexture* const texture = GetPassTexture(m_Pass);
    return texture ? texture->GetDimension() : kTexDimUnknown;
}

RenderTextureDesc XRDisplayDevice::GetStereoTextureDesc()
{
    return GetDesc(GetPresentTexture());
}

// While the display isn't running there may be no texture to ask, so the graphics device's default
// format stands in.
GraphicsFormat XRDisplayDevice::GetEyeTextureDepthStencilFormat()
{
    return m_Display.IsRunning() ? GetDesc(GetPresentTexture()).depthStencilFormat
                                 : GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatDepthStencil);
}

bool XRDisplayDevice::WantsDepthExposed()
{
    return m_Display.textures.HasDepth(GetPass(0).textureID);
}

void XRDisplayDevice::SubmitStack(const StereoRenderTexture& pictures, bool needsResolve)
{
    RenderTexture* const left = pictures.GetTexture(kStereoEyeLeft);
    RenderTexture* const right = pictures.GetTexture(kStereoEyeRight);
    if (!left)
        return;
    // One picture serves both eyes when there is no separate right one and the present pass has
    // two parameters. Its depth is then copied twice, once for each eye.
    const bool isForBothEyes = (!right || right == left) && HasBothEyes(GetPass(m_Pass));
    const auto submit = [&](RenderTexture& picture, int32_t eye)
    {
        // A picture with samples is resolved into its pass's texture here. Otherwise no color is
        // copied, only the depth below if it is wanted. The right picture goes to the next pass,
        // or by GetPass's fallback to the same one.
        if (needsResolve)
        {
            RenderTexture::SetActive(&picture, 0, -1, 0, kSetTargetKeepViewport);
            picture.ResolveAATo(GetPassTexture(m_Pass + eye));
        }
        if (!WantsDepthExposed())
            return;
        BlitDepth(picture, eye, !needsResolve, isForBothEyes);
        if (isForBothEyes)
            BlitDepth(picture, kStereoEyeRight, !needsResolve, isForBothEyes);
    };
    submit(*left, kStereoEyeLeft);
    if (right && right != left)
        submit(*right, kStereoEyeRight);
}

/// Copies the depth. A picture on its way to the eyes' textures fills its own texture, while both eyes' pictures share
/// one side by side, or in slices.
void XRDisplayDevice::BlitDepth(RenderTexture& source, int32_t eye, bool isOnItsWay, bool isForBothEyes) const
{
    // For the right eye of a shared pass 0 without a pass 1, this finds pass 0 again, and the
    // viewport is then taken from its parameter 1.
    const XRRenderPassDesc& pass = GetPass(m_Pass + eye);
    RenderTexture* const destination = GetPassTexture(m_Pass + eye);
    if (!destination)
        return;
    const DeviceSample sample(*GetGfxDevice(), s_BlitDepth);
    const bool isArray = source.GetDimension() == kTexDim2DArray;
    const bool hasSamples = source.GetBindDepthMS();
    // Adding the flag relies on each kind for multisampled depth following directly after its
    // plain one.
    const auto kind =
        BlitMaterialKind((isArray ? kBlitMaterialFromArraySliceToDepth : kBlitMaterialToDepth) + hasSamples);
    const Rectf place = GetPlaceOfPart(m_CameraPart, GetViewportOf(pass.parameters[HasBothEyes(pass) ? eye : 0]));
    // A resolved picture is laid out like the eye's texture, so the same place is read and
    // written. One still on its way is read whole, or by halves if the eyes share it side by side:
    // the right eye reads from x 0.5. In an array the slice picks the eye instead.
    Graphics::BlitRegion({.source = &source,
                          .sourceRect = !isOnItsWay                 ? place
                                        : isForBothEyes && !isArray ? GetHalf(eye)
                                                                    : Rectf(0, 0, 1, 1),
                          .destination = destination,
                          .destinationRect = place,
                          .destinationSlice = destination->GetDimension() == kTexDim2DArray ? eye : 0},
                         kind, isArray ? eye : 0);
}

// --- The game's window, and pictures of it ---

void XRDisplayDevice::MirrorToGameView()
{
    const CameraStackState* const state = GetRenderManager().GetCurrentStackState();
    const int32_t mode = GetGameViewRenderMode();
    // Waits for the stack's last camera, so that the window gets the finished picture once.
    // Nothing is drawn if the display presents by itself, has no mode, or isn't to be shown.
    if (HandlesPresent() || (state && !state->IsLastCamera()) || mode == 0 || !GetShowDeviceView())
        return;
    XRMirrorBlitDesc desc;
    // The mode is negated back into the mirror view's own numbering. If there is no description of
    // the blits, the texture of pass 0 is shown directly.
    if (m_Display.mirrorView.GetBlitDesc(nullptr, -mode, desc))
        m_Display.mirrorView.DrawBlits(desc, nullptr);
    else if (const RenderTexture* const texture = GetPassTexture(0))
        BlitEyeTextureToScreen(*texture, GetViewport(0));
}

void XRDisplayDevice::SetCaptureParameters(int32_t width, int32_t height, int32_t stereoMode)
{
    m_CaptureWidth = width;
    m_CaptureHeight = height;
    // Modes 1 to 3 become -1 to -3, as the mirror view numbers them. Others, such as 0 or 4,
    // capture the left eye.
    m_CaptureMode = stereoMode >= 1 && stereoMode <= 3 ? -stereoMode : kXRMirrorLeftEye;
}

// Draws the mirror view into a temporary texture and reads it back. Returns null when there is no
// texture, no description of the blits, or the reading fails. SetCaptureParameters has to come
// first, as the size is 0 by 0 until then.
std::unique_ptr<Image> XRDisplayDevice::Capture()
{
    RenderTexture* const texture =
        RenderBufferManager::Get()->GetTempBuffer(m_CaptureWidth, m_CaptureHeight, kFormatNone, kFormatRGBA8_UNorm);
    if (!texture)
        return nullptr;
    RenderTexture* const active = RenderTexture::GetActive();
    std::unique_ptr<Image> image;
    XRMirrorBlitDesc desc;
    if (m_Display.mirrorView.GetBlitDesc(texture, m_CaptureMode, desc))
    {
        m_Display.mirrorView.DrawBlits(desc, texture);
        // The texture is made active again because the reading takes its pixels from the active
        // target.
        RenderTexture::SetActive(texture);
        image = std::make_unique<Image>(m_CaptureWidth, m_CaptureHeight, kFormatRGBA8_UNorm);
        if (!GetGfxDevice()->ReadbackImage(0, 0, m_CaptureWidth, m_CaptureHeight, *image))
            image.reset();
    }
    // The former target is put back before the temporary texture is released, so a released
    // texture doesn't stay active. Both steps also run after a failure.
    RenderTexture::SetActive(active);
    RenderBufferManager::Get()->ReleaseTempBuffer(texture);
    return image;
}
