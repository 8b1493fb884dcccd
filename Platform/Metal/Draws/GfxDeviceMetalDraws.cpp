/*
 * Turns draw calls into Metal draw commands, whether their vertices come from buffers or from the
 * shader alone, and whether their counts come from the caller or from a buffer on the GPU. The
 * entry points gather their input in a DrawArgumentsMetal, and PrepareDrawPipeline finds the
 * pipeline and brings the encoder's state up to date. DrawForEyes then calls back to bind streams
 * and constants and to issue the commands, and AfterDrawCallState closes the draw. Tessellated
 * draws branch off to PatchDrawerMetal. A draw whose setup isn't ready is dropped.
 */
#include "Platform/Metal/Draws/DrawArgumentsMetal.h"
#include "Platform/Metal/Draws/PatchDrawerMetal.h"
#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Platform/Metal/Programs/MetalStateObjects.h"
#include "Platform/Metal/Programs/RenderPipelines.h"
#include "Platform/Metal/Resources/GfxBufferMetal.h"
#include "Platform/Metal/Resources/MetalFormats.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace
{
Gpu::IndexType GetIndexType(uint32_t indexSize)
{
    // Any size but 4 counts as 16-bit, even 0.
    return indexSize == 4 ? Gpu::IndexType::UInt32 : Gpu::IndexType::UInt16;
}

Gpu::CullMode GetCullMode(CullMode mode)
{
    return mode == kCullOff ? Gpu::CullMode::None : mode == kCullFront ? Gpu::CullMode::Front : Gpu::CullMode::Back;
}

bool HasIndirectDraws()
{
    const bool hasThem = GetGraphicsCaps().m_HasIndirectArgumentsBuffer;
    if (!hasThem)
        LogError("Indirect argument buffers are not supported.");
    return hasThem;
}
} // namespace

// An index size of 0 with an index buffer means that the buffer's own stride is to be used: 0 with
// a stride of 4 gives 4, thus 32-bit indices. Without an index buffer the 0 stays. Streams beyond
// kMostStreams are dropped, which keeps the fixed array in IssueDrawRanges within bounds.
DrawArgumentsMetal::DrawArgumentsMetal(GfxBuffer* indices, uint32_t sizeOfIndex, GfxBuffer* const* vertices,
                                       const uint32_t* sizes, uint32_t count, const VertexDeclaration* layout)
    : declaration(layout)
    , indexBuffer(indices)
    , indexSize(sizeOfIndex != 0 || !indices ? sizeOfIndex : indices->GetDesc().stride)
    , streams(vertices)
    , strides(sizes)
    , streamCount(std::min(count, kMostStreams))
{
}

// The default buffers are looked for first, so their stride of 0 wins even over a stride that the
// caller gives. Next come the caller's strides, then the buffer's own. The index must be below
// streamCount.
uint32_t DrawArgumentsMetal::GetStride(uint32_t stream) const
{
    // All vertices share the same default values, so the stride is 0.
    for (uint32_t kind = 0; kind < 2; ++kind)
        if (streams[stream] && streams[stream] == GetMainMetalDevice()->GetDefaultVertexBuffer(kind))
            return 0;
    if (strides)
        return strides[stream];
    return streams[stream] ? streams[stream]->GetDesc().stride : 0;
}

// Ends in the main device's override, which looks the layout up in its own m_Declarations.
VertexDeclaration* GfxDeviceMetalBase::GetVertexDeclarationForLayout(const VertexChannelLayout& layout)
{
    return GetMainMetalDevice()->GetVertexDeclarationForLayout(layout);
}

VertexDeclaration* GfxDeviceMetal::GetVertexDeclarationForLayout(const VertexChannelLayout& layout)
{
    return m_Declarations.Get(layout);
}

GfxBuffer* GfxDeviceMetalBase::GetDefaultVertexBuffer(uint32_t index)
{
    return GetMainMetalDevice()->GetDefaultVertexBuffer(index);
}

