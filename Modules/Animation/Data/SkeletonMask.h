#pragma once

#include "Modules/Animation/Data/OffsetPtr.h"

/// How much a layer has to say about one transform.
struct SkeletonMaskElement
{
    static const char* GetTypeString() { return "SkeletonMaskElement"; }
    static constexpr bool kHasStoredLayout = true; // 4-byte values, as in files
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_PathHash, "m_PathHash");
        transfer.Transfer(m_Weight, "m_Weight");
    }

    uint32_t m_PathHash = 0; ///< of the way to the transform, below the animated object
    float m_Weight = 0;
};

/// The transforms that a layer moves. Without any, it moves them all.
struct SkeletonMask
{
    static const char* GetTypeString() { return "SkeletonMask"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Data, "m_Data");
    }

    BlobArray<SkeletonMaskElement> m_Data;
};

inline SkeletonMask* CreateSkeletonMask(uint32_t count, const SkeletonMaskElement* elements,
                                        RuntimeAllocator& allocator)
{
    auto* mask = allocator.New<SkeletonMask>();
    mask->m_Data.Assign(elements, count, allocator);
    return mask;
}

inline void DestroySkeletonMask(SkeletonMask* mask, RuntimeAllocator& allocator)
{
    if (!mask)
        return;
    mask->m_Data.Free(allocator);
    allocator.Delete(mask);
}
