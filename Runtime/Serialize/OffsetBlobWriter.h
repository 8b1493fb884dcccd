#pragma once

#include "Runtime/Serialize/TransferBase.h"

/// Packs a structure, and all that it points to, into one block of bytes that can be copied, stored and used as it is:
/// each pointer becomes the distance from its own place to what it points to, and null becomes 0.
///
///     dynamic_array<uint8_t> blob(kMemAnimation);
///     OffsetBlobWriter writer(blob, 0, kPlatform);
///     writer.Transfer(controller, "m_Controller");
///
/// Fields lie in their order, each at its natural alignment, as the compiler lays out the structure. What is pointed to
/// follows behind everything written so far. The routine of a pointer calls TransferOffsetPtr.
class OffsetBlobWriter : public TransferBase
{
public:
    static constexpr bool kIsWriting = true;

    /// Where a pointer lies in the blob, and what it points to.
    struct OffsetInfo
    {
        static constexpr uint64_t kNull = 0xFFFFF;

        uint64_t slot = kNull;
        uint64_t target = kNull;
        uint64_t sizeBefore = kNull; ///< of the blob, without the target
    };

    /// The platform decides how wide the distances are.
    OffsetBlobWriter(dynamic_array<uint8_t>& blob, uint64_t flags, int32_t targetPlatform);

    /// Lets pointers to equal structures share one.
    void SetReduceCopy(bool reduceCopy) { m_ReduceCopy = reduceCopy; }

    template <class T>
    void Transfer(T& data, const char* name, uint32_t metaFlags = kMetaNone)
    {
        const bool hasOwnBlock = m_IsAllocationPending;
        if (hasOwnBlock)
            AllocateBlock(sizeof(T), alignof(T));
        AlignBlock(alignof(T));
        SerializeTraits<T>::Transfer(data, *this);
        AlignBlock(alignof(T));
        if (hasOwnBlock)
            PopBlock();
    }
    template <class T>
    void TransferBasicData(const T& data)
    {
        WriteBytes(&data, sizeof(T));
    }
    /// The pointer may be null.
    template <class T>
    void TransferOffsetPtr(T* data)
    {
        const bool isRoot = m_IsAllocationPending;
        if (isRoot)
            AllocateBlock(8, 8);
        AlignBlock(8);
        const OffsetInfo info = WriteOffset(data != nullptr, alignof(T));
        if (data)
            Transfer(*data, "data");
        Deduplicate(info, alignof(T));
        if (isRoot)
            PopBlock();
    }
    /// Transfers so many structures, one behind the other.
    template <class T>
    void TransferOffsetArray(T* elements, size_t count)
    {
        AlignBlock(8);
        const OffsetInfo info = WriteOffset(count != 0, alignof(T));
        if (count == 0)
            return;
        AllocateBlock(count * sizeof(T), alignof(T));
        for (size_t i = 0; i < count; ++i)
            Transfer(elements[i], "data");
        PopBlock();
        Deduplicate(info, alignof(T));
    }
    void Align() { AlignBlock(4); }

    // These are the single steps, for routines that place several structures behind one pointer. Fields go to the block
    // allocated last.

    void AllocateBlock(uint64_t size, uint64_t alignment);
    void PopBlock() { m_Blocks.pop_back(); }
    OffsetInfo WriteOffset(bool isNonNull, uint64_t alignment);
    /// Call it once the target is complete.
    void Deduplicate(const OffsetInfo& info, uint64_t alignment);

private:
    struct Block
    {
        uint64_t offset;
        uint64_t size;
        uint64_t used;
    };

    /// A pointer that leads back to an earlier structure.
    struct SharedTarget
    {
        uint64_t slot;
        uint64_t target;
    };

    void AlignBlock(uint64_t alignment);
    void WriteBytes(const void* data, uint64_t size);
    void StoreOffset(uint64_t slot, int64_t distance);

    dynamic_array<uint8_t>& m_Blob;
    dynamic_array<Block> m_Blocks{kMemTempAlloc}; // which are being filled
    dynamic_array<SharedTarget> m_SharedTargets{kMemTempAlloc};
    uint64_t m_OffsetSize;
    bool m_IsAllocationPending = true; // the next structure starts a block
    bool m_ReduceCopy = false;
};