// --- Getting ready ---

DrawSetupResult GfxDeviceMetalBase::PrepareDrawPipeline(const DrawArgumentsMetal& draw, GfxPrimitiveType topology,
                                                        bool preparesState)
{
    // The result is ready only if both programs, the vertex parameters, a pipeline and a render
    // encoder are there. Callers may touch the encoder only after checking isReady.
    const MetalContext::State& state = m_Context.state;
    GpuProgramMetal* const vertexProgram = GetMetalProgram(state.programs[kShaderVertex]);
    GpuProgramMetal* const fragmentProgram = GetMetalProgram(state.programs[kShaderFragment]);
    if (!vertexProgram || !fragmentProgram || !state.parameters[kShaderVertex])
        return {};
    DrawSetupResult setup;
    setup.key = MakePipelineKey(*vertexProgram, *fragmentProgram, *state.parameters[kShaderVertex], topology);
    setup.key.declaration = draw.declaration;
    // Each element of the key gets a value, as the strides are part of what a pipeline is looked
    // up by. With two streams of strides 12 and 8, the key holds 12, 8 and then kNoStream for the
    // rest.
    for (uint32_t i = 0; i < std::size(setup.key.strides); ++i)
        setup.key.strides[i] = i < draw.streamCount ? uint8_t(draw.GetStride(i)) : MetalPipelineKey::kNoStream;
    // Only a warning: the draw still goes on.
    if (topology == kPrimitivePoints && !vertexProgram->HasPointSizeOutput())
        LogWarning("Drawing with MeshTopology.Points, yet the vertex program '%s' does not have PSIZE output.",
                   vertexProgram->GetName().c_str());

    Gpu::RenderPipelineState* const pipeline = vertexProgram->GetCachedPipeline(setup.key);
    // Without a pipeline the draw ends here, before the discard flags, the matrices or the encoder
    // are touched.
    if (!pipeline)
        return setup;
    CheckDiscardedTargets(); // while it is known how the pass begins
    // DrawTessellated passes false when it prepares its lines, because the first preparation of
    // the same draw has already done this.
    if (preparesState)
        BeforeDrawCall();
    // Asked for only now, since BeforeDrawCall may have begun the encoder or failed to get one.
    if (Gpu::RenderCommandEncoder* encoder = m_Context.GetRenderEncoder())
    {
        ApplyDrawState(*encoder, pipeline);
        setup.isReady = true;
    }
    return setup;
}

/// Jobs draw into the same surfaces.
static bool TakeDiscarded(RenderSurfaceBase& surface)
{
    // The plain load comes first so that the usual case, a surface that isn't discarded, costs no
    // write to memory shared between jobs. If several jobs see the flag, the exchange gives true
    // to just one of them, so one job handles it. Relaxed order is enough, as no other data is
    // passed along with the flag.
    const std::atomic_ref isDiscarded(surface.isDiscarded);
    return isDiscarded.load(std::memory_order_relaxed) && isDiscarded.exchange(false, std::memory_order_relaxed);
}

/// Warns of blending with discarded contents. From now on, the targets hold something again.
void GfxDeviceMetalBase::CheckDiscardedTargets()
{
    const MetalContext::State& state = m_Context.state;
    for (uint32_t i = 0; i < state.targets.colorCount; ++i)
    {
        RenderSurfaceBase* const surface = state.targets.color[i];
        // The order of the tests matters: TakeDiscarded runs for each surface that exists, so its
        // flag is cleared even if the load action or a lack of blend state then rules out a
        // warning.
        if (!surface || !TakeDiscarded(*surface) || state.targets.colorLoadActions[i] != kGfxLoadDontCare ||
            !state.blendState)
            continue;
        // Blending reads what the target held before, which is why only this case is worth a
        // warning.
        if (IsBlending(GetBlendTarget(state.blendState->sourceState, i)))
            LogWarning("Rendering with alpha-blending enabled to the discarded RenderTexture (contents will be "
                       "uninitialized).");
    }
}

