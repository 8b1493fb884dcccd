/*
 * Keeps one effect's side of a particle system that runs in a batch shared with other effects.
 * Spawn gathers requests from spawners and events. Update then decides whether the system may
 * sleep and, if not, moves the requests into a step record on the batch's instance, from which the
 * device's work is made. Counts and bounds come back through that same instance and feed the
 * decision to sleep and the answers to queries. A parent system has to be updated before the
 * systems that receive its events, because they look for the entries it added in the same frame.
 */
#include "Modules/VFX/Particles/VFXParticleSystem.h"

#include "Modules/VFX/Batches/VFXSystemKinds.h"
#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/Particles/VFXTaskValues.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <bit>

// Returns null if the asset's description is faulty or the batch has no data for this system, so
// callers must be ready for a missing system. A fault that comes with a text is logged before the
// general message.
VFXSystem* CreateParticleSystem(VisualEffect& effect, uint32_t systemIndex)
{
    const VisualEffectAsset& asset = *effect.GetAssetData();
    const char* const fault = VFXParticleBatchSystemInfo::FindFault(asset, asset.GetSystems()[systemIndex]);
    if (!fault && effect.GetInstance().batch->GetSystem(systemIndex))
        return NewWithLabel<VFXParticleSystem>(effect.GetMemoryLabel(), effect, systemIndex);
    if (fault && *fault)
        LogError("%s", fault);
    LogError("Invalid VFX Particle System. It is skipped.");
    return nullptr;
}

VFXParticleSystem::VFXParticleSystem(VisualEffect& owner, uint32_t systemIndex)
    : VFXSystem(owner, systemIndex), m_Attributes(owner.GetMemoryLabel()), m_SpawnSums(owner.GetMemoryLabel())
{
}

// Puts the system back to the state before its first spawn. It starts asleep, and the next Update
// decides whether it wakes.
void VFXParticleSystem::Reset()
{
    VFXParticleSystemBatchData::Instance& instance = GetInstance();
    instance.resetFrame = GetVFXManager()->GetFrameIndex();
    instance.aliveCount = 0;
    instance.bounds = {Vector3f::kZero, Vector3f::kZero};
    instance.boundsPadding = Vector3f::kZero;
    m_PendingSpawnCount = m_RequestCount = m_TotalSpawned = m_LastSpawnFrame = m_EventFrame = 0;
    m_Attributes.clear();
    m_SpawnSums.clear();
    m_IsSleeping = true;
    ResetBuffers();
}

/// Resets the effect's parts of the buffers that it shares with other effects.
void VFXParticleSystem::ResetBuffers()
{
    const VFXParticleBatchSystemInfo& info = GetInfo();
    // Each effect owns an equal stretch of the shared buffers, found by its slot. With a capacity
    // of 1000, slot 2 has the dead list entries from 2000 to 2999.
    const uint32_t slot = GetInstanceSlot(), capacity = GetDesc().capacity;
    VFXBufferOperations& operations = GetVFXManager()->GetBufferOperations();
    const auto find = [&](uint32_t index) { return index != kVFXNoIndex ? GetInstanceBuffer(index) : nullptr; };
    constexpr uint32_t kWord = sizeof(uint32_t);

    if (GraphicsBuffer* deadList = find(info.deadList))
        operations.InitializeDeadListBuffer(*deadList, capacity, capacity * slot, false);
    // At first every particle is free, so the count of the dead list equals the capacity.
    if (GraphicsBuffer* count = find(info.deadListCount))
        count->SetData(&capacity, kWord, slot * kWord);
    // The counter belongs to the whole buffer, not to a slot. That works because effects with
    // events have batches of their own.
    if (GraphicsBuffer* events = find(info.eventList); events && events->HasCounter())
        events->SetCounterValue(0);
    for (const uint32_t index : {info.attributeBuffer, info.stripDataBuffer})
        if (GraphicsBuffer* buffer = find(index))
        {
            // Elements smaller than a word are counted as one word, so the length never becomes 0
            // through the division.
            const uint32_t words = GetBufferDesc(index).size * std::max(uint32_t(buffer->GetStride()) / kWord, 1U);
            operations.ZeroInitializeBuffer(*buffer, words, words * slot, false, false);
        }
}

// --- New particles ---

void VFXParticleSystem::InitFromEvent(const uint32_t* attributes, VFXStepParameters&)
{
    if (attributes)
        Spawn(attributes, GetInfo().eventRemapper);
}

