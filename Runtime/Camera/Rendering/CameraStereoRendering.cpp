/*
 * Renders a camera for the two eyes of a display, by lending it each eye's matrices and giving it
 * back its own afterwards. RenderStereo does a whole render: it culls once for both eyes where
 * possible, then draws them in one pass or one after the other. A render pipeline goes step by
 * step instead: SetupStereoEye, StartMultiEye, StopMultiEye and EndStereoEye, with m_MonoState
 * keeping the camera's own state between the calls. Single-pass stereo is a mode of the device
 * plus a shader keyword, which have to be switched on and off together.
 */
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Camera/XRRenderInterface.h"
#include "Runtime/GameCode/ComponentInUse.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Mono/Plugins/NativePluginLoader.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Keywords/BuiltinKeywords.h"

#include <algorithm>
#include <utility>

// --- Both eyes in one pass ---

static uint32_t GetStereoRenderFlag(SinglePassStereo mode)
{
    switch (mode)
    {
    case kSinglePassStereoSideBySide:
        return kRenderFlagStereoSideBySide;
    case kSinglePassStereoInstancing:
        return kRenderFlagStereoInstancing;
    case kSinglePassStereoMultiview:
        return kRenderFlagStereoMultiview;
    default:
        return 0;
    }
}

static BuiltinKeyword GetStereoKeyword(uint32_t flags)
{
    // Side by side is what remains when neither other flag is set, so flags of 0 give its keyword
    // too; callers make sure first that a single pass is meant.
    return flags & kRenderFlagStereoInstancing  ? kBuiltinKeywordStereoInstancingOn
           : flags & kRenderFlagStereoMultiview ? kBuiltinKeywordStereoMultiviewOn
                                                : kBuiltinKeywordSinglePassStereo;
}

/// Returns false when the flags ask for no such pass.
bool Camera::EnableSinglePassStereo(GlobalShaderProperties& shaderContext, uint32_t flags)
{
    constexpr uint32_t kBothEyesAtOnce =
        kRenderFlagStereoSideBySide | kRenderFlagStereoInstancing | kRenderFlagStereoMultiview;
    if (!(flags & kBothEyesAtOnce))
        return false;
    GfxDevice& device = *GetGfxDevice();
    device.SetSinglePassStereo(flags & kRenderFlagStereoInstancing ? kSinglePassStereoInstancing
                                                                   : GetGraphicsCaps().m_MultiviewKind);
    shaderContext.keywords.Enable(GetStereoKeyword(flags));
    // The matrices follow the mode that the device reports after the switch.
    SetStereoDeviceMatrices(device, device.GetSinglePassStereo(), false);
    return true;
}

void Camera::DisableSinglePassStereo(GlobalShaderProperties& shaderContext, uint32_t flags)
{
    GfxDevice& device = *GetGfxDevice();
    // Makes the call harmless after a render that was not single-pass, so callers need not ask.
    // The flags must be those given when the mode was enabled, or the wrong keyword is disabled.
    if (device.GetSinglePassStereo() == kSinglePassStereoNone)
        return;
    device.SetSinglePassStereo(kSinglePassStereoNone);
    shaderContext.keywords.Disable(GetStereoKeyword(flags));
}

/// The display tells of another eye from now on.
static void UpdateStereoView()
{
    if (CameraStackState* state = GetRenderManager().GetCurrentStackState())
        state->UpdateStereoView();
}

RenderTextureDesc Camera::GetPictureDesc() const
{
    RenderTextureDesc desc;
    desc.width = desc.height = -1; // as the camera's
    const RenderTexture* eyes = GetStereoEnabled() ? GetStereoView().eyeTextures[0] : nullptr;
    // With no eye texture the size stays at -1 and the camera's own applies.
    if (!eyes)
        return desc;
    const RenderTextureDesc& whole = eyes->GetDescriptor();
    const SinglePassStereo mode = GetSinglePassStereoMode();
    const bool isSideBySide = mode == kSinglePassStereoSideBySide;
    Rectf part = m_NormalizedViewPortRect;
    if (isSideBySide)
        GetVRDeviceInterface()->GetEyeViewport(kStereoEyeLeft, kSinglePassStereoSideBySide, part);
    const RectInt place = GetPixelsOfPart(part, whole.width, whole.height);
    // The part is the left eye's alone, and the picture holds both: an eye 1000 pixels wide needs
    // 2000.
    desc.width = place.width * (isSideBySide ? 2 : 1);
    desc.height = place.height;
    desc.vrUsage = whole.vrUsage;
    // Two slices are needed only if one pass draws both eyes; a pass for a single eye uses a plain
    // texture even when the display's own is an array.
    if (whole.dimension == kTexDim2DArray && mode != kSinglePassStereoNone) // else shaders read no slices
    {
        desc.dimension = kTexDim2DArray;
        desc.volumeDepth = 2;
    }
    return desc;
}