// Sends the encoder only what has changed since the last draw. The pipeline is compared with the
// one set last, while the depth, stencil and raster states have dirty flags. MarkEncoderStateDirty
// resets all of these for a new encoder.
void GfxDeviceMetalBase::ApplyDrawState(Gpu::RenderCommandEncoder& encoder, Gpu::RenderPipelineState* pipeline)
{
    MetalContext::State& state = m_Context.state;
    if (state.renderPipeline != pipeline)
    {
        state.renderPipeline = pipeline;
        encoder.SetRenderPipelineState(pipeline);
    }

    if (std::exchange(state.isDepthStencilDirty, false))
    {
        const Gpu::PixelFormat format = GetSurfaceMetalPixelFormat(GetMetal(state.targets.depth));
        DepthStencilKey key = {.depthState = state.depthState, .stencilState = state.stencilState};
        // Depth and stencil count only as far as the target has them. A stencil-only format gives
        // hasStencil without hasDepth. With neither, no state object is set, but the reference
        // value still is.
        key.hasDepth = format != Gpu::PixelFormat::Invalid && !IsMetalStencilOnlyFormat(format);
        key.hasStencil = MetalFormatHasStencil(format);
        if (key.hasDepth || key.hasStencil)
            encoder.SetDepthStencilState(m_StateObjects->Get(key));
        encoder.SetStencilReferenceValue(state.stencilReference);
    }

    // The null test comes first, so the flag stays dirty until there is a raster state to apply.
    if (!state.rasterState || !std::exchange(state.isRasterStateDirty, false))
        return;
    // The state's own biases and the device's global ones are added up and then negated below: 1
    // and 0.5 give a bias of -1.5.
    const GfxRasterState& raster = state.rasterState->sourceState;
    // Three switches can each turn the winding, and two of them cancel out. With only the
    // projection inverted, isTurned is true and the winding is counterclockwise. If
    // m_UserBackfaceMode is set as well, it is clockwise again.
    const bool isTurned = m_InvertProjectionMatrix != state.isFrontFaceFlipped;
    // A forced cull mode wins over the raster state, and kCullUnknown means that none is forced.
    encoder.SetCullMode(GetCullMode(m_ForceCullMode == kCullUnknown ? raster.cullMode : m_ForceCullMode));
    encoder.SetFrontFacingWinding(isTurned != m_UserBackfaceMode ? Gpu::Winding::CounterClockwise
                                                                 : Gpu::Winding::Clockwise);
    // Near things have the greater depth.
    encoder.SetDepthBias(-(float(raster.depthBias) + m_GlobalDepthBias),
                         -(raster.slopeScaledDepthBias + m_GlobalSlopeDepthBias), 0);
    // Not all Metal devices can set this, so it is left alone where the caps lack it.
    if (GetMetalCaps().supportsDepthClipMode)
        encoder.SetDepthClipMode(raster.depthClip ? Gpu::DepthClipMode::Clip : Gpu::DepthClipMode::Clamp);
    encoder.SetTriangleFillMode(state.isWireframe ? Gpu::TriangleFillMode::Lines : Gpu::TriangleFillMode::Fill);
}

