/*
 * Checks the description of a particle system and turns its named mappings into indices and
 * numbers that can be read directly. FindFault runs first, while the members are being
 * initialized, and its result decides how far the constructor goes. Buffers and bounds are looked
 * up in either case, but numbers, attribute sources and tasks only for a valid description, since
 * they index the asset's arrays on the strength of those checks. The order matters further on too:
 * FindBuffers sets the members that ReadNumbers, FindAttributeSources and AddOutput read.
 */
#include "Modules/VFX/Particles/VFXParticleBatchSystemInfo.h"

#include "Modules/VFX/Batches/VFXSystemKinds.h"
#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Particles/VFXTaskValues.h"
#include "Runtime/Shaders/Compute/ComputeShader.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>
#include <cstring>

namespace
{
const FastPropertyName s_SpawnerInput("spawner_input");
const FastPropertyName s_AttributeBuffer("attributeBuffer");
const FastPropertyName s_DeadList("deadList");
const FastPropertyName s_DeadListCount("deadListCount");
const FastPropertyName s_SortBufferA("sortBufferA");
const FastPropertyName s_SortBufferB("sortBufferB");
const FastPropertyName s_EventList("eventList");
const FastPropertyName s_EventListOut("eventListOut");
const FastPropertyName s_ParentSystemIndex("parentSystemIndex");
const FastPropertyName s_StripDataBuffer("stripDataBuffer");
const FastPropertyName s_StripCount("stripCount");
const FastPropertyName s_ParticlePerStripCount("particlePerStripCount");
const FastPropertyName s_GraphValuesBuffer("graphValuesBuffer");
const FastPropertyName s_GraphValuesOffset("graphValuesOffset");
const FastPropertyName s_Mesh("mesh");
const FastPropertyName s_SubMeshMask("subMeshMask");
const FastPropertyName s_IndirectDraw("indirectDraw");
const FastPropertyName s_IndirectIndex("indirectIndex");
const FastPropertyName s_IndirectPerCamera("indirectPerCamera");
const FastPropertyName s_Strips("strips");
const FastPropertyName s_GlobalSort("globalSort");
const FastPropertyName s_IsPerCameraSort("isPerCameraSort");

constexpr char kSilent[] = ""; // a fault without a text

// A name that is mapped to kVFXNoIndex counts as missing here. FindMapping, in contrast, is used
// below to ask whether the name is present at all, whatever its index.
bool Has(const dynamic_array<VFXMapping>& mappings, FastPropertyName name)
{
    return FindMappedIndex(mappings, name) != kVFXNoIndex;
}

bool IsIndirectBuffer(const VFXMapping& buffer)
{
    // Matches a part of the name, so numbered buffers such as indirectBuffer0 and those with
    // PerCamera in their names are found as well.
    return buffer.index != kVFXNoIndex && std::strstr(buffer.name.GetName(), "indirectBuffer");
}

// --- Tasks ---

bool IsValidOutput(const VisualEffectAsset& asset, const VFXSystemDesc& desc, const VFXTaskDesc& task)
{
    const bool hasProcessor = asset.GetInfo().compilationVersion >= VisualEffectInfo::kVersionWithMaterials
                                  ? GetTaskProcessor<Material>(task) != nullptr
                                  : GetTaskProcessor<Shader>(task) != nullptr;
    // The cast makes a negative type a huge number, so one comparison rejects types on both sides
    // of the range.
    if (!hasProcessor || uint32_t(task.type) > kVFXTaskOctagonOutput)
        return false;
    if (FindMapping(task.params, s_IndirectDraw) && !(desc.flags & kVFXIndirectDraws))
        return false;
    // Only mesh outputs need these two parameters, and both must have an index.
    return task.type != int32_t(kVFXTaskMeshOutput) || (Has(task.params, s_Mesh) && Has(task.params, s_SubMeshMask));
}

bool IsValidSort(const VFXTaskDesc& task)
{
    static const FastPropertyName s_Buffers[] = {FastPropertyName("srcBuffer"), FastPropertyName("scratchBuffer"),
                                                 FastPropertyName("dstBuffer")};
    // A sort task has no processor of its own. Its first three buffers must have these names in
    // this order, and only the scratch buffer may go without an index. The size is tested before
    // the buffers are read, and the parameters are tested for being empty before the first is
    // read.
    return !GetTaskProcessor<Object>(task) && task.buffers.size() >= std::size(s_Buffers) &&
           std::equal(std::begin(s_Buffers), std::end(s_Buffers), task.buffers.begin(),
                      [](FastPropertyName name, const VFXMapping& buffer) { return name == buffer.name; }) &&
           task.buffers[0].index != kVFXNoIndex && task.buffers[2].index != kVFXNoIndex && !task.params.empty() &&
           task.params[0].name == s_GlobalSort && (task.params.size() != 2 || task.params[1].name == s_IsPerCameraSort);
}

bool IsValidKernel(const VFXTaskDesc& task)
{
    const ComputeShader* const shader = GetTaskProcessor<ComputeShader>(task);
    return shader && shader->GetKernelCount() != 0;
}

/// `previous` is the category of the task before it: they come in an order.
bool IsValidTask(const VisualEffectAsset& asset, const VFXSystemDesc& desc, const VFXTaskDesc& task, uint32_t previous)
{
    // Tasks must come as initialize, update, output, though a stage may repeat or be left out.
    // Initialize, update, sort, output passes. Initialize, sort fails because a sort must follow
    // an update task, and output, update fails because nothing but outputs may follow an output.
    switch (task.GetCategory())
    {
    case kVFXOutputTaskCategory:
        return IsValidOutput(asset, desc, task);
    case kVFXUpdateTaskCategory:
        if (task.type == int32_t(kVFXTaskSort) || task.type == int32_t(kVFXTaskCameraSort))
            return previous == kVFXUpdateTaskCategory && IsValidSort(task);
        return task.type <= int32_t(kVFXTaskComputeSort) && previous != kVFXOutputTaskCategory && IsValidKernel(task);
    default:
        return task.type == int32_t(kVFXTaskInitialize) && previous == kVFXInitializeTaskCategory &&
               IsValidKernel(task);
    }
}

/// Whether each effect has a place there for so many elements.
bool HasBuffer(const VisualEffectAsset& asset, const VFXSystemDesc& desc, FastPropertyName name, uint32_t elementCount)
{
    const uint32_t index = FindMappedIndex(desc.buffers, name);
    // The buffer may be larger than asked for, but not smaller.
    return index != kVFXNoIndex && asset.GetBuffers()[index].GetElementCount() >= elementCount;
}

/// Whether there is a place for each particle wherever particles have one. Else the device would be at work for ever.
bool HoldsCapacity(const VisualEffectAsset& asset, const VFXSystemDesc& desc)
{
    // This is 16777216 particles. It bounds the capacity of systems without an attribute buffer,
    // whose size would otherwise be the limit.
    constexpr uint32_t kMostWithoutAttributes = 1 << 24;
    if (!Has(desc.buffers, s_AttributeBuffer) && desc.capacity > kMostWithoutAttributes)
        return false;
    // A buffer that the system doesn't have is no fault here. With a capacity of 1000, a dead list
    // of 512 elements fails, while a missing one passes and is left to the checks in FindFault.
    return std::ranges::all_of(std::initializer_list{s_AttributeBuffer, s_DeadList, s_SortBufferA, s_SortBufferB},
                               [&](FastPropertyName name)
                               { return !Has(desc.buffers, name) || HasBuffer(asset, desc, name, desc.capacity); });
}
} // namespace

