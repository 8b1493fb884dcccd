/*
 * Decides what becomes of the contents of render targets when a pass ends. ChooseStoreAction turns
 * the engine's wish into what the surface and the device permit. Attachments whose store action in
 * the descriptor is still Unknown count as open, and ApplyDeferredStoreActions settles them on the
 * encoder before it ends. If a pass is broken off, InterruptPass must come first: the setup it
 * returns goes with the pass that ends, and the one it changes goes with the pass that follows.
 */
#include "Platform/Metal/Commands/StoreActions.h"

#include "Platform/Metal/MetalCaps.h"
#include "Runtime/GfxDevice/RenderTargetSetup.h"

#include <algorithm>

bool HasTargets(const Gpu::RenderPassDescriptor& pass)
{
    return pass.depthAttachment.texture || pass.stencilAttachment.texture ||
           std::any_of(pass.colorAttachments.begin(), pass.colorAttachments.end(),
                       [](const Gpu::ColorAttachment& color) { return color.texture != nullptr; });
}

Gpu::StoreAction ChooseStoreAction(GfxStoreAction action, const RenderSurfaceMetal& surface,
                                   const Gpu::RenderPassAttachment& target)
{
    const MetalCaps& caps = GetMetalCaps();
    const bool mayResolve = surface.isColor ? !(surface.flags & kSurfaceCreateNeverResolve) : caps.supportsDepthResolve;
    const bool isResolved = target.resolveTexture && mayResolve;
    // Memoryless targets have no memory that could keep samples, so the wish is overridden:
    // resolve if possible, otherwise drop. Even kGfxStore ends as MultisampleResolve or DontCare.
    if (target.texture->GetStorageMode() == Gpu::StorageMode::Memoryless)
        action = isResolved ? kGfxStoreResolve : kGfxStoreDontCare;
    else if (surface.isColor && surface.KeepsOnlyResolved())
        action = kGfxStore;

    // Colours are resolved in any case: shaders read nothing else.
    if (action == kGfxStoreDontCare && !(isResolved && surface.isColor))
        return Gpu::StoreAction::DontCare;
    // A wish to resolve without a texture to resolve into becomes a plain store, so the samples
    // are not lost.
    if (!isResolved)
        return Gpu::StoreAction::Store;
    // Where the device can't do both, resolving wins: kGfxStoreAndResolve, and even kGfxStore,
    // give MultisampleResolve, and the samples are gone afterwards.
    return action == kGfxStoreResolve || !caps.supportsStoreAndMultisampleResolve
               ? Gpu::StoreAction::MultisampleResolve
               : Gpu::StoreAction::StoreAndMultisampleResolve;
}

// Only actions left Unknown may be told to the encoder later; Metal refuses that for the others.
static bool IsOpen(const Gpu::RenderPassAttachment& target)
{
    return target.texture && target.storeAction == Gpu::StoreAction::Unknown;
}

RenderTargetSetup InterruptPass(const Gpu::RenderPassDescriptor& pass, RenderTargetSetup& targets)
{
    // Copied before keep() changes the load actions, so the copy still describes how the present
    // pass began.
    RenderTargetSetup interrupted = targets;
    const auto keep = [](RenderSurfaceBase& surface, GfxLoadAction& next, GfxStoreAction& store)
    {
        // A wish to resolve survives the interruption, but the samples are now stored as well. The
        // store actions in `targets` stay untouched, so the last part of the pass ends as the
        // engine wanted.
        store = store == kGfxStoreResolve || store == kGfxStoreAndResolve ? kGfxStoreAndResolve : kGfxStore;
        surface.loadAction = next = kGfxLoad;
    };
    for (uint32_t i = 0; i < targets.colorCount; ++i)
        if (IsOpen(pass.colorAttachments[i]))
            keep(*targets.color[i], targets.colorLoadActions[i], interrupted.colorStoreActions[i]);
    // Depth and stencil share one load and one store action in the setup, so one open attachment
    // is enough.
    if (IsOpen(pass.depthAttachment) || IsOpen(pass.stencilAttachment))
        keep(*targets.depth, targets.depthLoadAction, interrupted.depthStoreAction);
    return interrupted;
}

template <class Encoder>
void ApplyDeferredStoreActions(Encoder& encoder, const Gpu::RenderPassDescriptor& pass,
                               const RenderTargetSetup& targets)
{
    const auto decide = [](GfxStoreAction wanted, const RenderSurfaceMetal& surface, MetalContentsState& state,
                           const Gpu::RenderPassAttachment& target, const auto& tell)
    {
        const Gpu::StoreAction action = ChooseStoreAction(wanted, surface, target);
        RecordStoreContentsState(state, action);
        tell(action);
    };
    for (uint32_t i = 0; i < targets.colorCount; ++i)
    {
        if (!IsOpen(pass.colorAttachments[i]))
            continue;
        auto& color = *GetMetal(targets.color[i]);
        decide(targets.colorStoreActions[i], color, color.contentsState, pass.colorAttachments[i],
               [&](Gpu::StoreAction action) { encoder.SetColorStoreAction(action, i); });
    }
    // May belong to a setup without depth; it is dereferenced only below, where an attachment is
    // open.
    auto* const depth = GetMetal(targets.depth);
    if (IsOpen(pass.depthAttachment))
        decide(targets.depthStoreAction, *depth, depth->contentsState, pass.depthAttachment,
               [&](Gpu::StoreAction action) { encoder.SetDepthStoreAction(action); });
    // Same wish as for depth, but the stencil contents have a state of their own.
    if (IsOpen(pass.stencilAttachment))
        decide(targets.depthStoreAction, *depth, depth->stencilContentsState, pass.stencilAttachment,
               [&](Gpu::StoreAction action) { encoder.SetStencilStoreAction(action); });
}

// The body is visible only here, so another type of encoder needs a line here and one in the
// header.
template void ApplyDeferredStoreActions(Gpu::RenderCommandEncoder&, const Gpu::RenderPassDescriptor&,
                                        const RenderTargetSetup&);
template void ApplyDeferredStoreActions(Gpu::ParallelRenderCommandEncoder&, const Gpu::RenderPassDescriptor&,
                                        const RenderTargetSetup&);