/// Binds zeros for streams that the shader reads and the draw lacks: see how pipelines describe such vertices.
void GfxDeviceMetalBase::BindMissingStreams(const MetalPipelineKey& key, uint32_t streamCount)
{
    uint32_t missing = 0; // a bit for each binding
    // Reads the layout if there is one. Draws without a declaration, such as procedural ones, ask
    // the current pipeline's vertex function for attributes instead. That relies on ApplyDrawState
    // having set state.renderPipeline, so this must follow a successful PrepareDrawPipeline.
    if (key.declaration)
    {
        const VertexChannelLayout& layout = key.declaration->GetLayout();
        constexpr uint32_t kAllChannels = (1U << kShaderChannelCount) - 1;
        // Visits the channels that the vertex program reads, lowest bit first, and clears each bit
        // in turn: 0b1010 gives channel 1, then channel 3.
        for (uint32_t channels = key.vertexProgram->GetVertexInputs().channels & kAllChannels; channels;
             channels &= channels - 1)
        {
            // There are two ways to lack data. A channel that the layout doesn't have reads from
            // the one binding kept for missing streams. A channel whose stream the draw doesn't
            // supply reads from that stream's usual binding: with a base of 10, one stream given
            // and a channel in stream 2, bit 12 is set.
            const ChannelInfo& channel = layout.channels[std::countr_zero(channels)];
            if (!channel.IsPresent() || channel.stream >= MetalPipelineKey::kMostStreams)
                missing |= 1U << GetMissingStreamBinding(key.vertexBufferBase);
            else if (channel.stream >= streamCount && key.vertexBufferBase + channel.stream < Gpu::kMaxBufferBindings)
                missing |= 1U << (key.vertexBufferBase + channel.stream);
        }
    }
    else if (!m_Context.state.renderPipeline->GetDescriptor().vertexFunction->GetAttributes().empty())
        missing = 1U << key.vertexBufferBase;

    // Several channels can share a binding, and collecting bits first means that each binding is
    // set once.
    for (; missing; missing &= missing - 1)
        m_Context.binder.SetBoundBuffer(Gpu::Stage::Vertex, uint32_t(std::countr_zero(missing)), GetMissingStream(), 0);
}

Gpu::Buffer* GfxDeviceMetalBase::GetMissingStream()
{
    constexpr uint8_t kZeros[512] = {}; // no vertex has more in one stream
    // Made when a draw first lacks a stream, then kept and shared by later draws.
    if (!m_MissingStream)
    {
        m_MissingStream = NewMetalBuffer(kZeros, sizeof(kZeros), Gpu::kStorageModeManaged);
        m_MissingStream->label = "MISSING STREAM";
    }
    return m_MissingStream;
}

/// Shaders may ask for the numbers of the draw.
void GfxDeviceMetalBase::WriteDrawCallInfo(uint32_t baseInstance, uint32_t instanceCount)
{
    // An instance count of 0 is written as 1, in line with how the draws treat it. The count is
    // the caller's, before it is multiplied for the eyes. The last two words stay zero.
    const uint32_t words[4] = {baseInstance >> 1, std::max(instanceCount, 1U)};
    m_Context.binder.SetConstantBufferData(m_Context.binder.GetDrawCallInfo(), 0, words, sizeof(words));
}

bool GfxDeviceMetalBase::LacksBuffers()
{
    // Reads the fragment program without a null test, so it may only be called after
    // PrepareDrawPipeline has found both programs.
    return m_Context.CheckRequiredBuffers(GetMetalProgram(m_Context.state.programs[kShaderFragment])->GetName());
}

// --- Draws from vertex buffers ---

