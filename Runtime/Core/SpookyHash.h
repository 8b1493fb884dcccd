#pragma once

#include <cstddef>
#include <cstdint>

/// SpookyHash version 2: quick, 128 bits wide, and no protection against anyone. Usually reached through ::Hash128.
class SpookyHash
{
public:
    /// Takes the seeds in the two words and leaves the hash in them.
    static void Hash128(const void* message, uint64_t length, uint64_t& hash1, uint64_t& hash2);

    /// Hashes messages below kShortLength.
    static void Short(const void* message, uint64_t length, uint64_t& hash1, uint64_t& hash2);

    static constexpr uint64_t kShortLength = 192;
};
