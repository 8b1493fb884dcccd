#pragma once

#include "Platform/Metal/RenderSurfaceMetal.h"

/// Whether there is anything to draw into. The GPU refuses other passes.
bool HasTargets(const Gpu::RenderPassDescriptor& pass);

/// How the GPU should store a target for which the engine wants `action`.
Gpu::StoreAction ChooseStoreAction(GfxStoreAction action, const RenderSurfaceMetal& surface,
                                   const Gpu::RenderPassAttachment& target);

/// Ends a pass although more will be drawn into its targets: it stores them all, and the next pass loads them. Returns
/// the targets with the store actions for this pass; `targets` are for the next.
RenderTargetSetup InterruptPass(const Gpu::RenderPassDescriptor& pass, RenderTargetSetup& targets);

/// Call it at the end of a pass. Tells the encoder what the pass has left open.
template <class Encoder>
void ApplyDeferredStoreActions(Encoder& encoder, const Gpu::RenderPassDescriptor& pass,
                               const RenderTargetSetup& targets);

extern template void ApplyDeferredStoreActions(Gpu::RenderCommandEncoder&, const Gpu::RenderPassDescriptor&,
                                               const RenderTargetSetup&);
extern template void ApplyDeferredStoreActions(Gpu::ParallelRenderCommandEncoder&, const Gpu::RenderPassDescriptor&,
                                               const RenderTargetSetup&);
