/*
 * Turns surfaces, a mip level and a slice into the targets the device draws into. SetActive
 * creates the texture if need be and hands its surfaces to SetRenderTargets, which builds a
 * RenderTargetSetup and applies it. Applying resolves the targets that are left, binds the new
 * ones, and only then sets viewport and flip, because binding resets the viewport. The queries
 * further down ask the device for its bound surfaces and find the owners through
 * RenderSurfaceRegistry.
 */
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/GfxDevice/ScalableBufferManager.h"
#include "Runtime/Graphics/GraphicsHelper.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/RenderSurfaceRegistry.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Screens/DisplayList.h"

#include <algorithm>
#include <cmath>
#include <span>

// How a render texture, or several surfaces, become what the device draws into.

constexpr int32_t kNoFace = -1;

// --- The setup ---

/// Takes what the surface's owner has said of its contents. That holds for one use.
static void TakeActions(RenderSurfaceBase& surface, bool isDropped, GfxLoadAction& load, GfxStoreAction& store)
{
    // The drop flag overrides the load action alone; the store action still comes from the
    // surface.
    load = isDropped ? kGfxLoadDontCare : surface.loadAction;
    store = surface.storeAction;
    // Memoryless surfaces keep their actions from use to use; ResolveMemorylessActions goes over
    // the finished setup.
    if (surface.flags & kSurfaceCreateMemoryless)
        return;
    // Back to load and store, so that a hint given for this use cannot throw away pixels at the
    // next.
    surface.loadAction = kGfxLoad;
    surface.storeAction = kGfxStore;
}

// Null handles stand for the back buffer, and colours beyond kMaxSupportedRenderTargets are
// ignored. Building uses up the load and store actions of the surfaces, so a second call with the
// same surfaces can give a different setup.
RenderTargetSetup RenderTexture::BuildRenderTargetSetup(uint32_t colorCount, const RenderSurfaceHandle* colors,
                                                        RenderSurfaceHandle depth, int32_t mipLevel, int32_t cubeFace,
                                                        int32_t depthSlice, uint32_t flags)
{
    GfxDevice& device = *GetGfxDevice();
    RenderTargetSetup setup;
    setup.colorCount = std::min<uint32_t>(colorCount, kMaxSupportedRenderTargets);
    for (uint32_t i = 0; i < setup.colorCount; ++i)
    {
        setup.color[i] = colors[i] ? colors[i] : device.GetBackBufferColorSurface();
        TakeActions(*setup.color[i], flags & kSetTargetDropColor, setup.colorLoadActions[i],
                    setup.colorStoreActions[i]);
    }
    setup.depth = depth ? depth : device.GetBackBufferDepthSurface();
    TakeActions(*setup.depth, flags & kSetTargetDropDepth, setup.depthLoadAction, setup.depthStoreAction);

    // The first colour stands for all targets; without colours the depth surface does.
    const RenderSurfaceBase& first = setup.colorCount > 0 ? *setup.color[0] : *setup.depth;
    // A back buffer has level 0 only. Otherwise the size sets the limit: 256 x 256 has 9 levels,
    // so a mipLevel of 12 becomes 8, and a negative one becomes 0.
    const int lastMip = first.isBackBuffer ? 0 : CalculateMipMapCount3D(first.width, first.height, 1) - 1;
    setup.mipLevel = std::clamp(mipLevel, 0, std::max(lastMip, 0));
    setup.cubeFace = cubeFace;
    // A face is a single slice, so a request for all slices gives way to slice 0.
    setup.depthSlice = cubeFace != kNoFace && depthSlice == kAllDepthSlices ? 0 : depthSlice;
    const auto translate = [flags](SetRenderTargetFlags from, RenderTargetFlags to)
    { return flags & from ? uint32_t(to) : 0; };
    // Three flags are translated from one enum to the other. The last two pass through unchanged,
    // so kSetTargetNeverResolve must have the same bit as kRenderTargetNeverResolve, which
    // ResolveLeftTargets tests.
    setup.flags = translate(kSetTargetDropColor, kRenderTargetDropColor) |
                  translate(kSetTargetDropDepth, kRenderTargetDropDepth) |
                  translate(kSetTargetResolveAll, kRenderTargetResolveAll) |
                  (flags & (kSetTargetForce | kSetTargetNeverResolve));
    ResolveMemorylessActions(setup);
    return setup;
}

// --- Its way to the device ---

/// Whether the device resolves targets whenever somebody else needs what has been drawn.
static bool ResolvesByItself(const GfxDevice& device)
{
    return device.GetRenderer() == kGfxDeviceMetal;
}