void GfxDeviceMetalBase::IssueDrawRanges(const DrawSetupResult& setup, const DrawArgumentsMetal& draw,
                                         uint32_t instanceMultiplier)
{
    if (LacksBuffers())
        return;
    // Leaves before any stream is bound here, as the patch drawer gets the key and the draw's
    // arguments to work from.
    if (setup.key.isTessellated)
        return DrawTessellated(setup, draw, instanceMultiplier);

    // A null pointer here means a draw without indices. An index buffer that has no memory ends
    // the draw instead, so the two cases don't mix.
    const MetalBufferSlice* const indices = draw.indexBuffer ? &GetMetal(draw.indexBuffer)->GetSlice() : nullptr;
    if (indices && !indices->buffer)
        return;
    const MetalBufferSlice* streams[DrawArgumentsMetal::kMostStreams];
    for (uint32_t i = 0; i < draw.streamCount; ++i)
    {
        // A stream may be null and is then left unbound in the loop below. The slices are looked
        // up once, as they serve all ranges.
        streams[i] = draw.streams[i] ? &GetMetal(draw.streams[i])->GetSlice() : nullptr;
        if (streams[i] && !streams[i]->buffer)
            return; // there was no memory for it
    }
    // Done once before the loop, because which streams are missing doesn't depend on the range.
    BindMissingStreams(setup.key, draw.streamCount);

    MetalConstantBufferBinder& binder = m_Context.binder;
    Gpu::RenderCommandEncoder& encoder = *m_Context.GetRenderEncoder();
    for (const DrawBuffersRange& range : std::span(draw.ranges, draw.rangeCount))
    {
        // An empty range is skipped before it changes any binding, and it isn't counted in the
        // statistics.
        const uint32_t count = indices ? range.indexCount : range.vertexCount;
        if (count == 0)
            continue;
        // Written before BindConstantBuffers, so that the range's own numbers are among the
        // constants bound for it.
        WriteDrawCallInfo(range.baseInstance, range.instanceCount);
        // The base vertex is applied by moving each stream's offset, not by an argument of the
        // draw. With a stride of 32, a base vertex of 100 adds 3200 bytes to the slice's offset.
        // Default streams have stride 0 and so stay in place. The product is taken in 64 bits to
        // keep large offsets whole.
        for (uint32_t i = 0; i < draw.streamCount; ++i)
            if (streams[i])
                binder.SetBoundBuffer(Gpu::Stage::Vertex, setup.key.vertexBufferBase + i, streams[i]->buffer,
                                      streams[i]->offset + uint64_t(range.baseVertex) * draw.GetStride(i));
        // The order is fixed: constant buffers join the bindings first, then all bindings go to
        // the encoder, and only then may the draw be issued.
        binder.BindConstantBuffers();
        binder.ApplyBufferBindings(false, Gpu::Stage::Vertex, Gpu::Stage::Fragment);

        // A count of 0 draws one instance. With a multiplier of 2, 3 instances become 6.
        const uint32_t instances = std::max(range.instanceCount, 1U) * instanceMultiplier;
        const Gpu::PrimitiveType type = GetMetalPrimitiveType(range.topology);
        // The range's firstIndexByte is already in bytes and is added to the slice's offset as it
        // is.
        if (indices)
            encoder.DrawIndexedPrimitives(type, count, GetIndexType(draw.indexSize), indices->buffer,
                                          indices->offset + range.firstIndexByte, instances);
        else
            encoder.DrawPrimitives(type, range.firstVertex, count, instances);
        g_GfxDeviceStats.CountDraw(range.topology, count, range.vertexCount, instances, &range == draw.ranges);
    }
}

/// The overlay's lines add their light to the picture, at any depth.
void GfxDeviceMetalBase::SetPatchOverlayState()
{
    // Starts from copies of the current states, so whatever isn't changed here, such as depth
    // writing, stays as the draw had it.
    const MetalContext::State& state = m_Context.state;
    GfxBlendState blend = state.blendState ? state.blendState->sourceState : GfxBlendState();
    for (GfxBlendTarget& target : blend.targets)
    {
        // The result is source times its alpha, plus the target unchanged: 0.8 with alpha 0.5 over
        // 0.3 gives 0.7.
        target.source = target.sourceAlpha = kBlendSrcAlpha;
        target.destination = target.destinationAlpha = kBlendOne;
        target.operation = target.operationAlpha = kBlendOpAdd;
    }
    SetBlendState(CreateBlendState(blend));
    GfxDepthState depth = state.depthState ? state.depthState->sourceState : GfxDepthState();
    // The lines lie on the surface of the patches just drawn, and an ordinary depth test could
    // hide them.
    depth.depthFunc = kFuncAlways;
    SetDepthState(CreateDepthState(depth));
}

