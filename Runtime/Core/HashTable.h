#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Core/BitwiseMovable.h"
#include "Runtime/Core/Hash.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <utility>

// The common part of core::hash_map and core::hash_set.

namespace core
{
/// The state of a place in a table: 7 bits of the key's hash, or one of these.
enum HashTag : uint8_t
{
    kTableEnd = 0x80,
    kDeletedPlace = 0xFE,
    kEmptyPlace = 0xFF,
};

/// An entry of a map: `entry.first` is the key, which must not be changed, and `entry.second` the value.
template <class Key, class Value>
struct hash_entry
{
    hash_entry() {}
    ~hash_entry() {}

    template <size_t Index>
    auto& get()
    {
        if constexpr (Index == 0)
            return std::as_const(first);
        else
            return second;
    }
    template <size_t Index>
    const auto& get() const
    {
        if constexpr (Index == 0)
            return first;
        else
            return second;
    }

    // Unions, since the table makes and destroys them.
    union
    {
        Key first;
    };
    union
    {
        Value second;
    };
};

template <class Key>
struct hash_entry<Key, void>
{
    hash_entry() {}
    ~hash_entry() {}

    union
    {
        Key first;
    };
};

/// The part that needs no types. A table is one block of memory: its entries from the last to the first, then their
/// tags from the first to the last. One pointer, to where the two meet, leads to both; a search looks at many tags at
/// once, and mostly at no entry but the one that it wants.
class HashTableBase
{
protected:
    constexpr explicit HashTableBase(MemLabelId label) : m_Label(label) {}

    /// Returns the tags of new places, all empty. Throws std::bad_alloc when there is no memory.
    static uint8_t* AllocatePlaces(size_t count, size_t entrySize, size_t alignment, MemLabelId label);
    void FreePlaces(size_t entrySize);
    /// Leaves the table as if it had never held anything.
    void Forget();
    /// Whether a table under `label` may free our memory.
    bool PlacesSuit(size_t entrySize, MemLabelId label) const;

    static constexpr size_t kMinimumPlaces = 64;
    static constexpr size_t UsablePlaces(size_t places) { return places * 2 / 3; }
    /// The least number of places for so many entries.
    static constexpr size_t PlacesFor(size_t entries)
    {
        return std::bit_ceil(std::max(kMinimumPlaces, entries + (entries + 1) / 2));
    }
    /// Gives the new size of a table that has run out of free places: larger, or the same to drop the deleted ones.
    static size_t NextPlaceCount(size_t places, size_t entries);

    uint8_t* TagsEnd() const { return m_Tags + m_Mask + 1; }

    /// Tells which of the first places on the path from `place` on have the tag, with a bit for the distance of each.
    uint32_t MatchPath(uint32_t place, uint8_t tag) const
    {
        using Tags = char __attribute__((vector_size(kTagsAtOnce)));
        Tags tags;
        __builtin_memcpy(&tags, m_Tags + place, sizeof(tags));
        const Tags matches = Tags(tags == char(tag));
#if defined(__SSE2__)
        constexpr uint32_t kPath = 1 << 0 | 1 << 1 | 1 << 3 | 1 << 6 | 1 << 10 | 1 << 15;
        return __builtin_ia32_pmovmskb128(matches) & kPath;
#else
        uint32_t result = 0;
        for (const int distance : {0, 1, 3, 6, 10, 15})
            result |= matches[distance] & 1 << distance;
        return result;
#endif
    }

    static constexpr size_t kTagsAtOnce = 16;
    static const uint8_t s_EmptyTable[kTagsAtOnce];

    uint8_t* m_Tags = const_cast<uint8_t*>(s_EmptyTable); ///< kTableEnd follows the last one
    uint32_t m_Mask = 0;                                  ///< the last place
    uint32_t m_Count = 0;
    uint32_t m_FreePlaces = 0; ///< never-used places that may still be taken
    MemLabelId m_Label;

private:
    void* GetBlock(size_t entrySize) const
    {
        return m_Tags - (size_t(m_Mask) + 1) * entrySize;
    }
};

template <class Key, class Value, class Hash, class Equal>
class hash_table : protected HashTableBase
{
protected:
    using Entry = hash_entry<Key, Value>;
    static constexpr bool kIsMap = !std::is_void_v<Value>;
    /// Strings are looked up by their text, without making one.
    using LookupKey = std::conditional_t<StringLike<Key>, string_ref, const Key&>;