/// Resolves the targets that are left, so that readers find one sample a pixel in them.
static void ResolveLeftTargets(GfxDevice& device, const RenderTargetSetup& next)
{
    if ((next.flags & kRenderTargetNeverResolve) || ResolvesByItself(device))
        return;
    const std::span<const RenderSurfaceHandle> nextColors(next.color, next.colorCount);
    const int32_t count = device.GetActiveRenderTargetCount();
    for (int32_t i = 0; i < count; ++i)
    {
        const RenderSurfaceHandle surface = device.GetActiveRenderColorSurface(uint32_t(i));
        // A target that stays bound is not being left, so it is resolved only if the caller wants
        // all of them resolved.
        if (!(next.flags & kRenderTargetResolveAll) && contains(nextColors, surface))
            continue;
        // A null surface gets past this check, because GetActive may still find a texture by its
        // depth surface.
        if (surface && (surface->isBackBuffer || surface->samples < 2))
            continue;
        if (RenderTexture* texture = RenderTexture::GetActive(uint32_t(i)))
            texture->ResolveAA();
    }
}

// Picks the viewport that follows a change of targets. Outside stereo a texture is covered whole.
// Otherwise a camera that is rendering decides, then the owner's data size in stereo, then the
// size of the screen. If there is no ScreenManager either, the width and height passed in are
// used.
static RectInt ChooseViewport(GfxDevice& device, bool isBackBuffer, const RenderTexture* owner, Camera* camera,
                              int width, int height)
{
    const RenderBufferManager* buffers = RenderBufferManager::Get();
    const bool isStereo = buffers && buffers->GetStereoUsage() != 0;
    if (!isBackBuffer && !isStereo)
        return RectInt(0, 0, width, height);
    if (camera && camera->IsRendering())
    {
        // Without stereo, only a back buffer gets this far.
        if (isBackBuffer || !isStereo)
            return RectfToRectInt(camera->GetPixelRect(Camera::kScaled));
        return GetPixelsOfPart(camera->GetNormalizedViewportRect(owner, true), width, height);
    }
    if (owner && isStereo)
        return RectInt(0, 0, owner->GetDataWidth(), owner->GetDataHeight());
    if (const ScreenManager* screen = GetScreenManagerPtr())
    {
        width = screen->GetWidth();
        height = screen->GetHeight();
        // The ScreenManager's size is meant for the main display; any other display is asked for
        // its own.
        if (const int32_t display = int32_t(device.GetActiveDisplay()); display != GetMainDisplayIndex())
            GetDisplayRenderingSize(display, width, height);
    }
    return RectInt(0, 0, width, height);
}

/// Both eyes' pictures lie side by side in the target.
static void SetStereoViewports(GfxDevice& device, const RenderTexture* owner, const Camera* camera, int width,
                               int height)
{
    VRDeviceInterface* vrDevice = GetVRDeviceInterface();
    const bool isStereo = RenderBufferManager::Get()->GetStereoUsage() != 0;
    for (const StereoEye eye : {kStereoEyeLeft, kStereoEyeRight})
    {
        Rectf part = camera && isStereo ? camera->GetNormalizedViewportRect(owner, true) : Rectf(0, 0, 1, 1);
        // An eye for which the VR device gives no viewport is left out.
        if (!vrDevice || !vrDevice->GetEyeViewport(eye, device.GetSinglePassStereo(), part))
            continue;
        device.SetStereoViewport(eye, GetPixelsOfPart(part, width, height));
    }
}

// The owner may be null, for the back buffer or for loose surfaces; then nothing is flipped and no
// m_FlipState is written.
void RenderTexture::ApplyRenderTargetSetup(const RenderTargetSetup& setup, RenderTexture* owner, uint32_t flags)
{
    GfxDevice& device = *GetGfxDevice();
    // Has to come before the new targets are bound, since it asks the device which ones are
    // active.
    ResolveLeftTargets(device, setup);
    // Gives HDR settings only to back buffers that have none yet, and only once there is a
    // ScreenManager.
    for (uint32_t i = 0; i < setup.colorCount; ++i)
        if (setup.color[i]->isBackBuffer && !setup.color[i]->hdrSettings && GetScreenManagerPtr())
            setup.color[i]->hdrSettings = &GetScreenManager().GetHDROutputSettings();
    // Read before the bind overwrites it; kSetTargetKeepViewport puts it back below.
    const RectInt viewport = device.GetViewport();
    device.SetRenderTargets(setup); // which opens the viewport

    const RenderSurfaceBase& first = setup.colorCount > 0 ? *setup.color[0] : *setup.depth;
    // Level 3 of a 1024 x 4 surface is 128 x 1: 4 >> 3 gives 0, which is raised to 1.
    int width = std::max(first.width >> setup.mipLevel, 1);
    int height = std::max(first.height >> setup.mipLevel, 1);
    if (first.flags & kSurfaceCreateDynamicallyScaled)
    {
        // Rounded up: 5 pixels at a factor of 0.5 make 3, and a single pixel stays one.
        width = int(std::ceil(width * GetScalableBufferManager().GetWidthScaleFactor()));
        height = int(std::ceil(height * GetScalableBufferManager().GetHeightScaleFactor()));
    }
    const RenderManager* manager = GetRenderManagerPtr();
    Camera* camera = manager ? manager->GetCurrentCamera() : nullptr;
    device.SetViewport(flags & kSetTargetKeepViewport
                           ? viewport
                           : ChooseViewport(device, first.isBackBuffer, owner, camera, width, height));
    if (device.GetSinglePassStereo() == kSinglePassStereoSideBySide)
        SetStereoViewports(device, owner, camera, width, height);

    // The projection is inverted just for textures that allow it. m_FlipState then holds the
    // opposite: false after inverted drawing, true after upright drawing.
    const bool isFlipped = owner && !first.isBackBuffer && owner->IsFlippedWhenActive();
    device.SetInvertProjectionMatrix(isFlipped);
    if (owner)
        owner->m_FlipState = !isFlipped;
}