const char* VFXParticleBatchSystemInfo::FindFault(const VisualEffectAsset& asset, const VFXSystemDesc& desc)
{
    if (desc.type != kVFXSystemParticle || desc.tasks.empty())
        return kSilent;
    // Starting with the initialize category lets the first task be of any stage except a sort.
    uint32_t previous = kVFXInitializeTaskCategory;
    for (const VFXTaskDesc& task : desc.tasks)
    {
        if (!IsValidTask(asset, desc, task, previous))
            return kSilent;
        previous = task.GetCategory();
    }

    // FindAttributeSources uses this index on the CPU buffers without another test, so it must be
    // in range for each spawner input.
    const auto isMissing = [&](const VFXMapping& buffer)
    { return buffer.name == s_SpawnerInput && buffer.index >= asset.GetCPUBuffers().size(); };
    if (std::any_of(desc.buffers.begin(), desc.buffers.end(), isMissing))
        return kSilent;
    // Assets from before this version are not held to the flag.
    if (asset.GetInfo().compilationVersion >= VisualEffectInfo::kVersionWithAttributeFlag &&
        desc.flags & kVFXNeedsAttributeBuffer && !Has(desc.buffers, s_AttributeBuffer))
        return kSilent;
    // Particles in strips don't use the dead list, so only systems without strips need it, along
    // with a counter of at least one element.
    if (desc.flags & kVFXParticlesDie && !(desc.flags & kVFXHasStrips) &&
        (!Has(desc.buffers, s_DeadList) || !HasBuffer(asset, desc, s_DeadListCount, 1)))
        return kSilent;
    if (!HoldsCapacity(asset, desc))
        return "VFX Particle System has a capacity that its buffers don't have";
    if (desc.flags & kVFXIndirectDraws && std::none_of(desc.buffers.begin(), desc.buffers.end(), &IsIndirectBuffer))
        return "VFX Particle System has no indirect buffer and indirect mode is On";
    if (desc.flags & kVFXReceivesGPUEvents)
    {
        if (!Has(desc.buffers, s_EventList))
            return kSilent;
        if (!Has(desc.values, s_ParentSystemIndex))
            return "VFX Particle System receives GPU events but does not have its parent system set";
    }
    if (desc.flags & kVFXHasStrips)
    {
        // The index of the mapping is itself the count, so both a missing mapping and a count of 0
        // are invalid.
        const auto isCount = [&](FastPropertyName name)
        { return Has(desc.values, name) && FindMappedIndex(desc.values, name) != 0; };
        if (!Has(desc.buffers, s_StripDataBuffer))
            return "VFX Particle System has no strip data buffer";
        if (!isCount(s_StripCount))
            return "VFX Particle System strip count is invalid";
        // The product is taken in 64 bits, since 65536 strips of 65536 particles would wrap to 0
        // in 32 bits and pass. As an example, 100 strips of 50 particles need a capacity of at
        // least 5000.
        if (!isCount(s_ParticlePerStripCount) || uint64_t(FindMappedIndex(desc.values, s_StripCount)) *
                                                         FindMappedIndex(desc.values, s_ParticlePerStripCount) >
                                                     desc.capacity)
            return "VFX Particle System particle per strip count is invalid";
    }
    if (desc.flags & kVFXAutomaticBounds && !(desc.flags & kVFXComputesBounds))
        return "VFX Particle system with Automatic Bounds must also have the Needs Compute Bounds flag.";
    // ReadNumbers takes the offset whenever the buffer is there, so one must not come without the
    // other.
    if (Has(desc.buffers, s_GraphValuesBuffer) && !Has(desc.values, s_GraphValuesOffset))
        return "VFX Particle system uses graph value buffer but no offset provided";
    return nullptr;
}

