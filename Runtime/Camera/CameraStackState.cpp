/*
 * Decides where a stack of cameras draws and hands out the textures for it. Init copies the
 * stack's wishes, and ComputeTargetMode turns them into a mode: straight to the given target, the
 * screen or an eye's texture, or into an intermediate texture first. GetTargetTexture follows that
 * mode and allocates the intermediate texture on first use, while GetBuiltinTemporaryRT keeps one
 * temporary per type. Both hold until Release, which has to be called before the state is dropped.
 * StandaloneRenderScope does all this for a single camera outside the usual stacks.
 */
#include "Runtime/Camera/CameraStackState.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Screens/ScreenManager.h"

#include <algorithm>

void CameraStackState::Init(const CameraStack& stack, bool isFirst)
{
    forceIntermediate = stack.forceIntermediate;
    usesCommandBufferEffects = stack.usesCommandBufferEffects;
    hdr = stack.hdr;
    deferred = stack.deferred;
    msaa = stack.msaa;
    dynamicResolution = stack.dynamicResolution;
    hasCommandBufferThatReadsTarget = stack.hasCommandBufferThatReadsTarget;
    isFirstOrStandalone = isFirst;
    targetBuffers = stack.targetBuffers;
    UpdateStereoView();
    // Reads the flags, the buffers and the stereo view, so it has to come after all of them.
    targetMode = ComputeTargetMode();
}

void CameraStackState::InitForStack(const CameraStack& stack, bool isFirstStack)
{
    Init(stack, isFirstStack);
    // The stack must not be empty. FindCameraStacks guarantees that, since it opens a stack only
    // to add a camera. The pointers can still be null if a camera has gone since.
    firstCamera = PPtr<Camera>(stack.cameraIDs.front());
    lastCamera = PPtr<Camera>(stack.cameraIDs.back());
    UpdateEyeCameras(stack);
    if (VRDeviceInterface* vrDevice = GetVRDeviceInterface())
    {
        vrDevice->SetStackRendersForward(!deferred);
        // Read again, because the device has just learned how the stack renders and may answer
        // differently now.
        UpdateStereoView();
    }
}

void CameraStackState::InitForCamera(Camera& camera)
{
    CameraStack stack;
    camera.FillTargetBuffers(stack.targetBuffers);
    // The same steps as in FindCameraStacks, for a stack of one, so a single camera follows the
    // same rules.
    stack.AddCamera(camera);
    stack.DropWhatCannotBe();
    Init(stack, true);
    // Set before the texture is requested: the size and layout of a stereo texture depend on
    // currentCamera.
    currentCamera = firstCamera = lastCamera = &camera;
    camera.SetCurrentTargetTexture(GetTargetTexture());
}

void CameraStackState::UpdateEyeCameras(const CameraStack& stack)
{
    // A stack can end with one camera per eye. If the last one draws only the right eye, the
    // stereo camera before it counts as the left eye's, and the other way round. If the last one
    // draws both eyes or none, both pointers stay null.
    rightEyeCamera = lastCamera && lastCamera->m_TargetEye == kStereoTargetRight ? lastCamera : nullptr;
    leftEyeCamera = lastCamera && lastCamera->m_TargetEye == kStereoTargetLeft ? lastCamera : nullptr;
    if (stack.cameraIDs.size() < 2)
        return;
    Camera* previous = PPtr<Camera>(stack.cameraIDs[stack.cameraIDs.size() - 2]);
    if (!previous || !previous->GetStereoEnabled())
        return;
    if (leftEyeCamera)
        rightEyeCamera = previous;
    else if (rightEyeCamera)
        leftEyeCamera = previous;
}

