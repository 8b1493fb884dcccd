// How the steps of effects become commands. See VFXParticleCommands.cpp for what these do.

#include "Modules/VFX/Particles/VFXParticleSystemBatchData.h"

#include "Modules/VFX/Batches/VFXSystemKinds.h"
#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/Particles/VFXOutputMesh.h"
#include "Modules/VFX/Particles/VFXParticleSystem.h"
#include "Modules/VFX/Particles/VFXTaskValues.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/SharedMeshData.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Shaders/Material.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace
{
/// The order of commands within a step.
enum CommandOrder : uint32_t
{
    // Update commands combine these values with step and layer through GetKey. Commands for
    // cameras take the bare value as their whole key, because they belong to the last step alone.
    kClear = 0,
    kUpload = 1,
    kInitialize = 3,
    kInitializeFromEvents = 4,
    kUpdate = 6,
    kUpdateStrips = 7,
    // RecordSort receives a finished key that contains this value and replaces it with kUpdate to
    // place the pass that writes the sort keys. Callers must therefore build its key with kSort.
    kSort = 9,
    kOutputValues = 10,
    kReadBack = 11,
    kCopyEventCounts = 12,
    kCopyDrawCounts = 13
};

// TakeCounts adds this to the frame in which the last count was due. CountSoon can bring the next
// count forward.
constexpr uint32_t kCountInterval = 60; // frames

uint32_t GetCountInterval(const VFXParticleBatchSystemInfo& info)
{
    // Without a buffer for the dead count, or without asynchronous readback, the interval is
    // kVFXNoIndex, and RecordReadbacks then requests no counts.
    return info.deadListCount != kVFXNoIndex && GetGraphicsCaps().m_HasAsyncGPUReadback ? kCountInterval : kVFXNoIndex;
}

bool IsForCamera(const VFXTaskDesc& task)
{
    // The second parameter marks a compute sort that must be repeated for cameras. A task without
    // that parameter counts as independent of the camera.
    return task.params.size() > 1 && task.params[1].index != 0;
}

void Append(dynamic_array<uint32_t>& list, dynamic_array<uint32_t>& words)
{
    // The first words to arrive are moved, not copied, so a caller must read what it needs from
    // its array before passing it here.
    if (list.empty())
        list = std::move(words); // mostly there is only one effect
    else
        list.insert(list.end(), words.begin(), words.end());
}

void AppendSum(dynamic_array<uint32_t>& sums, uint32_t count)
{
    // Counts of 3, 0 and 5 give 3, 3, 8. An entry minus its predecessor gives back the count, and
    // the last entry is the total.
    sums.push_back((sums.empty() ? 0 : sums.back()) + count);
}
} // namespace

VFXBatchSystem* CreateParticleBatchSystem(const VisualEffectAsset& asset, VFXBatchSystemInfo& info, VFXBatch& batch)
{
    // The cast is unchecked: the caller must pass the info of a particle system. An info that
    // isn't valid yields null instead of a batch system.
    const auto& particles = static_cast<const VFXParticleBatchSystemInfo&>(info);
    return particles.isValid ? NewWithLabel<VFXParticleSystemBatchData>(kMemVFX, asset, particles, batch) : nullptr;
}

VFXParticleSystemBatchData::VFXParticleSystemBatchData(const VisualEffectAsset&, const VFXParticleBatchSystemInfo& info,
                                                       VFXBatch& batch)
    : m_Info(info)
    , m_Batch(batch)
    , m_Counts(batch.GetCapacity())
    , m_BoundsWords(info.boundsBuffer != kVFXNoIndex ? batch.GetCapacity() * kBoundsWords : 0)
    , m_CountInterval(GetCountInterval(info))
    , m_NextCountFrame(GetVFXManager()->GetFrameIndex() + 1)
{
    // There is an instance for every slot the batch can hold, so a slot indexes this array
    // directly and references from GetInstance stay valid from frame to frame.
    m_Instances.resize(batch.GetCapacity());
    // Materials are stored from the first output task on, so output 0 is task GetFirstOutput().
    // The same output number indexes m_OutputArguments.
    for (uint32_t i = info.GetFirstOutput(); i < info.desc.tasks.size(); ++i)
        m_OutputMaterials.emplace_back(CreateTaskMaterial(info.desc.tasks[i]));
    m_OutputArguments.resize(m_OutputMaterials.size(), kInvalidVFXIndirectArgs);
}

