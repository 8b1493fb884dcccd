/*
 * Allocates, clears, fills and frees bit arrays by whole words, so 40 bits take 8 bytes and the
 * unused bits at the end are written too.
 */
#include "Runtime/Core/BitArray.h"

#include "Runtime/Allocator/Allocate.h"

#include <cstring>

uint32_t* AllocateBitArray(size_t bitCount, MemLabelId label)
{
    return static_cast<uint32_t*>(CallocateWithLabel(BitArrayWordCount(bitCount), sizeof(uint32_t), 16, label));
}

void ClearBitArray(uint32_t* bits, size_t bitCount)
{
    memset(bits, 0, BitArrayWordCount(bitCount) * sizeof(uint32_t));
}

void FreeBitArray(uint32_t** bits, MemLabelId label)
{
    FreeWithLabel(*bits, label);
    *bits = nullptr;
}

// Counts words, not bits as ClearBitArray does.
void FillWordsWithOnes(uint32_t* words, size_t count)
{
    memset(words, 0xFF, count * sizeof(uint32_t));
}
