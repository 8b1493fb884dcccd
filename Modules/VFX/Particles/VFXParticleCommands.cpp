// What the particles of a batch have the graphics device do.

#include "Modules/VFX/Batches/VFXSystemMarkers.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/Particles/VFXParticleSystemBatchData.h"
#include "Modules/VFX/Particles/VFXTaskValues.h"
#include "Modules/VFX/Renderer/VFXInstancingConstants.h"
#include "Modules/VFX/Renderer/VFXTaskProperties.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/Shaders/Compute/ComputeShader.h"
#include "Runtime/Shaders/Material.h"

#include <algorithm>

namespace
{
// Sizes here are counted in 32-bit words, and this turns them into bytes.
constexpr uint32_t kWord = sizeof(uint32_t);

const FastPropertyName s_DispatchWidth("dispatchWidth");
const FastPropertyName s_BoundsBuffer("boundsBuffer");
const FastPropertyName s_StripCount("stripCount");
const FastPropertyName s_ParticlePerStripCount("particlePerStripCount");
const FastPropertyName s_StripDataBuffer("stripDataBuffer");
const FastPropertyName s_InstancingIndirect("instancingIndirect");

VFXBufferOperations& GetOperations()
{
    return GetVFXManager()->GetBufferOperations();
}
RenderingCommandBuffer& GetCommands()
{
    return *GetOperations().GetCommands();
}

/// Samples both the main thread and the graphics device.
class CommandSample
{
public:
    // The members sample the main thread and the body opens the device's sample in the command
    // buffer. The object's scope therefore has to enclose the commands that are to be measured;
    // those recorded after its destructor fall outside.
    explicit CommandSample(ProfilerMarker& marker) : m_Marker(marker), m_Sample(marker)
    {
        GetCommands().AddBeginSample(marker);
    }
    ~CommandSample() { GetCommands().AddEndSample(m_Marker); }

private:
    ProfilerMarker& m_Marker;
    const ProfilerMarker::AutoSample m_Sample;
};

void SetInt(int32_t shader, FastPropertyName name, uint32_t value)
{
    GetCommands().AddSetComputeParam(shader, name, ComputeValue::kInt, &value, kWord);
}
} // namespace

// --- Buffers ---

GraphicsBuffer* VFXParticleSystemBatchData::GetBuffer(uint32_t index) const
{
    // Gives null for kVFXNoIndex, so callers such as UploadWords can treat a buffer that the
    // system doesn't have as nothing to do.
    return index != kVFXNoIndex ? m_Batch.GetGPUBuffer(index).GetBuffer() : nullptr;
}

// Makes a buffer hold at least this many words and never shrinks it. Absent buffers, empty
// requests and buffers with a stride of 0 are passed over.
void VFXParticleSystemBatchData::Reserve(uint32_t buffer, size_t wordCount)
{
    if (buffer == kVFXNoIndex || wordCount == 0)
        return;
    const VFXGPUBuffer& present = m_Batch.GetGPUBuffer(buffer);
    const uint64_t size = uint64_t(wordCount) * kWord;
    // Growing at least twofold keeps slowly rising demand from resizing at each update. The added
    // stride - 1 allows for a size that is cut to whole elements: 20 words are 80 bytes, and with
    // a stride of 12 the request is 91, which still covers 7 elements or 84 bytes. If 60 bytes
    // were present, the doubled size of 120 would win.
    if (present.GetSizeInBytes() < size && present.GetStride() != 0)
        m_Batch.ResizeGPUBuffer(buffer, std::max(size + present.GetStride() - 1, 2 * present.GetSizeInBytes()));
}

// Goes through all steps, so that the buffers fit the largest of them. It has to come before the
// uploads, because UploadWords cuts off what doesn't fit.
void VFXParticleSystemBatchData::GrowBuffers(const Task&)
{
    for (const Step& step : m_Steps)
    {
        Reserve(m_Info.instancingIndirect, step.slots.size());
        Reserve(m_Info.instancingActiveIndirect, step.slots.size());
        Reserve(m_Info.instancingPrefixSum, step.slots.size());
        Reserve(m_Info.instancingContextData, step.contextData.size());
        Reserve(m_Info.graphValuesBuffer, step.graphValues.size());
        Reserve(m_Info.batchedInitParams, step.spawnParameters.size());
        Reserve(m_Info.sourceAttributeBuffer, step.attributes.size());
        Reserve(m_Info.spawnCountPrefixSum, step.spawnSums.size());
        Reserve(m_Info.eventCountPrefixSum, step.requestSums.size());
    }
}