CameraStackTargetMode CameraStackState::ComputeTargetMode() const
{
    if (targetBuffers.isStereo)
        return ComputeStereoTargetMode();

    if (const RenderTexture* texture = targetBuffers.targetTexture)
    {
        // HDR colours need a floating-point texture, unless the texture has depth only and takes
        // no colours at all.
        const bool fitsColors = !hdr || texture->IsDepthOnly() || IsIEEE754Format(texture->GetColorFormat());
        // G-buffers aren't multisampled, so a texture with two or more samples can't be used with
        // them directly.
        const bool fitsSamples = !deferred || texture->GetDescriptor().antiAliasing < 2;
        // G-buffers and effects fill a whole texture: they can't draw into a part of one.
        const bool fitsPlace = (!deferred && !forceIntermediate) || targetBuffers.IsWholeTarget();
        // One failed condition is enough for an intermediate texture. Effects from command buffers
        // need one in any case.
        return !usesCommandBufferEffects && fitsColors && fitsSamples && fitsPlace ? kTargetExplicit
                                                                                   : kTargetIntermediate;
    }
    // Surfaces set by a script are drawn into directly. A deferred stack passes this by and ends
    // up with an intermediate texture below.
    if (!deferred && targetBuffers.nonBackBufferSurfaceCount > 0)
        return kTargetExplicit;
    ScreenManager* screen = GetScreenManagerPtr();
    // Only the main display, number 0, can have HDR output, and the screen manager may be missing.
    const bool isHDROutput = targetBuffers.targetDisplay == 0 && screen && screen->GetHDROutputSettings().m_Active;
    // On Metal, multisampling alone is no reason to avoid the back buffer. Elsewhere the samples
    // are resolved from an intermediate texture.
    const bool needsResolve = msaa && GetGfxDeviceRendererType() != kGfxDeviceMetal;
    return forceIntermediate || hdr || isHDROutput || deferred || dynamicResolution || needsResolve
               ? kTargetIntermediate
               : kTargetBackBuffer;
}

CameraStackTargetMode CameraStackState::ComputeStereoTargetMode() const
{
    // The eye's texture is used directly only if every condition holds. A texture scale of 0.8,
    // for example, or a stack that isn't the first leads to an intermediate one.
    const bool isDirect = targetBuffers.IsWholeTarget() && stereoView.eyeTextures[0] && !forceIntermediate && !hdr &&
                          !deferred && !(msaa && hasCommandBufferThatReadsTarget) && stereoView.textureScale.x >= 1 &&
                          isFirstOrStandalone;
    if (!isDirect)
        return kTargetStereoIntermediate;
    const int32_t dimension = stereoView.textureDimension;
    // Matters only with multisampling: without automatic resolve, the samples of these two kinds
    // of texture need a separate step and thus a mode of their own.
    const bool isResolvedByHand =
        (dimension == kTexDim2DArray || dimension == kTexDim2D) && !GetGraphicsCaps().m_HasMultiSampleAutoResolve;
    return msaa && isResolvedByHand ? kTargetStereoIntermediateResolved : kTargetEyeTexture;
}

bool CameraStackState::IsDynamicallyScalable() const
{
    if (targetBuffers.targetTexture)
        return targetBuffers.targetTexture->GetUseDynamicScale();
    // The first surface that exists decides, colour before depth. The cameras' own wish counts
    // only if there is neither a texture nor a surface.
    for (const RenderSurfaceHandle surface : {targetBuffers.colorSurfaces[0], targetBuffers.depthSurface})
        if (surface)
            return surface->flags & kSurfaceCreateDynamicallyScaled;
    return dynamicResolution;
}

RenderTextureDesc CameraStackState::MakeTargetDesc() const
{
    RenderTextureDesc desc;
    // No size of its own yet. MakeStereoTargetDesc replaces it through FitToPicture, and
    // GetBuiltinTemporaryRT takes -1 by -1 as a request for the size of the picture.
    desc.width = desc.height = -1;
    constexpr int32_t kMostSamples = 8;
    // A quality level or texture with 16 samples gets 8 here.
    desc.antiAliasing = msaa ? std::min(targetBuffers.GetSampleCount(), kMostSamples) : 1;
    desc.colorFormat = GetCameraTargetGraphicsFormat(hdr, deferred);
    desc.flags |= kRTFlagSRGB;
    if (IsDynamicallyScalable())
        desc.flags |= kRTFlagDynamicallyScalable;
    return desc;
}

