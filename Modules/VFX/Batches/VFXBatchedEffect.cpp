#include "Modules/VFX/Batches/VFXBatchedEffect.h"

#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/Player/TimeManager.h"

#include <algorithm>

VFXBatchedEffect::VFXBatchedEffect(const VisualEffectAsset& asset) : m_Asset(asset)
{
    for (uint32_t i = 0; i < asset.GetSystems().size(); ++i)
        m_SystemInfos.push_back(CreateBatchSystemInfo(asset, i));
}

VFXBatchedEffect::~VFXBatchedEffect()
{
    for (VFXBatch* batch : m_ActiveBatches)
        DestroyBatch(batch);
    for (VFXBatch* batch : m_EmptyBatches)
        DestroyBatch(batch);
    for (VFXBatchSystemInfo* info : m_SystemInfos)
        DeleteWithLabel(info, kMemVFX);
}

void VFXBatchedEffect::DestroyBatch(VFXBatch* batch)
{
    batch->~VFXBatch();
    GetVFXManager()->GetBatchPool().Deallocate(batch);
}

// --- Effects ---

uint32_t VFXBatchedEffect::AddInstance(bool allowInstancing)
{
    VFXBatch& batch = GetFreeBatch(allowInstancing ? m_Asset.GetInstancingCapacity() : 1);
    m_LastHandle = m_LastHandle * 1664525 + 1013904223;
    m_Instances.insert_or_assign(m_LastHandle, Location{&batch, batch.AllocateSlot()});
    return m_LastHandle;
}

VFXBatch& VFXBatchedEffect::GetFreeBatch(uint32_t capacity)
{
    for (VFXBatch* batch : m_ActiveBatches)
        if (batch->GetCapacity() == capacity && batch->GetInstanceCount() < capacity)
            return *batch;

    const auto empty = std::find_if(m_EmptyBatches.begin(), m_EmptyBatches.end(),
                                    [&](const VFXBatch* batch) { return batch->GetCapacity() == capacity; });
    if (empty != m_EmptyBatches.end())
    {
        m_ActiveBatches.push_back(*empty);
        m_EmptyBatches.erase_swap_back(empty);
        m_ActiveBatches.back()->ResetSystems();
    }
    else
        m_ActiveBatches.push_back(new (GetVFXManager()->GetBatchPool().Allocate(sizeof(VFXBatch)))
                                      VFXBatch(capacity, *this));
    return *m_ActiveBatches.back();
}

bool VFXBatchedEffect::RemoveInstance(uint32_t handle)
{
    const auto found = m_Instances.find(handle);
    if (found == m_Instances.end())
        return false;
    const Location location = found->second;
    m_Instances.erase(found);
    location.batch->FreeSlot(location.slot);
    if (location.batch->GetInstanceCount() == 0)
    {
        erase_swap_back(m_ActiveBatches, location.batch);
        m_EmptyBatches.push_back(location.batch);
    }
    return true;
}

void VFXBatchedEffect::CleanupEmptyBatches(bool force)
{
    const auto now = uint64_t(GetTimeManager().GetFrameCount());
    const uint64_t lifetime = GetVFXManager()->GetBatchEmptyLifetime();
    for (size_t i = 0; i < m_EmptyBatches.size();)
    {
        if (force || now > m_EmptyBatches[i]->GetEmptiedFrame() + lifetime)
        {
            DestroyBatch(m_EmptyBatches[i]);
            m_EmptyBatches.erase_swap_back(&m_EmptyBatches[i]);
        }
        else
            ++i;
    }
}

VFXBatchedEffect::Location VFXBatchedEffect::FindInstance(uint32_t handle) const
{
    const auto found = m_Instances.find(handle);
    return found != m_Instances.end() ? found->second : Location();
}

// --- A frame ---

void VFXBatchedEffect::ClearTaskCaches()
{
    m_Asset.ResetTaskCaches();
}

void VFXBatchedEffect::RegisterForUpdate(VisualEffect& effect)
{
    if (const Location location = FindInstance(effect.GetInstanceHandle()); location.batch)
        location.batch->RegisterForUpdate(location.slot);
}

void VFXBatchedEffect::BeginFrame(const VFXFrameTime& time)
{
    const int32_t mode = m_Asset.GetInfo().updateMode;
    const VFXFrameTime::Clock& clock = mode & kVFXIgnoreTimeScale ? time.unscaled : time.scaled;
    m_StepCount = 1;
    if (mode & kVFXDeltaTime)
        m_StepDelta = clock.delta;
    else if (!(mode & kVFXExactFixedTimeStep))
        m_StepDelta = clock.fixedTotal;
    else if (clock.stepCount == 0)
        m_StepDelta = 0;
    else
    {
        m_StepCount = clock.stepCount;
        m_StepDelta = GetVFXManager()->GetFixedTimeStep();
    }
    for (VFXBatch* batch : m_ActiveBatches)
        batch->BeginFrame();
}

void VFXBatchedEffect::UpdateInstance(VisualEffect& effect, VFXUpdateContext& context)
{
    if (const Location location = FindInstance(effect.GetInstanceHandle()); location.batch)
        location.batch->UpdateInstance(location.slot, effect, context);
}

void VFXBatchedEffect::EndFrame()
{
    for (VFXBatch* batch : m_ActiveBatches)
        batch->EndFrame();
}

// --- For scripts ---

void VFXBatchedEffect::GetInfo(VFXBatchedEffectInfo& info) const
{
    info = {.asset = m_Asset.GetInstanceID()};
    info.activeBatchCount = uint32_t(m_ActiveBatches.size());
    info.inactiveBatchCount = uint32_t(m_EmptyBatches.size());
    for (const VFXBatch* batch : m_ActiveBatches)
    {
        info.activeInstanceCount += batch->GetInstanceCount();
        info.unbatchedInstanceCount += batch->GetCapacity() == 1;
        info.maxInstancePerBatchCapacity = std::max(info.maxInstancePerBatchCapacity, batch->GetCapacity());
    }
    for (const dynamic_array<VFXBatch*>* list : {&m_ActiveBatches, &m_EmptyBatches})
        for (const VFXBatch* batch : *list)
        {
            info.totalInstanceCapacity += batch->GetCapacity();
            info.totalGPUSizeInBytes += batch->GetGPUMemorySize();
            info.totalCPUSizeInBytes += batch->GetCPUMemorySize();
        }
}

VFXBatchInfo VFXBatchedEffect::GetBatchInfo(uint32_t index) const
{
    if (index >= m_ActiveBatches.size())
        return {};
    return {m_ActiveBatches[index]->GetCapacity(), m_ActiveBatches[index]->GetInstanceCount()};
}