// The upload is recorded as a command and so takes its turn among the dispatches. Successive steps
// write to the same buffers, which means that the dispatches of one step must be recorded before
// the next step uploads.
void VFXParticleSystemBatchData::UploadWords(uint32_t buffer, const dynamic_array<uint32_t>& words)
{
    if (!GetBuffer(buffer))
        return;
    const VFXGPUBuffer& destination = m_Batch.GetGPUBuffer(buffer);
    // Words beyond the end of the buffer are dropped: of 10 words, a buffer of 32 bytes takes 8.
    const size_t size = std::min<uint64_t>(words.size() * kWord, destination.GetSizeInBytes());
    if (size != 0)
        VFXBatch::SetBufferDataCommand(GetCommands(), destination, words.data(), size, 0);
}

/// Clears the count that each effect has at the beginning of a buffer.
void VFXParticleSystemBatchData::ClearCounts(const dynamic_array<uint32_t>& buffers)
{
    for (const uint32_t index : buffers)
        if (GraphicsBuffer* buffer = GetBuffer(index))
        {
            // The counter is kept apart from the buffer's elements, so zeroing them wouldn't reset
            // it.
            if (buffer->HasCounter())
                GetCommands().AddSetGraphicsBufferCounterValue(buffer, 0);
            // Clears one element per effect and leaves the rest of the buffer alone. A capacity of
            // 8 with a stride of 8 bytes makes 16 words; if the buffer had just 4 elements, it
            // would be 8 words.
            const uint64_t count = std::min<uint64_t>(GetBatchCapacity(), buffer->GetCount());
            GetOperations().ZeroInitializeBuffer(*buffer, uint32_t(count * buffer->GetStride() / kWord), 0, false,
                                                 true);
        }
}

void VFXParticleSystemBatchData::ClearEventCounts(const Task&)
{
    ClearCounts(m_Info.eventOutputs);
}

void VFXParticleSystemBatchData::ClearDrawCounts(const Task&)
{
    ClearCounts(m_Info.indirectBuffers);
}

void VFXParticleSystemBatchData::ClearDrawCountsOfCamera(const Task&)
{
    ClearCounts(m_Info.indirectBuffersPerCamera);
}

void VFXParticleSystemBatchData::ClearBounds(const Task&)
{
    // Both limits are in words, so the smaller one covers the bounds of the whole batch without
    // running past the buffer's end.
    if (const GraphicsBuffer* buffer = GetBuffer(m_Info.boundsBuffer))
        GetOperations().InitializeBoundsBuffer(
            *buffer, uint32_t(std::min<uint64_t>(uint64_t(GetBatchCapacity()) * kBoundsWords,
                                                 buffer->GetCount() * buffer->GetStride() / kWord)));
}

// The tasks that initialize and update particles both call this, and whichever comes first in a
// step uploads for the others. The flag is set at once, so a second call does nothing.
void VFXParticleSystemBatchData::Upload(const Task& task)
{
    Step& step = m_Steps[task.step];
    if (std::exchange(step.isUploaded, true))
        return;
    const CommandSample sample(g_VFXBatchUploadStepData);
    // The list of slots is sent just for a step with a different number of effects than the batch
    // has room for. The constants of a dispatch carry both numbers.
    if (step.slots.size() != GetBatchCapacity())
        UploadWords(m_Info.instancingIndirect, step.slots);
    UploadWords(m_Info.instancingContextData, step.contextData);
    UploadWords(m_Info.graphValuesBuffer, step.graphValues);
}

// Recorded before the dispatch that makes new particles, so the copy holds the counts from before
// that dispatch.
void VFXParticleSystemBatchData::CopyDeadListCount()
{
    const GraphicsBuffer *const from = GetBuffer(m_Info.deadListCount), *const to = GetBuffer(m_Info.deadListCountCopy);
    if (from && to)
        GetOperations().CopyBuffer(*to, 0, *from, 0, GetBatchCapacity(), true);
}

// --- Dispatches ---

