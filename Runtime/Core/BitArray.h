#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Math/Rounding.h"

#include <cstddef>
#include <cstdint>

// Bits in whole 32-bit words.

constexpr size_t BitArrayWordCount(size_t bitCount)
{
    return DivideUp(bitCount, 32);
}

/// All bits are clear.
uint32_t* AllocateBitArray(size_t bitCount, MemLabelId label);
void ClearBitArray(uint32_t* bits, size_t bitCount);
/// Sets the pointer to null.
void FreeBitArray(uint32_t** bits, MemLabelId label);
void FillWordsWithOnes(uint32_t* words, size_t count);
