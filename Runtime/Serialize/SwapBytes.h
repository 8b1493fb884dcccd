/*
 * Reverses a value's bytes by way of an unsigned integer of the same size, so 0x11223344 becomes
 * 0x44332211 and a float is swapped by its bit pattern.
 */
#pragma once

#include <bit>
#include <cstdint>
#include <type_traits>

/// The value with its bytes in reverse order.
template <class T>
constexpr T SwapBytes(T value)
{
    if constexpr (sizeof(T) == 1)
        return value;
    else if constexpr (sizeof(T) == 2)
        return std::bit_cast<T>(__builtin_bswap16(std::bit_cast<uint16_t>(value)));
    else if constexpr (sizeof(T) == 4)
        return std::bit_cast<T>(__builtin_bswap32(std::bit_cast<uint32_t>(value)));
    else
        return std::bit_cast<T>(__builtin_bswap64(std::bit_cast<uint64_t>(value)));
}