VFXParticleSystemBatchData::~VFXParticleSystemBatchData()
{
    // The materials belong to this object. They are looked up by instance ID because a plain
    // pointer could dangle if the material has already been destroyed.
    for (const PPtr<Material>& material : m_OutputMaterials)
        DeleteObjectInternal(Object::IDToPointer(material.GetInstanceID()));
}

Material* VFXParticleSystemBatchData::GetOutputMaterial(uint32_t output) const
{
    return m_OutputMaterials[output];
}

// --- A frame ---

void VFXParticleSystemBatchData::BeginFrame(uint32_t pendingUpdates)
{
    // The list still names the slots of the previous frame here, so this loop has to come before
    // it is emptied. Slots outside it have nothing to clear.
    for (const uint32_t slot : m_ActiveSlots)
    {
        m_Instances[slot].system = nullptr;
        m_Instances[slot].activeIndex = kVFXNoIndex;
        m_Instances[slot].steps.clear();
    }
    m_ActiveSlots.clear();
    // The list gets its full size at once, so that UpdateInstance can store a slot by index
    // without growing the array.
    m_ActiveSlots.resize(pendingUpdates, 0);
    m_Steps.clear();
    m_Effect = nullptr;
    // AddCountCopy stores a handle only where it finds this invalid value. Without the refill,
    // outputs would keep handles of the previous frame.
    std::fill(m_OutputArguments.begin(), m_OutputArguments.end(), kInvalidVFXIndirectArgs);
    TakeCounts();
    TakeBounds();
}

void VFXParticleSystemBatchData::UpdateInstance(uint32_t slot, uint32_t updateIndex, VisualEffect& effect)
{
    // The update index must be below the count that BeginFrame got. The order in which slots
    // arrive doesn't matter, since RecordFrame sorts them.
    m_ActiveSlots[updateIndex] = slot;
    m_Instances[slot].system = static_cast<VFXParticleSystem*>(effect.FindSystemByIndex(m_Info.index));
}

/// Steps follow one another, and within each the layers of the asset.
uint32_t VFXParticleSystemBatchData::GetKey(uint32_t step, uint32_t order) const
{
    constexpr uint64_t kLastStage = 0xFFFE;
    // With 3 layers, step 2 of a system in layer 1 gets stage 1 + 2 * 3 = 7, behind all layers of
    // step 1, which end at 5. The sum is made in 64 bits so that it can't wrap before it is
    // limited to kLastStage.
    const uint64_t stage = m_Info.desc.GetLayer() + uint64_t(step) * m_Info.layerCount;
    return VFXTaskCommandList::MakeKey(uint32_t(std::min(stage, kLastStage)), order);
}

void VFXParticleSystemBatchData::RecordFrame(VFXUpdateContext& context)
{
    // Sorting makes the places of effects in a step follow their slots, whatever order their
    // updates had.
    std::sort(m_ActiveSlots.begin(), m_ActiveSlots.end());
    size_t stepCount = 0;
    for (const uint32_t slot : m_ActiveSlots)
        if (m_Instances[slot].system)
            stepCount = std::max(stepCount, m_Instances[slot].steps.size());
    // m_Steps stays empty in this case, so GetActiveCount returns 0.
    if (stepCount == 0)
        return;

    // The steps get their final number before any command is recorded, since commands refer to
    // them by index and run later.
    m_Steps.resize(stepCount);
    // Buffers are shared with other systems: they grow before anybody uses them.
    Add<&VFXParticleSystemBatchData::GrowBuffers>(context.slot.updateCommands, VFXTaskCommandList::MakeKey(0, kClear),
                                                  {this, 0});
    for (uint32_t i = 0; i < stepCount; ++i)
    {
        for (const uint32_t slot : m_ActiveSlots)
        {
            dynamic_array<VFXParticleStep>& steps = m_Instances[slot].steps;
            // Effects are aligned at their last step. If the longest has 3 steps and this one has
            // 1, 2 are missing, and its steps[0] joins at i = 2. A step whose particle bound is 0
            // is left out.
            const size_t missing = stepCount - steps.size();
            if (i >= missing && steps[i - missing].particleBound != 0)
                AddToStep(m_Steps[i], slot, steps[i - missing]);
        }
        // This is called even if no effect joined the step, because event counts must be cleared
        // all the same.
        RecordStep(i, context);
    }
    // Places come from the last step, the one that is drawn. An effect that didn't join it keeps
    // kVFXNoIndex.
    const dynamic_array<uint32_t>& slots = m_Steps.back().slots;
    for (uint32_t i = 0; i < slots.size(); ++i)
        m_Instances[slots[i]].activeIndex = i;
    // Readbacks come before the check for an empty step, so they are requested even when no effect
    // takes part in the last one.
    RecordReadbacks(context);
    // What follows needs at least one effect in the last step.
    if (slots.empty())
        return;
    RecordCameraTasks(context);
    RecordOutputs(context);
}

