/*
 * Resolves, discards, clears, grabs and converts by commands to the device, using the surfaces
 * that creation left in the texture's members. Which of them exist decides what a method does:
 * samples are resolved from m_ColorSurface into m_ResolvedColorSurface, and a texture without the
 * latter needs no resolve. GrabPixels and ClearToBlack create missing surfaces first, while
 * DiscardContents and GenerateMips work only on what is there. The hints at the end leave the
 * pixels alone and pass settings on for each surface.
 */
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/GfxDevice/StereoGlobalsState.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/CopyTexture.h"
#include "Runtime/Graphics/RenderTextures/SavedRenderTargets.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

// Changes to the pixels of a render texture, apart from draws.

static ProfilerMarker s_ResolveAA("RenderTexture.ResolveAA", kProfilerRender);

// Does nothing without a second surface, so callers such as ResolveLeftTargets need not ask
// whether the texture has one. It is const because only pixels on the device change, no members.
void RenderTexture::ResolveAA() const
{
    if (!m_ResolvedColorSurface)
        return;
    GfxDevice& device = *GetGfxDevice();
    const DeviceSample sample(device, s_ResolveAA);
    device.ResolveColorSurface(m_ColorSurface, m_ResolvedColorSurface);
}

void RenderTexture::ResolveAATo(RenderTexture* target)
{
    if (!target || !target->m_ColorSurface)
        return;
    GfxDevice& device = *GetGfxDevice();
    const DeviceSample sample(device, s_ResolveAA);
    // Others see the texture into which the samples of a target are resolved.
    const RenderSurfaceHandle seen =
        target->m_ResolvedColorSurface ? target->m_ResolvedColorSurface : target->m_ColorSurface;
    if (m_ColorSurface)
        device.ResolveColorSurface(m_ColorSurface, seen);
    // The pixels arrive the way up they had here, so the flip state goes with them.
    target->m_FlipState = m_FlipState;
    // If the target has a resolved surface, only that one has been written so far; its own samples
    // are filled last.
    Graphics::DrawIntoSamples(*target);
}

void RenderTexture::DiscardContents(bool color, bool depth)
{
    if (!IsCreated())
        return;
    GfxDevice& device = *GetGfxDevice();
    if (color)
    {
        device.DiscardContents(m_ColorSurface);
        device.DiscardContents(m_ResolvedColorSurface);
    }
    if (depth)
        device.DiscardContents(m_DepthSurface);
}

// Works only with kRTFlagMipMap set and kRTFlagAutoGenerateMips cleared. The default flags contain
// the latter, so a caller has to take it out first. Each refusal logs its own reason and leaves
// the pixels as they were.
void RenderTexture::GenerateMips()
{
    if (!m_ColorSurface)
        LogErrorObject(GetInstanceID(), "RenderTexture.GenerateMips failed: render texture is not rendered into yet, "
                                        "or does not have a color surface.");
    else if (!m_Desc.HasFlag(kRTFlagMipMap))
        LogErrorObject(GetInstanceID(), "RenderTexture.GenerateMips failed: render texture does not have mip maps (set "
                                        "useMipMap to true).");
    else if (m_Desc.HasFlag(kRTFlagAutoGenerateMips))
        LogErrorObject(GetInstanceID(), "RenderTexture.GenerateMips failed:  mipmaps for this render texture are "
                                        "generated automatically (set autoGenerateMips to false to disable that "
                                        "behavior).");
    else
        GetGfxDevice()->GenerateMips(m_ColorSurface);
}

void RenderTexture::ClearToBlack()
{
    GfxDevice& device = *GetGfxDevice();
    const auto clear = [&] { device.Clear(kGfxClearAll, ColorRGBAf::kClear, 1.0F, 0); };
    const int32_t count = device.GetActiveRenderTargetCount();
    // If the texture is a target already, it is cleared in place, without a change of targets.
    for (int32_t i = 0; i < count; ++i)
        if (GetActive(uint32_t(i)) == this)
            return clear();

    // Has to be taken before SetActive replaces the targets, so that Restore can bring them back.
    const SavedRenderTargets saved(device);
    // An array is bound with all its slices, so that one clear reaches each of them.
    SetActive(this, 0, -1, m_Desc.dimension == kTexDim2DArray ? kAllDepthSlices : 0, 0);
    clear();
    saved.Restore();
    IncrementUpdateCount();
}