    template <class T>
    class Iterator
    {
    public:
        using value_type = std::remove_const_t<T>;
        using difference_type = ptrdiff_t;

        Iterator() = default;
        template <class Other>
        requires(std::is_same_v<const Other, T> && !std::is_same_v<Other, T>) Iterator(const Iterator<Other>& other)
            : m_Tag(other.m_Tag), m_Entry(other.m_Entry)
        {
        }

        T& operator*() const
        {
            if constexpr (kIsMap)
                return *m_Entry;
            else
                return m_Entry->first;
        }
        T* operator->() const { return &**this; }
        Iterator& operator++()
        {
            ++m_Tag;
            --m_Entry;
            return SkipFree();
        }
        Iterator operator++(int)
        {
            const Iterator old = *this;
            ++*this;
            return old;
        }
        friend bool operator==(const Iterator& a, const Iterator& b) { return a.m_Tag == b.m_Tag; }

    private:
        friend hash_table;
        template <class>
        friend class Iterator;
        Iterator(uint8_t* tag, Entry* entry) : m_Tag(tag), m_Entry(entry) {}
        Iterator& SkipFree()
        {
            for (; *m_Tag >= kDeletedPlace; ++m_Tag)
                --m_Entry;
            return *this;
        }

        uint8_t* m_Tag = nullptr;
        Entry* m_Entry = nullptr;
    };

public:
    using key_type = Key;
    using value_type = std::conditional_t<kIsMap, Entry, Key>;
    using iterator = Iterator<std::conditional_t<kIsMap, Entry, const Key>>;
    using const_iterator = Iterator<std::conditional_t<kIsMap, const Entry, const Key>>;
    using bitwise_movable = hash_table;

    constexpr hash_table() : hash_table(kMemHashMap) {}
    constexpr explicit hash_table(MemLabelId label) : HashTableBase(label) {}
    hash_table(const hash_table& other) : hash_table(other, LastingLabel(other)) {}
    hash_table(const hash_table& other, MemLabelId label) : hash_table(label) { *this = other; }
    hash_table(hash_table&& other) noexcept : hash_table(std::move(other), LastingLabel(other)) {}
    hash_table(hash_table&& other, MemLabelId label) : hash_table(label) { *this = std::move(other); }
    ~hash_table() { clear_dealloc(); }

    hash_table& operator=(const hash_table& other);
    hash_table& operator=(hash_table&& other);

    size_t size() const { return m_Count; }
    bool empty() const { return m_Count == 0; }
    size_t bucket_count() const { return m_Mask == 0 ? 0 : size_t(m_Mask) + 1; }
    MemLabelId get_label() const { return m_Label; }

    iterator begin() { return First(); }
    iterator end() { return End(); }
    const_iterator begin() const { return First(); }
    const_iterator end() const { return End(); }

    iterator find(LookupKey key) { return Find(key, Hash()(key)); }
    const_iterator find(LookupKey key) const { return Find(key, Hash()(key)); }
    bool contains(LookupKey key) const { return find(key) != end(); }
    size_t count(LookupKey key) const { return contains(key); }

    /// Returns how many were erased: 0 or 1. May shrink the table, which moves all entries.
    size_t erase(LookupKey key)
    {
        const iterator found = find(key);
        if (found == end())
            return 0;
        Erase(found);
        const size_t wanted = PlacesFor(m_Count * 2);
        if (wanted < bucket_count())
            Rebuild(wanted);
        return 1;
    }
    /// Returns the entry behind the erased one. Moves nothing, so that a loop may erase as it goes.
    iterator erase(const_iterator position)
    {
        iterator entry(position.m_Tag, position.m_Entry);
        Erase(entry);
        return ++entry;
    }

    /// Makes room for `count` entries in all.
    void reserve(size_t count)
    {
        if (count > m_Count + m_FreePlaces)
            Rebuild(PlacesFor(count));
    }
    /// Keeps the memory for the next entries.
    void clear();
    void clear_dealloc()
    {
        DestroyEntries();
        FreePlaces(sizeof(Entry));
        Forget();
    }

protected:
    /// Finds the key's entry, or takes a place and has `construct(entry)` make key and value in it.
    template <class Construct>
    std::pair<iterator, bool> Insert(LookupKey key, Construct construct);

private:
    /// The hash bits from here on choose the place. Loops meet the entries in the order of their places, and games
    /// should find it the same in every version: so this follows the size of a hash, a key and a value together.
    static constexpr int kFirstPlaceBit = []
    {
        const auto end = [](size_t offset, size_t size, size_t alignment) { return RoundUp(offset, alignment) + size; };
        size_t size = end(sizeof(uint32_t), sizeof(Key), alignof(Key)), alignment = std::max<size_t>(4, alignof(Key));
        if constexpr (kIsMap)
        {
            size = end(size, sizeof(Value), alignof(Value));
            alignment = std::max(alignment, alignof(Value));
        }
        return std::countr_zero(end(size, 0, alignment));
    }();

