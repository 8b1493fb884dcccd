/*
 * Runs the compute kernels that copy, clear and sort the buffers of effects and make arguments for
 * draws. The kernels are looked up once and their indices kept; the operations hand them to
 * Dispatch, which records into the current commands or calls the shader at once. Large counts are
 * spread over rows of groups or cut into parts, because devices limit the groups in each
 * dimension. ScheduleSort only plans a sort, as passes in a task list; ExecuteSortPass records
 * each of them when the list runs, and needs commands to be set by then.
 */
#include "Modules/VFX/Gpu/VFXBufferOperations.h"

#include "Modules/VFX/Gpu/VFXIndirectArgsBuilder.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <tuple>

namespace
{
// AutoSample measures the recording on the processor. The begin and end samples that some
// operations add to the commands enclose the work itself.
ProfilerMarker s_FillIndirectRenderArgs("VFX.FillIndirectRenderArgs", kProfilerVFX, kMarkerGpu);
ProfilerMarker s_CopyBuffer("VFX.CopyBuffer", kProfilerVFX, kMarkerGpu);
ProfilerMarker s_InitializeDeadList("VFX.InitializeDeadListBuffer", kProfilerVFX, kMarkerGpu);
ProfilerMarker s_ZeroInitialize("VFX.ZeroInitializeBuffer", kProfilerVFX, kMarkerGpu);
ProfilerMarker s_InitializeBounds("VFX.InitializeBoundsBuffer", kProfilerVFX, kMarkerGpu);
ProfilerMarker s_SortBuffer("VFX.SortBuffer", kProfilerVFX, kMarkerGpu);
ProfilerMarker s_CopyIndirectCount("VFX.CopyIndirectCount", kProfilerVFX, kMarkerGpu);

// The compute shaders know their parameters by these names, so a change here needs the same change
// there.
const FastPropertyName s_MaxNb("maxNb");
const FastPropertyName s_Offset("offset");
const FastPropertyName s_InputCpuBuffer("inputCpuBuffer");
const FastPropertyName s_InputGpuBuffer("inputGpuBuffer");
const FastPropertyName s_OutputIndirectArgs("outputIndirectArgs");
const FastPropertyName s_DstStructBuffer("dstStructBuffer");
const FastPropertyName s_SrcStructBufferUint("srcStructBufferUint");
const FastPropertyName s_SrcStructBufferKvp("srcStructBufferKvp");
const FastPropertyName s_DstBuffer("dstBuffer");
const FastPropertyName s_DstOffset("dstOffset");
const FastPropertyName s_SrcBuffer("srcBuffer");
const FastPropertyName s_SrcOffset("srcOffset");
const FastPropertyName s_Size("size");
const FastPropertyName s_InputSequence("inputSequence");
const FastPropertyName s_SortedSequence("sortedSequence");
const FastPropertyName s_ElementCount("elementCount");
const FastPropertyName s_SubArraySize("subArraySize");
const FastPropertyName s_InstanceOffset("instanceOffset");
const FastPropertyName s_TotalInstanceCount("totalInstanceCount");
const FastPropertyName s_DispatchWidth("dispatchWidth");

constexpr uint32_t kMostGroups = 65535; // the limit of devices in each dimension
constexpr uint32_t kWord = sizeof(uint32_t);

/// The number of elements that one thread group sorts.
uint32_t GetSortBlockSize()
{
    // A pair of key and index takes 8 bytes, so a block of 4096 pairs fills 32768 bytes of shared
    // memory. With less, a group sorts 2048.
    return GetGraphicsCaps().m_MaxComputeSharedMemory >= 32768 ? 4096 : 2048;
}

std::pair<uint32_t, uint32_t> ComputeWholeDispatchSize(uint32_t count, uint32_t threadsPerGroup)
{
    auto [x, y] = ComputeDispatchSize(count, threadsPerGroup);
    // Rounding down the columns leaves out fewer groups than there are rows, so one more column
    // covers them all. 65535 groups come as 32767 by 2, which is one too few, and become 32768 by
    // 2.
    x += uint64_t(x) * y * threadsPerGroup < count;
    return {x, y};
}
} // namespace

