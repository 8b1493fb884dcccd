#include "Modules/TLS/Certificates.h"
#include "Modules/TLS/ErrorState.h"
#include "Runtime/Allocator/Allocate.h"

#include <mbedtls/platform_util.h>

/// The TLS library tries encrypted forms only with a password. This one opens none, but makes it tell that one is
/// missing.
static constexpr char kNoPassword[] = "0b6c2f5e-93d1-4a7e-8c44-d57e1f20a9b3";

quarntls_key_ref quarntls_key_get_ref(quarntls_key* key, quarntls_errorstate* error)
{
    return CanBegin(error, key) ? quarntls_key_ref{reinterpret_cast<uint64_t>(&key->pk)}
                                : quarntls_key_ref{QUARNTLS_INVALID_HANDLE};
}

quarntls_key* quarntls_key_parse_der(const uint8_t* buffer, size_t length, const char* password, size_t passwordLength,
                                     quarntls_errorstate* error)
{
    if (!CanBegin(error, buffer && length != 0))
        return nullptr;
    if (!password || passwordLength == 0)
    {
        password = kNoPassword;
        passwordLength = sizeof(kNoPassword) - 1;
    }
    auto* const key = NewWithLabel<quarntls_key>(kMemSecure);
    const int result =
        mbedtls_pk_parse_key(&key->pk, buffer, length, reinterpret_cast<const uint8_t*>(password), passwordLength);
    if (result == 0)
        return key;
    quarntls_key_free(key);
    const bool isForPassword = result == MBEDTLS_ERR_PK_PASSWORD_REQUIRED || result == MBEDTLS_ERR_PK_PASSWORD_MISMATCH;
    RaiseError(error, isForPassword ? QUARNTLS_INVALID_PASSWORD : QUARNTLS_INVALID_FORMAT, result);
    return nullptr;
}

quarntls_key* quarntls_key_parse_pem(const char* buffer, size_t length, const char* password, size_t passwordLength,
                                     quarntls_errorstate* error)
{
    if (!CanBegin(error, buffer && length != 0))
        return nullptr;
    dynamic_array<uint8_t> der(length, kMemTempAlloc);
    const size_t derLength = quarntls_pem_decode(der.data(), der.size(), buffer, length, error);
    quarntls_key* const key = quarntls_key_parse_der(der.data(), derLength, password, passwordLength, error);
    mbedtls_platform_zeroize(der.data(), der.size());
    return key;
}

void quarntls_key_free(quarntls_key* key)
{
    DeleteWithLabel(key, kMemSecure);
}