void VFXParticleSystem::Spawn(const uint32_t* attributes, const VFXGPURemapper& remapper)
{
    const uint32_t capacity = GetDesc().capacity;
    // Particles that can't die never give their place back, so all that were ever spawned count.
    // For others, only the pending ones are known here. The sum is 64 bits wide so that it can't
    // wrap.
    const uint64_t taken = uint64_t(m_PendingSpawnCount) + (GetInfo().CanDie() ? 0 : m_TotalSpawned);
    const uint32_t room = taken < capacity ? uint32_t(capacity - taken) : 0;
    const auto wanted = std::bit_cast<float>(attributes[0]);
    // Written as a negation so that NaN is turned away too, along with counts below one.
    if (!(wanted >= 1) || room == 0)
        return;
    // Compared as floats before the conversion, because converting a float that is too large for
    // the integer is undefined. With a capacity of 100 and 90 pending, a request for 25.5 gives
    // 10; a request for 2.7 gives 2.
    const uint32_t count = wanted < float(room) ? uint32_t(wanted) : room;

    const uint32_t recordCapacity =
        GetInfo().sourceAttributeBuffer != kVFXNoIndex ? GetBufferDesc(GetInfo().sourceAttributeBuffer).capacity : 0;
    const uint32_t size = GetRemappedLayoutSize(remapper, m_RequestCount, recordCapacity);
    if (m_Attributes.size() < size)
        m_Attributes.resize(size, 0);
    VFXCPUBuffer::ApplyRemapper(remapper, attributes, m_Attributes.data(), uint32_t(m_Attributes.size()),
                                m_RequestCount, recordCapacity);
    // Until here the number of requests served as the index of the new record, so it may only rise
    // after the remapper has written.
    ++m_RequestCount;
    m_PendingSpawnCount += count;
    // Running sums: requests for 3 and then 5 particles store 3 and 8.
    m_SpawnSums.push_back((m_SpawnSums.empty() ? 0 : m_SpawnSums.back()) + count);
}

// --- An update ---

const VFXParticleSystem* VFXParticleSystem::GetParent() const
{
    if (!GetInfo().ReceivesEvents())
        return nullptr;
    const VFXSystem* const parent = m_Owner.FindSystemByIndex(GetInfo().parentSystem);
    return parent && parent->GetDesc().type == kVFXSystemParticle ? static_cast<const VFXParticleSystem*>(parent)
                                                                  : nullptr;
}

// Sleeping skips the step altogether, so any doubt keeps the system awake: an awake parent,
// strips, or particles newer than the last count.
bool VFXParticleSystem::ShouldSleep(const VFXParticleSystem* parent) const
{
    if (parent && !parent->IsSleeping())
        return false;
    // It isn't known here how many particles events have made. Particles that can't die stay for ever.
    if (!GetInfo().CanDie())
        return m_TotalSpawned == 0 && (m_IsSleeping || !GetInfo().ReceivesEvents());
    if (GetInfo().HasStrips())
        return false;
    const VFXParticleSystemBatchData& batch = GetBatchData();
    // A count from frame 8 says nothing about particles spawned in frame 10, so its zero can't be
    // relied on yet.
    if (m_LastSpawnFrame >= batch.GetCountedFrame())
        return false;
    return m_IsSleeping || (GetInstance().aliveCount == 0 && !batch.IsCounting());
}

// Order matters here: spawners are read first, then the decision to sleep is made, and only an
// awake system adds a step.
void VFXParticleSystem::Update(VFXStepParameters& step, VFXUpdateContext& context)
{
    const VFXParticleBatchSystemInfo& info = GetInfo();
    const uint32_t slot = GetInstanceSlot();
    for (const VFXParticleBatchSystemInfo::SpawnerInput& input : info.spawnerInputs)
        if (const uint32_t* words = m_Owner.GetInstance().batch->GetCPUBuffers()[input.cpuBuffer].GetRecord(slot))
            Spawn(words, input.remapper);
    // Taken before the total grows, this is the number of the first particle spawned in this step.
    const uint32_t firstSpawned = m_TotalSpawned;
    m_TotalSpawned += m_PendingSpawnCount;
    const VFXParticleSystem* const parent = GetParent();
    if (m_PendingSpawnCount != 0 || (parent && !parent->IsSleeping())) // events of the parent may spawn particles
        m_LastSpawnFrame = step.frameIndex;
    // ShouldSleep runs before the exchange stores its result, so it still sees the previous state.
    const bool wasSleeping = std::exchange(m_IsSleeping, ShouldSleep(parent));
    if (m_IsSleeping)
        return;
    if (wasSleeping)
        GetBatchData().CountSoon(step.frameIndex + 1);

    VFXParticleSystemBatchData::Instance& instance = GetInstance();
    VFXParticleStep& record = instance.steps.emplace_back();
    record.particleBound = GetParticleBound();
    record.seed = step.seed;
    if (info.graphValuesBuffer != kVFXNoIndex)
        WriteGraphValues(record.graphValues);
    record.spawnIndex = firstSpawned;
    // With events, the field holds the handle of the arguments entry that the parent added in this
    // frame, or the invalid handle if it added none. InitializeFromEvents reads it as such.
    if (info.ReceivesEvents())
        record.spawnIndex = parent && parent->m_EventFrame == step.frameIndex ? m_Owner.GetBufferSlot(info.eventList)
                                                                              : kInvalidVFXIndirectArgs;
    else if (info.initializeTaskCount != 0)
    {
        record.requestCount = std::exchange(m_RequestCount, 0);
        record.attributes = std::move(m_Attributes);
        record.spawnSums = std::move(m_SpawnSums);
    }
    // Also drops requests that neither branch has taken, and brings the moved arrays back to a
    // defined empty state.
    m_PendingSpawnCount = m_RequestCount = 0;
    m_Attributes.clear();
    m_SpawnSums.clear();

    if (step.isLastOfFrame && info.boundsPadding != kVFXNoIndex)
        instance.boundsPadding = GetValueStore().Get<Vector3f>(info.boundsPadding);
    if (!info.eventOutputs.empty())
    {
        AddEventOutputs(record, context);
        m_EventFrame = step.frameIndex;
    }
}