std::pair<uint32_t, uint32_t> ComputeDispatchSize(uint32_t count, uint32_t threadsPerGroup)
{
    const uint32_t groups = uint32_t(DivideUp(uint64_t(count), threadsPerGroup));
    // The extra row keeps the columns at 65534 or less, which leaves room for the one that
    // ComputeWholeDispatchSize may add. A count of 0 gives 0 by 1.
    const uint32_t y = groups / kMostGroups + 1;
    return {groups / y, y};
}

std::pair<uint32_t, uint32_t> ComputeWholeDispatchSize(uint32_t count)
{
    return ComputeWholeDispatchSize(count, kVFXThreadsPerGroup);
}

/// Sets what a kernel needs, and runs it: as one of the commands, or at once if there is no command buffer.
class VFXBufferOperations::Dispatch
{
public:
    // Recording needs just the ID of the shader; the object itself is fetched only to run at once.
    // If there is none then, Set and Run do nothing.
    Dispatch(RenderingCommandBuffer* commands, const PPtr<ComputeShader>& shader, int32_t kernel)
        : m_Commands(commands)
        , m_ShaderID(shader.GetInstanceID())
        , m_Shader(commands ? nullptr : shader)
        , m_Kernel(kernel)
    {
    }

    Dispatch& Set(FastPropertyName name, uint32_t value)
    {
        if (m_Commands)
            m_Commands->AddSetComputeParam(m_ShaderID, name, ComputeValue::kInt, &value, sizeof(value));
        else if (m_Shader)
            m_Shader->SetInt(name, int32_t(value));
        return *this;
    }
    Dispatch& Set(FastPropertyName name, const GraphicsBuffer& buffer)
    {
        if (m_Commands)
            m_Commands->AddSetComputeBufferParam(m_ShaderID, m_Kernel, name, buffer.GetBufferID());
        else if (m_Shader)
            m_Shader->SetBuffer(m_Kernel, name, buffer.GetBufferID());
        return *this;
    }
    void Run(uint32_t x, uint32_t y, uint32_t z = 1)
    {
        if (m_Commands)
            m_Commands->AddDispatchCompute(m_ShaderID, m_Kernel, int32_t(x), int32_t(y), int32_t(z));
        else if (m_Shader)
            m_Shader->Dispatch(m_Kernel, int32_t(x), int32_t(y), int32_t(z));
    }
    /// A thread for each of `count` elements.
    void RunFor(uint32_t count)
    {
        // 70 elements take 2 groups and so 128 threads, which is why the kernel gets the true
        // count along with the columns.
        const auto [x, y] = ComputeWholeDispatchSize(count);
        Set(s_Size, count).Set(s_DispatchWidth, x).Run(x, y);
    }

private:
    RenderingCommandBuffer* const m_Commands;
    const int32_t m_ShaderID;
    ComputeShader* const m_Shader;
    const int32_t m_Kernel;
};

// --- Kernels ---

bool VFXBufferOperations::InitializeKernels()
{
    // A failed lookup is kept too: shaders that turn up later count only after InvalidateKernels.
    if (m_State != kNotLookedUp)
        return m_State == kReady;
    const uint32_t groupSize = GetGraphicsCaps().m_MaxComputeWorkGroupSize;
    // Chooses the variant with smaller groups when the device doesn't allow as many threads in a
    // group as the first one needs.
    const auto choose = [&](uint32_t threads, const char* name, const char* nameForSmallGroups)
    { return groupSize >= threads ? name : nameForSmallGroups; };
    const char* const prePass = GetSortBlockSize() == 4096 ? choose(1024, "BitonicPrePass", "BitonicPrePass4096_128")
                                                           : "BitonicPrePass2048_128";
    // The order must be that of the enum Kernel, because the loop stores each index at the
    // position of its row.
    const struct
    {
        const PPtr<ComputeShader>& shader;
        const char* name;
    } kernels[kKernelCount] = {{indirectShader, "CSVFXIndirectArgs"},
                               {copyBufferShader, "CSVFXCopyBuffer"},
                               {copyBufferShader, "CSVFXCopyStructBuffer"},
                               {sortShader, "BitonicSort128"},
                               {sortShader, choose(256, "BitonicSort1024", "BitonicSort1024_128")},
                               {sortShader, choose(512, "BitonicSort2048", "BitonicSort2048_128")},
                               {sortShader, choose(1024, "BitonicSort4096", "BitonicSort4096_128")},
                               {sortShader, prePass},
                               {sortShader, "MergePass"},
                               {sortShader, "MergeFinalPass"},
                               {copyBufferShader, "CSVFXBatchCopyCountUint"},
                               {copyBufferShader, "CSVFXBatchCopyCountKvp"},
                               {copyBufferShader, "CSVFXInitDeadListBuffer"},
                               {copyBufferShader, "CSVFXZeroInitBuffer"},
                               {copyBufferShader, "CSVFXInitBoundsBuffer"}};
    // Stays so unless a required kernel is missing. A missing optional one just keeps its -1; dead
    // lists and zeros are then written by the processor.
    m_State = kReady;
    for (int i = 0; i < kKernelCount; ++i)
    {
        const FastPropertyName name(kernels[i].name);
        const ComputeShader* shader = kernels[i].shader;
        m_Kernels[i] = shader && shader->HasKernel(name) ? shader->FindKernel(name) : -1;
        if (m_Kernels[i] == -1 && i < kFirstOptionalKernel)
            m_State = kMissing;
    }
    return m_State == kReady;
}

