#include "Modules/TLS/RandomGenerator.h"

#include "Modules/TLS/ErrorState.h"

#include <algorithm>

RandomGenerator& RandomGenerator::Get()
{
    static RandomGenerator s_Generator;
    return s_Generator;
}

RandomGenerator::RandomGenerator()
{
    mbedtls_entropy_init(&m_Entropy);
    mbedtls_ctr_drbg_init(&m_Generator);
    m_SeedError = mbedtls_ctr_drbg_seed(&m_Generator, &mbedtls_entropy_func, &m_Entropy, nullptr, 0);
}

RandomGenerator::~RandomGenerator()
{
    mbedtls_ctr_drbg_free(&m_Generator);
    mbedtls_entropy_free(&m_Entropy);
}

int RandomGenerator::Fill(uint8_t* buffer, size_t length)
{
    int result = m_SeedError;
    while (result == 0 && length > 0)
    {
        const size_t count = std::min<size_t>(length, MBEDTLS_CTR_DRBG_MAX_REQUEST);
        result = mbedtls_ctr_drbg_random(&m_Generator, buffer, count);
        buffer += count;
        length -= count;
    }
    return result;
}

void quarntls_random_generate_bytes(uint8_t* buffer, size_t length, quarntls_errorstate* error)
{
    if (!CanBegin(error, buffer))
        return;
    if (const int result = RandomGenerator::Get().Fill(buffer, length))
        RaiseError(error,
                   result == MBEDTLS_ERR_CTR_DRBG_ENTROPY_SOURCE_FAILED ? QUARNTLS_ENTROPY_FAILED
                                                                        : QUARNTLS_INTERNAL_ERROR,
                   result);
}
