/*
 * Splits an ordered list of cameras into runs that share a target, and chooses the colour format
 * for textures they draw into. FindCameraStacks compares each camera's buffers with those of the
 * latest stack and either joins it or opens a new one. AddCamera gathers the wishes of the cameras
 * in flags, and DropWhatCannotBe takes back what settings and device can't give once all have been
 * gathered.
 */
#include "Runtime/Camera/CameraStack.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/StereoView.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Player/Settings/QualitySettings.h"

#include <algorithm>
#include <cmath>

// The remaining fields don't separate cameras. Of these, FindCameraStacks merges hasEyesAtOnce
// itself, and the others stay as the first camera of the stack had them.
bool CameraTargetBuffers::IsSameTarget(const CameraTargetBuffers& other) const
{
    return targetDisplay == other.targetDisplay && isStereo == other.isStereo && viewport == other.viewport &&
           targetTexture == other.targetTexture && depthSurface == other.depthSurface &&
           std::equal(std::begin(colorSurfaces), std::end(colorSurfaces), other.colorSurfaces);
}

bool CameraTargetBuffers::IsWholeTarget() const
{
    constexpr float kTolerance = 0.000001F;
    return std::abs(viewport.x) <= kTolerance && std::abs(viewport.y) <= kTolerance &&
           std::abs(viewport.width - 1) <= kTolerance && std::abs(viewport.height - 1) <= kTolerance;
}

int32_t CameraTargetBuffers::GetSampleCount() const
{
    const int32_t wanted = GetQualitySettings().GetCurrent().antiAliasing;
    return targetTexture ? std::max(wanted, targetTexture->GetDescriptor().antiAliasing) : wanted;
}

void CameraStack::AddCamera(Camera& camera)
{
    // The ID is kept and not the pointer, so a camera that is destroyed later resolves to null.
    cameraIDs.push_back(camera.GetInstanceID());
    const ImageFilters& filters = camera.GetRenderLoop().imageFilters;
    // Flags are only ever switched on here: one camera with a wish is enough for the whole stack.
    forceIntermediate |= !filters.IsEmpty() || camera.m_ForceIntoRT;
    usesCommandBufferEffects |= filters.UsesCommandBuffers();
    hdr |= camera.m_HDR;
    deferred |= camera.CalculateRenderingPath() == kRenderPathDeferred;
    msaa |= camera.m_AllowMSAA;
    dynamicResolution |= camera.GetAllowDynamicResolution();
    hasCommandBufferThatReadsTarget |= camera.GetRenderEvents().UsesCameraTarget();
}

void CameraStack::DropWhatCannotBe()
{
    hdr &= GetGraphicsSettings().GetCurrentTierSettings().useHDR;
    // One deferred camera turns multisampling off for the entire stack, even if it was added last.
    // That is why this can't be decided per camera. A single sample isn't multisampling either.
    msaa &= !deferred && GetGraphicsCaps().m_HasMultiSampledRenderTextures && targetBuffers.GetSampleCount() > 1;
}

dynamic_array<CameraStack> FindCameraStacks(const dynamic_array<int32_t>& cameraIDs)
{
    dynamic_array<CameraStack> stacks(kMemRenderer);
    for (const int32_t cameraID : cameraIDs)
    {
        Camera* camera = PPtr<Camera>(cameraID);
        if (!camera || !camera->GetEnabled())
            continue;
        JudgeStereoViews(*camera);
        CameraTargetBuffers buffers;
        camera->FillTargetBuffers(buffers);
        // Only the latest stack is compared, which keeps the drawing order: cameras with targets
        // A, B, A make three stacks, not two.
        if (stacks.empty() || !stacks.back().targetBuffers.IsSameTarget(buffers))
            stacks.emplace_back().targetBuffers = buffers;
        // Changes nothing for a new stack's first camera. After that, one camera that draws the
        // eyes separately clears it for all.
        stacks.back().targetBuffers.hasEyesAtOnce &= buffers.hasEyesAtOnce;
        stacks.back().AddCamera(*camera);
    }
    for (CameraStack& stack : stacks)
        stack.DropWhatCannotBe();
    return stacks;
}

GraphicsFormat GetCameraTargetGraphicsFormat(bool hdr, bool deferred, bool prefersTenBits)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const TierGraphicsSettings& tier = GetGraphicsSettings().GetCurrentTierSettings();
    constexpr int32_t kPacked = 2;
    // If no HDR format supports blending, control falls through to the formats below, so the
    // caller can get a format without HDR although it asked for one.
    if (tier.useHDR && hdr && !(deferred && GetGfxDeviceRendererType() == kGfxDeviceOpenGLES2))
    {
        // The packed format takes half the memory of the 16-bit one but has no alpha channel.
        if (tier.hdrMode == kPacked && caps.IsFormatSupported(kFormatRG11B10_UFloat, kUsageBlend))
            return kFormatRG11B10_UFloat;
        if (caps.IsFormatSupported(kFormatRGBA16_SFloat, kUsageBlend))
            return kFormatRGBA16_SFloat;
    }
    if (prefersTenBits)
        for (const GraphicsFormat format : {kFormatRGB10A2_UNorm, kFormatBGR10A2_UNorm})
            if (caps.IsFormatSupported(format, kUsageBlend))
                return format;

    // The display's format holds for everything that it is to show.
    const RenderTexture* eyeTexture = GetStereoView().eyeTextures[0];
    return eyeTexture ? eyeTexture->GetColorFormat() : caps.GetDefaultGraphicsFormat(kDefaultFormatLDR);
}
