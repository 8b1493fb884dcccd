/*
 * Turns render calls into closures that the queue's thread runs later against a GpuState, and
 * frames them with the loading and storing of the targets. A call is noted and checked at once on
 * the caller's thread; what passes is recorded, and what fails leaves the recorded work as it was.
 * The closures capture values and raw pointers, so whatever they point to must be held by the
 * work. A single encoder loads, draws and stores in one work. In a parallel pass the parent loads
 * first, its children only draw, and the parent stores in a work added when it ends.
 */
#include "Host/Gpu/Commands/Encoders.h"
#include "Host/Gpu/Commands/RenderPass.h"
#include "Host/Gpu/Raster/Rasterizer.h"

#include <cstring>

namespace Host::Gpu
{
namespace
{
/// Puts the last step of the pass behind the others.
void EndPass(RenderPass& pass, Work& work)
{
    pass.ForEachAttachment(
        [&](RenderPassAttachment& target, const char* kind)
        {
            // Unknown may stand while the pass is being encoded, but StoreTargets needs a
            // decision. A target left open counts as Store, so that its contents are neither
            // spoiled nor resolved.
            if (target.storeAction != StoreAction::Unknown)
                return;
            Fault("EndEncoding: nobody said how to store the %s target \"%s\"", kind, target.texture->label.c_str());
            target.storeAction = StoreAction::Store;
        });
    // The closure below has only a raw pointer into the pass. The work must hold the pass itself,
    // because the encoder may be gone by the time the queue runs it. For a parallel pass this is a
    // new work that holds nothing yet.
    work.Hold(&pass);
    // The descriptor is read through the pointer when the work runs, not copied here, so it shows
    // the store actions as they were finally settled.
    work.Add([descriptor = &pass.descriptor](GpuState&) { StoreTargets(*descriptor); });
}

/// Settles what the pass left open.
void SetStoreAction(RenderPassAttachment& target, StoreAction action)
{
    // An action can be settled once, and only from Unknown. If the pass began with Store, a later
    // DontCare is a fault and Store remains; setting Unknown is a fault as well.
    if (target.storeAction != StoreAction::Unknown || action == StoreAction::Unknown)
        return Fault("Set...StoreAction: there is nothing left to say");
    target.storeAction = action;
}

/// The three operations that single and parallel encoders share. `Encoder` is what notes them.
template <class Encoder>
class PassEncoder : public Encoder
{
public:
    PassEncoder(SoftwareCommandBuffer& commandBuffer, RenderPass& pass) : Encoder(commandBuffer), m_Pass(&pass) {}

    void SetColorStoreAction(StoreAction action, uint32_t index) override
    {
        // An index outside the array changes nothing in the pass. Valid ones run from 0 to
        // kMaxColorAttachments - 1.
        if (this->Note("SetColorStoreAction", action, index) && index < kMaxColorAttachments)
            SetStoreAction(m_Pass->descriptor.colorAttachments[index], action);
    }
    void SetDepthStoreAction(StoreAction action) override
    {
        if (this->Note("SetDepthStoreAction", action))
            SetStoreAction(m_Pass->descriptor.depthAttachment, action);
    }
    void SetStencilStoreAction(StoreAction action) override
    {
        if (this->Note("SetStencilStoreAction", action))
            SetStoreAction(m_Pass->descriptor.stencilAttachment, action);
    }

protected:
    const Ref<RenderPass> m_Pass;
};

/// Encodes draws of one pass. It may also be one of several encoders of a parallel pass, which loads and stores the
/// targets itself.
class SoftwareRenderEncoder final : public PassEncoder<SoftwareShaderEncoder<RenderCommandEncoder>>
{
public:
    SoftwareRenderEncoder(SoftwareCommandBuffer& commandBuffer, RenderPass& pass)
        : PassEncoder(commandBuffer, pass), m_Size(GetPassSize(pass))
    {
        // The closures keep a bare pointer to the descriptor, so the work has to own a reference
        // to the pass.
        Hold(&pass);
        Record(
            [descriptor = &pass.descriptor, isAlone = !pass.isParallel, size = m_Size](GpuState& gpu)
            {
                // All works of a command buffer share one GpuState. Without this reset, the
                // bindings, pipeline and bias of the encoder before would leak into this one. The
                // lines after it set the values that depend on the pass: viewport and scissor
                // cover the smallest target.
                gpu = GpuState();
                gpu.pass = descriptor;
                gpu.viewport = {0, 0, double(size.width), double(size.height)};
                gpu.scissor = {0, 0, size.width, size.height};
                // In a parallel pass the parent's work has already loaded the targets. Loading
                // again here would clear what sibling encoders have drawn.
                if (isAlone)
                    LoadTargets(*descriptor);
            });
    }