VFXParticleBatchSystemInfo::VFXParticleBatchSystemInfo(const VisualEffectAsset& asset, uint32_t systemIndex)
    : VFXBatchSystemInfo(asset.GetSystems()[systemIndex], systemIndex)
    , isValid(!FindFault(asset, desc))
    , layerCount(asset.GetLayerCount())
{
    // Runs for invalid descriptions too, because the buffer indices have no initial values in the
    // class and would otherwise be left undefined. The same holds for the three bounds below.
    FindBuffers();
    const auto findVector = [&](const char* name)
    { return FindTypedValue(asset, FindMappedIndex(desc.values, FastPropertyName(name)), kVFXValueFloat3); };
    boundsCenter = findVector("bounds_center");
    boundsSize = findVector("bounds_size");
    boundsPadding = findVector("boundsPadding");
    if (!isValid)
        return;
    ReadNumbers(asset);
    FindAttributeSources(asset);
    for (const VFXTaskDesc& task : desc.tasks)
        AddTask(asset, task);
}

void VFXParticleBatchSystemInfo::FindBuffers()
{
    const auto find = [&](const char* name) { return FindMappedIndex(desc.buffers, FastPropertyName(name)); };
    attributeBuffer = find("attributeBuffer");
    sourceAttributeBuffer = find("sourceAttributeBuffer");
    // Buffers that hang on a flag are looked up only when it is set. A buffer that is listed
    // without its flag is thus treated as absent, and users can test the index alone.
    stripDataBuffer = HasStrips() ? find("stripDataBuffer") : kVFXNoIndex;
    boundsBuffer = ComputesBounds() ? find("boundsBuffer") : kVFXNoIndex;
    graphValuesBuffer = find("graphValuesBuffer");
    instancingContextData = find("instancingContextData");
    batchedInitParams = find("batchedInitParams");
    sortBufferA = find("sortBufferA");
    sortBufferB = find("sortBufferB");
    // Follows the same condition as the dead list check in FindFault: particles that die, but not
    // in strips.
    const bool hasDeadList = CanDie() && !HasStrips();
    deadList = hasDeadList ? find("deadList") : kVFXNoIndex;
    deadListCount = hasDeadList ? find("deadListCount") : kVFXNoIndex;
    deadListCountCopy = hasDeadList ? find("deadListCountCopy") : kVFXNoIndex;
    eventList = ReceivesEvents() ? find("eventList") : kVFXNoIndex;
    eventCountPrefixSum = find("eventCountPrefixSum");
    spawnCountPrefixSum = find("spawnCountPrefixSum");
    instancingPrefixSum = find("instancingPrefixSum");
    instancingIndirect = find("instancingIndirect");
    instancingActiveIndirect = find("instancingActiveIndirect");

    if (!isValid || !(desc.flags & kVFXIndirectDraws))
        return;
    // Keeps the order of the description, which matters because AddOutput falls back on the first
    // entry of indirectBuffers.
    for (const VFXMapping& buffer : desc.buffers)
        if (IsIndirectBuffer(buffer))
            (std::strstr(buffer.name.GetName(), "PerCamera") ? indirectBuffersPerCamera : indirectBuffers)
                .push_back(buffer.index);
}

