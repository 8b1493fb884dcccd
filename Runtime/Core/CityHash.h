#pragma once

#include <cstddef>
#include <cstdint>

// CityHash, version 1.1: quick, 64 bits wide, and no protection against anyone.

uint64_t CityHash64(const void* bytes, size_t length);
/// To fold several pieces into one hash, give each the hash so far as its seed.
uint64_t CityHash64WithSeed(const void* bytes, size_t length, uint64_t seed);