    void EndEncoding() override
    {
        if (!Note("EndEncoding", label.c_str()))
            return;
        m_IsEnded = true;
        // A child only reports that it is finished. The store step and the release of the command
        // buffer for the next encoder belong to the parent, as other children may still be
        // drawing.
        if (m_Pass->isParallel)
        {
            // The counter is atomic because children of one pass may be ended on different
            // threads.
            --m_Pass->openEncoders;
            return;
        }
        // The store step goes into the encoder's own work, and so runs after its last draw.
        EndPass(*m_Pass, *m_Work);
        m_CommandBuffer->EncoderEnded();
    }

    void SetRenderPipelineState(RenderPipelineState* state) override
    {
        if (!Note("SetRenderPipelineState", state) || !CheckPipeline(state))
            return;
        // The member is a plain pointer that CheckDraw and DrawPatches look at while encoding.
        // Holding the pipeline in the work keeps that pointer valid, as well as the one in the
        // closure.
        Hold(m_Pipeline = state);
        // The closure copies the argument and does not touch the encoder, which need not exist any
        // more when the queue runs it. The other setters follow the same rule.
        Record([=](GpuState& gpu) { gpu.renderPipeline = state; });
    }

    void SetDepthStencilState(DepthStencilState* state) override
    {
        if (!Note("SetDepthStencilState", state))
            return;
        Hold(state);
        Record([=](GpuState& gpu) { gpu.depthStencil = state; });
    }

    void SetStencilReferenceValue(uint32_t value) override
    {
        if (Note("SetStencilReferenceValue", value))
            Record([=](GpuState& gpu) { gpu.stencilReference = value; });
    }

    void SetViewport(const Viewport& viewport) override
    {
        if (Note("SetViewport", viewport.originX, viewport.originY, viewport.width, viewport.height))
            Record([=](GpuState& gpu) { gpu.viewport = viewport; });
    }

    void SetScissorRect(const ScissorRect& rect) override
    {
        if (!Note("SetScissorRect", rect.x, rect.y, rect.width, rect.height))
            return;
        // The position is compared first, so the subtraction cannot wrap, and no sum is formed
        // that a huge width could overflow. With a target 100 pixels wide, x = 60 and width = 40
        // pass because 40 is not more than 100 - 60, while a width of 41 is a fault. A rejected
        // rectangle leaves the earlier scissor in force.
        if (rect.x > m_Size.width || rect.width > m_Size.width - rect.x || rect.y > m_Size.height ||
            rect.height > m_Size.height - rect.y)
            return Fault("SetScissorRect: %lu x %lu pixels at (%lu, %lu) are not in the target of %u x %u", rect.width,
                         rect.height, rect.x, rect.y, m_Size.width, m_Size.height);
        Record([=](GpuState& gpu) { gpu.scissor = rect; });
    }

    void SetCullMode(CullMode mode) override
    {
        if (Note("SetCullMode", mode))
            Record([=](GpuState& gpu) { gpu.cullMode = mode; });
    }

    void SetFrontFacingWinding(Winding winding) override
    {
        if (Note("SetFrontFacingWinding", winding))
            Record([=](GpuState& gpu) { gpu.frontFacingWinding = winding; });
    }

    void SetDepthBias(float depthBias, float slopeScale, float clamp) override
    {
        if (Note("SetDepthBias", depthBias, slopeScale, clamp))
            Record(
                [=](GpuState& gpu)
                {
                    gpu.depthBias = depthBias;
                    gpu.depthSlopeScale = slopeScale;
                    gpu.depthBiasClamp = clamp;
                });
    }

    void SetDepthClipMode(DepthClipMode mode) override
    {
        if (Note("SetDepthClipMode", mode))
            Record([=](GpuState& gpu) { gpu.depthClipMode = mode; });
    }

