/*
 * Manages the memory block behind a hash table without knowing its types, so callers pass the
 * entry size each time. Tables that own no block share one static array of tags, which must never
 * be written or freed.
 */
#include "Runtime/Core/HashTable.h"

#include "Runtime/Allocator/Allocate.h"

#include <cstring>

namespace core
{
// Aligned as every entry: nobody reads one here, but pointers are made.
alignas(16) const uint8_t HashTableBase::s_EmptyTable[] = {
    kEmptyPlace, kTableEnd, kTableEnd, kTableEnd, kTableEnd, kTableEnd, kTableEnd, kTableEnd,
    kTableEnd,   kTableEnd, kTableEnd, kTableEnd, kTableEnd, kTableEnd, kTableEnd, kTableEnd};

uint8_t* HashTableBase::AllocatePlaces(size_t count, size_t entrySize, size_t alignment, MemLabelId label)
{
    // A search loads 16 tags from its first place on, so from the last place it reads 15 beyond.
    // The end marks there match neither a hash tag nor an empty place.
    constexpr size_t kTagsBehindEnd = kTagsAtOnce - 1;
    const size_t entriesSize = count * entrySize;
    const bool placesFit = count <= size_t(1) << 32;
    void* block = placesFit ? AllocateWithLabel(entriesSize + count + kTagsBehindEnd, alignment, label) : nullptr;
    if (!block)
        throw std::bad_alloc();

    uint8_t* tags = static_cast<uint8_t*>(block) + entriesSize;
    memset(tags, kEmptyPlace, count);
    memset(tags + count, kTableEnd, kTagsBehindEnd);
    return tags;
}

void HashTableBase::FreePlaces(size_t entrySize)
{
    if (m_Tags != s_EmptyTable)
        FreeWithLabel(GetBlock(entrySize), m_Label);
}

void HashTableBase::Forget()
{
    *this = HashTableBase(m_Label);
}

bool HashTableBase::PlacesSuit(size_t entrySize, MemLabelId label) const
{
    return m_Label == label || MemLabelsShareAllocator(GetBlock(entrySize), m_Label, label);
}

size_t HashTableBase::NextPlaceCount(size_t places, size_t entries)
{
    // With 128 places, 85 are usable: 43 or more entries double the table, 22 to 42 keep its size,
    // and 21 or fewer halve it.
    const size_t usable = UsablePlaces(places);
    if (usable > 2 * entries)
        places = usable >= 4 * entries ? places / 2 : places;
    else
        places *= 2;
    return std::max(places, kMinimumPlaces);
}
} // namespace core