/// The part of the eyes' textures that the camera draws, unless it takes their place.
void CameraStackState::FitToPicture(RenderTextureDesc& desc, const RenderTextureDesc& eye) const
{
    // Without a current camera there is no picture to ask for, so the full size of the eye's
    // texture is taken.
    const bool holdsAll = targetMode == kTargetStereoIntermediateResolved || !currentCamera;
    const RenderTextureDesc picture = holdsAll ? eye : currentCamera->GetPictureDesc();
    desc.width = picture.width;
    desc.height = picture.height;
}

/// Whether each eye has an intermediate texture of its own, even if both share one target. Shaders can only find an
/// eye's part of a shared texture while both eyes are drawn at once.
bool CameraStackState::HasTextureForEachEye() const
{
    return targetMode == kTargetStereoIntermediate && currentCamera &&
           currentCamera->GetSinglePassStereoMode() == kSinglePassStereoNone;
}

RenderTextureDesc CameraStackState::MakeStereoTargetDesc() const
{
    RenderTextureDesc desc = MakeTargetDesc();
    const RenderTexture* eyeTexture = stereoView.eyeTextures[0];
    // Without textures from the device, the description stays as for a camera without stereo, size
    // -1 included.
    if (!eyeTexture)
        return desc;
    const RenderTextureDesc& eye = eyeTexture->GetDescriptor();
    FitToPicture(desc, eye);
    if (HasTextureForEachEye())
    {
        desc.vrUsage = kVRUsageOneEye;
    }
    else
    {
        // A shared texture copies the layout of the eyes' own, so that an array stays an array
        // with the same number of slices.
        desc.dimension = eye.dimension;
        desc.volumeDepth = eye.volumeDepth;
        desc.vrUsage = eye.vrUsage;
    }
    if (targetMode == kTargetStereoIntermediateResolved)
    {
        desc.flags |= kRTFlagNoResolvedColorSurface;
        if (!GetGraphicsCaps().m_UVStartsAtBottom)
            desc.flags &= ~kRTFlagAllowVerticalFlip;
    }
    if (stereoView.wantsDepthExposed)
        desc.flags |= kRTFlagExposeDepth;
    return desc;
}

RenderTexture* CameraStackState::GetTargetTexture()
{
    switch (targetMode)
    {
    case kTargetExplicit:
        // Null if the target consists of surfaces set by a script, as for the back buffer.
        return targetBuffers.targetTexture;
    case kTargetBackBuffer:
        return nullptr;
    case kTargetEyeTexture:
        return GetEyeTexture();
    default:
        // Covers all intermediate modes. The texture is described once, at the first request, so
        // later changes to the flags don't reach it until Release.
        if (!intermediateTarget.IsAllocated())
            intermediateTarget.Allocate(targetMode == kTargetIntermediate ? MakeTargetDesc() : MakeStereoTargetDesc());
        return intermediateTarget.GetTexture(eyeIndex);
    }
}

void CameraStackState::SetTargetTexture(RenderTexture* texture)
{
    targetBuffers.targetTexture = texture;
    // Another texture may not suit the HDR, samples or viewport of the stack, so the mode is
    // chosen anew. With null, surfaces or the screen come into play again.
    targetMode = ComputeTargetMode();
}