void VFXParticleBatchSystemInfo::ReadNumbers(const VisualEffectAsset& asset)
{
    if (graphValuesBuffer != kVFXNoIndex)
    {
        const VFXGPUBufferDesc& buffer = asset.GetBuffers()[graphValuesBuffer];
        firstGraphValue = FindMappedIndex(desc.values, s_GraphValuesOffset);
        // Converts elements to words of four bytes. Ten elements with a stride of 16 give 10 * 4 =
        // 40 words, and a stride below 4, even 0, counts as one word per element.
        graphValueWords = buffer.size * std::max(buffer.stride / uint32_t(sizeof(uint32_t)), 1U);
    }
    if (ReceivesEvents())
        parentSystem = FindMappedIndex(desc.values, s_ParentSystemIndex);
    if (HasStrips())
    {
        // These mappings hold the numbers themselves. FindFault has already made sure that neither
        // is 0 and that their product fits the capacity.
        stripCount = FindMappedIndex(desc.values, s_StripCount);
        particlesPerStrip = FindMappedIndex(desc.values, s_ParticlePerStripCount);
    }
}

/// Finds the attributes that new particles take over from spawners and events.
void VFXParticleBatchSystemInfo::FindAttributeSources(const VisualEffectAsset& asset)
{
    // Stays null when the system receives GPU events or has no source buffer. Spawner inputs are
    // still recorded then, but their remappers are not built and sourceRecordWords remains 0.
    const dynamic_array<VFXLayoutElementDesc>* const attributes =
        !ReceivesEvents() && sourceAttributeBuffer != kVFXNoIndex ? &asset.GetBuffers()[sourceAttributeBuffer].layout
                                                                  : nullptr;
    for (const VFXMapping& buffer : desc.buffers)
    {
        if (buffer.name != s_SpawnerInput)
            continue;
        SpawnerInput& input = spawnerInputs.emplace_back();
        input.cpuBuffer = buffer.index;
        if (attributes)
            BuildGPULayoutRemapper(input.remapper, asset.GetCPUBuffers()[buffer.index].layout, *attributes);
    }
    if (!attributes)
        return;
    if (desc.flags & kVFXReadsEventAttributes)
        BuildGPULayoutRemapper(eventRemapper, asset.GetEventAttributeDesc().layout, *attributes);
    // Takes the largest structure offset among the elements, so the order of the layout doesn't
    // matter.
    for (const VFXLayoutElementDesc& element : *attributes)
        sourceRecordWords = std::max(sourceRecordWords, element.offset.structure);
}