void VFXParticleSystemBatchData::AddToStep(Step& step, uint32_t slot, VFXParticleStep& record)
{
    m_Effect = &m_Instances[slot].system->GetOwner();
    // The slot has to be added before AddToGroups is called, which takes the effect's place from
    // the size of this array.
    step.slots.push_back(slot);
    step.contextData.push_back(record.particleBound);
    step.contextData.push_back(record.seed);
    Append(step.graphValues, record.graphValues);
    const uint32_t spawnParameters[] = {record.spawnIndex, 0, kVFXNoIndex, kVFXNoIndex};
    step.spawnParameters.insert(step.spawnParameters.end(), std::begin(spawnParameters), std::end(spawnParameters));
    // The total of new particles is read here because Append may move spawnSums away further down.
    // A system without requests passes 0.
    AddToGroups(step, *m_Effect, record.particleBound, record.spawnSums.empty() ? 0 : record.spawnSums.back());

    // Attributes get all the room that this effect has asked for, since the next effect's begin behind it.
    if (record.attributes.size() < size_t(record.requestCount) * m_Info.sourceRecordWords)
        record.attributes.resize(size_t(record.requestCount) * m_Info.sourceRecordWords, 0);
    Append(step.attributes, record.attributes);
    Append(step.spawnSums, record.spawnSums);
    // An effect without requests still adds an entry, so that entries match places and the last
    // one is the total for the step.
    AppendSum(step.requestSums, record.requestCount);
    Append(step.eventOutputs, record.eventOutputs);
}

void VFXParticleSystemBatchData::AddToGroups(Step& step, VisualEffect& effect, uint32_t bound, uint32_t spawnCount)
{
    const dynamic_array<VFXInstanceSplitDesc>& splits = m_Info.desc.instanceSplitDescs;
    // A task without splits still needs a group list. All effects then have hash 0 and share a
    // single group.
    step.groups.resize(std::max<size_t>(splits.size(), 1));
    for (size_t i = 0; i < step.groups.size(); ++i)
    {
        // The hash runs over the values that this effect has for the split's expressions. Effects
        // with the same hash go into one group, and indices beyond the asset's expressions are
        // skipped.
        uint32_t hash = 0;
        if (i < splits.size())
            for (const uint32_t value : splits[i].values)
                if (value < effect.GetAssetData()->GetExpressions().expressions.size())
                    hash = VFXHashValue(hash, {effect, value});
        dynamic_array<Group>& groups = step.groups[i];
        auto group = std::find_if(groups.begin(), groups.end(), [&](const Group& other) { return other.hash == hash; });
        if (group == groups.end())
        {
            groups.push_back({.hash = hash, .effect = &effect});
            // Adding an element can move the array, which would leave the iterator invalid, so it
            // is taken anew.
            group = groups.end() - 1;
        }
        // This is the place within the step, not the slot. It indexes the step's arrays.
        group->places.push_back(uint32_t(step.slots.size() - 1));
        AppendSum(group->bounds, bound);
        AppendSum(group->spawns, spawnCount);
        // The previous total is rounded up before the bound is added. If a group had 64 threads,
        // bounds of 100 and 10 would give 100, then 128 + 10 = 138. The last effect's share stays
        // unrounded.
        group->threadCount = RoundUp(group->threadCount, kVFXThreadsPerGroup) + bound;
    }
}