void VFXParticleSystemBatchData::DispatchTask(const Task& task, bool isInitializing)
{
    // Runs the task's compute shader once for each group of effects that can share its values. The
    // groups' lists are uploaded together, and each dispatch is told where its own part starts.
    const VFXTaskDesc& desc = m_Info.desc.tasks[task.index];
    if (!GetTaskProcessor<ComputeShader>(desc))
        return;
    const int32_t shader = desc.processor.GetInstanceID();
    const Step& step = m_Steps[task.step];
    // An index past the end takes the last way of grouping: index 5 with 3 ways uses number 2. The
    // step needs at least one.
    const dynamic_array<Group>& groups = step.groups[std::min<size_t>(desc.instanceSplitIndex, step.groups.size() - 1)];

    // Joined into one upload, since uploading for each group would replace what the group before
    // it had written.
    dynamic_array<uint32_t> places(kMemTempAlloc), sums(kMemTempAlloc);
    for (const Group& group : groups)
    {
        const dynamic_array<uint32_t>& groupSums = isInitializing ? group.spawns : group.bounds;
        places.insert(places.end(), group.places.begin(), group.places.end());
        sums.insert(sums.end(), groupSums.begin(), groupSums.end());
    }
    UploadWords(m_Info.instancingActiveIndirect, places);
    UploadWords(m_Info.instancingPrefixSum, sums);

    RenderingCommandBuffer& commands = GetCommands();
    uint32_t first = 0;
    for (const Group& group : groups)
    {
        // The first group sets all values of the kernel. Later groups set just those listed in
        // splitValues, and the others remain from the first, so a value that differs between
        // groups has to be in that list.
        if (&group == groups.begin())
        {
            const bool isPerCamera = GetVFXManager()->GetCurrentCamera() != nullptr;
            SetKernelValues(commands, desc, *group.effect, isPerCamera);
            if (const GraphicsBuffer* bounds = GetBuffer(m_Info.boundsBuffer))
                commands.AddSetComputeBufferParam(shader, 0, s_BoundsBuffer, bounds->GetBufferID());
        }
        else
            SetKernelValues(commands, desc, *group.effect, m_Info.splitValues[task.index]);
        const auto count = uint32_t(group.places.size());
        VFXInstancingConstants{count, uint32_t(step.slots.size()), GetBatchCapacity(), first}.Apply(commands, shader);
        // Advanced before the check for an empty group, so a group that is skipped still takes up
        // its places. With groups of 3, 2 and 4 effects, the dispatches start at 0, 3 and 5.
        first += count;
        // The spawn counts are running sums, so the last one is the group's total: 3, 5, 9 need 9
        // threads.
        const uint32_t threadCount = isInitializing ? group.spawns.back() : group.threadCount;
        if (threadCount == 0)
            continue;
        const auto [x, y] = ComputeWholeDispatchSize(threadCount);
        // The work may be spread over x and y, and the shader needs the width of a row to number
        // its groups in sequence.
        SetInt(shader, s_DispatchWidth, x);
        commands.AddDispatchCompute(shader, 0, int32_t(x), int32_t(y), 1);
    }
}

// The order matters: the count of the dead list is copied and the spawn data is uploaded before
// the dispatch that reads them.
void VFXParticleSystemBatchData::Initialize(const Task& task)
{
    Upload(task);
    const CommandSample sample(g_VFXBatchInit);
    const Step& step = m_Steps[task.step];
    CopyDeadListCount();
    UploadWords(m_Info.batchedInitParams, step.spawnParameters);
    UploadWords(m_Info.sourceAttributeBuffer, step.attributes);
    UploadWords(m_Info.spawnCountPrefixSum, step.spawnSums);
    UploadWords(m_Info.eventCountPrefixSum, step.requestSums);
    DispatchTask(task, true);
}

// Here only the device knows how many particles to make. The dispatch takes its size from an entry
// of indirect arguments instead of from the step's spawn sums.
void VFXParticleSystemBatchData::InitializeFromEvents(const Task& task)
{
    Upload(task);
    const VFXTaskDesc& desc = m_Info.desc.tasks[task.index];
    const Step& step = m_Steps[task.step];
    // For a system that receives events this word isn't a spawn index but the handle that
    // VFXParticleSystem::Update stored in its place.
    const VFXIndirectArgsHandle events = step.spawnParameters[0]; // effects with events have batches of their own
    const VFXIndirectArgsBuilder& arguments = GetVFXManager()->GetIndirectArgs();
    // The handle is invalid if the parent has written no events in this frame, and then nothing is
    // dispatched.
    if (events == kInvalidVFXIndirectArgs || !arguments.GetArguments() || !GetTaskProcessor<ComputeShader>(desc))
        return;
    const CommandSample sample(g_VFXBatchInit);
    const int32_t shader = desc.processor.GetInstanceID();
    const auto count = uint32_t(step.slots.size());
    CopyDeadListCount();
    SetKernelValues(GetCommands(), desc, *m_Effect, false);
    VFXInstancingConstants{count, count, GetBatchCapacity(), 0}.Apply(GetCommands(), shader);
    // The offset is in bytes: the handle gives the number of the entry, which is multiplied by the
    // size of one.
    GetCommands().AddDispatchComputeIndirect(shader, 0, arguments.GetArguments()->GetBufferID(),
                                             arguments.ResolveHandle(events) * VFXIndirectArgsBuilder::kArgsStride);
}