RenderTexture* CameraStackState::GetStereoTargetTexture(bool wantsIntermediate)
{
    // The last camera of each eye has to deliver the finished picture. Those before it keep
    // drawing into the intermediate texture.
    const bool isBeforeTheEnd =
        currentCamera != leftEyeCamera && currentCamera != rightEyeCamera && currentCamera != lastCamera;
    switch (targetMode)
    {
    case kTargetStereoIntermediateResolved:
        // Unlike GetTargetTexture this doesn't allocate, so the intermediate texture has to exist
        // by now.
        return intermediateTarget.GetTexture(eyeIndex);
    case kTargetStereoIntermediate:
        // With cameras A and B for both eyes, A gets the intermediate texture, and B gets the
        // eye's unless it asks for the intermediate one.
        if (wantsIntermediate || isBeforeTheEnd)
            return intermediateTarget.GetTexture(eyeIndex);
        [[fallthrough]];
    case kTargetEyeTexture:
        return GetEyeTexture();
    default:
        LogError("Unknown camera stack stereo target type: %d.", int(targetMode));
        return nullptr;
    }
}

RenderTexture* CameraStackState::GetBuiltinTemporaryRT(uint32_t type, RenderTextureDesc desc)
{
    // Changes with each switch of target, so it is looked up each time and not kept. The check
    // below keeps other types within the array.
    if (type == kBuiltinRTCurrentActive)
        return RenderTexture::GetActive();
    if (type >= kBuiltinRTCount)
        return nullptr;
    // A failed type has its bit set, type 3 for example the value 8, and yields null without
    // another attempt or warning until Release.
    if (m_TemporaryTextures[type] || (m_FailedTypes & 1 << type))
        return m_TemporaryTextures[type];

    // The size as requested, for the test and the warning below, since FitToPicture overwrites the
    // one in desc.
    const int32_t width = desc.width, height = desc.height;
    if (IsDynamicallyScalable())
        desc.flags |= kRTFlagDynamicallyScalable;
    if (const RenderTexture* eyeTexture = targetMode == kTargetStereoIntermediate ? stereoView.eyeTextures[0] : nullptr)
    {
        const RenderTextureDesc& eye = eyeTexture->GetDescriptor();
        const bool isLikeEyes = width == -1 && height == -1;
        if (isLikeEyes)
            FitToPicture(desc, eye);
        // One slice per eye. A texture with a size of its own, or one for a single eye, keeps the
        // dimension it was asked for.
        if (isLikeEyes && eye.dimension == kTexDim2DArray && !HasTextureForEachEye())
        {
            desc.dimension = kTexDim2DArray;
            desc.volumeDepth = 2;
        }
    }
    m_TemporaryTextures[type] = RenderBufferManager::Get()->GetTempBufferFromDesc(desc);
    if (!m_TemporaryTextures[type])
    {
        m_FailedTypes |= 1 << type;
        LogWarning("Failed to create temporary builtin render texture (type %i size %ix%i color format %i depth format "
                   "%i)",
                   int(type), width, height, int(desc.colorFormat), int(desc.depthStencilFormat));
    }
    return m_TemporaryTextures[type];
}

void CameraStackState::Release()
{
    // Each pointer is cleared as its buffer goes back, so a second call releases nothing twice.
    // Forgetting the failures lets the next use try again.
    for (RenderTexture*& texture : m_TemporaryTextures)
        if (texture)
            RenderBufferManager::Get()->ReleaseTempBuffer(std::exchange(texture, nullptr));
    m_FailedTypes = 0;
    intermediateTarget.ReleaseIfAllocated();
}

StandaloneRenderScope::StandaloneRenderScope(Camera& camera)
    : m_SavedCameraID(GetRenderManager().GetCurrentCameraID()), m_SavedState(GetRenderManager().GetCurrentStackState())
{
    // The state becomes current before it is filled, so that code called by InitForCamera already
    // finds this camera and state. The former ones were saved in the initializers above.
    GetRenderManager().SetCurrentCameraAndStackState(camera.GetInstanceID(), &m_State);
    m_State.InitForCamera(camera);
}

StandaloneRenderScope::~StandaloneRenderScope()
{
    // The textures go back while this state is still current. Then the saved camera and state
    // return, which lets scopes be nested.
    m_State.Release();
    GetRenderManager().SetCurrentCameraAndStackState(m_SavedCameraID, m_SavedState);
}