bool VFXParticleSystemBatchData::IsParentAwake() const
{
    // AddToStep sets m_Effect, so it is null until an effect has joined a step. A missing effect
    // or parent counts as asleep.
    const VFXSystem* const parent = m_Effect ? m_Effect->FindSystemByIndex(m_Info.parentSystem) : nullptr;
    return parent && !parent->IsSleeping();
}

void VFXParticleSystemBatchData::RecordStep(uint32_t index, VFXUpdateContext& context)
{
    using Self = VFXParticleSystemBatchData;
    VFXTaskCommandList& list = context.slot.updateCommands;
    const Step& step = m_Steps[index];
    // Bounds, camera draw counts and the separate upload are needed just for the final state of
    // the frame, so they are recorded in the last step.
    const bool isLast = index + 1 == m_Steps.size();
    const auto add = [&]<void (Self::*kFunction)(const Task&)>(uint32_t order, uint32_t taskIndex = 0) {
        Add<kFunction>(list, GetKey(index, order), {this, index, taskIndex});
    };

    // This precedes the check for an empty step. Otherwise the counts of an earlier step would
    // remain for the systems that take these events.
    if (!m_Info.eventOutputs.empty())
        add.template operator()<&Self::ClearEventCounts>(kClear);
    if (step.slots.empty())
        return;
    if (!m_Info.indirectBuffers.empty())
        add.template operator()<&Self::ClearDrawCounts>(kClear);
    // Counts for a camera go to the render commands, where they are cleared ahead of that camera's
    // update and sort.
    if (isLast && !m_Info.indirectBuffersPerCamera.empty())
        Add<&Self::ClearDrawCountsOfCamera>(context.slot.renderCommands, kClear, {this, index});
    if (isLast && m_Info.boundsBuffer != kVFXNoIndex)
        add.template operator()<&Self::ClearBounds>(kClear);

    // Tells whether a command recorded below makes a separate Upload unnecessary.
    bool isUploaded = false;
    if (m_Info.initializeTaskCount != 0)
    {
        // New particles come either from the parent's events or from the system's own requests.
        // Events are skipped while the parent sleeps, and requests when their total is 0.
        if (m_Info.ReceivesEvents() && IsParentAwake())
        {
            add.template operator()<&Self::InitializeFromEvents>(kInitializeFromEvents);
            isUploaded = true;
        }
        else if (!m_Info.ReceivesEvents() && step.requestSums.back() != 0)
        {
            add.template operator()<&Self::Initialize>(kInitialize);
            isUploaded = true;
        }
    }
    if (m_Info.CanDie() && m_Info.HasStrips())
        add.template operator()<&Self::UpdateStrips>(kUpdateStrips);
    // The tasks between the initializing ones and the outputs are updates and sorts. Those for
    // cameras are left to RecordCameraTasks, so that no task is recorded in both places.
    for (uint32_t task = m_Info.initializeTaskCount; task < m_Info.GetFirstOutput(); ++task)
    {
        const VFXTaskDesc& desc = m_Info.desc.tasks[task];
        if (desc.type == int32_t(kVFXTaskUpdate))
        {
            add.template operator()<&Self::UpdateParticles>(kUpdate, task);
            isUploaded = true;
        }
        else if (desc.type == int32_t(kVFXTaskComputeSort) && !IsForCamera(desc))
            RecordSort(list, GetKey(index, kSort), {this, index, task});
    }
    // The index of this task is the number of the event output within the step, and the handle
    // tells where its count goes.
    for (uint32_t i = 0; i < step.eventOutputs.size(); ++i)
        Add<&Self::CopyEventCount>(list, GetKey(index, kCopyEventCounts), {this, index, i, step.eventOutputs[i]});
    // Camera tasks and outputs still read the data of the last step, even if no particle was
    // initialized or updated in it.
    if (isLast && !isUploaded)
        add.template operator()<&Self::Upload>(kUpload);
}

