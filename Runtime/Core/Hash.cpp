/*
 * Hashes raw bytes with XXH32 under one fixed seed.
 */
#include "Runtime/Core/Hash.h"

#include <xxhash.h>

uint32_t core::HashBytes(const void* bytes, size_t size)
{
    return XXH32(bytes, size, 0x8F37154B);
}
