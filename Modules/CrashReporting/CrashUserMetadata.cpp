/*
 * Keeps key and value pairs in a form that a dying process can read without a lock. A writer holds
 * m_Mutex, puts new text into a slot that the present table doesn't list, prepares the other table
 * and then switches m_Present to it. FindPosition, IsAt and ChangeTable take no lock themselves;
 * their callers hold it.
 */
#include "Modules/CrashReporting/CrashUserMetadata.h"

#include "Runtime/Core/StringSplit.h"

#include <algorithm>
#include <span>

// Binary search. With the keys "a" and "c", "b" gives 1 and "d" gives 2, which is the count; hence
// IsAt checks the range before it compares.
uint32_t CrashUserMetadata::FindPosition(core::string_ref key) const
{
    const Table& table = m_Tables[m_Present];
    const auto isBefore = [this](uint8_t slot, core::string_ref key)
    { return core::string_ref(m_Slots[slot].key) < key; };
    return uint32_t(std::lower_bound(table.slots, table.slots + table.count, key, isBefore) - table.slots);
}

bool CrashUserMetadata::IsAt(uint32_t position, core::string_ref key) const
{
    const Table& table = m_Tables[m_Present];
    return position < table.count && key == m_Slots[table.slots[position]].key;
}

template <class Change>
void CrashUserMetadata::ChangeTable(Change change)
{
    const uint32_t next = 1 - m_Present;
    m_Tables[next] = m_Tables[m_Present];
    change(m_Tables[next]);
    // This store makes the change visible, so it must come after the table is complete.
    m_Present = next;
}

uint32_t CrashUserMetadata::GetCount() const
{
    Mutex::AutoLock lock(m_Mutex);
    return m_Tables[m_Present].count;
}

std::optional<core::string> CrashUserMetadata::Get(core::string_ref key) const
{
    Mutex::AutoLock lock(m_Mutex);
    const uint32_t position = FindPosition(key);
    if (!IsAt(position, key))
        return std::nullopt;
    return core::string(m_Slots[m_Tables[m_Present].slots[position]].value);
}

void CrashUserMetadata::Set(core::string_ref key, core::string_ref value)
{
    Mutex::AutoLock lock(m_Mutex);
    const Table& present = m_Tables[m_Present];
    const uint32_t position = FindPosition(key);
    const bool isNew = !IsAt(position, key);
    // A new key is dropped silently when 64 are present; replacing a value goes on.
    if (isNew && present.count == kMaxCount)
        return;
    // Takes the lowest slot not in use: with 0 and 2 taken, it is 1. At most 64 of the 65 are in
    // use, so the search ends. The key's old slot keeps its text for a reader of the present
    // table.
    uint8_t slot = 0;
    while (contains(std::span(present.slots, present.count), slot))
        ++slot;
    core::CopyStringBounded(m_Slots[slot].key, sizeof(m_Slots[slot].key), key.data(), key.size());
    core::CopyStringBounded(m_Slots[slot].value, sizeof(m_Slots[slot].value), value.data(), value.size());

    ChangeTable(
        [&](Table& table)
        {
            if (isNew)
            {
                // Copies from the back because the ranges overlap: at position 1 of 3, entries 1
                // and 2 move to 2 and 3.
                std::copy_backward(table.slots + position, table.slots + table.count, table.slots + table.count + 1);
                ++table.count;
            }
            table.slots[position] = slot;
        });
}

void CrashUserMetadata::Remove(core::string_ref key)
{
    Mutex::AutoLock lock(m_Mutex);
    const uint32_t position = FindPosition(key);
    if (!IsAt(position, key))
        return;
    ChangeTable(
        [&](Table& table)
        {
            // Only the slot's number goes; its text stays until a later Set reuses the slot.
            std::copy(table.slots + position + 1, table.slots + table.count, table.slots + position);
            --table.count;
        });
}

dynamic_array<CrashReportMetadataEntry> CrashUserMetadata::GetEntries() const
{
    Mutex::AutoLock lock(m_Mutex);
    dynamic_array<CrashReportMetadataEntry> entries;
    VisitEntries([&](const Slot& slot) { entries.push_back({slot.key, slot.value}); });
    return entries;
}
