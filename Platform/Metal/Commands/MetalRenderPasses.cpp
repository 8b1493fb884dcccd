#include "Platform/Metal/Commands/AttachmentFormatKey.h"
#include "Platform/Metal/Commands/MetalClearShader.h"
#include "Platform/Metal/Commands/StoreActions.h"
#include "Platform/Metal/Draws/MetalDrawCaches.h"
#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Platform/Metal/Resources/MetalFormats.h"
#include "Platform/Metal/Resources/MetalTextureCopies.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"

#include <algorithm>
#include <utility>

RenderTargetSetup MakeDefaultRenderTargetSetup()
{
    GfxDevice& device = *GetMainMetalDevice();
    RenderTargetSetup setup;
    setup.color[0] = device.GetBackBufferColorSurface();
    setup.colorCount = 1;
    setup.colorLoadActions[0] = kGfxLoadDontCare;
    setup.depth = device.GetBackBufferDepthSurface();
    setup.depthLoadAction = kGfxLoadDontCare;
    return setup;
}

RectInt GetTargetRect(const RenderTargetSetup& setup)
{
    const RenderSurfaceBase* const surface = setup.colorCount > 0 ? setup.color[0] : setup.depth;
    if (!surface)
        return {};
    const bool isScaled = surface->scaledWidth && surface->scaledHeight;
    const int mipLevel = std::clamp(setup.mipLevel, 0, 15);
    return {0, 0, std::max((isScaled ? surface->scaledWidth : surface->width) >> mipLevel, 1),
            std::max((isScaled ? surface->scaledHeight : surface->height) >> mipLevel, 1)};
}

void MetalContext::ResetViewportToSurface(const RenderTargetSetup& setup, const ColorRGBAf* clearColors,
                                          const DepthStencilValue* clearDepthStencil)
{
    SetRenderTargetSetup(setup);
    state.viewport = state.scissor = GetTargetRect(setup);

    std::fill(std::begin(m_ClearColors), std::end(m_ClearColors), ColorRGBAf::kClear);
    if (clearColors)
        std::copy_n(clearColors, setup.colorCount, m_ClearColors);
    m_ClearDepthStencil = clearDepthStencil ? *clearDepthStencil : DepthStencilValue{1.0F, 0};
}

// --- What pipelines need to know ---

AttachmentFormatKey BuildAttachmentFormatKey(const RenderTargetSetup& setup)
{
    const auto getFormat = [](const RenderSurfaceBase* surface)
    { return uint16_t(GetSurfaceMetalPixelFormat(GetMetal(surface))); };

    AttachmentFormatKey key;
    key.colorCount = uint8_t(setup.colorCount);
    for (uint32_t i = 0; i < setup.colorCount; ++i)
        key.colorFormats[i] = getFormat(setup.color[i]);
    key.depthFormat = getFormat(setup.depth);

    const auto* const first = GetMetal(setup.colorCount > 0 ? setup.color[0] : setup.depth);
    if (!first)
        return key;
    const bool isDrawnResolved = first->KeepsOnlyResolved() && (first->isColor || !GetMetalCaps().supportsDepthResolve);
    key.sampleCount = isDrawnResolved ? 1 : std::max<uint8_t>(first->samples, 1);
    return key;
}

void MetalContext::UpdateAttachmentFormatKey()
{
    AttachmentFormatRegistry& formats = GetMainMetalDevice()->GetDrawCaches().attachmentFormats;
    state.attachmentFormats = int16_t(formats.RegisterAttachmentFormat(BuildAttachmentFormatKey(state.targets)));
}

// --- The descriptor ---

