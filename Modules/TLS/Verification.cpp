#include "Modules/TLS/Certificates.h"
#include "Modules/TLS/ErrorState.h"
#include "Runtime/Core/String.h"
#include "Runtime/Threads/Mutex.h"

#include <algorithm>
#include <arpa/inet.h>
#include <string_view>

quarntls_x509verify_result ToVerifyResult(uint32_t flags)
{
    constexpr uint32_t kSame = MBEDTLS_X509_BADCERT_EXPIRED | MBEDTLS_X509_BADCERT_REVOKED |
                               MBEDTLS_X509_BADCERT_CN_MISMATCH | MBEDTLS_X509_BADCERT_NOT_TRUSTED;
    constexpr uint32_t kNotDone = MBEDTLS_X509_BADCERT_MISSING | MBEDTLS_X509_BADCERT_SKIP_VERIFY;
    static_assert(kSame == (QUARNTLS_X509VERIFY_EXPIRED | QUARNTLS_X509VERIFY_REVOKED |
                            QUARNTLS_X509VERIFY_NAME_MISMATCH | QUARNTLS_X509VERIFY_NOT_TRUSTED));
    return (flags & kSame) | (flags & kNotDone ? QUARNTLS_X509VERIFY_NOT_DONE : 0) |
           (flags & ~(kSame | kNotDone) ? QUARNTLS_X509VERIFY_OTHER : 0);
}

namespace
{
/// Whether the certificate is for this address, such as "127.0.0.1" or "::1". The library compares names only.
bool IsForAddress(const mbedtls_x509_crt& certificate, const core::string& name)
{
    constexpr int kAddressTag = MBEDTLS_ASN1_CONTEXT_SPECIFIC | 7;
    uint8_t address[16];
    const size_t size = inet_pton(AF_INET, name.c_str(), address) == 1    ? 4
                        : inet_pton(AF_INET6, name.c_str(), address) == 1 ? 16
                                                                          : 0;
    for (const mbedtls_x509_sequence* entry = &certificate.subject_alt_names; entry && size > 0; entry = entry->next)
        if (entry->buf.tag == kAddressTag && entry->buf.len == size &&
            std::equal(address, address + size, entry->buf.p))
            return true;
    return false;
}

struct CertificateCheck
{
    quarntls_x509verify_certificate_callback callback;
    void* userdata;
    quarntls_errorstate* error;
    const core::string& expectedName;
    quarntls_x509verify_result result = QUARNTLS_X509VERIFY_SUCCESS;
};

int CheckCertificate(void* userdata, mbedtls_x509_crt* certificate, int depth, uint32_t* flags)
{
    auto& check = *static_cast<CertificateCheck*>(userdata);
    if (depth == 0 && IsForAddress(*certificate, check.expectedName))
        *flags &= ~uint32_t(MBEDTLS_X509_BADCERT_CN_MISMATCH);
    if (!check.callback)
        return 0;
    check.result |= check.callback(check.userdata, ToReference(certificate), ToVerifyResult(*flags), check.error);
    const bool hasFailed = !CanBegin(check.error);
    *flags = check.result != QUARNTLS_X509VERIFY_SUCCESS || hasFailed ? MBEDTLS_X509_BADCERT_OTHER : 0;
    return hasFailed ? -1 : 0;
}
} // namespace

quarntls_x509verify_result quarntls_x509verify_explicit_ca(quarntls_x509list_ref chain, quarntls_x509list_ref trusted,
                                                           const char* name, size_t nameLength,
                                                           quarntls_x509verify_certificate_callback callback,
                                                           void* userdata, quarntls_errorstate* error)
{
    if (!CanBegin(error, IsValid(chain) && IsValid(trusted)))
        return QUARNTLS_X509VERIFY_FATAL_ERROR;
    const core::string expectedName(core::string_ref(name, nameLength));
    CertificateCheck check{callback, userdata, error, expectedName};
    uint32_t flags = 0;
    const int result = mbedtls_x509_crt_verify_with_profile(FromReference(chain), FromReference(trusted), nullptr,
                                                            &mbedtls_x509_crt_profile_default, expectedName.c_str(),
                                                            &flags, &CheckCertificate, &check);
    if (result != 0 && result != MBEDTLS_ERR_X509_CERT_VERIFY_FAILED)
        RaiseError(error, QUARNTLS_INTERNAL_ERROR, result);
    const quarntls_x509verify_result verifyResult = callback ? check.result : ToVerifyResult(flags);
    if (verifyResult == QUARNTLS_X509VERIFY_FATAL_ERROR)
        quarntls_errorstate_raise_error(error, QUARNTLS_VERIFY_CALLBACK_FAILED);
    return CanBegin(error) ? verifyResult : QUARNTLS_X509VERIFY_FATAL_ERROR;
}

