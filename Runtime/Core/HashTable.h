#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Core/BitwiseMovable.h"
#include "Runtime/Core/Hash.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <utility>

// What core::hash_map and core::hash_set share.

namespace core
{
/// The word at the start of every bucket: the key's hash with its two low bits cleared, or one of these.
enum HashMark : uint32_t
{
    kEmptyBucket = 0xFFFFFFFF,
    kDeletedBucket = 0xFFFFFFFE,
};

/// An entry of a map: `entry.first` is the key, which must not be changed, and `entry.second` the value.
template <class Key, class Value>
struct hash_bucket
{
    hash_bucket() {}
    ~hash_bucket() {}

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

    // Alive while the hash is no mark. Unions, since the table makes and destroys them.
    uint32_t hash;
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
struct hash_bucket<Key, void>
{
    hash_bucket() {}
    ~hash_bucket() {}

    uint32_t hash;
    union
    {
        Key first;
    };
};

/// The part that needs no types.
class HashTableBase
{
protected:
    constexpr explicit HashTableBase(MemLabelId label) : m_Label(label) {}

    /// Buckets marked empty, in new memory. Throws std::bad_alloc when there is none.
    static void* AllocateBuckets(size_t count, size_t bucketSize, size_t alignment, MemLabelId label);
    static void FreeBuckets(void* buckets, MemLabelId label);
    /// Leaves the table as if it had never held anything.
    void Forget();
    /// Whether a table under `label` may free our buckets.
    bool BucketsSuit(MemLabelId label) const;

    static constexpr size_t kMinimumBuckets = 64;
    static constexpr size_t UsableBuckets(size_t buckets) { return buckets * 2 / 3; }
    /// The least number of buckets that holds `entries`.
    static constexpr size_t BucketsFor(size_t entries)
    {
        return std::bit_ceil(std::max(kMinimumBuckets, entries + (entries + 1) / 2));
    }
    /// For a table that has run out of free slots: larger, or with its deleted buckets swept out.
    static size_t NextBucketCount(size_t buckets, size_t entries);

    alignas(8) static const uint32_t s_EmptyTable[];

    void* m_Buckets = const_cast<uint32_t*>(s_EmptyTable); ///< the shared empty bucket until the first insertion
    uint32_t m_Mask = 0;                                   ///< the last position; see hash_table
    uint32_t m_Count = 0;
    uint32_t m_FreeSlots = 0; ///< never-used buckets that may still be taken
    MemLabelId m_Label;
};

template <class Key, class Value, class Hash, class Equal>
class hash_table : protected HashTableBase
{
protected:
    using Bucket = hash_bucket<Key, Value>;
    static constexpr bool kIsMap = !std::is_void_v<Value>;
    /// Strings are looked up by their text, without making one.
    using LookupKey = std::conditional_t<StringLike<Key>, string_ref, const Key&>;

    template <class Entry>
    class Iterator
    {
    public:
        using value_type = std::remove_const_t<Entry>;
        using difference_type = ptrdiff_t;

        Iterator() = default;
        Iterator(Bucket* bucket, Bucket* end) : m_Bucket(bucket), m_End(end) {}
        template <class Other>
        requires(std::is_same_v<const Other, Entry> && !std::is_same_v<Other, Entry>)
            Iterator(const Iterator<Other>& other)
            : m_Bucket(other.m_Bucket), m_End(other.m_End)
        {
        }

        Entry& operator*() const
        {
            if constexpr (kIsMap)
                return *m_Bucket;
            else
                return m_Bucket->first;
        }
        Entry* operator->() const { return &**this; }
        Iterator& operator++()
        {
            ++m_Bucket;
            return SkipUnused();
        }
        Iterator operator++(int)
        {
            const Iterator old = *this;
            ++*this;
            return old;
        }
        friend bool operator==(const Iterator& a, const Iterator& b) { return a.m_Bucket == b.m_Bucket; }

    private:
        friend hash_table;
        template <class>
        friend class Iterator;
        Iterator& SkipUnused()
        {
            while (m_Bucket != m_End && m_Bucket->hash >= kDeletedBucket)
                ++m_Bucket;
            return *this;
        }

        Bucket* m_Bucket = nullptr;
        Bucket* m_End = nullptr;
    };

public:
    using key_type = Key;
    using value_type = std::conditional_t<kIsMap, Bucket, Key>;
    using iterator = Iterator<std::conditional_t<kIsMap, Bucket, const Key>>;
    using const_iterator = Iterator<std::conditional_t<kIsMap, const Bucket, const Key>>;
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
    size_t bucket_count() const { return m_Mask == 0 ? 0 : m_Mask / kUnit + 1; }
    MemLabelId get_label() const { return m_Label; }

