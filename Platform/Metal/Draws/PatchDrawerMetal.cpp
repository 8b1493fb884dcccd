/*
 * Runs one or two compute kernels that fill buffers with control points, patch data and
 * tessellation factors, then has the render encoder draw patches from them. Prepare must succeed
 * before Draw: it settles the vertex streams' binding, gets the compute encoder and the pipelines,
 * and sets up the fences between the two encoders. Draw counts the patches, binds the inputs and
 * goes on with the path for split kernels or for a single one. Both paths allocate the outputs,
 * bind them for the kernels and the vertex stage, dispatch, and end in IssuePatches.
 */
#include "Platform/Metal/Draws/PatchDrawerMetal.h"

#include "Platform/Metal/Draws/MetalDrawCaches.h"
#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Platform/Metal/Programs/RenderPipelines.h"
#include "Platform/Metal/Resources/GfxBufferMetal.h"
#include "Platform/Metal/Resources/MetalHeapManager.h"
#include "Platform/Metal/Resources/ScratchBufferAllocator.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <cstring>

namespace
{
constexpr uint32_t kVertexThreads = 32; // of a threadgroup
constexpr uint32_t kMostThreads = 1024; // that any GPU has in one

// Programs with two kernels have fixed bindings: see RenderPipelines.h for those that the vertex stage shares.
constexpr uint32_t kSplitVertexBinding = 20;
// Binding 25, between this one and the streams, is for the indices, which BindVertices puts right
// before the first stream.
constexpr uint32_t kSplitParameterBinding = 24;
constexpr uint32_t kSplitStreamBinding = 26;

uint64_t GetTessellationFactorBytes(Gpu::PatchType type)
{
    return type == Gpu::PatchType::Quad ? kQuadFactorBytes : kTriangleFactorBytes;
}
} // namespace

// The key and the draw are kept as references, so both must outlive the drawer, and the key needs
// a vertex program. Headers before version 2 don't give the kernels' buffer count, so it is
// derived here. Patches per group are at least 1 because the draws divide by them.
PatchDrawerMetal::PatchDrawerMetal(GfxDeviceMetalBase& device, const MetalPipelineKey& key,
                                   const DrawArgumentsMetal& draw)
    : m_Device(device)
    , m_Key(key)
    , m_Draw(draw)
    , m_Program(*key.vertexProgram)
    , m_Tessellation(m_Program.GetTessellation())
    , m_IsSplit(m_Program.HasFlag(kProgramFlagSplitHullKernels))
    , m_KernelBufferCount(m_Program.GetHeader().version >= 2 ? m_Program.GetHeader().kernelBufferCount
                          : m_IsSplit                        ? 0
                                                             : key.vertexBufferBase)
    , m_PatchesPerGroup(std::max(m_Program.GetHeader().patchesPerThreadgroup, 1U))
{
}

Gpu::ComputePipelineState* PatchDrawerMetal::GetStageInputPipeline(Gpu::Function* function, uint32_t threadCount) const
{
    StageInputPipelineKey key;
    key.function = function;
    key.programNumber = m_Program.GetNumber();
    key.threadCount = uint16_t(threadCount);
    // The second of two split kernels reads buffers instead of vertices. With these fields left at
    // their defaults, draws with different declarations, strides or indices share its pipeline.
    if (function != m_Tessellation.patchKernel || !m_IsSplit)
    {
        key.vertexProgram = &m_Program;
        key.declaration = m_Draw.declaration;
        key.indexSize = uint8_t(m_Draw.indexBuffer ? m_Draw.indexSize : 0);
        key.firstBinding = uint8_t(m_FirstStream);
        std::copy(std::begin(m_Key.strides), std::end(m_Key.strides), key.strides);
    }
    return GetMainMetalDevice()->GetDrawCaches().stageInputPipelines.GetOrCreate(key, &CreateStageInputPipeline);
}

