#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Platform/Metal/Resources/MetalTextureCopies.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <utility>

// --- Opening and ending passes ---

/// A window in which nothing was drawn yet must still be cleared when it is drawn into again.
static void KeepPendingClears(const RenderTargetSetup& targets)
{
    const auto keep = [](RenderSurfaceBase* surface, GfxLoadAction action)
    {
        if (surface && surface->isBackBuffer && action == kGfxLoadClear)
            surface->loadAction = kGfxLoadClear;
    };
    for (uint32_t i = 0; i < targets.colorCount; ++i)
        keep(targets.color[i], targets.colorLoadActions[i]);
    keep(targets.depth, targets.depthLoadAction);
}

void GfxDeviceMetalBase::SetRenderTargetsImpl(const RenderTargetSetup& setup, const ColorRGBAf* colors,
                                              const DepthStencilValue* depthStencil)
{
    if (GetMetalCaps().isOldMacFamily1Gpu)
        ResetDiscardFlagsOnTargetChange(setup, m_Context.state.targets, false);
    const bool hadBegun = HasOpenPass();
    LeaveTargets();
    if (!hadBegun)
        KeepPendingClears(m_Context.state.targets);
    m_Context.ResetViewportToSurface(setup, colors, depthStencil);
}

Gpu::RenderCommandEncoder* GfxDeviceMetalBase::EnsureRenderEncoder()
{
    if (m_Context.GetRenderEncoder())
        return m_Context.GetRenderEncoder();
    m_Context.EndComputeEncoder();
    if (Gpu::ParallelRenderCommandEncoder* parallel = GetParallelRenderCommandEncoder())
        m_Context.SetRenderEncoder(parallel->NewRenderCommandEncoder());
    else
        m_Context.BeginRenderEncoder(m_Context.BuildRenderPassDescriptor());
    if (m_Context.GetRenderEncoder())
        ReapplyEncoderState();
    return m_Context.GetRenderEncoder();
}

void GfxDeviceMetalBase::ReapplyEncoderState()
{
    ApplyDeviceBufferBindings(true, Gpu::Stage::Vertex, Gpu::Stage::Fragment);
    ApplyDeviceTextureBindings(true);
    MarkEncoderStateDirty();
    ApplyViewportToEncoder();
    if (m_Context.state.isScissorEnabled)
        ApplyScissorToEncoder();
}

void GfxDeviceMetalBase::EndRenderEncodingImpl()
{
    if (!m_Context.GetRenderEncoder())
    {
        m_Context.EndComputeEncoder();
        if (!m_Context.state.hasFoldedClear)
            return;
        m_Context.BeginRenderEncoder(m_Context.BuildRenderPassDescriptor()); // a pass clears as it begins
    }
    const bool hasPass = m_Context.GetPassDescriptor() != nullptr;
    m_Context.EndPassEncoders();
    if (hasPass)
        GenerateAutoMipmaps(m_Context, m_Context.state.targets);
}

void GfxDeviceMetalBase::LeaveTargets()
{
    m_Context.SetLeavingTargets(true);
    EndRenderEncoding();
    m_Context.SetLeavingTargets(false);
}

void GfxDeviceMetalBase::RequestCommandBufferCommit()
{
    if (GetMetalCaps().splitCommandBufferCommits)
        m_Context.RequestCommit();
}

// --- Viewport and scissor: rows from the top down ---

void GfxDeviceMetalBase::SetViewportImpl(const RectInt& rect)
{
    m_Context.state.viewport = rect;
    if (m_Context.GetRenderEncoder())
        ApplyViewportToEncoder();
}

void GfxDeviceMetalBase::ApplyViewportToEncoder()
{
    const RectInt& rect = m_Context.state.viewport;
    Gpu::Viewport viewport = {float(rect.x), float(rect.y), float(rect.width), float(rect.height)};
    if (m_Context.IsRasterizationRateMapActive())
    {
        // The map leads from the screen's places to the fewer pixels that are drawn.
        const Gpu::Extent physical = m_Context.GetRasterizationRatePhysicalSize();
        const Gpu::Extent screen = m_Context.GetRasterizationRateScreenSize();
        if (int(physical.width) == rect.width && int(physical.height) == rect.height && screen.width && screen.height)
            viewport = {0, 0, double(screen.width), double(screen.height)};
    }
    m_Context.GetRenderEncoder()->SetViewport(viewport);
}

