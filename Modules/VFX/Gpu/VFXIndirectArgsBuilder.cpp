#include "Modules/VFX/Gpu/VFXIndirectArgsBuilder.h"

#include <algorithm>

VFXIndirectArgsHandle VFXIndirectArgsBuilder::AddEntries(uint32_t slot, const VFXIndirectArgsEntry& entry,
                                                         uint32_t count)
{
    dynamic_array<VFXIndirectArgsEntry>& entries = m_Slots[slot].entries;
    const auto first = uint32_t(entries.size());
    entries.resize(entries.size() + count, entry);
    return first << 8 | slot;
}

uint32_t VFXIndirectArgsBuilder::ResolveHandle(VFXIndirectArgsHandle handle) const
{
    return handle == kInvalidVFXIndirectArgs ? 0 : (handle >> 8) + m_Slots[handle & 0xFF].offset;
}

void VFXIndirectArgsBuilder::Upload()
{
    if (std::all_of(m_Slots.begin(), m_Slots.end(), [](const Slot& slot) { return slot.entries.empty(); }))
        return;
    m_TotalCount = 0;
    for (Slot& slot : m_Slots)
    {
        slot.offset = m_TotalCount;
        m_TotalCount += uint32_t(slot.entries.size());
    }
    if (m_TotalCount > m_Capacity)
    {
        uint32_t capacity = std::max(m_Capacity, 1U);
        while (capacity < m_TotalCount)
            capacity *= 2;
        Reserve(capacity);
    }
    for (Slot& slot : m_Slots)
    {
        if (m_CPUInput)
            m_CPUInput->SetData(slot.entries.data(), slot.entries.size() * sizeof(VFXIndirectArgsEntry),
                                slot.offset * sizeof(VFXIndirectArgsEntry));
        slot.entries.clear();
    }
}

void VFXIndirectArgsBuilder::ResizeSlots(uint32_t count)
{
    m_Slots.resize(count);
}

void VFXIndirectArgsBuilder::Reserve(uint32_t capacity)
{
    if (m_Capacity == capacity)
        return;
    m_Capacity = capacity;
    m_CPUInput = CreateVFXGraphicsBuffer(capacity, sizeof(VFXIndirectArgsEntry), kGfxBufferStructured);
    m_GPUInput = CreateVFXGraphicsBuffer(capacity, sizeof(VFXIndirectArgsEntry), kGfxBufferRaw);
    constexpr uint32_t kWord = sizeof(uint32_t);
    m_Arguments =
        CreateVFXGraphicsBuffer(uint64_t(capacity) * (kArgsStride / kWord), kWord, kGfxBufferIndirectArguments);
    const dynamic_array<uint8_t> zeros(size_t(capacity) * kArgsStride, uint8_t(0), kMemTempAlloc);
    if (m_Arguments)
        m_Arguments->SetData(zeros.data(), zeros.size(), 0);
}

void VFXIndirectArgsBuilder::Release()
{
    m_Slots.clear_dealloc();
    m_CPUInput.reset();
    m_GPUInput.reset();
    m_Arguments.reset();
    m_Capacity = 0;
    m_TotalCount = 0;
}