bool PatchDrawerMetal::Prepare()
{
    const uint32_t controlPoints = m_Tessellation.controlPointCount;
    // Draw divides by the control points of a patch, so zero has to stop here. The product is
    // taken in 64 bits so that it can't wrap: 32 patches of 32 points make 1024 threads and pass,
    // 33 don't.
    if (!m_Tessellation.patchKernel || controlPoints == 0 ||
        (m_IsSplit && (!m_Tessellation.prePatchVertexKernel || m_Program.GetHeader().controlPointsPerPatch == 0)) ||
        uint64_t(m_PatchesPerGroup) * controlPoints > kMostThreads)
        return false;
    // Control points, the patches' data if there are any, factors, parameters, indices
    const uint32_t outputCount = (m_Tessellation.controlPointStride != 0) + (m_Tessellation.patchStride != 0);
    // With 3 kernel buffers, both outputs and indices, a single kernel has control points at 3,
    // patch data at 4, factors at 5, parameters at 6, indices at 7 and streams from 8.
    // DrawWithSingleKernel counts up in the same order, so the two must change together.
    m_FirstStream =
        m_IsSplit ? kSplitStreamBinding : m_KernelBufferCount + outputCount + 2 + (m_Draw.indexBuffer != nullptr);
    if (m_FirstStream >= Gpu::kMaxBufferBindings)
        return false;

    MetalContext& context = m_Device.GetContext();
    m_Compute = context.GetComputeEncoder();
    context.state.computeProgram = nullptr; // the encoder gets others
    if (m_IsSplit)
    {
        m_VertexPipeline = GetStageInputPipeline(m_Tessellation.prePatchVertexKernel, kVertexThreads);
        m_PatchPipeline = GetStageInputPipeline(m_Tessellation.patchKernel, m_PatchesPerGroup * controlPoints);
    }
    else
        m_VertexPipeline = GetStageInputPipeline(m_Tessellation.patchKernel, m_PatchesPerGroup * controlPoints);
    if (!m_VertexPipeline || (m_IsSplit && !m_PatchPipeline))
        return false;
    PrepareFences();
    return true;
}

/// The kernels write buffers that the vertex stage of the open pass reads, and that the previous pass may still read.
void PatchDrawerMetal::PrepareFences()
{
    MetalFencePair* const fences = m_Device.GetContext().GetTessellationFences();
    if (!fences)
        return;
    // Taking the fence out of the pair lets later draws find none, so that they don't wait for it
    // again.
    if (const Gpu::Ref<Gpu::Fence> previous = std::exchange(fences->previous, {}))
        m_Compute->WaitForFence(previous);
    if (fences->current)
        return;
    AdvanceFencePair(*fences);
    if (!fences->current)
        return;
    fences->current->label = core::Format("[%d]TessFence", int(GetCurrentFrame().value)).c_str();
    m_Device.GetContext().GetRenderEncoder()->WaitForFence(fences->current, Gpu::kRenderStageVertex);
}

// --- Memory ---

MetalBufferSlice PatchDrawerMetal::AllocateTransient(uint64_t size) const
{
    if (size == 0)
        return {};
    size = RoundUpToGpuAlignment(size);
    GfxDeviceMetal& device = *GetMainMetalDevice();
    const MetalCaps& caps = GetMetalCaps();
    const bool isAliasable = !AreNativeGraphicsJobsActive() || caps.isNvidiaGpu;
    // A heap is tried first. Without heap support, or when the heap gives no buffer, private
    // scratch memory serves instead.
    if (caps.supportsHeaps)
        if (Gpu::Ref<Gpu::Buffer> buffer =
                device.GetHeaps().AllocateHeapBuffer(size, Gpu::kStorageModePrivate, isAliasable))
            return {buffer, 0, size};
    return device.GetPrivateScratch().AllocateScratch(size);
}

// The meaning of the two numbers depends on the kernel: split ones get control points per patch
// and the total of patches, a single one gets the patches of one instance and then the control
// points.
MetalBufferSlice PatchDrawerMetal::WriteParameters(uint32_t first, uint32_t second) const
{
    const uint32_t words[] = {first, second};
    MetalBufferSlice slice = GetMainMetalDevice()->GetScratch().AllocateScratch(kGpuAlignment);
    if (!slice.buffer)
        return slice;
    memcpy(slice.GetContents(), words, sizeof(words));
    slice.DidModifyRange(0, sizeof(words));
    return slice;
}

// --- Draws ---

static void Bind(MetalConstantBufferBinder& binder, Gpu::Stage stage, uint32_t index, const MetalBufferSlice& slice)
{
    binder.SetBoundBuffer(stage, index, slice.buffer, slice.offset);
}