void VFXBufferOperations::InvalidateKernels()
{
    m_State = kNotLookedUp;
}

// --- Copies ---

void VFXBufferOperations::CopyBuffer(const GraphicsBuffer& destination, uint32_t destinationOffset,
                                     const GraphicsBuffer& source, uint32_t sourceOffset, uint32_t count,
                                     bool structured)
{
    if (!InitializeKernels())
        return;
    const ProfilerMarker::AutoSample sample(s_CopyBuffer);
    constexpr uint32_t kMostAtOnce = kMostGroups * kVFXThreadsPerGroup; // the kernel knows no rows
    while (count != 0)
    {
        // One row of groups covers 65535 * 64 = 4194240 elements, so 5000000 are copied as 4194240
        // and then 805760. A count of 0 dispatches nothing.
        const uint32_t part = std::min(count, kMostAtOnce);
        Dispatch(m_Commands, copyBufferShader, m_Kernels[structured ? kCopyStruct : kCopy])
            .Set(s_DstOffset, destinationOffset)
            .Set(s_SrcOffset, sourceOffset)
            .Set(s_Size, part)
            .Set(structured ? s_DstStructBuffer : s_DstBuffer, destination)
            .Set(structured ? s_SrcStructBufferUint : s_SrcBuffer, source)
            .Run(DivideUp(part, kVFXThreadsPerGroup), 1);
        count -= part;
        destinationOffset += part;
        sourceOffset += part;
    }
}

void VFXBufferOperations::CopyIndirectCount(const GraphicsBuffer& source, const GraphicsBuffer& destination,
                                            uint32_t destinationOffset, bool keyValue, uint32_t count)
{
    const ProfilerMarker::AutoSample sample(s_CopyIndirectCount);
    // The caller must have set commands and looked up the kernels before.
    m_Commands->AddBeginSample(s_CopyIndirectCount);
    Dispatch(m_Commands, copyBufferShader, m_Kernels[keyValue ? kCopyCountKeyValue : kCopyCountUint])
        .Set(s_DstOffset, destinationOffset)
        .Set(keyValue ? s_SrcStructBufferKvp : s_SrcStructBufferUint, source)
        .Set(s_DstBuffer, destination)
        .RunFor(count);
    m_Commands->AddEndSample(s_CopyIndirectCount);
}