/// Reads the certificates once, when they are first needed. They stay until the end.
static quarntls_x509list_ref GetTrustedCertificates(quarntls_errorstate* error)
{
    static Mutex s_Mutex;
    static quarntls_x509list* s_Cache;
    Mutex::AutoLock lock(s_Mutex);
    if (!s_Cache)
    {
        s_Cache = quarntls_x509list_create(error);
        if (s_Cache)
            AppendTrustedCertificates(*s_Cache);
    }
    return quarntls_x509list_get_ref(s_Cache, error);
}

quarntls_x509verify_result quarntls_x509verify_default_ca(quarntls_x509list_ref chain, const char* name,
                                                          size_t nameLength,
                                                          quarntls_x509verify_certificate_callback callback,
                                                          void* userdata, quarntls_errorstate* error)
{
    if (!CanBegin(error))
        return QUARNTLS_X509VERIFY_FATAL_ERROR;
    return quarntls_x509verify_explicit_ca(chain, GetTrustedCertificates(error), name, nameLength, callback, userdata,
                                           error);
}

const char* quarntls_x509verify_result_to_string(quarntls_x509verify_result result)
{
    switch (result)
    {
    case QUARNTLS_X509VERIFY_NOT_DONE:
        return "Certificate could not be verified (either omitted or unsupported)";
    case QUARNTLS_X509VERIFY_FATAL_ERROR:
        return "Fatal error";
    case QUARNTLS_X509VERIFY_SUCCESS:
        return "Success";
    // The rest has the numbers of the TLS library's flags.
    case MBEDTLS_X509_BADCERT_EXPIRED:
        return "Certificate has expired";
    case MBEDTLS_X509_BADCERT_REVOKED:
        return "Certificate has been revoked (appears in a Certificate Revocation List (CRL))";
    case MBEDTLS_X509_BADCERT_CN_MISMATCH:
        return "Certificate Common Name(CN) does not match with the expected CN";
    case MBEDTLS_X509_BADCERT_NOT_TRUSTED:
        return "Certificate is not correctly signed by a trusted CA";
    case MBEDTLS_X509_BADCRL_NOT_TRUSTED:
        return "Certificate Revocation List (CRL) is not correctly signed by a trusted CA";
    case MBEDTLS_X509_BADCRL_EXPIRED:
        return "Certificate Revocation List (CRL) is expired";
    case MBEDTLS_X509_BADCERT_MISSING:
        return "Certificate was missing";
    case MBEDTLS_X509_BADCERT_SKIP_VERIFY:
        return "Certificate verification was was skipped.";
    case MBEDTLS_X509_BADCERT_OTHER:
        return "Certificate rejected for an unspecified reason (can be used by verify callback)";
    case MBEDTLS_X509_BADCERT_FUTURE:
        return "Certificate validity starts in the future";
    case MBEDTLS_X509_BADCRL_FUTURE:
        return "Certificate Revocation List (CRL) is from the future";
    case MBEDTLS_X509_BADCERT_KEY_USAGE:
        return "Certificate usage does not match the keyUsage extension";
    case MBEDTLS_X509_BADCERT_EXT_KEY_USAGE:
        return "Certificate usage does not match the extendedKeyUsage extension";
    case MBEDTLS_X509_BADCERT_NS_CERT_TYPE:
        return "Certificate usage does not match the nsCertType extension";
    case MBEDTLS_X509_BADCERT_BAD_MD:
        return "Certificate is signed with an unacceptable hash";
    case MBEDTLS_X509_BADCERT_BAD_PK:
        return "Certificate is signed with an unacceptable PK alg (eg RSA vs ECDSA)";
    case MBEDTLS_X509_BADCERT_BAD_KEY:
        return "Certificate is signed with an unacceptable key (eg bad curve, RSA too short)";
    case MBEDTLS_X509_BADCRL_BAD_MD:
        return "Certificate Revocation List (CRL) is signed with an unacceptable hash. Requires the CRL backend";
    case MBEDTLS_X509_BADCRL_BAD_PK:
        return "Certificate Revocation List (CRL) is signed with an unacceptable PK alg (eg RSA vs ECDSA)";
    case MBEDTLS_X509_BADCRL_BAD_KEY:
        return "Certificate Revocation List (CRL) is signed with an unacceptable key (eg bad curve, RSA too short)";
    default:
        return "Unknown error";
    }
}
