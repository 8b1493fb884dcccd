#pragma once

#include "Modules/TLS/quarntls.h"
#include "Runtime/Core/DynamicArray.h"

#include <mbedtls/pk.h>
#include <mbedtls/x509_crt.h>

// The types behind the handles of quarntls.h, and the functions for them that only the engine itself uses.

struct quarntls_key
{
    quarntls_key() { mbedtls_pk_init(&pk); }
    quarntls_key(const quarntls_key&) = delete;
    ~quarntls_key() { mbedtls_pk_free(&pk); }

    mbedtls_pk_context pk;
};

/// A list of certificates. An empty one is a certificate without data.
struct quarntls_x509list
{
    quarntls_x509list() { mbedtls_x509_crt_init(&first); }
    quarntls_x509list(const quarntls_x509list&) = delete;
    ~quarntls_x509list() { mbedtls_x509_crt_free(&first); }

    /// Appends copies of this certificate and of those that follow it in its chain. Returns the TLS library's error.
    int Append(const mbedtls_x509_crt* chain);
    void Clear();

    mbedtls_x509_crt first;
};

inline quarntls_x509_ref ToReference(mbedtls_x509_crt* certificate)
{
    return {reinterpret_cast<uint64_t>(certificate)};
}
inline mbedtls_x509_crt* FromReference(quarntls_x509_ref certificate)
{
    return reinterpret_cast<mbedtls_x509_crt*>(certificate.handle);
}
inline mbedtls_x509_crt* FromReference(quarntls_x509list_ref list)
{
    return reinterpret_cast<mbedtls_x509_crt*>(list.handle);
}
inline mbedtls_pk_context* FromReference(quarntls_key_ref key)
{
    return reinterpret_cast<mbedtls_pk_context*>(key.handle);
}

/// Decodes the first block of a text between "-----BEGIN " and "-----END ", whatever its kind. Returns its length,
/// which is never more than that of the text.
size_t quarntls_pem_decode(uint8_t* output, size_t capacity, const char* text, size_t length,
                           quarntls_errorstate* error);

/// These make new lists: of one certificate, of the text's first one, and of all that it has.
quarntls_x509list* quarntls_x509list_parse_der(const uint8_t* buffer, size_t length, quarntls_errorstate* error);
quarntls_x509list* quarntls_x509list_parse_pem(const char* text, size_t length, quarntls_errorstate* error);
quarntls_x509list* quarntls_x509list_create_from_pem(const char* text, size_t length, quarntls_errorstate* error);

/// Converts the TLS library's flags.
quarntls_x509verify_result ToVerifyResult(uint32_t flags);

/// Appends all certificates that this machine trusts.
void AppendTrustedCertificates(quarntls_x509list& list);