void RenderTexture::ConvertToEquirect(RenderTexture& target, StereoEye eye)
{
    // Each eye gets half of the target's height and its full width. In a target 2048 pixels high,
    // the left eye starts at y = 1024 and the right eye at 0; any other value of eye fills the
    // whole target.
    Rectf region(0.0F, 0.0F, 1.0F, 1.0F);
    if (eye == kStereoEyeLeft)
        region = Rectf(0.0F, 0.5F, 1.0F, 0.5F);
    else if (eye == kStereoEyeRight)
        region = Rectf(0.0F, 0.0F, 1.0F, 0.5F);
    if (Material* material = GetBlitMaterial(kBlitMaterialCubeToEquirect))
        Graphics::BlitRegion({.source = this, .destination = &target, .destinationRect = region}, *material);
}

// --- Grabbing ---

void RenderTexture::ClampRectToSize(int& x, int& y, int& width, int& height) const
{
    const auto clampRange = [](int& start, int& length, int size)
    {
        // A negative start shortens the length before it is raised to 0, so the order of these two
        // lines matters: start -10 and length 100 become 0 and 90. A range that ends before 0 gets
        // a length of 0 or less, which GrabPixelsIntoSurface ignores.
        length = std::min(length + std::min(start, 0), size);
        start = std::max(start, 0);
    };
    clampRange(x, width, m_Desc.width);
    clampRange(y, height, m_Desc.height);
}

void RenderTexture::GrabPixels(int x, int y, int width, int height)
{
    const bool isCreated = Create();
    // Chosen after Create, which makes the surfaces. Grabbed pixels have one sample each, so with
    // antiAliasing of 2 or more they go into the resolved surface.
    const RenderSurfaceHandle surface = m_Desc.antiAliasing < 2 ? m_ColorSurface : m_ResolvedColorSurface;
    if (!isCreated || !surface)
        return;
    ClampRectToSize(x, y, width, height);
    GrabPixelsIntoSurface(surface, m_DepthSurface, x, y, width, height);
}

void RenderTexture::GrabPixelsIntoSurface(RenderSurfaceHandle surface, RenderSurfaceHandle depth, int x, int y,
                                          int width, int height)
{
    // The memoryless case is tested first to give the more telling message. An empty rectangle is
    // no error: nothing is grabbed and nothing logged.
    if (surface && (surface->flags & kSurfaceCreateMemoryless))
        LogError("Cannot grab pixels into RenderTexture from memoryless texture. Remove memoryless flag from Texture.");
    else if (!surface || surface->textureID == kNoTextureID)
        LogError("Invalid surface for grabbing pixels. Verify that the RenderTexture is a valid color surface. Only a "
                 "single color target may be grabbed.");
    else if (width > 0 && height > 0)
        GetGfxDevice()->GrabIntoRenderTexture(surface, depth, x, y, width, height);
}

// --- Hints ---

void RenderTexture::SetSurfaceUseHint(bool isUsed)
{
    GfxDevice* device = GetUncheckedGfxDevice();
    // Before creation all four handles are null, and nothing is sent.
    for (const RenderSurfaceHandle surface : {m_ColorSurface, m_ResolvedColorSurface})
        if (surface)
            device->SetColorSurfaceFlag(surface, isUsed);
    for (const RenderSurfaceHandle surface : {m_DepthSurface, m_ResolvedDepthSurface})
        if (surface)
            device->SetDepthSurfaceFlag(surface, isUsed);
}

// Passes a, b, c and d on unchanged to each surface whose bit is in the mask. Bits for surfaces
// that the texture lacks have no effect.
void RenderTexture::SetSurfaceAttachmentHints(uint32_t surfaceMask, uint32_t a, uint32_t b, bool c, float d)
{
    // Depth and stencil lie in the same surface, so the device has to be told which of them is
    // meant.
    enum DepthSelector : uint8_t
    {
        kDepth,
        kStencil
    };
    GfxDevice* device = GetUncheckedGfxDevice();
    const auto setColor = [&](RenderTextureSurfaceMask bit, RenderSurfaceHandle surface)
    {
        if ((surfaceMask & bit) && surface)
            device->SetColorSurfaceParams(surface, a, b, c, d);
    };
    const auto setDepth = [&](RenderTextureSurfaceMask bit, RenderSurfaceHandle surface, DepthSelector selector)
    {
        if ((surfaceMask & bit) && surface)
            device->SetDepthSurfaceParams(surface, selector, a, b, c, d);
    };
    setColor(kRTSurfaceColor, m_ColorSurface);
    setColor(kRTSurfaceResolvedColor, m_ResolvedColorSurface);
    setDepth(kRTSurfaceDepth, m_DepthSurface, kDepth);
    setDepth(kRTSurfaceStencil, m_DepthSurface, kStencil);
    setDepth(kRTSurfaceResolvedDepth, m_ResolvedDepthSurface, kDepth);
    setDepth(kRTSurfaceResolvedStencil, m_ResolvedDepthSurface, kStencil);
}