// Draws the patches up to twice. PatchWireframe::None gives the filled patches only, Lines gives
// the lines only, and Overlay gives the filled patches and then the lines over them.
void GfxDeviceMetalBase::DrawTessellated(const DrawSetupResult& setup, const DrawArgumentsMetal& draw,
                                         uint32_t instanceMultiplier)
{
    const PatchWireframe wireframe = setup.key.vertexProgram->GetTessellation().wireframe;
    if (wireframe != PatchWireframe::Lines)
        DrawPatches(setup, draw, instanceMultiplier);
    if (wireframe == PatchWireframe::None)
        return;

    // Kept so that the changes below can be undone. Later draws would otherwise inherit the
    // wireframe and the overlay's blending.
    const bool wasWireframe = GetWireframe();
    const DeviceBlendState* const blendState = m_Context.state.blendState;
    const DeviceDepthState* const depthState = m_Context.state.depthState;
    // The states have to change before PrepareDrawPipeline, which applies them to the encoder and
    // finds the pipeline for the lines.
    SetWireframe(true);
    if (wireframe == PatchWireframe::Overlay)
        SetPatchOverlayState();
    // Even if the lines can't be prepared, control goes on to the lines that restore the states,
    // so there must be no early return here.
    if (const DrawSetupResult lines = PrepareDrawPipeline(draw, draw.ranges[0].topology, false); lines.isReady)
        DrawPatches(lines, draw, instanceMultiplier);
    SetBlendState(blendState);
    SetDepthState(depthState);
    SetWireframe(wasWireframe);
}

void GfxDeviceMetalBase::DrawPatches(const DrawSetupResult& setup, const DrawArgumentsMetal& draw,
                                     uint32_t instanceMultiplier)
{
    PatchDrawerMetal drawer(*this, setup.key, draw);
    // Nothing is drawn or counted if the drawer can't get ready.
    if (!drawer.Prepare())
        return;
    for (const DrawBuffersRange& range : std::span(draw.ranges, draw.rangeCount))
    {
        const uint32_t instances = std::max(range.instanceCount, 1U) * instanceMultiplier;
        // The numbers belong to one range, so they are written anew before each Draw.
        WriteDrawCallInfo(range.baseInstance, range.instanceCount);
        drawer.Draw(range, instances);
        g_GfxDeviceStats.CountDraw(range.topology, draw.indexBuffer ? range.indexCount : range.vertexCount,
                                   range.vertexCount, instances, &range == draw.ranges);
    }
}

void GfxDeviceMetalBase::DrawBuffersWithArgs(GfxBuffer* indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                                             const uint32_t* strides, uint16_t streamCount,
                                             const DrawBuffersRange* ranges, uint32_t rangeCount,
                                             VertexDeclaration* declaration)
{
    // The first range is read below, so there has to be at least one.
    if (!declaration || rangeCount == 0)
        return;
    DrawArgumentsMetal draw(indexBuffer, indexFormat, streams, strides, streamCount, declaration);
    draw.ranges = ranges;
    draw.rangeCount = rangeCount;
    // The first range's topology chooses the pipeline for all ranges, so they should agree on it.
    if (const DrawSetupResult setup = PrepareDrawPipeline(draw, ranges[0].topology, true); setup.isReady)
    {
        DrawForEyes([&](uint32_t instanceMultiplier) { IssueDrawRanges(setup, draw, instanceMultiplier); });
        // Runs only after a draw that was ready, as the counterpart of BeforeDrawCall.
        AfterDrawCallState();
    }
}

void GfxDeviceMetalBase::DrawBuffersWithArgsByID(GfxBufferID indexBuffer, uint8_t indexFormat,
                                                 GfxBuffer* const* streams, const uint32_t* strides,
                                                 uint16_t streamCount, const DrawBuffersRange* ranges,
                                                 uint32_t rangeCount, VertexDeclaration* declaration)
{
    // An unknown id drops the draw. Passing null on would turn it into a draw without indices.
    if (GfxBufferMetal* const buffer = FindMetalBuffer(indexBuffer))
        DrawBuffersWithArgs(buffer, indexFormat, streams, strides, streamCount, ranges, rangeCount, declaration);
}

