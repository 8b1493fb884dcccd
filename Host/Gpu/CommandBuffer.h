#pragma once

#include "Host/Gpu/BlitCommandEncoder.h"
#include "Host/Gpu/ComputeCommandEncoder.h"
#include "Host/Gpu/RenderCommandEncoder.h"

#include <functional>

namespace Host::Gpu
{
class Drawable;

/// A piece of work for the GPU, which runs once.
///
///     Ref<CommandBuffer> commands = queue->NewCommandBuffer();
///     Ref<BlitCommandEncoder> encoder = commands->NewBlitCommandEncoder();
///     encoder->GenerateMipmaps(texture);
///     encoder->EndEncoding();
///     commands->AddCompletedHandler([texture] { ... });
///     commands->Commit();
///
/// Several threads may fill different command buffers of one queue. Handlers run on a thread of the GPU layer.
class CommandBuffer : public Object
{
public:
    virtual Ref<RenderCommandEncoder> NewRenderCommandEncoder(const RenderPassDescriptor& descriptor) = 0;
    virtual Ref<ParallelRenderCommandEncoder>
    NewParallelRenderCommandEncoder(const RenderPassDescriptor& descriptor) = 0;
    virtual Ref<ComputeCommandEncoder> NewComputeCommandEncoder() = 0;
    virtual Ref<BlitCommandEncoder> NewBlitCommandEncoder() = 0;
    virtual Ref<ResourceStateCommandEncoder> NewResourceStateCommandEncoder() = 0;

    virtual void PushDebugGroup(const char* name) = 0;
    virtual void PopDebugGroup() = 0;

    /// Shows it as soon as the GPU begins with this command buffer's work.
    virtual void PresentDrawable(Drawable* drawable) = 0;

    /// Before the commit.
    virtual void AddScheduledHandler(std::function<void()> handler) = 0;
    virtual void AddCompletedHandler(std::function<void()> handler) = 0;

    /// Takes its place behind those of the same queue that were committed or enqueued before.
    virtual void Enqueue() = 0;
    virtual void Commit() = 0;
    virtual void WaitUntilScheduled() = 0;
    virtual void WaitUntilCompleted() = 0; ///< and its handlers have run

    /// The time in seconds; 0 until the commands are completed.
    virtual double GetGpuStartTime() const = 0;
    virtual double GetGpuEndTime() const = 0;
};

/// Runs command buffers one after the other.
class CommandQueue : public Object
{
public:
    /// Waits when as many exist as the queue was made for.
    virtual Ref<CommandBuffer> NewCommandBuffer() = 0;
};
} // namespace Host::Gpu