void VFXBufferOperations::FillIndirectRenderArgs(const VFXIndirectArgsBuilder& builder)
{
    if (!builder.GetCPUInput() || !builder.GetGPUInput() || !builder.GetArguments())
        return;
    const ProfilerMarker::AutoSample sample(s_FillIndirectRenderArgs);
    m_Commands->AddBeginSample(s_FillIndirectRenderArgs);
    for (uint32_t first = 0; first < builder.GetTotalCount(); first += kMostGroups * kVFXThreadsPerGroup)
    {
        // "maxNb" is the end of a part, not its length: of 5000000 entries, the second part has
        // the offset 4194240 and the end 5000000.
        const uint32_t count = std::min(builder.GetTotalCount() - first, kMostGroups * kVFXThreadsPerGroup);
        Dispatch(m_Commands, indirectShader, m_Kernels[kIndirectArgs])
            .Set(s_MaxNb, first + count)
            .Set(s_Offset, first)
            .Set(s_InputCpuBuffer, *builder.GetCPUInput())
            .Set(s_InputGpuBuffer, *builder.GetGPUInput())
            .Set(s_OutputIndirectArgs, *builder.GetArguments())
            .Run(DivideUp(count, kVFXThreadsPerGroup), 1);
    }
    m_Commands->AddEndSample(s_FillIndirectRenderArgs);
}

// --- First contents ---

void VFXBufferOperations::InitializeDeadListBuffer(GraphicsBuffer& buffer, uint32_t count, uint32_t offset,
                                                   bool forceCPU)
{
    // This comes before the choice between device and processor, so not even `forceCPU` fills the
    // list while a required kernel is missing.
    if (!InitializeKernels())
        return;
    const ProfilerMarker::AutoSample sample(s_InitializeDeadList);
    if (!forceCPU && m_Kernels[kInitDeadList] != -1 && count > kVFXThreadsPerGroup)
    {
        // Null instead of m_Commands makes the kernel run at once, even while other operations are
        // being recorded.
        Dispatch(nullptr, copyBufferShader, m_Kernels[kInitDeadList])
            .Set(s_DstOffset, offset)
            .Set(s_DstStructBuffer, buffer)
            .RunFor(count);
        return;
    }
    dynamic_array<uint32_t> indices(count, kMemTempAlloc);
    // A count of 3 gives 2, 1, 0.
    for (uint32_t i = 0; i < count; ++i)
        indices[i] = count - 1 - i;
    // SetData takes bytes, while the count and offset here are in elements.
    buffer.SetData(indices.data(), count * kWord, offset * kWord);
}

void VFXBufferOperations::ZeroInitializeBuffer(GraphicsBuffer& buffer, uint32_t count, uint32_t offset, bool forceCPU,
                                               bool useCommands)
{
    if (!InitializeKernels())
        return;
    const ProfilerMarker::AutoSample sample(s_ZeroInitialize);
    // If no commands are set, `useCommands` has no effect and the zeros are written at once.
    RenderingCommandBuffer* const commands = useCommands ? m_Commands : nullptr;
    if (commands)
        commands->AddBeginSample(s_ZeroInitialize);
    // Up to 64 elements would need only a single group, so the processor supplies these zeros.
    // They still go through the commands if there are any, which keeps their place among the other
    // recorded operations.
    if (forceCPU || m_Kernels[kZeroInit] == -1 || count <= kVFXThreadsPerGroup)
    {
        const dynamic_array<uint32_t> zeros(count, kMemTempAlloc);
        if (commands)
            commands->AddSetGraphicsBufferData(buffer.GetBufferID(), zeros.data(), count * kWord, offset * kWord);
        else
            buffer.SetData(zeros.data(), count * kWord, offset * kWord);
    }
    else
        Dispatch(commands, copyBufferShader, m_Kernels[kZeroInit])
            .Set(s_DstOffset, offset)
            .Set(s_DstBuffer, buffer)
            .RunFor(count);
    if (commands)
        commands->AddEndSample(s_ZeroInitialize);
}

void VFXBufferOperations::InitializeBoundsBuffer(const GraphicsBuffer& buffer, uint32_t count)
{
    if (!InitializeKernels())
        return;
    const ProfilerMarker::AutoSample sample(s_InitializeBounds);
    Dispatch(nullptr, copyBufferShader, m_Kernels[kInitBounds]).Set(s_DstStructBuffer, buffer).RunFor(count);
}

// --- Sorting ---

static void ExecuteSortPass(const VFXSortPass& pass)
{
    GetVFXManager()->GetBufferOperations().ExecuteSortPass(pass);
}