    void SetTriangleFillMode(TriangleFillMode mode) override
    {
        if (Note("SetTriangleFillMode", mode))
            Record([=](GpuState& gpu) { gpu.fillMode = mode; });
    }

    void DrawPrimitives(PrimitiveType type, uint32_t vertexStart, uint32_t vertexCount, uint32_t instanceCount) override
    {
        // CheckDraw comes after Note, so a draw without a pipeline is still noted before it is
        // refused.
        if (Note("DrawPrimitives", type, vertexStart, vertexCount, instanceCount) && CheckDraw())
            Record(
                [=](GpuState& gpu)
                { Draw(gpu, {.type = type, .first = vertexStart, .count = vertexCount, .instances = instanceCount}); });
    }

    void DrawIndexedPrimitives(PrimitiveType type, uint32_t indexCount, IndexType indexType, Buffer* indexBuffer,
                               uint64_t indexBufferOffset, uint32_t instanceCount) override
    {
        // The size is 64 bits wide so that the product below is too: 2,000,000,000 indices of 4
        // bytes make 8,000,000,000 bytes, which 32 bits cannot hold. A wrapped product would let a
        // draw through that reads far behind the buffer.
        const uint64_t size = GetIndexSize(indexType);
        if (!Note("DrawIndexedPrimitives", type, indexCount, indexType, indexBuffer, indexBufferOffset,
                  instanceCount) ||
            !CheckDraw() || !CheckRange("DrawIndexedPrimitives", indexBuffer, indexBufferOffset, indexCount * size))
            return;
        Hold(indexBuffer);
        // The offset travels with the buffer, so the draw leaves `first` unset; the position in
        // the index buffer comes from the offset alone.
        const IndexPlace indices = {static_cast<SoftwareBuffer*>(indexBuffer), indexBufferOffset, indexType};
        Record([=](GpuState& gpu)
               { Draw(gpu, {.type = type, .count = indexCount, .instances = instanceCount, .indices = indices}); });
    }

    void DrawPrimitivesIndirect(PrimitiveType type, Buffer* indirectBuffer, uint64_t indirectBufferOffset) override
    {
        // The arguments are four words of 4 bytes, hence the range of 16.
        if (!Note("DrawPrimitivesIndirect", type, indirectBuffer, indirectBufferOffset) || !CheckDraw() ||
            !CheckRange("DrawPrimitivesIndirect", indirectBuffer, indirectBufferOffset, 16))
            return;
        Hold(indirectBuffer);
        // Only the address is fixed while encoding. The words are read inside the closure, since
        // earlier work on the GPU may be what writes them; reading them here would give stale
        // counts.
        const auto* words = static_cast<SoftwareBuffer*>(indirectBuffer)->GetGpuData() + indirectBufferOffset;
        Record(
            [=](GpuState& gpu)
            {
                uint32_t w[4];
                // Copying makes no demand on the alignment of the address, which a cast to
                // uint32_t* would.
                memcpy(w, words, sizeof w);
                // The words lie in the order count, instances, first, first instance, unlike the
                // fields here. For example {3, 2, 6, 1} draws 3 vertices from vertex 6 on, in 2
                // instances that start with instance 1.
                Draw(gpu, {.type = type, .first = w[2], .count = w[0], .firstInstance = w[3], .instances = w[1]});
            });
    }