void VFXParticleSystemBatchData::UpdateParticles(const Task& task)
{
    Upload(task);
    const CommandSample sample(g_VFXBatchUpdate);
    DispatchTask(task, false);
}

// Doesn't call Upload itself, so an earlier task of the same step must have put the slots in
// place.
void VFXParticleSystemBatchData::UpdateStrips(const Task& task)
{
    const ComputeShader* const shader = GetVFXManager()->GetStripUpdateShader();
    const GraphicsBuffer *const strips = GetBuffer(m_Info.stripDataBuffer), *const slots =
                                                                                GetBuffer(m_Info.instancingIndirect);
    if (!shader || !strips)
        return;
    const CommandSample sample(g_VFXBatchUpdateStrip);
    RenderingCommandBuffer& commands = GetCommands();
    const int32_t id = shader->GetInstanceID();
    const auto count = uint32_t(m_Steps[task.step].slots.size());
    // One thread for each strip of each effect: 16 strips and 3 effects make 48.
    const auto [x, y] = ComputeWholeDispatchSize(m_Info.stripCount * count);
    VFXInstancingConstants{count, count, GetBatchCapacity(), 0}.Apply(commands, id);
    SetInt(id, s_DispatchWidth, x);
    SetInt(id, s_StripCount, m_Info.stripCount);
    SetInt(id, s_ParticlePerStripCount, m_Info.particlesPerStrip);
    if (slots)
        commands.AddSetComputeBufferParam(id, 0, s_InstancingIndirect, slots->GetBufferID());
    commands.AddSetComputeBufferParam(id, 0, s_StripDataBuffer, strips->GetBufferID());
    commands.AddDispatchCompute(id, 0, int32_t(x), int32_t(y), 1);
}

// --- For draws, and for other systems ---

static void CopyCounts(const GraphicsBuffer* source, VFXIndirectArgsHandle entries, uint32_t count)
{
    const VFXIndirectArgsBuilder& arguments = GetVFXManager()->GetIndirectArgs();
    // Some sources have two words per element instead of one, and the copy has to be told which it
    // is.
    constexpr uint32_t kPairStride = 2 * kWord;
    if (source && arguments.GetGPUInput())
        GetOperations().CopyIndirectCount(*source, *arguments.GetGPUInput(), arguments.ResolveHandle(entries),
                                          source->GetStride() == kPairStride, count);
}

// The index may run on over several effects while the buffers repeat. With 2 outputs, indices 0 to
// 3 read buffers 0, 1, 0, 1. There must be at least one output, since their number is the divisor.
void VFXParticleSystemBatchData::CopyEventCount(const Task& task)
{
    CopyCounts(GetBuffer(m_Info.eventOutputs[task.index % m_Info.eventOutputs.size()]), task.arguments, 1);
}

// Fills one entry for each active effect. PrepareDraw later finds an effect's entry by adding its
// activeIndex to the same handle.
void VFXParticleSystemBatchData::CopyDrawCount(const Task& task)
{
    CopyCounts(GetBuffer(m_Info.outputs[task.index].indirectBuffer), task.arguments, GetActiveCount());
}

void VFXParticleSystemBatchData::ApplyOutputValues(const Task& task)
{
    // The task counts from the first output, whereas the descriptions and split values count from
    // the first task: with the first output at 3, index 1 means task 4.
    const uint32_t index = m_Info.GetFirstOutput() + task.index;
    if (Material* material = m_OutputMaterials[task.index])
        PrepareTaskMaterial(*m_Effect, *material, m_Info.desc.tasks[index],
                            GetVFXManager()->GetCurrentCamera() != nullptr, m_Info.splitValues[index]);
}

void VFXParticleSystemBatchData::ReadCounts(const Task&)
{
    const CommandSample sample(g_VFXBatchReadbackCount);
    // The buffer isn't checked here, so this task may only be given to systems that have a count
    // of their dead list.
    m_Counts.Request(GetCommands(), *GetBuffer(m_Info.deadListCount));
}

void VFXParticleSystemBatchData::ReadBounds(const Task&)
{
    const CommandSample sample(g_VFXBatchReadbackBounds);
    m_BoundsWords.Request(GetCommands(), *GetBuffer(m_Info.boundsBuffer));
}