// The start of the draw goes into the buffer offsets, since the stage-in region begins at x = 0.
// Vertex 100 at a stride of 32 bytes adds 3200 to the stream's offset.
void PatchDrawerMetal::BindVertices(const DrawBuffersRange& range)
{
    MetalConstantBufferBinder& binder = m_Device.GetContext().binder;
    if (m_Draw.indexBuffer)
    {
        const MetalBufferSlice& indices = GetMetal(m_Draw.indexBuffer)->GetSlice();
        binder.SetBoundBuffer(Gpu::Stage::Compute, m_FirstStream - 1, indices.buffer,
                              indices.offset + range.firstIndexByte);
    }
    // An indexed draw starts at firstIndexByte, so firstVertex must not move the streams as well.
    const uint64_t firstVertex = uint64_t(range.baseVertex) + (m_Draw.indexBuffer ? 0 : range.firstVertex);
    for (uint32_t i = 0; i < m_Draw.streamCount; ++i)
        if (m_Draw.streams[i])
        {
            const MetalBufferSlice& stream = GetMetal(m_Draw.streams[i])->GetSlice();
            binder.SetBoundBuffer(Gpu::Stage::Compute, m_FirstStream + i, stream.buffer,
                                  stream.offset + firstVertex * m_Draw.GetStride(i));
        }
    // Without a declaration, the pipeline still reads attributes from the first stream, so a
    // buffer has to be there.
    if (m_Draw.streamCount == 0)
        binder.SetBoundBuffer(Gpu::Stage::Compute, m_FirstStream, m_Device.GetMissingStream(), 0);
}

void PatchDrawerMetal::Draw(const DrawBuffersRange& range, uint32_t instanceCount)
{
    const uint32_t controlPoints =
        m_IsSplit ? m_Program.GetHeader().controlPointsPerPatch : m_Tessellation.controlPointCount;
    // The division drops a rest that fills no patch: 10 vertices with 3 control points make 3
    // patches of 9 vertices, and 2 instances bring the total to 6.
    const uint32_t patches = (m_Draw.indexBuffer ? range.indexCount : range.vertexCount) / controlPoints;
    const Counts counts = {patches * controlPoints, patches, patches * instanceCount};
    if (counts.total == 0)
        return;
    MetalContext& context = m_Device.GetContext();
    context.binder.BindComputeConstantBuffers(m_KernelBufferCount);
    BindVertices(range);
    m_Device.GetTextureBindings().ApplyComputeTextureBindings(*m_Compute, Gpu::Stage::Vertex);
    const uint32_t baseInstance = range.baseInstance >> 1;
    // Vertices lie along x and instances along y, as the step functions in DescribeStageInput
    // expect.
    m_Compute->SetStageInRegion({{0, baseInstance, 0}, {counts.vertices, instanceCount, 1}});
    if (m_IsSplit)
        DrawWithSplitKernels(counts, instanceCount);
    else
        DrawWithSingleKernel(counts, instanceCount);
}