    void DrawIndexedPrimitivesIndirect(PrimitiveType type, IndexType indexType, Buffer* indexBuffer,
                                       uint64_t indexBufferOffset, Buffer* indirectBuffer,
                                       uint64_t indirectBufferOffset) override
    {
        // The number of indices is in the indirect buffer and unknown until the GPU gets there, so
        // for the index buffer just the offset is checked. The arguments themselves are five
        // words, 20 bytes.
        if (!Note("DrawIndexedPrimitivesIndirect", type, indexType, indexBuffer, indexBufferOffset, indirectBuffer,
                  indirectBufferOffset) ||
            !CheckDraw() || !CheckRange("DrawIndexedPrimitivesIndirect", indexBuffer, indexBufferOffset, 0) ||
            !CheckRange("DrawIndexedPrimitivesIndirect", indirectBuffer, indirectBufferOffset, 20))
            return;
        // Both buffers are reached through raw pointers later, one for the indices and one for the
        // arguments, so the work has to hold both.
        Hold(indexBuffer);
        Hold(indirectBuffer);
        const IndexPlace indices = {static_cast<SoftwareBuffer*>(indexBuffer), indexBufferOffset, indexType};
        const auto* words = static_cast<SoftwareBuffer*>(indirectBuffer)->GetGpuData() + indirectBufferOffset;
        Record(
            [=](GpuState& gpu)
            {
                uint32_t w[5];
                memcpy(w, words, sizeof w);
                // Compared with the draw without indices, a base vertex is pushed in before the
                // first instance, which moves to w[4]. The base vertex is signed: the word
                // 0xFFFFFFFE becomes -2. The words {6, 1, 12, 0xFFFFFFFE, 0} give 6 indices from
                // the 12th on, with a base vertex of -2.
                Draw(gpu, {.type = type,
                           .first = w[2],
                           .count = w[0],
                           .baseVertex = int32_t(w[3]),
                           .firstInstance = w[4],
                           .instances = w[1],
                           .indices = indices});
            });
    }

    void SetTessellationFactorBuffer(Buffer* buffer, uint64_t offset, uint64_t instanceStride) override
    {
        // How much is read depends on the patches and instances of later draws, so only the offset
        // is checked.
        if (!Note("SetTessellationFactorBuffer", buffer, offset, instanceStride) ||
            !CheckRange("SetTessellationFactorBuffer", buffer, offset, 0))
            return;
        Hold(buffer);
        Record(
            [=, memory = static_cast<SoftwareBuffer*>(buffer)](GpuState& gpu)
            {
                // Buffer, offset and stride are replaced together and stay for the patches that
                // follow, until the next such call or the next encoder's reset.
                gpu.tessellationFactors = {memory, offset};
                gpu.tessellationInstanceStride = instanceStride;
            });
    }

    void SetTessellationFactorScale(float scale) override
    {
        if (Note("SetTessellationFactorScale", scale))
            Record([=](GpuState& gpu) { gpu.tessellationFactorScale = scale; });
    }

    void DrawPatches(uint32_t controlPointCount, uint32_t patchStart, uint32_t patchCount, uint32_t instanceCount,
                     uint32_t baseInstance) override
    {
        if (!Note("DrawPatches", controlPointCount, patchStart, patchCount, instanceCount, baseInstance) ||
            !CheckDraw())
            return;
        // CheckDraw has made sure that there is a pipeline. The vertex function fixes the kind of
        // patch and its number of control points, so the caller's number is merely compared: 3
        // points for a function of 4 is a fault and nothing is drawn. That is why the number is
        // not passed on.
        const Ref<Function>& function = m_Pipeline->GetDescriptor().vertexFunction;
        if (function->GetPatchType() == PatchType::None || function->GetPatchControlPointCount() != controlPointCount)
            return Fault("DrawPatches: the pipeline \"%s\" has no patches of %u control points",
                         m_Pipeline->label.c_str(), controlPointCount);
        // Mind the order: the base instance stands before the instance count here, but after it
        // among the parameters.
        const PatchCall call = {patchStart, patchCount, baseInstance, instanceCount};
        // The namespace is needed because the method of the same name hides the free function.
        Record([=](GpuState& gpu) { Gpu::DrawPatches(gpu, call); });
    }

    // Fences record no work. The works of a queue run one after another on its single thread, so
    // their order already gives what a fence within the queue would.
    void WaitForFence(Fence* fence, RenderStages beforeStages) override { Note("WaitForFence", fence, beforeStages); }
    void UpdateFence(Fence* fence, RenderStages afterStages) override { Note("UpdateFence", fence, afterStages); }

private:
    // Recording a draw without a pipeline would leave the closure with a null renderPipeline, so
    // each draw asks here first.
    bool CheckDraw() const
    {
        if (!m_Pipeline)
            Fault("the encoder \"%s\" draws without a pipeline", label.c_str());
        return m_Pipeline;
    }