/// Records the tasks that have to wait for each camera.
void VFXParticleSystemBatchData::RecordCameraTasks(VFXUpdateContext& context)
{
    VFXTaskCommandList& list = context.slot.renderCommands;
    // Cameras see the state after the last step, so earlier steps get no camera tasks.
    const auto step = uint32_t(m_Steps.size() - 1);
    for (uint32_t task = m_Info.initializeTaskCount; task < m_Info.GetFirstOutput(); ++task)
    {
        const VFXTaskDesc& desc = m_Info.desc.tasks[task];
        if (desc.type == int32_t(kVFXTaskCameraUpdate))
            Add<&VFXParticleSystemBatchData::UpdateParticles>(list, kUpdate, {this, step, task});
        else if (desc.type == int32_t(kVFXTaskCameraSort) ||
                 (desc.type == int32_t(kVFXTaskComputeSort) && IsForCamera(desc)))
            RecordSort(list, kSort, {this, step, task});
    }
}

void VFXParticleSystemBatchData::RecordSort(VFXTaskCommandList& list, uint32_t key, const Task& task)
{
    const VFXTaskDesc& desc = m_Info.desc.tasks[task.index];
    uint32_t buffers[3] = {kVFXNoIndex, kVFXNoIndex, kVFXNoIndex}; // from, meanwhile, to
    // A first parameter other than 0 means that the task has a shader to run before the sort, and
    // the system's own sort buffers are used. Otherwise the task names its three buffers itself.
    if (!desc.params.empty() && desc.params[0].index != 0)
    {
        // The shader writes the keys by which particles are sorted.
        Add<&VFXParticleSystemBatchData::UpdateParticles>(list, key - kSort + kUpdate, task);
        buffers[0] = m_Info.sortBufferA;
        buffers[1] = m_Info.sortBufferB;
        buffers[2] = m_Info.indirectBuffers.empty() ? kVFXNoIndex : m_Info.indirectBuffers[0];
    }
    else
        for (size_t i = 0; i < std::min(std::size(buffers), desc.buffers.size()); ++i)
            buffers[i] = desc.buffers[i].index;
    const GraphicsBuffer *const from = GetBuffer(buffers[0]), *const scratch = GetBuffer(buffers[1]),
                                *const to = GetBuffer(buffers[2]);
    // The sort is left out if any of the three buffers is missing. It covers the full capacity of
    // each effect in the step, not just its particle bound.
    if (from && scratch && to)
        GetVFXManager()->GetBufferOperations().ScheduleSort(list, key,
                                                            {.input = *from,
                                                             .scratch = *scratch,
                                                             .output = *to,
                                                             .elementCount = m_Info.desc.capacity,
                                                             .instanceCount = uint32_t(m_Steps[task.step].slots.size()),
                                                             .totalInstanceCount = GetBatchCapacity()},
                                                            &m_Batch);
}

// --- Outputs ---

void VFXParticleSystemBatchData::RecordOutputs(VFXUpdateContext& context)
{
    const auto step = uint32_t(m_Steps.size() - 1);
    for (uint32_t i = 0; i < m_Info.outputs.size(); ++i)
    {
        const VFXTaskDesc& desc = m_Info.desc.tasks[m_Info.GetFirstOutput() + i];
        // Values that refer to a buffer of the camera can't be applied before the camera is known,
        // so such outputs are handled among the render commands.
        const bool isPerCamera = std::any_of(desc.temporaryBuffers.begin(), desc.temporaryBuffers.end(),
                                             [](const VFXMappingTemporary& buffer) { return buffer.perCameraBuffer; });
        Add<&VFXParticleSystemBatchData::ApplyOutputValues>(
            isPerCamera ? context.slot.renderCommands : context.slot.updateCommands,
            isPerCamera ? uint32_t(kOutputValues) : GetKey(step, kOutputValues), {this, step, i});
        // An output without an indirect buffer gets no arguments, and GetOutputArguments keeps
        // returning the invalid handle for it.
        if (m_Info.outputs[i].indirectBuffer == kVFXNoIndex)
            continue;
        if (desc.type == int32_t(kVFXTaskMeshOutput))
            AddMeshArguments(i, context);
        else
            AddDrawArguments(i, context);
    }
}

