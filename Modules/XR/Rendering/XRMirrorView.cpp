/*
 * Works out how the eyes' textures appear in the game's window or in a target, and draws them
 * there. GetBlitDesc measures the target, has the plug-in or the default describe the picture, and
 * keeps the described blits for FindBlit. The caller then hands that description to DrawBlits, or
 * lets the plug-in draw through AddNativeBlit. BlitEyeTextureToScreen stands apart from this: it
 * uses no description and fits a whole texture into a part of the window.
 */
#include "Modules/XR/Rendering/XRMirrorView.h"

#include "Modules/XR/Display/XRDisplaySubsystem.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Screens/ScreenManager.h"

#include <algorithm>

XRMirrorTargetDesc GetMirrorTargetDesc(const RenderSurfaceBase& surface)
{
    // A scaled size of 0 counts as unscaled: a surface 1920 wide has a renderWidth of 1920 with
    // scaledWidth 0, and of 960 with scaledWidth 960.
    return {.width = surface.width,
            .height = surface.height,
            .renderWidth = surface.scaledWidth ? surface.scaledWidth : surface.width,
            .renderHeight = surface.scaledHeight ? surface.scaledHeight : surface.height,
            .depth = surface.depth,
            .samples = surface.samples,
            .mipCount = surface.mipCount,
            .nativeColorSurface = nullptr};
}

int32_t XRMirrorView::GetMode() const
{
    return preferredMode != 0 ? preferredMode : m_Display.frameLoop.GetFrame().next.mirrorBlitMode;
}

// --- The plug-in's description ---

/// Describes the mirror's picture for plug-ins that don't do it themselves. It shows the first pass, as much of it as
/// fits the target's proportions.
static int32_t FillDefaultBlitDesc(const XRDisplaySubsystem& display, const XRMirrorTargetDesc& target,
                                   XRMirrorBlitDesc& desc)
{
    const uint32_t textureID = display.frameLoop.GetFrame().next.renderPasses[0].textureID;
    const RenderTexture* const texture = display.textures.GetRenderTexture(textureID);
    // Nonzero means failure, as with the plug-in's own callback, so GetBlitDesc treats both alike.
    // An empty target has no proportions to divide by.
    if (!texture || target.renderWidth == 0 || target.renderHeight == 0)
        return 1;
    // The texture's proportions over the target's. A 1000x1000 texture on a 1600x800 target gives
    // 1 / 2 = 0.5, so the source is (0, 0.25, 1, 0.5), the middle half of its height. Above 1, the
    // sides are cut instead.
    const float ratio = float(texture->GetDataWidth()) / float(texture->GetDataHeight()) /
                        (float(target.renderWidth) / float(target.renderHeight));
    const Rectf source =
        ratio > 1 ? Rectf(0.5F - 0.5F / ratio, 0, 1 / ratio, 1) : Rectf(0, 0.5F - 0.5F * ratio, 1, ratio);
    // The other fields keep the zeros that GetBlitDesc has put there, so no native blit is
    // announced.
    desc.blitCount = 1;
    desc.blits[0] = {textureID, 0, source, Rectf(0, 0, 1, 1), 0};
    return 0;
}

int32_t XRMirrorView::FillBlitDesc(const XRMirrorRequest& request, XRMirrorBlitDesc& desc) const
{
    const XRDisplayProviderCallbacks& provider = m_Display.frameLoop.GetProvider();
    return provider.FillMirrorViewBlitDesc
               ? provider.FillMirrorViewBlitDesc(m_Display.GetHandle(), provider.userData, &request, &desc)
               : FillDefaultBlitDesc(m_Display, *request.target, desc);
}

bool XRMirrorView::GetBlitDesc(const RenderTexture* target, int32_t mode, XRMirrorBlitDesc& desc)
{
    // No target, and a target without a colour surface, both mean the window's back buffer.
    const RenderSurfaceBase* surface = target ? target->GetColorSurface() : nullptr;
    if (!surface)
        surface = GetGfxDevice()->GetBackBufferColorSurface();
    XRMirrorTargetDesc targetDesc = GetMirrorTargetDesc(*surface);
    XRMirrorBlitDesc filled = {};
    // On failure neither `desc` nor m_Blits has been touched, so FindBlit still finds the earlier
    // blits.
    if (FillBlitDesc({&targetDesc, mode}, filled) != 0)
        return false;
    // The count may come from the plug-in. It bounds the copy below and the loop in DrawBlits, so
    // it must fit the array.
    filled.blitCount = std::clamp(filled.blitCount, 0, XRMirrorBlitDesc::kMostBlits);
    std::copy_n(filled.blits, filled.blitCount, m_Blits);
    // A hidden view is still a known one: the result stays true, but there is nothing to draw. The
    // blits were stored before this, so FindBlit finds them even now.
    if (!isShown)
    {
        filled.blitCount = 0;
        filled.hasNativeBlit = false;
    }
    desc = filled;
    return true;
}

const MirrorBlitParam* XRMirrorView::FindBlit(int32_t index) const
{
    // As an unsigned number a negative index becomes huge, so one comparison rejects both ends.
    return uint32_t(index) < std::size(m_Blits) ? &m_Blits[index] : nullptr;
}

// --- Drawing ---

void XRMirrorView::DrawBlits(const XRMirrorBlitDesc& desc, RenderTexture* target) const
{
    for (int32_t i = 0; i < desc.blitCount; ++i)
    {
        const MirrorBlitParam& blit = desc.blits[i];
        const RenderTexture* const source = m_Display.textures.GetRenderTexture(blit.textureID);
        // A texture that can't be found costs only its own blit; the others are still drawn.
        if (!source)
            continue;
        const bool isArray = source->GetDimension() == kTexDim2DArray;
        Graphics::BlitRegion(
            {.source = source, .sourceRect = blit.source, .destination = target, .destinationRect = blit.destination},
            isArray ? kBlitMaterialFromArraySlice : kBlitMaterialCopy, int32_t(blit.textureArraySlice));
    }
}

void XRMirrorView::AddNativeBlit(RenderingCommandBuffer& commands, bool mayInvalidateState, int32_t mode) const
{
    const PluginDataCallback blit =
        mayInvalidateState ? &XRDisplayFrameLoop::BlitToMirrorViewAsOwner : &XRDisplayFrameLoop::BlitToMirrorViewOf;
    // The command runs later, so it carries the frame loop's ticket and not this view.
    commands.AddIssuePluginEventAndData(blit, mode, m_Display.frameLoop.GetTicket());
}

void BlitEyeTextureToScreen(const RenderTexture& texture, const Rectf& part)
{
    const ScreenManager& screen = GetScreenManager();
    // Here the picture is shrunk and not cut as in FillDefaultBlitDesc. A 1000x1000 texture in the
    // whole of a 1600x800 window gives 0.5: the place becomes 0.5 wide and moves right by 0.25.
    const float ratio = float(texture.GetDataWidth()) / float(texture.GetDataHeight()) /
                        (part.width * float(screen.GetWidth()) / (part.height * float(screen.GetHeight())));
    Rectf place = part;
    if (ratio > 1)
        place.height /= ratio;
    else
        place.width *= ratio;
    place.x += (part.width - place.width) / 2;
    place.y += (part.height - place.height) / 2;
    const bool isArray = texture.GetDimension() == kTexDim2DArray;
    Graphics::BlitRegion({.source = &texture, .destination = nullptr, .destinationRect = place},
                         isArray ? kBlitMaterialFromArraySlice : kBlitMaterialCopy);
}