namespace
{
Gpu::LoadAction GetLoadAction(GfxLoadAction action)
{
    if (action == kGfxLoadClear)
        return Gpu::LoadAction::Clear;
    return action == kGfxLoadDontCare ? Gpu::LoadAction::DontCare : Gpu::LoadAction::Load;
}

bool IsStored(GfxStoreAction action)
{
    return action == kGfxStore || action == kGfxStoreAndResolve;
}

/// Sets the texture that is drawn into, and the one into which its samples are resolved.
void SetTextures(Gpu::RenderPassAttachment& target, const RenderSurfaceMetal& surface, Gpu::Texture* texture,
                 Gpu::Texture* resolveTexture)
{
    target.texture = texture;
    if (surface.samples < 2)
        return;
    if (surface.resolveSurface)
        resolveTexture = GetMetal(surface.resolveSurface)->texture;
    target.resolveTexture = resolveTexture;
    if (resolveTexture && surface.KeepsOnlyResolved())
        target.texture = std::exchange(target.resolveTexture, {});
}

/// Chooses the part of the texture. Returns how many layers there are, for passes that draw into all of them.
uint32_t SetPlace(Gpu::RenderPassAttachment& target, const RenderSurfaceMetal& surface, const RenderTargetSetup& setup)
{
    const Gpu::Texture& texture = *target.texture;
    const TextureCopyRegion::Place place = GetTargetPlace(setup, surface);
    target.level = place.level;
    target.slice = place.slice;
    target.depthPlane = place.origin.z;
    if (target.resolveTexture)
        target.resolveSlice = target.slice;

    return surface.dimension == kTexDim3D ? std::max(surface.depth >> target.level, 1) : GetSliceCount(texture);
}

/// Sets what happens to the contents before and after the pass.
void SetActions(Gpu::RenderPassAttachment& target, const RenderSurfaceMetal& surface, bool& needsClear,
                MetalContentsState& contents, GfxStoreAction storeAction)
{
    const bool isMemoryless = target.texture->GetStorageMode() == Gpu::StorageMode::Memoryless;
    if (target.loadAction == Gpu::LoadAction::Load && isMemoryless) // there is nothing to load
        target.loadAction = Gpu::LoadAction::DontCare;
    if (std::exchange(needsClear, false) && target.loadAction == Gpu::LoadAction::DontCare)
        target.loadAction = Gpu::LoadAction::Clear;
    CheckLoadContentsState(contents, target.loadAction);

    target.storeAction = Gpu::StoreAction::Unknown;
    if (GetMetalCaps().supportsDeferredStoreActions)
        return;
    target.storeAction = ChooseStoreAction(storeAction, surface, target);
    RecordStoreContentsState(contents, target.storeAction);
}

/// The second rate map is for textures that are drawn upside down.
bool UsesFirstRateMap(const RenderSurfaceBase* color)
{
    return GetGraphicsCaps().m_UVStartsAtBottom ||
           (color && (color->isBackBuffer || (color->flags & kSurfaceCreateNeverFlip)));
}

/// Returns how many layers there are.
uint32_t DescribeDepthStencil(Gpu::RenderPassDescriptor& pass, RenderSurfaceMetal& surface, RenderTargetSetup& targets,
                              uint32_t clearFlags, const DepthStencilValue& cleared)
{
    uint32_t layerCount = 1;
    const GfxStoreAction storeAction = targets.depthStoreAction;
    const MetalCaps& caps = GetMetalCaps();
    const bool wantsResolved =
        storeAction == kGfxStoreResolve || storeAction == kGfxStoreAndResolve || surface.KeepsOnlyResolved();
    if (wantsResolved && !surface.resolveTexture)
        EnsureDepthResolveTexture(surface, surface.storedFormat);
    const auto loadAction = [&](uint32_t flag)
    { return clearFlags & flag ? Gpu::LoadAction::Clear : GetLoadAction(targets.depthLoadAction); };

    Gpu::DepthAttachment& depth = pass.depthAttachment;
    SetTextures(depth, surface, surface.texture, wantsResolved ? surface.resolveTexture.Get() : nullptr);
    if (depth.texture && IsMetalStencilOnlyFormat(depth.texture->GetPixelFormat()))
        static_cast<Gpu::RenderPassAttachment&>(depth) = {};
    if (depth.texture)
    {
        layerCount = std::max(layerCount, SetPlace(depth, surface, targets));
        // Near things have the greater depth.
        depth.clearDepth = 1.0F - cleared.depth;
        depth.loadAction = loadAction(kGfxClearDepth);
        SetActions(depth, surface, surface.needsClear, surface.contentsState, storeAction);
    }

    Gpu::StencilAttachment& stencil = pass.stencilAttachment;
    SetTextures(stencil, surface, surface.stencilTexture,
                wantsResolved ? surface.stencilResolveTexture.Get() : nullptr);
    if (stencil.texture)
    {
        layerCount = std::max(layerCount, SetPlace(stencil, surface, targets));
        stencil.clearStencil = cleared.stencil;
        stencil.loadAction = loadAction(kGfxClearStencil);
        if (surface.stencilResolveTexture && caps.supportsDepthResolve && surface.KeepsOnlyResolved())
            stencil.loadAction = Gpu::LoadAction::Clear;
        SetActions(stencil, surface, surface.stencilNeedsClear, surface.stencilContentsState, storeAction);
    }
    if (IsStored(storeAction))
        surface.loadAction = targets.depthLoadAction = kGfxLoad;
    return layerCount;
}
} // namespace