void GfxDeviceMetalBase::SetScissorRectImpl(const RectInt& rect)
{
    m_Context.state.scissor = rect;
    if (m_Context.GetRenderEncoder() && m_Context.state.isScissorEnabled)
        ApplyScissorToEncoder();
}

void GfxDeviceMetalBase::DisableScissorImpl()
{
    SetScissorRectImpl(GetTargetRect(m_Context.state.targets));
}

void GfxDeviceMetalBase::ApplyScissorToEncoder()
{
    // The GPU refuses rectangles that reach over the edge.
    const RectInt& rect = m_Context.state.scissor;
    const RectInt target = GetTargetRect(m_Context.state.targets);
    const int left = std::clamp(rect.x, 0, target.width);
    const int top = std::clamp(rect.y, 0, target.height);
    const int right = std::clamp(rect.x + rect.width, left, target.width);
    const int bottom = std::clamp(rect.y + rect.height, top, target.height);
    m_Context.GetRenderEncoder()->SetScissorRect(
        {uint64_t(left), uint64_t(top), uint64_t(right - left), uint64_t(bottom - top)});
}

// --- Targets ---

RenderSurfaceHandle GfxDeviceMetalBase::GetActiveRenderColorSurface(uint32_t index)
{
    const RenderTargetSetup& targets = m_Context.state.targets;
    return index < targets.colorCount ? targets.color[index] : nullptr;
}

void GfxDeviceMetalBase::SetBackBufferColorDepthSurface(RenderSurfaceBase* color, RenderSurfaceBase* depth)
{
    EndRenderEncoding();
    GfxThreadableDevice::SetBackBufferColorDepthSurface(color, depth);
    m_Context.ResetViewportToSurface(MakeDefaultRenderTargetSetup());
}

void GfxDeviceMetalBase::DiscardContents(RenderSurfaceHandle& surface)
{
    if (!surface)
        return;
    surface->loadAction = kGfxLoadDontCare;
    MarkSurfaceStoreDontCare(surface);
}

void GfxDeviceMetalBase::MarkSurfaceStoreDontCare(const RenderSurfaceBase* surface)
{
    RenderTargetSetup& targets = m_Context.state.targets;
    for (uint32_t i = 0; i < targets.colorCount; ++i)
        if (targets.color[i] == surface)
            targets.colorStoreActions[i] = kGfxStoreDontCare;
    if (targets.depth == surface)
        targets.depthStoreAction = kGfxStoreDontCare;
}

void GfxDeviceMetalBase::ForgetTarget(const RenderSurfaceBase* surface)
{
    RenderTargetSetup& targets = m_Context.state.targets;
    RenderSurfaceHandle* const colorEnd = std::end(targets.color);
    if (targets.depth != surface && std::find(targets.color, colorEnd, surface) == colorEnd)
        return;
    EndRenderEncoding();
    std::replace(targets.color, colorEnd, const_cast<RenderSurfaceHandle>(surface), RenderSurfaceHandle());
    if (targets.depth == surface)
        targets.depth = nullptr;
}

void GfxDeviceMetalBase::SetRenderSurfaceFlags(RenderSurfaceBase* surface, uint32_t flags)
{
    // Some devices keep both the samples and the resolved pixels. On others, the pass has to draw into another texture,
    // which is too late for the present one.
    auto& metalSurface = *GetMetal(surface);
    const RenderTargetSetup& targets = m_Context.state.targets;
    const auto isActive = [&](const RenderSurfaceBase* target)
    { return target && metalSurface.texture && GetMetal(target)->texture == metalSurface.texture; };
    if (GetMetalCaps().supportsStoreAndMultisampleResolve || isActive(targets.depth) ||
        std::any_of(targets.color, targets.color + targets.colorCount, isActive))
        flags &= ~kDiscardKeepsOnlyResolved;
    metalSurface.discardFlags = flags;
}