// The first kernel writes vertices to an intermediate buffer, from which the second makes patches.
// The first is dispatched with a row of groups for each instance, the second with one row for the
// patches of all instances.
void PatchDrawerMetal::DrawWithSplitKernels(const Counts& counts, uint32_t instanceCount)
{
    // The second kernel runs in whole groups, so its outputs need room for the last one to be
    // full: 6 patches at 4 per group take 2 groups and memory for 8.
    const uint32_t groups = DivideUp(counts.total, m_PatchesPerGroup);
    const uint64_t paddedTotal = uint64_t(groups) * m_PatchesPerGroup;
    const MetalProgramHeader& header = m_Program.GetHeader();
    const uint64_t factorBytes = GetTessellationFactorBytes(m_Tessellation.patchType);
    const MetalBufferSlice vertices =
        AllocateTransient(uint64_t(header.controlPointBytes) * header.controlPointsPerPatch * counts.total);
    const MetalBufferSlice controlPoints =
        AllocateTransient(m_Tessellation.controlPointStride * paddedTotal * m_Tessellation.controlPointCount);
    const MetalBufferSlice patches = AllocateTransient(m_Tessellation.patchStride * paddedTotal);
    const MetalBufferSlice factors = AllocateTransient(paddedTotal * factorBytes);
    // The total isn't 0 here, so a missing factor buffer means that the allocation failed. Control
    // points and patch data may lack one just because their stride is 0.
    if (!factors.buffer)
        return;

    MetalConstantBufferBinder& binder = m_Device.GetContext().binder;
    Bind(binder, Gpu::Stage::Compute, kSplitVertexBinding, vertices);
    Bind(binder, Gpu::Stage::Compute, kSplitParameterBinding,
         WriteParameters(header.controlPointsPerPatch, counts.total));
    for (const Gpu::Stage stage : {Gpu::Stage::Compute, Gpu::Stage::Vertex})
    {
        Bind(binder, stage, kSplitControlPointBinding, controlPoints);
        Bind(binder, stage, kSplitPatchBinding, patches);
        Bind(binder, stage, kSplitFactorBinding, factors);
    }
    binder.ApplyBufferBindings(false, Gpu::Stage::Compute, Gpu::Stage::Fragment);

    m_Compute->SetComputePipelineState(m_VertexPipeline);
    m_Compute->DispatchThreadgroups({DivideUp(counts.vertices, kVertexThreads), instanceCount, 1},
                                    {kVertexThreads, 1, 1});
    // The second dispatch reads what the first writes to this buffer within the same encoder,
    // hence the barrier between them.
    if (vertices.buffer && GetMetalCaps().systemVersionLevel >= kMetalSystem10_14)
    {
        Gpu::Resource* const written = vertices.buffer;
        m_Compute->MemoryBarrier({&written, 1});
    }
    m_Compute->SetComputePipelineState(m_PatchPipeline);
    m_Compute->DispatchThreadgroups({groups, 1, 1}, {m_PatchesPerGroup * m_Tessellation.controlPointCount, 1, 1});
    IssuePatches(factors, counts.total);
}

void PatchDrawerMetal::DrawWithSingleKernel(const Counts& counts, uint32_t instanceCount)
{
    const uint32_t controlPointCount = m_Tessellation.controlPointCount;
    const MetalBufferSlice outputs[] = {
        AllocateTransient(uint64_t(m_Tessellation.controlPointStride) * counts.total * controlPointCount),
        AllocateTransient(uint64_t(m_Tessellation.patchStride) * counts.total),
        AllocateTransient(counts.total * GetTessellationFactorBytes(m_Tessellation.patchType))};
    const MetalBufferSlice& factors = outputs[2];
    if (!factors.buffer)
        return;

    MetalConstantBufferBinder& binder = m_Device.GetContext().binder;
    // Outputs without a buffer take no binding, and later ones move up. With 3 kernel buffers, a
    // vertex base of 2 and no patch data, the factors are at 4 for the kernel and at 3 for the
    // vertex stage, and the parameters follow at 5.
    uint32_t kernelBinding = m_KernelBufferCount, vertexBinding = m_Key.vertexBufferBase;
    for (const MetalBufferSlice& output : outputs)
        if (output.buffer)
        {
            Bind(binder, Gpu::Stage::Compute, kernelBinding++, output);
            Bind(binder, Gpu::Stage::Vertex, vertexBinding++, output);
        }
    Bind(binder, Gpu::Stage::Compute, kernelBinding, WriteParameters(counts.patches, controlPointCount));
    binder.ApplyBufferBindings(false, Gpu::Stage::Compute, Gpu::Stage::Fragment);

    m_Compute->SetComputePipelineState(m_VertexPipeline);
    m_Compute->DispatchThreadgroups({DivideUp(counts.patches, m_PatchesPerGroup), instanceCount, 1},
                                    {m_PatchesPerGroup * controlPointCount, 1, 1});
    IssuePatches(factors, counts.total);
}

// The count already includes the instances, so one draw without instancing does it: 3 patches in 2
// instances are drawn as 6, with an instance stride of 0 for the factors.
void PatchDrawerMetal::IssuePatches(const MetalBufferSlice& factors, uint32_t count)
{
    Gpu::RenderCommandEncoder& encoder = *m_Device.GetContext().GetRenderEncoder();
    encoder.SetTessellationFactorBuffer(factors.buffer, factors.offset, 0);
    encoder.SetTessellationFactorScale(1);
    encoder.DrawPatches(m_Tessellation.controlPointCount, 0, count);
}
