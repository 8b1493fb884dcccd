/*
 * Plans arrays as offsets in a future block and turns them into addresses only in Commit. Adding
 * an array rounds the running size up, records an entry and grows the size; Commit allocates once
 * and handles the entries in the order in which they were added.
 */
#include "Runtime/Allocator/BatchAllocator.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <cstring>

int32_t BatchAllocator::Add(uint64_t destination, int32_t parent, uint64_t elementSize, uint64_t count,
                            uint64_t alignment, const void* source, uint64_t copyCount)
{
    AlignNext(alignment);
    // The size is already rounded up, so it is this array's offset: after 20 bytes, an array
    // aligned to 8 starts at 24.
    const Entry entry = {destination, source, parent, m_Size, source ? std::min(count, copyCount) * elementSize : 0};
    if (m_Count < kInlineEntries)
        m_Entries[m_Count] = entry;
    else
        m_More.push_back(entry);

    // A size beyond all bounds stays there, so that the allocation fails.
    uint64_t bytes;
    if (__builtin_mul_overflow(elementSize, count, &bytes) || __builtin_add_overflow(m_Size, bytes, &m_Size))
        m_Size = UINT64_MAX;
    return int32_t(m_Count++);
}

void BatchAllocator::AlignNext(uint64_t alignment)
{
    m_Alignment = std::max(m_Alignment, alignment);
    if (m_Size <= UINT64_MAX - alignment)
        m_Size = AlignUp(m_Size, alignment);
}

void* BatchAllocator::Commit(MemLabelId label, bool keepUninitialized)
{
    char* block = static_cast<char*>(AllocateWithLabel(m_Size, m_Alignment, label));
    if (!block)
        return nullptr;
    if (!keepUninitialized)
        memset(block, 0, m_Size);

    // A parent comes before the arrays inside it, so its contents are copied before their
    // addresses are written into it. The other way round, the copy would overwrite those
    // addresses.
    for (uint64_t i = 0; i < m_Count; ++i)
    {
        const Entry& entry = GetEntry(i);
        char* array = block + entry.offset;
        if (entry.bytesToCopy > 0)
            memcpy(array, entry.source, entry.bytesToCopy);
        char* destination = entry.parent == kNoParent ? reinterpret_cast<char*>(entry.destination)
                                                      : block + GetEntry(entry.parent).offset + entry.destination;
        // memcpy stores the address whatever the pointer's type and alignment at the destination.
        memcpy(destination, &array, sizeof(array));
    }
    return block;
}