// --- The camera takes the place of an eye ---

void Camera::SaveMonoState(MonoState& state) const
{
    SaveMatrixState(state.matrices);
    state.viewport = m_NormalizedViewPortRect;
}

void Camera::RestoreMonoState(const MonoState& state)
{
    // ResetAspect stands last, as it does away with the aspect that was set for an eye.
    RestoreMatrixState(state.matrices);
    SetNormalizedViewportRect(state.viewport);
    ResetAspect();
}

void Camera::UseStereoEye(StereoEye eye)
{
    // This overwrites the camera's own matrices, so a MonoState must have been saved before if
    // they are to come back.
    SetWorldToCameraMatrix(GetStereoViewMatrix(eye));
    SetProjectionMatrix(GetStereoProjectionMatrix(eye));
}

// --- A render for the display ---

bool Camera::IsOrthographicOnXRDisplay() const
{
    static bool s_HasWarned = false;
    // Relies on a VR device being there, which RenderStereo checks first. A camera that draws into
    // a texture or for no eye may stay orthographic.
    if (!m_Orthographic || !GetVRDeviceInterface()->IsDeviceActive() || m_TargetEye == kStereoTargetNone ||
        GetTargetTexture())
        return false;
    // The flag is static, so the warning appears once for all cameras together.
    if (!std::exchange(s_HasWarned, true))
        LogWarningObject(GetInstanceID(),
                         "Can't set camera projection to orthographic when XR is running and rendering to the main "
                         "view. Camera is no longer valid to use for rendering. Please check camera projection "
                         "settings of all camera components in your scene.");
    return true;
}

void Camera::RenderStereo(uint32_t flags)
{
    VRDeviceInterface* vrDevice = GetVRDeviceInterface();
    if (!vrDevice || !vrDevice->RendersStereo() || IsOrthographicOnXRDisplay())
        return;
    const ComponentInUse inUse(*this);
    // While this is set, RenderCulled leaves the current target alone at its end instead of going
    // back to the camera's texture.
    m_IsSettingUpStereoEye = true;
    MonoState mono;
    // Saved before the aspect and matrices change, so that the end of the method can undo
    // everything done for the eyes.
    SaveMonoState(mono);
    JudgeStereoViews(*this);
    const SinglePassStereo mode = GetSinglePassStereoMode();
    const bool isCulledOnce = IsSinglePassStereoCullable();
    const StereoEye firstEye = m_TargetEye & kStereoTargetLeft ? kStereoEyeLeft : kStereoEyeRight;
    SetAspect(vrDevice->GetEyeAspect(m_NormalizedViewPortRect, firstEye, mode));
    vrDevice->BeginCamera(*this, isCulledOnce);

    CullResults cull;
    if (isCulledOnce)
    {
        vrDevice->PrepareCulling(kStereoEyeLeft);
        Matrix4x4f view, projection;
        float separation = 0;
        // One view and projection stand for both eyes during the common cull. The camera wears
        // them just for that and gets its own matrices back right after.
        vrDevice->GetStereoCullingMatrices(*this, view, projection, separation);
        SetWorldToCameraMatrix(view);
        SetProjectionMatrix(projection);
        // The setting is 0 or 1, so the product is either no flag or kCullOccluded.
        Cull({.options = kCullShadows | kCullReflectionProbes | kCullForBothEyes |
                         uint32_t(m_OcclusionCulling) * kCullOccluded},
             cull, true);
        RestoreMatrixState(mono.matrices);
    }
    else
    {
        m_IsSettingUpStereoEye = false;
    }
    UpdateVelocity();
    if (mode != kSinglePassStereoNone)
        RenderBothEyes(cull, flags, mode);
    else
        RenderEyes(isCulledOnce ? &cull : nullptr, flags, mono);

    m_IsSettingUpStereoEye = false;
    // The eyes' buffers must no longer be bound when the camera returns to its own target, which
    // SetRenderTargets then binds. The saved state comes back last.
    ForgetTargetBuffers();
    m_CurrentTargetTexture = GetTargetTexture();
    SetRenderTargets();
    ReleaseTemporaryRenderTextures();
    m_TemporaryTargets.ClearAndRelease();
    RestoreMonoState(mono);
}