void GfxDeviceMetalBase::ClearSurfaceOnFirstUse(RenderSurfaceMetal& surface)
{
    if (!surface.needsClear)
        return;
    surface.needsClear = false;
    const auto clear = [](Gpu::RenderPassAttachment& target, Gpu::Texture* texture, Gpu::Texture* resolveTexture)
    {
        target.texture = texture;
        target.resolveTexture = resolveTexture;
        target.loadAction = Gpu::LoadAction::Clear;
        target.storeAction = resolveTexture ? Gpu::StoreAction::MultisampleResolve : Gpu::StoreAction::Store;
    };
    Gpu::RenderPassDescriptor pass;
    if (surface.isColor)
    {
        clear(pass.colorAttachments[0], surface.texture, surface.resolveTexture); // black, and opaque
    }
    else
    {
        clear(pass.depthAttachment, surface.texture, surface.resolveTexture);
        pass.depthAttachment.clearDepth = 0;
        if (surface.stencilTexture && std::exchange(surface.stencilNeedsClear, false))
            clear(pass.stencilAttachment, surface.stencilTexture, surface.stencilResolveTexture);
    }
    if (!surface.texture)
        return;
    m_Context.BeginRenderEncoder(pass);
    m_Context.EndPassEncoders();
}

// --- Render passes ---

void GfxDeviceMetalBase::ChangeTargetsForPass(const RenderTargetSetup& setup, const ColorRGBAf* colors,
                                              const DepthStencilValue* depthStencil)
{
    ++g_GfxDeviceStats.m_Counters.renderTextureChanges;
    SetRenderTargetsImpl(setup, colors, depthStencil);
    RequestCommandBufferCommit();
}

void GfxDeviceMetalBase::BeginRenderPassImpl(const RenderPassSetup& pass)
{
    if (!GetGraphicsCaps().m_HasNativeRenderPass)
        return GfxThreadableDevice::BeginRenderPassImpl(pass);

    RenderTargetSetup setup;
    ColorRGBAf clearColors[kMaxSupportedRenderTargets];
    DepthStencilValue clearDepthStencil = {1.0F, 0};
    m_Context.state.depthAttachment = pass.depthAttachment;
    bool isCleared = false;
    for (int32_t i = 0; i < int32_t(pass.attachments.size()); ++i)
    {
        const RenderPassAttachment& attachment = pass.attachments[i];
        isCleared |= attachment.loadAction == kGfxLoadClear;
        const auto loadAction = GfxLoadAction(attachment.loadAction);
        const auto storeAction = GfxStoreAction(attachment.storeAction);
        if (i == pass.depthAttachment)
        {
            setup.depth = attachment.surface;
            setup.depthLoadAction = loadAction;
            setup.depthStoreAction = storeAction;
            clearDepthStencil = attachment.clearDepthStencil;
            continue;
        }
        if (setup.colorCount == kMaxSupportedRenderTargets)
            continue;
        const uint32_t color = setup.colorCount++;
        setup.color[color] = attachment.surface;
        setup.colorLoadActions[color] = loadAction;
        setup.colorStoreActions[color] = storeAction;
        clearColors[color] = attachment.clearColor;
    }
    setup.mipLevel = m_ActiveMipLevel;
    setup.cubeFace = m_ActiveCubeFace;
    setup.depthSlice = m_ActiveDepthSlice;
    ChangeTargetsForPass(setup, clearColors, &clearDepthStencil);
    NextSubPassImpl();
    if (isCleared)
        EnsureRenderEncoder();
}

/// The attachment's place among the colours, which the depth is none of.
static uint64_t GetColorPlace(uint32_t attachment, int32_t depthAttachment)
{
    return attachment - (uint32_t(depthAttachment) < attachment ? 1 : 0);
}

