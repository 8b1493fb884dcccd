#pragma once

#include "Host/Gpu/Commands/GpuState.h"

namespace Host::Gpu
{
/// A descriptor that its encoder may still change, and that lives until the GPU has run the pass.
struct RenderPass : Object
{
    RenderPass(const RenderPassDescriptor& from, bool isParallel) : descriptor(from), isParallel(isParallel) {}

    /// Calls the function for each attachment that has a texture: colours, depth, stencil.
    template <class Function>
    void ForEachAttachment(const Function& function)
    {
        for (ColorAttachment& color : descriptor.colorAttachments)
            if (color.texture)
                function(color, "color");
        if (descriptor.depthAttachment.texture)
            function(descriptor.depthAttachment, "depth");
        if (descriptor.stencilAttachment.texture)
            function(descriptor.stencilAttachment, "stencil");
    }

    RenderPassDescriptor descriptor;
    const bool isParallel;             ///< several encoders draw it
    std::atomic<int> openEncoders = 0; ///< how many of these have not ended
};

/// Returns false when the pass is wrong, and reports the fault.
bool CheckRenderPass(RenderPass& pass);

/// The size of the smallest target.
Extent GetPassSize(RenderPass& pass);

/// These do what the pass wants with its targets before the first draw, and after the last.
void LoadTargets(const RenderPassDescriptor& pass);
void StoreTargets(const RenderPassDescriptor& pass);
} // namespace Host::Gpu