void Camera::RenderBothEyes(CullResults& cull, uint32_t flags, SinglePassStereo mode)
{
    VRDeviceInterface* vrDevice = GetVRDeviceInterface();
    XRRenderInterface* xr = GetXRRenderInterface();
    const bool isLateLatched = xr && xr->IsLateLatchingEnabled();
    GetGfxDevice()->SetStereoActiveEye(uint32_t(m_TargetEye));
    // The left eye stands for both: the device begins and ends just this one, and the camera wears
    // its matrices. Those for the pair are set when the render enables single-pass stereo.
    vrDevice->BeginEye(*this, kStereoEyeLeft, mode);
    UpdateStereoView();
    UseStereoEye(kStereoEyeLeft);
    if (isLateLatched)
        xr->BeginLateLatchedCamera(*this);
    // The mode travels in the flags, from which EnableSinglePassStereo later takes the device mode
    // and the keyword.
    Render(cull, GetGlobalShaderProperties(), flags | GetStereoRenderFlag(mode));
    vrDevice->EndEye(*this, kStereoEyeLeft);
    UpdateStereoView();
    if (isLateLatched)
        xr->EndLateLatchedCamera(*this);
}

/// Renders one eye after the other. Without a common cull each has its own.
void Camera::RenderEyes(CullResults* cullOfBoth, uint32_t flags, const MonoState& mono)
{
    constexpr int32_t kEyeBegins = 1, kEyeHasBegun = 0;
    VRDeviceInterface* vrDevice = GetVRDeviceInterface();
    const int32_t firstPass = vrDevice->GetRenderPassIndex();
    const bool sharePass = vrDevice->GetStereoRenderingPath() != kStereoMultiPass;
    // The eyes wanted by the camera are cut down to those the device offers. Wanting both gives 0
    // to 2, the left alone 0 to 1, the right alone 1 to 2; if the ranges do not meet, nothing is
    // drawn.
    const int32_t firstEye = std::max(m_TargetEye & kStereoTargetLeft ? 0 : 1, vrDevice->GetFirstEye());
    const int32_t endEye = std::min(m_TargetEye & kStereoTargetRight ? 2 : 1, vrDevice->GetEndEye());
    for (int32_t i = firstEye; i < endEye; ++i)
    {
        const auto eye = StereoEye(i);
        void* const eventData = reinterpret_cast<void*>(uintptr_t(i));
        // In multi-pass each eye has an index of its own: from a first pass of 0 the left gets 0
        // and the right 1. Otherwise the eyes share the first.
        vrDevice->SetRenderPassIndex(sharePass ? firstPass : firstPass + i);
        SendRenderingExtEvent(kEyeBegins, eventData);
        vrDevice->BeginEye(*this, eye, kSinglePassStereoNone);
        UpdateStereoView();
        SendRenderingExtEvent(kEyeHasBegun, eventData);
        if (!cullOfBoth)
            vrDevice->PrepareCulling(eye);
        // Takes the saved viewport, not the camera's current one, which beginning the eye may have
        // changed.
        SetAspect(vrDevice->GetEyeAspect(mono.viewport, eye, kSinglePassStereoNone));
        if (m_UseCustomStereoNonJitteredProjection[eye])
            SetNonJitteredProjectionMatrix(m_StereoNonJitteredProjectionMatrices[eye]);
        UseStereoEye(eye);

        // Made anew in each turn, so that nothing of one eye's cull reaches the other.
        CullResults own;
        if (!cullOfBoth)
        {
            ReleaseTemporaryRenderTextures();
            Cull({.options = kCullShadows | kCullReflectionProbes | uint32_t(m_OcclusionCulling) * kCullOccluded}, own,
                 true);
        }
        Render(cullOfBoth ? *cullOfBoth : own, GetGlobalShaderProperties(), flags);
        if (!cullOfBoth)
            m_TemporaryTargets.ClearAndRelease(); // else lights throw the same shadows for the other eye
        vrDevice->EndEye(*this, eye);
        // The next eye has to start from the camera's own state, not from what this one left.
        RestoreMonoState(mono);
    }
    vrDevice->SetRenderPassIndex(firstPass);
    UpdateStereoView();
}