void RenderTexture::SetRenderTargets(uint32_t colorCount, const RenderSurfaceHandle* colors, RenderSurfaceHandle depth,
                                     RenderTexture* owner, int32_t mipLevel, int32_t cubeFace, int32_t depthSlice,
                                     uint32_t flags)
{
    ApplyRenderTargetSetup(BuildRenderTargetSetup(colorCount, colors, depth, mipLevel, cubeFace, depthSlice, flags),
                           owner, flags);
}

// Null, or a texture that cannot be created, leads to the back buffer, because null handles mean
// just that in BuildRenderTargetSetup. Levels past the last are lowered here, so with 4 levels 7
// becomes 3; negative ones are raised when the setup is built.
void RenderTexture::SetActive(RenderTexture* texture, int32_t mipLevel, int32_t cubeFace, int32_t depthSlice,
                              uint32_t flags)
{
    if (texture && !texture->Create())
        texture = nullptr;
    const RenderSurfaceHandle color = texture ? texture->m_ColorSurface : nullptr;
    const int32_t lastMip = texture ? texture->m_MipCount - 1 : 0;
    SetRenderTargets(1, &color, texture ? texture->m_DepthSurface : nullptr, texture, std::min(mipLevel, lastMip),
                     cubeFace, depthSlice, flags);
}

// --- What is drawn into now ---

RenderTexture* RenderTexture::GetActive(uint32_t index)
{
    GfxDevice& device = *GetGfxDevice();
    RenderTexture* texture = RenderSurfaceRegistry::Find(device.GetActiveRenderColorSurface(index));
    // If the colour surface has no known owner, the bound depth surface decides, whatever the
    // index. That is how textures with depth alone are found.
    return texture ? texture : RenderSurfaceRegistry::Find(device.GetActiveRenderDepthSurface());
}

bool RenderTexture::IsBoundAsRenderTarget() const
{
    // Compares surfaces directly instead of using GetActive, as the resolved ones are not in the
    // registry.
    RenderSurfaceHandle colors[kMaxSupportedRenderTargets] = {};
    RenderSurfaceHandle depth = nullptr;
    const int32_t count = GetGfxDevice()->GetActiveRenderSurfaces(colors, &depth);
    // Null is ruled out first, or a surface the texture lacks would match a depth that is not
    // bound.
    const auto isBound = [&](RenderSurfaceHandle surface)
    { return surface && (surface == depth || contains(std::span(colors, size_t(count)), surface)); };
    return isBound(m_ColorSurface) || isBound(m_ResolvedColorSurface) || isBound(m_DepthSurface) ||
           isBound(m_ResolvedDepthSurface);
}

void RenderTexture::ResolveAAIfActive() const
{
    // A texture that is still a target has not been through ResolveLeftTargets yet, so its latest
    // samples are resolved here for whoever reads it next.
    if (!ResolvesByItself(*GetGfxDevice()) && IsBoundAsRenderTarget())
        ResolveAA();
}

bool RenderTexture::IsActiveTargetDepthOnly()
{
    GfxDevice& device = *GetGfxDevice();
    const int32_t count = device.GetActiveRenderTargetCount();
    for (int32_t i = 0; i < count; ++i)
    {
        const RenderTexture* texture = GetActive(uint32_t(i));
        if (!texture)
        {
            // The first target without a texture settles the answer: it passes only if its colour
            // surface carries kSurfaceCreateFailed.
            const RenderSurfaceBase* color = device.GetActiveRenderColorSurface(uint32_t(i));
            return color && (color->flags & kSurfaceCreateFailed);
        }
        if (texture->GetColorFormat() != kFormatNone || !IsDepthFormat(texture->GetDepthStencilFormat()))
            return false;
    }
    return true;
}

bool RenderTexture::IsFlippedWhenActive() const
{
    // The description only allows the flip; where UVs start at the bottom it does not happen.
    return m_Desc.HasFlag(kRTFlagAllowVerticalFlip) && !GetGraphicsCaps().m_UVStartsAtBottom;
}

// Changes the sign and keeps the size: for false, 0.002 becomes -0.002. Where UVs start at the
// bottom, the value stays as it is.
void RenderTexture::SetTexelHeightSign(bool isPositive)
{
    // Only written when it changes: jobs of the last camera may still read a texture that is lent again.
    if (!GetGraphicsCaps().m_UVStartsAtBottom && (m_TexelSizeY > 0) != isPositive)
        m_TexelSizeY = -m_TexelSizeY;
}
