#pragma once

#include <cstddef>
#include <cstdint>
#include <mbedtls/ctr_drbg.h>
#include <mbedtls/entropy.h>

/// Generates unpredictable numbers for TLS sessions and for scripts. Any thread may call it.
class RandomGenerator
{
public:
    static RandomGenerator& Get();

    /// Fills the buffer. Returns the TLS library's error, or 0. After an error, the bytes must not be used.
    int Fill(uint8_t* buffer, size_t length);

    /// Fills the buffer as the TLS library wants it, with the generator as the first argument.
    static int Fill(void* self, uint8_t* buffer, size_t length)
    {
        return static_cast<RandomGenerator*>(self)->Fill(buffer, length);
    }

private:
    RandomGenerator();
    ~RandomGenerator();

    mbedtls_entropy_context m_Entropy;
    mbedtls_ctr_drbg_context m_Generator;
    int m_SeedError;
};
