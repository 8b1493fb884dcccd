#pragma once

#include "Platform/Metal/RenderSurfaceMetal.h"

/// Whether there is anything to draw into. The GPU refuses other passes.
bool HasTargets(const Gpu::RenderPassDescriptor& pass);

/// How the GPU should store a target for which the engine wants `action`.
Gpu::StoreAction ChooseStoreAction(GfxStoreAction action, const RenderSurfaceMetal& surface,
                                   const Gpu::RenderPassAttachment& target);

/// For a pass that ends although more is to be drawn into its targets: what they hold outlasts it, and the next pass
/// goes on with that. Returns the store actions for the one that ends.
RenderTargetSetup InterruptPass(const Gpu::RenderPassDescriptor& pass, RenderTargetSetup& targets);

/// Call it at the end of a pass. Tells the encoder what the pass has left open.
template <class Encoder>
void ApplyDeferredStoreActions(Encoder& encoder, const Gpu::RenderPassDescriptor& pass,
                               const RenderTargetSetup& targets);

extern template void ApplyDeferredStoreActions(Gpu::RenderCommandEncoder&, const Gpu::RenderPassDescriptor&,
                                               const RenderTargetSetup&);
extern template void ApplyDeferredStoreActions(Gpu::ParallelRenderCommandEncoder&, const Gpu::RenderPassDescriptor&,
                                               const RenderTargetSetup&);