// --- Eyes of a render pipeline ---

void Camera::SetupStereoEye(GlobalShaderProperties& shaderContext, uint32_t flags, StereoEye eye)
{
    m_IsSettingUpStereoEye = true;
    const SinglePassStereo mode = GetSinglePassStereoMode();
    // The calls for the two eyes come separately, so the state is kept in a member. The first call
    // saves it; a second one finds it there and goes back to it, for saving again would store the
    // first eye's matrices as the camera's own.
    if (m_MonoState)
        RestoreMonoState(*m_MonoState); // after the other eye
    else
        SaveMonoState(m_MonoState.emplace());
    if (VRDeviceInterface* vrDevice = GetVRDeviceInterface())
    {
        SetAspect(vrDevice->GetEyeAspect(m_NormalizedViewPortRect, eye, mode));
        vrDevice->BeginEye(*this, eye, mode);
        UpdateStereoView();
    }
    UseStereoEye(eye);
    SetupRender(shaderContext, flags | GetStereoRenderFlag(mode));
    // Comes after SetupRender, which sets the device's matrices for one view.
    if (mode != kSinglePassStereoNone)
        SetStereoDeviceMatrices(*GetGfxDevice(), mode, false);
    // With no flags and the member below cleared, a StopMultiEye that comes before any
    // StartMultiEye does nothing.
    m_MultiEyeRenderFlags = 0;
    m_IsSettingUpStereoEye = false;
}

void Camera::StartMultiEye(StereoEye eye)
{
    // Stays set until StopMultiEye, which takes it as the sign that there is something to end.
    m_IsSettingUpStereoEye = true;
    m_MultiEyeRenderFlags = GetStereoRenderFlag(GetSinglePassStereoMode());
    GlobalShaderProperties& shaderContext = GetGlobalShaderProperties();
    // In single-pass mode this sets the matrices of both eyes, and the rest is not needed.
    // Otherwise the flags are 0, the call returns false, and the given eye's matrices go to the
    // device and shaders below.
    if (EnableSinglePassStereo(shaderContext, m_MultiEyeRenderFlags))
        return;
    UseStereoEye(eye);
    CameraRenderingParams params;
    GetRenderingParams(params);
    GfxDevice& device = *GetGfxDevice();
    device.SetProjectionMatrix(params.projectionMatrix);
    device.SetViewMatrix(params.worldToCameraMatrix);
    SetCameraShaderProps(shaderContext, params);
}

void Camera::StopMultiEye()
{
    if (!m_IsSettingUpStereoEye)
        return;
    // The flags are 0 if the eyes are drawn one by one, and then no mode or keyword was switched
    // on.
    if (m_MultiEyeRenderFlags)
        DisableSinglePassStereo(GetGlobalShaderProperties(), m_MultiEyeRenderFlags);
    m_MultiEyeRenderFlags = 0;
    m_IsSettingUpStereoEye = false;
}

void Camera::EndStereoEye(StereoEye eye, bool restores)
{
    VRDeviceInterface* vrDevice = GetVRDeviceInterface();
    if (vrDevice)
        vrDevice->EndEye(*this, eye);
    // Between two eyes the caller passes false, which leaves m_MonoState in place for the next
    // SetupStereoEye.
    if (!restores)
        return;
    if (vrDevice)
    {
        vrDevice->ApplyCameraMSAA(this);
        vrDevice->MirrorToGameView();
    }
    if (m_MonoState)
        RestoreMonoState(*m_MonoState);
    // Emptied so that the next SetupStereoEye saves the camera as it is then, rather than going
    // back to this frame's state.
    m_MonoState.reset();
    m_CurrentTargetTexture = GetTargetTexture();
}