    // Compares the pipeline with each attachment of the pass. On failure SetRenderPipelineState
    // returns early, and the pipeline set before stays in use.
    bool CheckPipeline(const RenderPipelineState* state) const
    {
        if (!state)
        {
            Fault("SetRenderPipelineState: there is none");
            return false;
        }
        const RenderPipelineDescriptor& pipeline = state->GetDescriptor();
        const RenderPassDescriptor& pass = m_Pass->descriptor;
        const auto fits = [&](const RenderPassAttachment& target, PixelFormat format)
        {
            // A missing target fits only a pipeline that declares Invalid for that place; its
            // sample count plays no part then. So a pipeline with two colour formats does not fit
            // a pass with one colour target, even if the first format matches.
            return target.texture ? target.texture->GetPixelFormat() == format &&
                                        target.texture->GetSampleCount() == pipeline.sampleCount
                                  : format == PixelFormat::Invalid;
        };
        bool isRight = fits(pass.depthAttachment, pipeline.depthAttachmentPixelFormat) &&
                       fits(pass.stencilAttachment, pipeline.stencilAttachmentPixelFormat);
        for (uint32_t i = 0; i < kMaxColorAttachments; ++i)
            isRight &= fits(pass.colorAttachments[i], pipeline.colorAttachments[i].pixelFormat);
        if (!isRight)
            Fault("SetRenderPipelineState: the pipeline \"%s\" is for targets of other formats or sample counts",
                  pipeline.label.c_str());
        return isRight;
    }

    // Taken once when the encoder is made, so that scissors can be checked while encoding, without
    // the GpuState that exists only on the queue's thread.
    const Extent m_Size;
    const RenderPipelineState* m_Pipeline = nullptr; // kept alive by the work that uses it
};

// Frames the draws of several child encoders. It draws nothing itself: its own work holds the load
// step, and the children share its RenderPass, through which they report their end.
class SoftwareParallelRenderEncoder final : public PassEncoder<SoftwareEncoder<ParallelRenderCommandEncoder>>
{
public:
    SoftwareParallelRenderEncoder(SoftwareCommandBuffer& commandBuffer, RenderPass& pass)
        : PassEncoder(commandBuffer, pass)
    {
        Hold(&pass);
        Record([descriptor = &pass.descriptor](GpuState&) { LoadTargets(*descriptor); });
    }

    Ref<RenderCommandEncoder> NewRenderCommandEncoder() override
    {
        if (!Note("NewRenderCommandEncoder"))
            return {};
        // Counted before the child exists, and taken back by the child's EndEncoding, so the
        // number is zero once all of them have ended.
        ++m_Pass->openEncoders;
        return new SoftwareRenderEncoder(*m_CommandBuffer, *m_Pass);
    }

    void EndEncoding() override
    {
        if (!Note("EndEncoding", label.c_str()))
            return;
        // Ending goes on after this fault, so the store step is added and the command buffer is
        // released in any case.
        if (m_Pass->openEncoders)
            Fault("EndEncoding: %d encoders of the parallel one \"%s\" are open", m_Pass->openEncoders.load(),
                  label.c_str());
        m_IsEnded = true;
        // The parent's first work stands before those of its children and could not hold the store
        // step, which would then run before their draws.
        EndPass(*m_Pass, *m_CommandBuffer->AddWork()); // behind what those have written
        m_CommandBuffer->EncoderEnded();
    }
};
} // namespace

Ref<RenderCommandEncoder> MakeRenderEncoder(SoftwareCommandBuffer& commandBuffer, const RenderPassDescriptor& pass)
{
    // The caller's descriptor may change or vanish after this call, so the pass gets a copy. The
    // check comes before the encoder is made, whose constructor asks for the size of the targets.
    // A failed check gives null, and the command buffer then counts no encoder as open.
    const Ref<RenderPass> own = new RenderPass(pass, false);
    return CheckRenderPass(*own) ? new SoftwareRenderEncoder(commandBuffer, *own) : nullptr;
}

Ref<ParallelRenderCommandEncoder> MakeParallelRenderEncoder(SoftwareCommandBuffer& commandBuffer,
                                                            const RenderPassDescriptor& pass)
{
    // The flag keeps the children from loading the targets and from ending the pass.
    const Ref<RenderPass> own = new RenderPass(pass, true);
    return CheckRenderPass(*own) ? new SoftwareParallelRenderEncoder(commandBuffer, *own) : nullptr;
}
} // namespace Host::Gpu