    iterator begin() { return iterator(Buckets(), BucketsEnd()).SkipUnused(); }
    iterator end() { return {BucketsEnd(), BucketsEnd()}; }
    const_iterator begin() const { return const_iterator(Buckets(), BucketsEnd()).SkipUnused(); }
    const_iterator end() const { return {BucketsEnd(), BucketsEnd()}; }

    iterator find(LookupKey key) { return {Find(key), BucketsEnd()}; }
    const_iterator find(LookupKey key) const { return {Find(key), BucketsEnd()}; }
    bool contains(LookupKey key) const { return Find(key) != BucketsEnd(); }
    size_t count(LookupKey key) const { return contains(key); }

    /// Returns how many were erased: 0 or 1. May shrink the table, which moves all entries.
    size_t erase(LookupKey key)
    {
        Bucket* bucket = Find(key);
        if (bucket == BucketsEnd())
            return 0;
        Erase(bucket);
        const size_t wanted = BucketsFor(m_Count * 2);
        if (wanted < bucket_count())
            resize(wanted);
        return 1;
    }
    /// Returns the entry behind the erased one. Moves nothing, so that a loop may erase as it goes.
    iterator erase(const_iterator position)
    {
        Erase(position.m_Bucket);
        return iterator(position.m_Bucket + 1, BucketsEnd()).SkipUnused();
    }

    /// Makes room for `count` entries in all.
    void reserve(size_t count)
    {
        if (count > m_Count + m_FreeSlots)
            resize(BucketsFor(count));
    }
    /// Keeps the memory for the next entries.
    void clear();
    void clear_dealloc()
    {
        DestroyEntries();
        FreeBuckets(m_Buckets, m_Label);
        Forget();
    }

protected:
    /// Finds the key's bucket, or takes one and has `construct(bucket)` make key and value in it.
    template <class Construct>
    std::pair<iterator, bool> Insert(LookupKey key, Construct construct);

private:
    // A position is an index times kUnit, the power of two in the bucket's size. So the hash, whose two low bits tell
    // nothing, is masked into a position directly.
    static constexpr uint32_t kUnit = sizeof(Bucket) & -sizeof(Bucket);
    static_assert(kUnit >= 4);
    Bucket* At(uint32_t position) const
    {
        return reinterpret_cast<Bucket*>(static_cast<char*>(m_Buckets) + size_t(position) * (sizeof(Bucket) / kUnit));
    }
    Bucket* Buckets() const { return static_cast<Bucket*>(m_Buckets); }
    Bucket* BucketsEnd() const { return Buckets() + m_Mask / kUnit + 1; }

    static uint32_t StoredHash(LookupKey key) { return Hash()(key) & ~3u; }
    static MemLabelId LastingLabel(const hash_table& source)
    {
        return source.m_Label.IsTemporary() ? kMemHashMap : source.m_Label;
    }