    uint32_t FirstPlace(uint32_t hash) const { return hash >> kFirstPlaceBit & m_Mask; }
    static uint8_t GetTag(uint32_t hash) { return hash >> 25; }
    static MemLabelId LastingLabel(const hash_table& source)
    {
        return source.m_Label.IsTemporary() ? kMemHashMap : source.m_Label;
    }

    Entry* EntryAt(uint32_t place) const { return reinterpret_cast<Entry*>(m_Tags) - 1 - place; }
    iterator IteratorAt(uint32_t place) const { return {m_Tags + place, EntryAt(place)}; }
    iterator First() const { return IteratorAt(0).SkipFree(); }
    iterator End() const { return {TagsEnd(), nullptr}; }

    [[gnu::always_inline]] iterator Find(LookupKey key, uint32_t hash) const;
    /// Searches a path that is longer than what MatchPath sees.
    [[gnu::noinline]] iterator FindOnLongPath(LookupKey key, uint32_t hash) const;
    /// The first place on the hash's path that is empty or deleted.
    uint32_t FindFree(uint32_t hash) const;
    void Erase(iterator entry);
    void DestroyEntries();
    static void MoveEntry(Entry* from, Entry* to);
    /// Gives the table another number of places, and sweeps out the deleted ones.
    void Rebuild(size_t places);
    /// Gives an empty table its first places.
    void Allocate(size_t places);
    /// Moves the other's entries into our places, where nothing may be yet, and frees its memory.
    void TakeEntries(hash_table& other);
};

// A path leads from a place to the one 1 further, then 2, then 3, and so on, around the table's end. It ends at an
// empty place. In a table at most two thirds full, few are longer than what MatchPath sees.
template <class Key, class Value, class Hash, class Equal>
inline auto hash_table<Key, Value, Hash, Equal>::Find(LookupKey key, uint32_t hash) const -> iterator
{
    const uint32_t place = FirstPlace(hash);
    __builtin_prefetch(EntryAt(place)); // mostly the one: it comes from memory together with the tags
    for (uint32_t matches = MatchPath(place, GetTag(hash)); matches != 0; matches &= matches - 1)
    {
        const uint32_t match = place + std::countr_zero(matches);
        if (Equal()(EntryAt(match)->first, key)) [[likely]]
            return IteratorAt(match);
    }
    return MatchPath(place, kEmptyPlace) != 0 ? End() : FindOnLongPath(key, hash);
}

template <class Key, class Value, class Hash, class Equal>
auto hash_table<Key, Value, Hash, Equal>::FindOnLongPath(LookupKey key, uint32_t hash) const -> iterator
{
    uint32_t place = FirstPlace(hash);
    for (uint32_t step = 1; m_Tags[place] != kEmptyPlace; ++step)
    {
        if (m_Tags[place] == GetTag(hash) && Equal()(EntryAt(place)->first, key))
            return IteratorAt(place);
        place = (place + step) & m_Mask;
    }
    return End();
}

template <class Key, class Value, class Hash, class Equal>
uint32_t hash_table<Key, Value, Hash, Equal>::FindFree(uint32_t hash) const
{
    uint32_t place = FirstPlace(hash);
    for (uint32_t step = 1; m_Tags[place] < kDeletedPlace; ++step)
        place = (place + step) & m_Mask;
    return place;
}

template <class Key, class Value, class Hash, class Equal>
template <class Construct>
auto hash_table<Key, Value, Hash, Equal>::Insert(LookupKey key, Construct construct) -> std::pair<iterator, bool>
{
    const uint32_t hash = Hash()(key);
    if (const iterator found = Find(key, hash); found != End())
        return {found, false};

    uint32_t place;
    if (m_FreePlaces == 0)
    {
        // The entry is made before the others move, since the arguments may refer to one of them.
        Entry loose;
        construct(&loose);
        Rebuild(NextPlaceCount(bucket_count(), m_Count));
        place = FindFree(hash);
        MoveEntry(&loose, EntryAt(place));
    }
    else
    {
        place = FindFree(hash);
        construct(EntryAt(place));
    }
    m_FreePlaces -= m_Tags[place] == kEmptyPlace;
    m_Tags[place] = GetTag(hash);
    ++m_Count;
    return {IteratorAt(place), true};
}

template <class Key, class Value, class Hash, class Equal>
void hash_table<Key, Value, Hash, Equal>::MoveEntry(Entry* from, Entry* to)
{
    RelocateObjects(&from->first, &from->first + 1, &to->first);
    if constexpr (kIsMap)
        RelocateObjects(&from->second, &from->second + 1, &to->second);
}

template <class Key, class Value, class Hash, class Equal>
void hash_table<Key, Value, Hash, Equal>::Erase(iterator entry)
{
    entry.m_Entry->first.~Key();
    if constexpr (kIsMap)
        entry.m_Entry->second.~Value();
    *entry.m_Tag = kDeletedPlace;
    --m_Count;
}

template <class Key, class Value, class Hash, class Equal>
void hash_table<Key, Value, Hash, Equal>::DestroyEntries()
{
    if constexpr (!std::is_trivially_destructible_v<Key> || (kIsMap && !std::is_trivially_destructible_v<Value>))
        for (iterator entry = First(); entry != End(); ++entry)
            Erase(entry);
}

template <class Key, class Value, class Hash, class Equal>
void hash_table<Key, Value, Hash, Equal>::clear()
{
    DestroyEntries();
    m_Count = 0;
    m_FreePlaces = UsablePlaces(bucket_count());
    if (m_Mask != 0)
        std::fill(m_Tags, TagsEnd(), uint8_t(kEmptyPlace));
}

template <class Key, class Value, class Hash, class Equal>
void hash_table<Key, Value, Hash, Equal>::Allocate(size_t places)
{
    m_Tags = AllocatePlaces(places, sizeof(Entry), alignof(Entry), m_Label);
    m_Mask = places - 1;
    m_FreePlaces = UsablePlaces(places);
}

template <class Key, class Value, class Hash, class Equal>
void hash_table<Key, Value, Hash, Equal>::Rebuild(size_t places)
{
    hash_table rebuilt(m_Label);
    rebuilt.Allocate(places); // may throw: nothing has changed yet
    rebuilt.TakeEntries(*this);
    HashTableBase::operator=(rebuilt);
    rebuilt.Forget();
}

template <class Key, class Value, class Hash, class Equal>
void hash_table<Key, Value, Hash, Equal>::TakeEntries(hash_table& other)
{
    for (iterator entry = other.First(); entry != other.End(); ++entry)
    {
        const uint32_t place = FindFree(Hash()(entry.m_Entry->first));
        MoveEntry(entry.m_Entry, EntryAt(place));
        m_Tags[place] = *entry.m_Tag;
    }
    m_Count = other.m_Count;
    m_FreePlaces -= other.m_Count;
    other.FreePlaces(sizeof(Entry));
    other.Forget();
}

template <class Key, class Value, class Hash, class Equal>
auto hash_table<Key, Value, Hash, Equal>::operator=(const hash_table& other) -> hash_table&
{
    if (this == &other)
        return *this;
    clear_dealloc();
    if (other.empty())
        return *this;
    Allocate(other.bucket_count());
    for (iterator entry = other.First(); entry != other.End(); ++entry)
    {
        const uint32_t place = FindFree(Hash()(entry.m_Entry->first));
        Entry* copy = EntryAt(place);
        ::new (static_cast<void*>(&copy->first)) Key(entry.m_Entry->first);
        if constexpr (kIsMap)
            ::new (static_cast<void*>(&copy->second)) Value(entry.m_Entry->second);
        m_Tags[place] = *entry.m_Tag;
        ++m_Count;
        --m_FreePlaces;
    }
    return *this;
}

template <class Key, class Value, class Hash, class Equal>
auto hash_table<Key, Value, Hash, Equal>::operator=(hash_table&& other) -> hash_table&
{
    if (this == &other)
        return *this;
    clear_dealloc();
    if (other.empty())
        return *this;
    if (other.PlacesSuit(sizeof(Entry), m_Label))
    {
        const MemLabelId label = m_Label;
        HashTableBase::operator=(other);
        m_Label = label;
        other.Forget();
    }
    else
    {
        Allocate(other.bucket_count());
        TakeEntries(other);
    }
    return *this;
}
} // namespace core
