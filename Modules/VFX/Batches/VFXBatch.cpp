#include "Modules/VFX/Batches/VFXBatch.h"

#include "Modules/VFX/Batches/VFXBakedCurveTexture.h"
#include "Modules/VFX/Batches/VFXBatchedEffect.h"
#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Player/TimeManager.h"

VFXBatch::VFXBatch(uint32_t capacity, VFXBatchedEffect& owner)
    : m_Owner(owner), m_EmptiedFrame(uint64_t(GetTimeManager().GetFrameCount()))
{
    m_Slots.Resize(capacity);
    m_UpdateIndices.resize(capacity, kNotUpdated);

    const VisualEffectAsset& asset = owner.GetAsset();
    m_CPUBuffers.reserve(asset.GetCPUBuffers().size());
    for (const VFXCPUBufferDesc& desc : asset.GetCPUBuffers())
        m_CPUBuffers.emplace_back().Initialize(desc, false, desc.capacity * capacity);
    m_GPUBuffers.reserve(asset.GetBuffers().size());
    for (const VFXGPUBufferDesc& desc : asset.GetBuffers())
        m_GPUBuffers.emplace_back().Initialize(desc, capacity);

    m_Systems.reserve(asset.GetSystems().size());
    for (uint32_t i = 0; i < asset.GetSystems().size(); ++i)
        m_Systems.push_back(CreateBatchSystem(asset, owner.GetSystemInfo(i), *this));

    const VFXExpressionContainer& expressions = asset.GetExpressions();
    if (expressions.constantBakeCurveCount || expressions.constantBakeGradientCount ||
        expressions.dynamicBakeCurveCount || expressions.dynamicBakeGradientCount)
    {
        m_BakedCurves = NewWithLabel<VFXBakedCurveTexture>(kMemVFX, expressions, capacity);
        m_BakeTexture = CreateEngineObject<Texture2D>(kHiddenAndNeverSaved);
        m_BakeTextureID = m_BakeTexture->GetInstanceID();
        m_BakedCurves->InitializeTexture(*m_BakeTexture);
    }
}

VFXBatch::~VFXBatch()
{
    for (VFXBatchSystem* system : m_Systems)
        DeleteWithLabel(system, kMemVFX);
    DeleteObjectInternal(Object::IDToPointer(m_BakeTextureID)); // when the game ends it may have gone first
    DeleteWithLabel(m_BakedCurves, kMemVFX);
}

// --- Slots ---

uint32_t VFXBatch::AllocateSlot()
{
    uint32_t slot = m_InstanceCount; // free, unless some have gone
    if (m_Slots[slot])
        for (slot = 0; m_Slots[slot];)
            ++slot;
    m_Slots.Set(slot, true);
    ++m_InstanceCount;

    const dynamic_array<VFXCPUBufferDesc>& descs = m_Owner.GetAsset().GetCPUBuffers();
    for (size_t i = 0; i < m_CPUBuffers.size(); ++i)
        m_CPUBuffers[i].ResetInstance(slot, descs[i].initialData.data);
    return slot;
}

void VFXBatch::FreeSlot(uint32_t slot)
{
    if (!m_Slots[slot])
        return;
    m_Slots.Set(slot, false);
    if (--m_InstanceCount == 0)
        m_EmptiedFrame = uint64_t(GetTimeManager().GetFrameCount());
}

void VFXBatch::ResetSystems()
{
    for (VFXBatchSystem* system : m_Systems)
        if (system)
            system->Reset();
}

// --- Buffers ---

void VFXBatch::ResizeGPUBuffer(uint32_t index, uint64_t sizeInBytes)
{
    VFXGPUBuffer& buffer = m_GPUBuffers[index];
    buffer.Resize(buffer.GetStride() ? sizeInBytes / buffer.GetStride() : 0);
}

void VFXBatch::SetBufferDataCommand(RenderingCommandBuffer& commands, const VFXGPUBuffer& buffer, const void* data,
                                    size_t size, size_t offset)
{
    commands.AddSetGraphicsBufferData(buffer.GetBufferID(), data, size, offset);
}