// --- Draws whose arguments are in a buffer ---

void GfxDeviceMetalBase::DrawIndirect(const DrawArgumentsMetal& draw, GfxPrimitiveType topology,
                                      GfxBufferID argumentsID, uint32_t argumentsOffset)
{
    GfxBufferMetal* const argumentBuffer = FindMetalBuffer(argumentsID);
    if (!argumentBuffer)
        return;
    const DrawSetupResult setup = PrepareDrawPipeline(draw, topology, true);
    if (!setup.isReady)
        return;
    const MetalBufferSlice& arguments = argumentBuffer->GetSlice();
    // For both eyes at once, the buffer's arguments have doubled instances already: they can't be changed here.
    const auto issue = [&](uint32_t)
    {
        if (!arguments.buffer || LacksBuffers())
            return;
        MetalConstantBufferBinder& binder = m_Context.binder;
        // The real counts are in the argument buffer, which the GPU reads later, so the shader is
        // given a base of 0 and one instance.
        WriteDrawCallInfo(0, 1);
        for (uint32_t i = 0; i < draw.streamCount; ++i)
            if (draw.streams[i])
            {
                // No base vertex is added to the offset, unlike in IssueDrawRanges: it is one of
                // the arguments that the GPU takes from the buffer.
                const MetalBufferSlice& stream = GetMetal(draw.streams[i])->GetSlice();
                binder.SetBoundBuffer(Gpu::Stage::Vertex, setup.key.vertexBufferBase + i, stream.buffer, stream.offset);
            }
        BindMissingStreams(setup.key, draw.streamCount);
        binder.BindConstantBuffers();
        binder.ApplyBufferBindings(false, Gpu::Stage::Vertex, Gpu::Stage::Fragment);
        const Gpu::PrimitiveType type = GetMetalPrimitiveType(topology);
        // Metal wants an offset from the start of the whole buffer, so the slice's own offset is
        // added to the caller's.
        const uint64_t offset = arguments.offset + argumentsOffset;
        Gpu::RenderCommandEncoder& encoder = *m_Context.GetRenderEncoder();
        // An index buffer without memory draws nothing. It doesn't fall back to a draw without
        // indices, which would read the arguments in the wrong layout.
        if (!draw.indexBuffer)
            encoder.DrawPrimitivesIndirect(type, arguments.buffer, offset);
        else if (const MetalBufferSlice& indices = GetMetal(draw.indexBuffer)->GetSlice(); indices.buffer)
            encoder.DrawIndexedPrimitivesIndirect(type, GetIndexType(draw.indexSize), indices.buffer, indices.offset,
                                                  arguments.buffer, offset);
    };
    DrawForEyes(issue);
    AfterDrawCallState();
}

void GfxDeviceMetalBase::DrawBuffersIndirect(GfxBuffer* indexBuffer, uint8_t indexFormat, GfxBuffer* const* streams,
                                             const uint32_t* strides, uint16_t streamCount,
                                             VertexDeclaration* declaration, GfxPrimitiveType topology,
                                             GfxBufferID arguments, uint32_t argumentsOffset)
{
    if (!HasIndirectDraws())
        return;
    const GpuProgramMetal* const program = GetMetalProgram(m_Context.state.programs[kShaderVertex]);
    // DrawIndirect has no branch for patches, so tessellated programs are turned away before any
    // state is prepared.
    if (program && program->IsTessellated())
    {
        LogError("Indirect rendering with tessellation is not supported on Metal.");
        return;
    }
    // Here a missing declaration drops the draw, while the procedural methods call DrawIndirect
    // directly without one.
    if (declaration)
        DrawIndirect({indexBuffer, indexFormat, streams, strides, streamCount, declaration}, topology, arguments,
                     argumentsOffset);
}