// Gives the passes the keys from `key` on and runs nothing yet. Since any thread may call it, it
// only reads the kernel table and never looks kernels up. It returns 0 if there is nothing to sort
// or the kernels aren't ready. The passes point to the buffers of the request, which must
// therefore live until the list has run.
uint32_t VFXBufferOperations::ScheduleSort(VFXTaskCommandList& list, uint32_t key, const VFXSortRequest& request,
                                           const VFXBatch* batch) const
{
    const uint32_t elementCount = request.elementCount;
    if (elementCount == 0 || request.instanceCount == 0 || !AreKernelsReady())
        return 0;
    const uint32_t blockSize = GetSortBlockSize();
    const bool isOneBlock = elementCount <= blockSize;
    // Used only if all elements fit into one block. With blocks of 2048, kSort4096 is therefore
    // never run.
    const Kernel sort = elementCount <= 128    ? kSort128
                        : elementCount <= 1024 ? kSort1024
                        : elementCount <= 2048 ? kSort2048
                                               : kSort4096;

    // First sorts each block by itself. Each further pass sorts blocks of twice the size, to and fro between two
    // buffers.
    const auto [blockColumns, blockRows] = ComputeWholeDispatchSize(elementCount, blockSize);
    // A single block is sorted straight into the output and needs no other pass. Otherwise the
    // sorted blocks go to the scratch buffer, to be merged from there.
    VFXSortPass pass = {.input = &request.input,
                        .output = isOneBlock ? &request.output : &request.scratch,
                        .kernel = uint32_t(m_Kernels[isOneBlock ? sort : kSortPrePass]),
                        .x = blockColumns,
                        .y = blockRows,
                        .elementCount = elementCount,
                        .instanceCount = request.instanceCount,
                        .totalInstanceCount = request.totalInstanceCount,
                        .instanceOffset = request.instanceOffset,
                        .subArraySize = VFXSortPass::kNoSubArray};
    list.Add<&::ExecuteSortPass>(key, pass, batch);
    uint32_t passCount = 1;
    // A merge has groups of 64 threads, while a group of the first pass takes a whole block. With
    // blocks of 4096, 5000 elements need 2 groups in the first pass and 79 in a merge.
    std::tie(pass.x, pass.y) = ComputeWholeDispatchSize(elementCount);
    // With blocks of 4096, 10000 elements take 3 passes: sorting from input to scratch, merging
    // runs of 4096 from scratch back to input, and merging runs of 8192 from input to output.
    // `sorted` has 64 bits because in 32 it would wrap to 0 for counts above 2^31, and the loop
    // would never end.
    for (uint64_t sorted = blockSize; sorted < elementCount; sorted *= 2, ++passCount)
    {
        const bool isLast = sorted * 2 >= elementCount;
        const GraphicsBuffer* const last = pass.output;
        // What was read last may now be overwritten. This has to be taken before the next line
        // replaces pass.input.
        pass.output = isLast ? &request.output : pass.input;
        pass.input = last;
        pass.kernel = uint32_t(m_Kernels[isLast ? kFinalMergePass : kMergePass]);
        pass.subArraySize = uint32_t(sorted);
        list.Add<&::ExecuteSortPass>(key + passCount, pass, batch);
    }
    return passCount;
}

void VFXBufferOperations::ExecuteSortPass(const VFXSortPass& pass)
{
    const ProfilerMarker::AutoSample sample(s_SortBuffer);
    m_Commands->AddBeginSample(s_SortBuffer);
    Dispatch dispatch(m_Commands, sortShader, int32_t(pass.kernel));
    dispatch.Set(s_DispatchWidth, pass.x)
        .Set(s_ElementCount, pass.elementCount)
        .Set(s_InstanceOffset, pass.instanceOffset)
        .Set(s_TotalInstanceCount, pass.totalInstanceCount)
        .Set(s_InputSequence, *pass.input)
        .Set(s_SortedSequence, *pass.output);
    // The first pass finds no sorted runs, so it has no length to pass on.
    if (pass.subArraySize != VFXSortPass::kNoSubArray)
        dispatch.Set(s_SubArraySize, pass.subArraySize);
    // The third dimension has one layer of groups for each effect, so one dispatch sorts them all
    // side by side.
    dispatch.Run(pass.x, pass.y, pass.instanceCount);
    m_Commands->AddEndSample(s_SortBuffer);
}