void VFXParticleSystemBatchData::AddCountCopy(uint32_t output, VFXIndirectArgsHandle arguments,
                                              VFXUpdateContext& context)
{
    const auto step = uint32_t(m_Steps.size() - 1);
    // A mesh output comes here once for each part. The handle kept is that of the first part.
    if (m_OutputArguments[output] == kInvalidVFXIndirectArgs)
        m_OutputArguments[output] = arguments;
    const bool isPerCamera = m_Info.outputs[output].isPerCamera;
    Add<&VFXParticleSystemBatchData::CopyDrawCount>(
        isPerCamera ? context.slot.renderCommands : context.slot.updateCommands,
        isPerCamera ? uint32_t(kCopyDrawCounts) : GetKey(step, kCopyDrawCounts), {this, step, output, arguments});
    // Batches may be recorded on several threads that share this context, hence the atomic store.
    // It is a mere flag that orders no other data, so relaxed order is enough.
    if (isPerCamera)
        std::atomic_ref(context.hasRenderTimeIndirectArgs).store(true, std::memory_order_relaxed);
}

void VFXParticleSystemBatchData::AddDrawArguments(uint32_t output, VFXUpdateContext& context)
{
    // Kinds count from the point output, which is 0. One call adds an equal entry for every effect
    // in the last step.
    const auto kind = uint32_t(m_Info.desc.tasks[m_Info.GetFirstOutput() + output].type) - kVFXTaskPointOutput;
    AddCountCopy(output, context.indirectArgs.AddEntries(context.slotIndex, {{kind, 0, 0, 0}}, GetActiveCount()),
                 context);
}

/// Adds the arguments of all effects for the first part of their meshes, then those for the next.
void VFXParticleSystemBatchData::AddMeshArguments(uint32_t output, VFXUpdateContext& context)
{
    constexpr uint32_t kMesh = kVFXTaskMeshOutput - kVFXTaskPointOutput;
    dynamic_array<VFXOutputMesh> meshes(kMemTempJobAlloc);
    uint32_t partCount = 0;
    for (const uint32_t slot : m_Steps.back().slots)
    {
        meshes.push_back(
            FindOutputMesh(m_Instances[slot].system->GetOwner(), m_Info.desc.tasks[m_Info.GetFirstOutput() + output]));
        // The mask has a bit for each sub-mesh to draw, so 0b1011 makes 3 parts. The effect with
        // the most parts sets the number of rounds.
        partCount = std::max(partCount, uint32_t(std::popcount(meshes.back().subMeshMask)));
    }
    for (uint32_t part = 0; part < partCount; ++part)
    {
        VFXIndirectArgsHandle first = kInvalidVFXIndirectArgs;
        for (VFXOutputMesh& mesh : meshes)
        {
            // An effect that has run out of parts still adds an entry, with no indices, so that
            // its place is the same in every part. With masks 0b101 and 0b010, the first round
            // takes sub-meshes 0 and 1, the second takes 2 and an empty entry.
            VFXIndirectArgsEntry entry = {{kMesh, 0, 0, 0}};
            if (mesh.subMeshMask != 0)
            {
                const SharedMeshData& data = mesh.mesh->GetSharedMeshData();
                const SubMesh& subMesh = data.subMeshes[uint32_t(std::countr_zero(mesh.subMeshMask))];
                // Clears the lowest set bit, the sub-mesh just taken: 0b110 becomes 0b100.
                mesh.subMeshMask &= mesh.subMeshMask - 1;
                // The start is stored in bytes but is needed in indices: byte 600 with indices of
                // 2 bytes is index 300.
                entry = {{kMesh, subMesh.indexCount, subMesh.firstIndexByte / data.GetIndexSize(), subMesh.baseVertex}};
            }
            const VFXIndirectArgsHandle added = context.indirectArgs.AddEntries(context.slotIndex, entry, 1);
            first = first == kInvalidVFXIndirectArgs ? added : first;
        }
        AddCountCopy(output, first, context);
    }
}

// --- What comes back from the graphics device ---