    Bucket* Find(LookupKey key) const;
    /// The first empty bucket on the hash's path.
    Bucket* FindEmpty(uint32_t hash) const;
    void Erase(Bucket* bucket);
    void DestroyEntries();
    static void MoveEntry(Bucket* from, Bucket* to);
    /// Rebuilds the table with another number of buckets, and without deleted ones.
    void resize(size_t buckets);
    /// Gives the table new buckets, all empty. The old ones are the caller's.
    void Renew(size_t buckets);
    /// Moves the entries from `first` to `last` into our empty buckets.
    void TakeEntries(Bucket* first, Bucket* last);
};

template <class Key, class Value, class Hash, class Equal>
auto hash_table<Key, Value, Hash, Equal>::Find(LookupKey key) const -> Bucket*
{
    const uint32_t hash = StoredHash(key);
    uint32_t position = hash & m_Mask;
    for (uint32_t step = kUnit;; step += kUnit)
    {
        Bucket* bucket = At(position);
        if (bucket->hash == hash && Equal()(bucket->first, key))
            return bucket;
        if (bucket->hash == kEmptyBucket)
            return BucketsEnd();
        position = (position + step) & m_Mask;
    }
}

template <class Key, class Value, class Hash, class Equal>
auto hash_table<Key, Value, Hash, Equal>::FindEmpty(uint32_t hash) const -> Bucket*
{
    uint32_t position = hash & m_Mask;
    for (uint32_t step = kUnit; At(position)->hash != kEmptyBucket; step += kUnit)
        position = (position + step) & m_Mask;
    return At(position);
}

template <class Key, class Value, class Hash, class Equal>
template <class Construct>
auto hash_table<Key, Value, Hash, Equal>::Insert(LookupKey key, Construct construct) -> std::pair<iterator, bool>
{
    const uint32_t hash = StoredHash(key);
    uint32_t position = hash & m_Mask;
    Bucket* deleted = nullptr;
    Bucket* bucket;
    for (uint32_t step = kUnit;; step += kUnit)
    {
        bucket = At(position);
        if (bucket->hash == hash && Equal()(bucket->first, key))
            return {{bucket, BucketsEnd()}, false};
        if (bucket->hash == kEmptyBucket)
            break;
        if (bucket->hash == kDeletedBucket && !deleted)
            deleted = bucket;
        position = (position + step) & m_Mask;
    }

    if (m_FreeSlots == 0)
    {
        // Made before the others move, since the arguments may refer to one of them.
        Bucket loose;
        construct(&loose);
        resize(NextBucketCount(bucket_count(), m_Count));
        bucket = FindEmpty(hash);
        MoveEntry(&loose, bucket);
        --m_FreeSlots;
    }
    else
    {
        if (deleted)
            bucket = deleted;
        construct(bucket);
        m_FreeSlots -= !deleted;
    }
    bucket->hash = hash;
    ++m_Count;
    return {{bucket, BucketsEnd()}, true};
}

template <class Key, class Value, class Hash, class Equal>
void hash_table<Key, Value, Hash, Equal>::MoveEntry(Bucket* from, Bucket* to)
{
    RelocateObjects(&from->first, &from->first + 1, &to->first);
    if constexpr (kIsMap)
        RelocateObjects(&from->second, &from->second + 1, &to->second);
}

template <class Key, class Value, class Hash, class Equal>
void hash_table<Key, Value, Hash, Equal>::Erase(Bucket* bucket)
{
    bucket->first.~Key();
    if constexpr (kIsMap)
        bucket->second.~Value();
    bucket->hash = kDeletedBucket;
    --m_Count;
}

template <class Key, class Value, class Hash, class Equal>
void hash_table<Key, Value, Hash, Equal>::DestroyEntries()
{
    if constexpr (!std::is_trivially_destructible_v<Key> || (kIsMap && !std::is_trivially_destructible_v<Value>))
        for (iterator entry = begin(); entry != end(); ++entry)
            Erase(entry.m_Bucket);
}

template <class Key, class Value, class Hash, class Equal>
void hash_table<Key, Value, Hash, Equal>::clear()
{
    DestroyEntries();
    m_Count = 0;
    m_FreeSlots = UsableBuckets(bucket_count());
    if (m_Mask != 0)
        for (Bucket* bucket = Buckets(); bucket != BucketsEnd(); ++bucket)
            bucket->hash = kEmptyBucket;
}

template <class Key, class Value, class Hash, class Equal>
void hash_table<Key, Value, Hash, Equal>::Renew(size_t buckets)
{
    m_Buckets = AllocateBuckets(buckets, sizeof(Bucket), alignof(Bucket), m_Label);
    m_Mask = (buckets - 1) * kUnit;
    m_FreeSlots = UsableBuckets(buckets) - m_Count;
}

template <class Key, class Value, class Hash, class Equal>
void hash_table<Key, Value, Hash, Equal>::resize(size_t buckets)
{
    Bucket *first = Buckets(), *last = BucketsEnd();
    Renew(buckets);
    TakeEntries(first, last);
    FreeBuckets(first, m_Label);
}

template <class Key, class Value, class Hash, class Equal>
void hash_table<Key, Value, Hash, Equal>::TakeEntries(Bucket* first, Bucket* last)
{
    for (; first != last; ++first)
    {
        if (first->hash >= kDeletedBucket)
            continue;
        Bucket* bucket = FindEmpty(first->hash);
        MoveEntry(first, bucket);
        bucket->hash = first->hash;
    }
}

template <class Key, class Value, class Hash, class Equal>
auto hash_table<Key, Value, Hash, Equal>::operator=(const hash_table& other) -> hash_table&
{
    if (this == &other)
        return *this;
    clear_dealloc();
    if (other.empty())
        return *this;
    Renew(other.bucket_count());
    for (const_iterator entry = other.begin(); entry != other.end(); ++entry)
    {
        const Bucket* from = entry.m_Bucket;
        Bucket* bucket = FindEmpty(from->hash);
        ::new (static_cast<void*>(&bucket->first)) Key(from->first);
        if constexpr (kIsMap)
            ::new (static_cast<void*>(&bucket->second)) Value(from->second);
        bucket->hash = from->hash;
        ++m_Count;
        --m_FreeSlots;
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
    if (other.BucketsSuit(m_Label))
    {
        const MemLabelId label = m_Label;
        HashTableBase::operator=(other);
        m_Label = label;
    }
    else
    {
        m_Count = other.m_Count;
        Renew(other.bucket_count());
        TakeEntries(other.Buckets(), other.BucketsEnd());
        FreeBuckets(other.m_Buckets, other.m_Label);
    }
    other.Forget();
    return *this;
}
} // namespace core