void VFXParticleSystem::WriteGraphValues(dynamic_array<uint32_t>& values) const
{
    const dynamic_array<VFXMapping>& mappings = GetDesc().values;
    for (size_t i = GetInfo().firstGraphValue; i < mappings.size(); ++i)
        if (mappings[i].index < m_Owner.GetAssetData()->GetExpressions().expressions.size())
            VFXPackConstantValue(values, {m_Owner, mappings[i].index});
    // Shorter parts are filled up with zeros, so that an effect's values can be found by
    // multiplying its position by the length.
    values.resize(GetInfo().graphValueWords, 0); // the effects' parts are equally long
}

/// Adds entries into which the numbers of events are written. Other systems find them through the effect's buffer
/// slots.
void VFXParticleSystem::AddEventOutputs(VFXParticleStep& record, VFXUpdateContext& context)
{
    constexpr uint32_t kNoDraw = 0xFFFFFFFF;
    for (const uint32_t buffer : GetInfo().eventOutputs)
    {
        // The entry keeps the slot's former value in its second word, so it has to be read before
        // SetBufferSlot replaces it below.
        const VFXIndirectArgsHandle entry =
            context.indirectArgs.AddEntries(context.slotIndex, {{kNoDraw, m_Owner.GetBufferSlot(buffer), 0, 0}}, 1);
        record.eventOutputs.push_back(entry);
        m_Owner.SetBufferSlot(buffer, entry);
    }
}

// --- What others ask ---

AABB VFXParticleSystem::GetBounds() const
{
    const VFXParticleBatchSystemInfo& info = GetInfo();
    AABB bounds = AABB::kZero;
    const auto get = [&](uint32_t index) { return GetValueStore().Get<Vector3f>(index); };
    if (GetDesc().flags & kVFXAutomaticBounds)
        bounds = GetInstance().bounds.ToAABB();
    else if (info.boundsCenter != kVFXNoIndex && info.boundsSize != kVFXNoIndex)
    {
        // AABB takes half the size: a size of 4 gives an extent of 2. Padding is then added on
        // both sides, so a padding of 1 makes the box 6 wide.
        bounds = AABB(get(info.boundsCenter), get(info.boundsSize) * 0.5F);
        if (info.boundsPadding != kVFXNoIndex)
            bounds.m_Extent += get(info.boundsPadding);
    }
    // Older assets give the bounds of world-space systems in world space. They are converted here,
    // so that callers get local bounds either way.
    if (m_Owner.GetAssetData()->GetInfo().compilationVersion < VisualEffectInfo::kVersionWithLocalBounds &&
        GetDesc().flags & kVFXWorldSpace)
        bounds = TransformAABB(bounds, m_Owner.GetGameObject().GetComponent<Transform>()->GetWorldToLocalMatrix());
    return bounds;
}

void VFXParticleSystem::AddBounds(MinMaxAABB& bounds) const
{
    bounds.Encapsulate(MinMaxAABB(GetBounds()));
}

uint32_t VFXParticleSystem::GetAliveCount() const
{
    // The device's count is from the last one read back and can lag behind. Without it, the total
    // of spawned particles is given.
    return GetInfo().IsCountedByDevice() ? GetInstance().aliveCount : m_TotalSpawned;
}

void VFXParticleSystem::GetParticleSystemInfo(VFXParticleSystemInfo& info) const
{
    info.aliveCount = GetAliveCount();
    info.capacity = GetDesc().capacity;
    info.isSleeping = m_IsSleeping;
    info.bounds = GetBounds();
}

MinMaxAABB VFXParticleSystem::GetComputedBounds() const
{
    // Returns the stored bounds even if the system doesn't use automatic bounds, unlike GetBounds.
    return GetInstance().bounds;
}