Gpu::RenderPassDescriptor MetalContext::BuildRenderPassDescriptor()
{
    const MetalCaps& caps = GetMetalCaps();
    RenderTargetSetup& targets = state.targets;
    const MetalClearRecord clear = std::exchange(state.foldedClear, {});
    state.hasFoldedClear = false;
    Gpu::RenderPassDescriptor pass;
    if (m_RasterizationRateMode == 1 && m_RateParameters)
        pass.rasterizationRateMap = m_RateMaps[UsesFirstRateMap(targets.color[0]) ? 0 : 1];

    uint32_t layerCount = 1;
    for (uint32_t i = 0; i < targets.colorCount; ++i)
    {
        auto* const surface = GetMetal(targets.color[i]);
        if (!surface)
            continue;
        PickUpDrawableTexture(*surface);
        Gpu::ColorAttachment& target = pass.colorAttachments[i];
        SetTextures(target, *surface, surface->texture, surface->resolveTexture);
        if (!target.texture)
            continue;
        layerCount = std::max(layerCount, SetPlace(target, *surface, targets));
        const bool isCleared = clear.colorMask >> i & 1;
        const ColorRGBAf& color = isCleared ? clear.colors[i] : m_ClearColors[i];
        target.clearColor = {color.r, color.g, color.b, color.a};
        target.loadAction = isCleared ? Gpu::LoadAction::Clear : GetLoadAction(targets.colorLoadActions[i]);
        SetActions(target, *surface, surface->needsClear, surface->contentsState, targets.colorStoreActions[i]);
        if (IsStored(targets.colorStoreActions[i])) // if the pass is interrupted, it goes on with what it has drawn
            surface->loadAction = targets.colorLoadActions[i] = kGfxLoad;
    }

    if (auto* const surface = GetMetal(targets.depth))
    {
        DepthStencilValue cleared = m_ClearDepthStencil;
        if (clear.flags & kGfxClearDepth)
            cleared.depth = clear.depth;
        if (clear.flags & kGfxClearStencil)
            cleared.stencil = clear.stencil;
        layerCount = std::max(layerCount, DescribeDepthStencil(pass, *surface, targets, clear.flags, cleared));
    }

    if (caps.supportsRenderTargetArrayLength && targets.depthSlice < 0)
        pass.renderTargetArrayLength = layerCount;
    return pass;
}

// --- Clears that wait ---

void MetalContext::SetFoldedClear(const MetalClearRecord& clear)
{
    state.foldedClear = clear;
    state.hasFoldedClear = true;
}

void MetalContext::SetDeferredClear(const MetalClearRecord& clear)
{
    state.deferredClear = clear;
    state.hasDeferredClear = true;
}

void MetalContext::RunDeferredClear()
{
    if (std::exchange(state.hasDeferredClear, false))
        GetMainMetalDevice()->GetClearShader().DrawClearQuad(*m_Device, state.deferredClear);
}