void VFXParticleSystemBatchData::RecordReadbacks(VFXUpdateContext& context)
{
    const auto step = uint32_t(m_Steps.size() - 1);
    const uint32_t frame = GetVFXManager()->GetFrameIndex();
    VFXTaskCommandList& list = context.slot.updateCommands;
    const auto canRead = [&](uint32_t index, const VFXReadbackRange& range)
    {
        // A range takes one request at a time. The buffer must also hold words for the whole
        // batch; GrowBuffers runs later as a command, so it may still be too small here, and the
        // request then waits for another frame.
        const GraphicsBuffer* const buffer = GetBuffer(index);
        return buffer && !range.IsBusy() &&
               buffer->GetCount() * buffer->GetStride() >= range.GetWords().size() * sizeof(uint32_t);
    };
    if (m_CountInterval != kVFXNoIndex && frame >= m_NextCountFrame && canRead(m_Info.deadListCount, m_Counts))
    {
        // The range is marked when the command is recorded, not when it runs, so IsCounting is
        // true from here on.
        m_Counts.MarkRequested();
        m_CountRequestFrame = frame;
        Add<&VFXParticleSystemBatchData::ReadCounts>(list, GetKey(step, kReadBack), {this, step});
    }
    // Bounds have no interval: they are requested again as soon as the previous ones have arrived.
    if (GetGraphicsCaps().m_HasAsyncGPUReadback && canRead(m_Info.boundsBuffer, m_BoundsWords))
    {
        m_BoundsWords.MarkRequested();
        m_BoundsRequestFrame = frame;
        Add<&VFXParticleSystemBatchData::ReadBounds>(list, GetKey(step, kReadBack), {this, step});
    }
}

/// Asks for the particles to be counted in this frame, unless somebody has asked for an earlier one.
void VFXParticleSystemBatchData::CountSoon(uint32_t frame)
{
    uint32_t next = m_NextCountFrame.load(std::memory_order_relaxed);
    // A failed exchange loads the current value into next, so the loop ends once an equal or
    // earlier frame is set. If 120 is set, asking for 100 changes it, while asking for 130 does
    // nothing.
    while (frame < next && !m_NextCountFrame.compare_exchange_weak(next, frame, std::memory_order_relaxed))
    {
    }
}

void VFXParticleSystemBatchData::Reset()
{
    // Results still on their way describe particles from before the reset.
    m_Counts.Cancel();
    m_BoundsWords.Cancel();
}

void VFXParticleSystemBatchData::TakeCounts()
{
    if (!m_Counts.TakeNewWords())
        return;
    const uint32_t capacity = m_Info.desc.capacity;
    // The device counts dead particles: with a capacity of 1000, 950 dead leave 50 alive. Limiting
    // the count to the capacity keeps the subtraction from wrapping. Counts requested in the very
    // frame of a reset are ignored too.
    for (uint32_t slot = 0; slot < m_Instances.size(); ++slot)
        if (m_Instances[slot].resetFrame < m_CountRequestFrame)
            m_Instances[slot].aliveCount = capacity - std::min(m_Counts.GetWords()[slot], capacity);
    m_CountedFrame = m_CountRequestFrame;
    // If CountSoon had moved the count to frame 100, the next is due in frame 160, however late
    // the result came.
    m_NextCountFrame += m_CountInterval;
}

/// The graphics device compares them as unsigned integers.
static float DecodeBound(uint32_t word)
{
    // A set top bit marks a positive number, whose sign bit is flipped back; the bits of negative
    // ones are all inverted. 0xBF800000 gives 1 and 0x407FFFFF gives -1, so the unsigned order
    // matches that of the numbers. Words that decode to NaN become 0.
    const auto bound = std::bit_cast<float>(word & 0x80000000 ? word ^ 0x80000000 : ~word);
    return std::isnan(bound) ? 0 : bound;
}

void VFXParticleSystemBatchData::TakeBounds()
{
    if (!m_BoundsWords.TakeNewWords())
        return;
    for (uint32_t slot = 0; slot < m_Instances.size(); ++slot)
    {
        // Each slot has six words, first the minimum and then the maximum, so slot 2 begins at
        // word 12.
        float bounds[kBoundsWords];
        std::transform(&m_BoundsWords.GetWords()[slot * kBoundsWords],
                       &m_BoundsWords.GetWords()[slot * kBoundsWords] + kBoundsWords, bounds, &DecodeBound);
        const MinMaxAABB box({bounds[0], bounds[1], bounds[2]}, {bounds[3], bounds[4], bounds[5]});
        Instance& instance = m_Instances[slot];
        // The padding is applied when bounds arrive, so a changed padding takes effect with the
        // next ones. An effect that was reset since the request, or whose box is empty, keeps its
        // bounds.
        if (!box.IsEmpty() && instance.resetFrame < m_BoundsRequestFrame) // those who weren't updated have none
            instance.bounds = {box.m_Min - instance.boundsPadding, box.m_Max + instance.boundsPadding};
    }
}
