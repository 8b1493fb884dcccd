#pragma once

#include "Host/Gpu/Commands/GpuState.h"

namespace Host::Gpu
{
/// A descriptor that its encoder may still change, and that lives until the GPU has run the pass.
struct RenderPass : Object
{
    RenderPass(const RenderPassDescriptor& from, bool isParallel) : descriptor(from), isParallel(isParallel) {}

    /// All that there are: colours, depth, stencil.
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
    std::atomic<int> openEncoders = 0; ///< of those
};

/// Says what is wrong with the pass, if anything is.
bool CheckRenderPass(RenderPass& pass);

/// The smallest of the targets.
Extent GetPassSize(RenderPass& pass);

/// What happens to the targets before the first draw, and after the last.
void LoadTargets(const RenderPassDescriptor& pass);
void StoreTargets(const RenderPassDescriptor& pass);
} // namespace Host::Gpu