VFXTemporaryGPUBuffer& VFXBatch::GetOrCreateTemporaryBuffer(uint32_t descIndex, uint64_t key, uint32_t pastFrameIndex,
                                                            uint32_t countMultiplier)
{
    VFXTemporaryGPUBuffer* taken = nullptr;
    for (VFXTemporaryGPUBuffer& buffer : m_TemporaryBuffers)
    {
        if (buffer.GetDescIndex() != descIndex)
            continue;
        if (buffer.GetKey() == key)
        {
            taken = &buffer;
            break;
        }
        if (buffer.GetKey() == VFXTemporaryGPUBuffer::kFree)
            taken = &buffer;
    }
    if (!taken)
    {
        taken = &m_TemporaryBuffers.emplace_back(descIndex);
        taken->Init(m_Owner.GetAsset().GetTemporaryBuffers()[descIndex], uint64_t(countMultiplier) * GetCapacity());
    }
    taken->SetKey(key);
    taken->Select(GetVFXManager()->GetFrameIndex(), pastFrameIndex);
    return *taken;
}

// --- A frame ---

void VFXBatch::RegisterForUpdate(uint32_t slot)
{
    const int32_t index = m_PendingUpdates.fetch_add(1, std::memory_order_relaxed);
    if (index == 0 && m_BakedCurves)
        m_BakedCurves->SetFirstUpdatedSlot(slot);
    m_UpdateIndices[slot] = uint32_t(index);
}

void VFXBatch::BeginFrame()
{
    const uint32_t frame = GetVFXManager()->GetFrameIndex();
    for (VFXTemporaryGPUBuffer& buffer : m_TemporaryBuffers)
        if (buffer.IsExpired(frame))
            buffer.SetKey(VFXTemporaryGPUBuffer::kFree);
    for (VFXBatchSystem* system : m_Systems)
        if (system)
            system->BeginFrame(uint32_t(m_PendingUpdates));
}

void VFXBatch::UpdateInstance(uint32_t slot, VisualEffect& effect, VFXUpdateContext& context)
{
    const uint32_t updateIndex = std::exchange(m_UpdateIndices[slot], kNotUpdated);
    for (VFXBatchSystem* system : m_Systems)
        if (system)
            system->UpdateInstance(slot, updateIndex, effect);
    // The last one sees what all others have done.
    if (m_PendingUpdates.fetch_sub(1, std::memory_order_acq_rel) == 1)
        FlushUpdate(context);
}

static void ApplyBakeTextureCommand(Texture2D* const& texture)
{
    texture->Apply(false);
}

void VFXBatch::FlushUpdate(VFXUpdateContext& context)
{
    for (VFXBatchSystem* system : m_Systems)
        if (system)
            system->RecordFrame(context);
    if (m_BakedCurves && m_BakedCurves->UploadPendingRows(*m_BakeTexture))
        context.slot.updateCommands.Add<&ApplyBakeTextureCommand>(0, m_BakeTexture);
}

void VFXBatch::EndFrame()
{
    for (VFXBatchSystem* system : m_Systems)
        if (system)
            system->EndFrame();
    m_PendingUpdates = 0;
}

// --- Information ---

uint64_t VFXBatch::GetCPUMemorySize() const
{
    uint64_t size = m_BakeTexture ? m_BakeTexture->GetRuntimeMemorySize() : 0;
    for (const VFXCPUBuffer& buffer : m_CPUBuffers)
        size += buffer.GetWords().size() * sizeof(uint32_t);
    return size;
}

uint64_t VFXBatch::GetGPUMemorySize() const
{
    uint64_t size = m_BakeTexture ? m_BakeTexture->GetRuntimeMemorySize() : 0;
    for (const VFXGPUBuffer& buffer : m_GPUBuffers)
        size += buffer.GetSizeInBytes();
    for (const VFXTemporaryGPUBuffer& buffer : m_TemporaryBuffers)
        size += buffer.GetSizeInBytes();
    return size;
}