void GfxDeviceMetalBase::NextSubPassImpl()
{
    if (!GetGraphicsCaps().m_HasNativeRenderPass)
        return GfxThreadableDevice::NextSubPassImpl();

    MetalContext::State& state = m_Context.state;
    const SubPass& subPass = m_CurrentRenderPass.subPasses[m_CurrentSubPass];
    constexpr uint32_t kPlaces = 8; // for inputs, and as many for outputs
    RemapKey key = 0;
    for (uint32_t place = 0; place < kPlaces; ++place)
    {
        uint64_t input = place, output = place;
        if (place < subPass.inputs.size())
            input = GetColorPlace(subPass.inputs[place], state.depthAttachment);
        if (place < subPass.colors.size())
            output = GetColorPlace(subPass.colors[place], state.depthAttachment);
        key |= (input & 15) << (4 * place) | (output & 15) << (4 * (place + kPlaces));
    }
    state.fragmentRemapKey = key;

    // Shaders may read the depth only if the pass says from the beginning that nobody writes it.
    const uint32_t readOnly = (subPass.isDepthReadOnly ? uint32_t(kRenderTargetReadOnlyDepth) : 0) |
                              (subPass.isStencilReadOnly ? uint32_t(kRenderTargetReadOnlyStencil) : 0);
    if ((readOnly & ~state.targets.flags) == 0)
        return;
    const auto isMemoryless = [](const RenderSurfaceBase* surface)
    { return surface && (surface->flags & kSurfaceCreateMemoryless); };
    if (std::any_of(state.targets.color, state.targets.color + state.targets.colorCount, isMemoryless) ||
        isMemoryless(state.targets.depth))
    {
        static bool s_IsSaid = false;
        if (!std::exchange(s_IsSaid, true))
            LogWarning("Subpass with read-only depth/stencil detected while using memoryless RTs.\nWe cannot end "
                       "encoder as this will ruin the contents of memoryless RTs, but without it the correct sampling "
                       "of active depth cannot be guaranteed.");
        return;
    }
    RenderTargetSetup setup = state.targets;
    setup.flags |= readOnly;
    ChangeTargetsForPass(setup);
}

void GfxDeviceMetalBase::EndRenderPassImpl()
{
    if (!GetGraphicsCaps().m_HasNativeRenderPass)
        return GfxThreadableDevice::EndRenderPassImpl();
    LeaveTargets();
    RenderTargetSetup setup = MakeDefaultRenderTargetSetup();
    setup.colorLoadActions[0] = setup.depthLoadAction = kGfxLoad;
    m_Context.ResetViewportToSurface(setup);
    m_Context.state.fragmentRemapKey = kIdentityRemapKey;
}

// --- What fragment programs write besides their colours ---

static bool IsRandomWriteIndex(int32_t index)
{
    const bool isRight = uint32_t(index) < kMaxSupportedRenderTargets;
    if (!isRight)
        LogError("Random write target index out of bounds");
    return isRight;
}

void GfxDeviceMetalBase::SetRandomWriteTargetTexture(int32_t index, TextureID texture)
{
    if (!IsRandomWriteIndex(index))
        return;
    MetalContext::State& state = m_Context.state;
    state.lastRandomWriteTarget = std::max(state.lastRandomWriteTarget, index);
    state.randomWriteTextures[index] = texture;
    state.randomWriteBuffers[index] = {};
}

void GfxDeviceMetalBase::SetRandomWriteTargetBuffer(int32_t index, GfxBufferID buffer)
{
    if (!IsRandomWriteIndex(index))
        return;
    MetalContext::State& state = m_Context.state;
    state.lastRandomWriteTarget = std::max(state.lastRandomWriteTarget, index);
    state.randomWriteTextures[index] = {};
    state.randomWriteBuffers[index] = buffer;
}

void GfxDeviceMetalBase::ClearRandomWriteTargets()
{
    MetalContext::State& state = m_Context.state;
    state.lastRandomWriteTarget = -1;
    std::fill(std::begin(state.randomWriteTextures), std::end(state.randomWriteTextures), TextureID());
    std::fill(std::begin(state.randomWriteBuffers), std::end(state.randomWriteBuffers), GfxBufferID());
}

bool GfxDeviceMetalBase::RecordTimestamp(uint32_t index, uint32_t)
{
    return GetMetalCaps().supportsCounterSamplingAtDraw && m_Context.SampleTimestamp(index);
}
