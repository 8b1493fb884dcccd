#include "Modules/VFX/Batches/VFXSystem.h"

#include "Modules/VFX/Batches/VFXSystemKinds.h"
#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/Logging/LogEntry.h"

VFXSystem::VFXSystem(VisualEffect& owner, uint32_t systemIndex)
    : m_Owner(owner)
    , m_Info(owner.GetBatchedEffect()->GetSystemInfo(systemIndex))
    , m_BatchSystem(owner.GetInstance().batch->GetSystem(systemIndex))
{
}

MemLabelId VFXSystem::GetMemoryLabel() const
{
    return m_Owner.GetMemoryLabel();
}

uint32_t VFXSystem::GetInstanceSlot() const
{
    return m_Owner.GetInstance().slot;
}

GraphicsBuffer* VFXSystem::GetInstanceBuffer(uint32_t bufferIndex) const
{
    return m_Owner.GetInstance().batch->GetGPUBuffer(bufferIndex).GetBuffer();
}

const VFXGPUBufferDesc& VFXSystem::GetBufferDesc(uint32_t bufferIndex) const
{
    return m_Owner.GetAssetData()->GetBuffers()[bufferIndex];
}

VFXValueContainer& VFXSystem::GetValueStore() const
{
    return m_Owner.GetValueStore();
}

uint32_t VFXSystem::GetValueIndex(uint32_t expressionIndex) const
{
    return uint32_t(m_Owner.GetAssetData()->GetExpressions().expressions[expressionIndex].valueIndex);
}

const uint32_t* VFXSystem::GetExpressionValueWords(uint32_t expressionIndex) const
{
    return GetValueStore().GetWords(GetValueIndex(expressionIndex));
}

Object* VFXSystem::GetExpressionObject(uint32_t expressionIndex) const
{
    return GetValueStore().GetObjectEntry(GetValueIndex(expressionIndex)).object;
}

VFXOutputEntry::VFXOutputEntry(VFXSystem& inSystem, uint32_t inTaskIndex, Material* inMaterial)
    : material(inMaterial), system(&inSystem), taskIndex(inTaskIndex)
{
    static const FastPropertyName s_SortPriority("sortPriority");
    const VFXMapping* priority = FindMapping(inSystem.GetDesc().tasks[inTaskIndex].params, s_SortPriority);
    sortPriority = priority ? int32_t(priority->index) : 0;
}

// --- Kinds ---

VFXSystem* CreateSystem(VisualEffect& effect, uint32_t systemIndex)
{
    const int32_t type = effect.GetAssetData()->GetSystems()[systemIndex].type;
    switch (type)
    {
    case kVFXSystemSpawner:
        return CreateSpawnerSystem(effect, systemIndex);
    case kVFXSystemParticle:
        return CreateParticleSystem(effect, systemIndex);
    case kVFXSystemMesh:
        return CreateMeshSystem(effect, systemIndex);
    case kVFXSystemOutputEvent:
        return CreateOutputEventSystem(effect, systemIndex);
    }
    LogError("Invalid system type: %d", type);
    return nullptr;
}

VFXBatchSystemInfo* CreateBatchSystemInfo(const VisualEffectAsset& asset, uint32_t systemIndex)
{
    const VFXSystemDesc& desc = asset.GetSystems()[systemIndex];
    if (desc.type == kVFXSystemParticle)
        return CreateParticleBatchSystemInfo(asset, systemIndex);
    return NewWithLabel<VFXBatchSystemInfo>(kMemVFX, desc, systemIndex);
}

VFXBatchSystem* CreateBatchSystem(const VisualEffectAsset& asset, VFXBatchSystemInfo& info, VFXBatch& batch)
{
    return info.desc.type == kVFXSystemParticle ? CreateParticleBatchSystem(asset, info, batch) : nullptr;
}