void VFXParticleBatchSystemInfo::AddTask(const VisualEffectAsset& asset, const VFXTaskDesc& task)
{
    // Added for each task, even if it stays empty, so that splitValues can be indexed by task.
    dynamic_array<VFXMapping>& split = splitValues.emplace_back();
    if (task.instanceSplitIndex < desc.instanceSplitDescs.size())
    {
        const dynamic_array<uint32_t>& indices = desc.instanceSplitDescs[task.instanceSplitIndex].values;
        // The binary search needs the split indices in ascending order. With indices 2, 5 and 9, a
        // value with index 5 is copied and one with index 6 is not.
        for (const VFXMapping& value : task.values)
            if (std::binary_search(indices.begin(), indices.end(), value.index))
                split.push_back(value);
    }
    for (const VFXMapping& buffer : task.buffers)
        if (buffer.name == s_EventListOut && buffer.index != kVFXNoIndex)
            eventOutputs.push_back(buffer.index);
    // Each comparison adds 0 or 1. GetFirstOutput adds up both counts, which works because
    // IsValidTask lets no other stage follow an output.
    initializeTaskCount += task.GetCategory() == kVFXInitializeTaskCategory;
    updateTaskCount += task.GetCategory() == kVFXUpdateTaskCategory;
    if (task.GetCategory() == kVFXOutputTaskCategory)
        AddOutput(asset, task);
}

void VFXParticleBatchSystemInfo::AddOutput(const VisualEffectAsset& asset, const VFXTaskDesc& task)
{
    // Made before the early return, so each output task has an entry and entry i belongs to task
    // GetFirstOutput() + i.
    VFXOutputSettings& output = outputs.emplace_back();
    output.drawsStrips = FindMapping(task.params, s_Strips);
    // Without this parameter the entry keeps kVFXNoIndex and is not drawn indirectly. As with
    // strips above, presence alone counts and the index of the parameter is ignored.
    if (!FindMapping(task.params, s_IndirectDraw))
        return;
    output.isPerCamera = FindMapping(task.params, s_IndirectPerCamera);
    // An explicit index takes precedence. One beyond the asset's buffers gives kVFXNoIndex instead
    // of falling back on the first indirect buffer, which serves only when the parameter is
    // missing.
    if (const VFXMapping* index = FindMapping(task.params, s_IndirectIndex))
        output.indirectBuffer = index->index < asset.GetBuffers().size() ? index->index : kVFXNoIndex;
    else if (!indirectBuffers.empty())
        output.indirectBuffer = indirectBuffers[0];
}

VFXBatchSystemInfo* CreateParticleBatchSystemInfo(const VisualEffectAsset& asset, uint32_t systemIndex)
{
    // The caches are reset before the constructor goes through the tasks and asks for their
    // processors. An object is returned even for a faulty description, so callers have to look at
    // isValid.
    asset.ResetTaskCaches();
    return NewWithLabel<VFXParticleBatchSystemInfo>(kMemVFX, asset, systemIndex);
}
