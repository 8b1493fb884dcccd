#include "Runtime/Core/HashTable.h"

#include "Runtime/Allocator/Allocate.h"

#include <cstring>

namespace core
{
// Aligned as every bucket; only the mark is ever read.
const uint32_t HashTableBase::s_EmptyTable[] = {kEmptyBucket, 0};

void* HashTableBase::AllocateBuckets(size_t count, size_t bucketSize, size_t alignment, MemLabelId label)
{
    const size_t unit = bucketSize & -bucketSize;
    const bool positionsFit = count <= (size_t(1) << 32) / unit;
    void* buckets = positionsFit ? AllocateWithLabel(count * bucketSize, alignment, label) : nullptr;
    if (!buckets)
        throw std::bad_alloc();

    char* bucket = static_cast<char*>(buckets);
    const uint32_t mark = kEmptyBucket;
    for (size_t i = 0; i < count; ++i, bucket += bucketSize)
        memcpy(bucket, &mark, sizeof(mark));
    return buckets;
}

void HashTableBase::FreeBuckets(void* buckets, MemLabelId label)
{
    if (buckets != s_EmptyTable)
        FreeWithLabel(buckets, label);
}

void HashTableBase::Forget()
{
    *this = HashTableBase(m_Label);
}

bool HashTableBase::BucketsSuit(MemLabelId label) const
{
    return m_Label == label || MemLabelsShareAllocator(m_Buckets, m_Label, label);
}

size_t HashTableBase::NextBucketCount(size_t buckets, size_t entries)
{
    const size_t usable = UsableBuckets(buckets);
    if (usable > 2 * entries)
        buckets = usable >= 4 * entries ? buckets / 2 : buckets;
    else
        buckets *= 2;
    return std::max(buckets, kMinimumBuckets);
}
} // namespace core