void GfxDeviceMetalBase::DrawBuffersIndirectByID(GfxBufferID indexBuffer, uint8_t indexFormat,
                                                 GfxBuffer* const* streams, const uint32_t* strides,
                                                 uint16_t streamCount, VertexDeclaration* declaration,
                                                 GfxPrimitiveType topology, GfxBufferID arguments,
                                                 uint32_t argumentsOffset)
{
    // As with direct draws, an unknown id ends the call and doesn't become a draw without indices.
    if (GfxBufferMetal* const buffer = FindMetalBuffer(indexBuffer))
        DrawBuffersIndirect(buffer, indexFormat, streams, strides, streamCount, declaration, topology, arguments,
                            argumentsOffset);
}

// --- Draws without vertex buffers ---

void GfxDeviceMetalBase::DrawProcedural(GfxPrimitiveType topology, uint32_t vertexCount, uint32_t instanceCount)
{
    // Empty arguments mean no index buffer and no streams, so the range's vertexCount decides what
    // is drawn.
    DrawProceduralRange({}, {.topology = topology, .vertexCount = vertexCount, .instanceCount = instanceCount});
}

void GfxDeviceMetalBase::DrawProceduralIndexed(GfxPrimitiveType topology, GfxBufferID indexBuffer, uint32_t indexCount,
                                               uint32_t instanceCount, uint32_t firstIndex)
{
    GfxBufferMetal* const buffer = FindMetalBuffer(indexBuffer);
    if (!buffer)
        return;
    // The size is always given as 4 or 2, so the constructor never falls back on the buffer's
    // stride, which needn't be a valid index size.
    const DrawArgumentsMetal draw(buffer, buffer->GetDesc().stride == 4 ? 4 : 2, nullptr, nullptr, 0, nullptr);
    // The first index is turned into bytes: index 6 with 2-byte indices starts at byte 12. For an
    // indexed draw, IssueDrawRanges uses vertexCount for statistics only.
    DrawProceduralRange(draw, {.topology = topology,
                               .firstIndexByte = firstIndex * draw.indexSize,
                               .indexCount = indexCount,
                               .vertexCount = indexCount,
                               .instanceCount = instanceCount});
}

// Takes the arguments by value because it completes them with the range. The copy points to the
// caller's range, which lives until this call returns, so the draw must be issued before then.
void GfxDeviceMetalBase::DrawProceduralRange(DrawArgumentsMetal draw, const DrawBuffersRange& range)
{
    draw.ranges = &range;
    draw.rangeCount = 1;
    if (const DrawSetupResult setup = PrepareDrawPipeline(draw, range.topology, true); setup.isReady)
    {
        DrawForEyes([&](uint32_t instanceMultiplier) { IssueDrawRanges(setup, draw, instanceMultiplier); });
        AfterDrawCallState();
    }
}

void GfxDeviceMetalBase::DrawProceduralIndirect(GfxPrimitiveType topology, GfxBufferID arguments, uint32_t offset)
{
    // Without an index buffer, DrawIndirect takes its branch for plain vertices, and any vertex
    // attributes read zeros from the missing stream.
    if (HasIndirectDraws())
        DrawIndirect({}, topology, arguments, offset);
}

void GfxDeviceMetalBase::DrawProceduralIndexedIndirect(GfxPrimitiveType topology, GfxBufferID indexBuffer,
                                                       GfxBufferID arguments, uint32_t offset)
{
    // Support is checked first, so the buffer isn't even looked up where indirect draws don't
    // exist.
    GfxBufferMetal* const buffer = HasIndirectDraws() ? FindMetalBuffer(indexBuffer) : nullptr;
    // The index size of 0 makes the constructor take the buffer's stride: a stride of 2 gives
    // 16-bit indices, 4 gives 32-bit ones.
    if (buffer)
        DrawIndirect({buffer, 0, nullptr, nullptr, 0, nullptr}, topology, arguments, offset);
}
