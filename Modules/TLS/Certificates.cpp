#include "Modules/TLS/Certificates.h"

#include "Modules/TLS/ErrorState.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/Base64.h"

#include <algorithm>
#include <cstring>
#include <string_view>

static constexpr std::string_view kWhiteSpace = " \t\n\v\f\r";
static constexpr std::string_view kBegin = "-----BEGIN ";

/// A text ends at its length, or before at a zero.
static std::string_view ToText(const char* text, size_t length)
{
    return {text, strnlen(text, length)};
}

size_t quarntls_pem_decode(uint8_t* output, size_t capacity, const char* text, size_t length,
                           quarntls_errorstate* error)
{
    if (!CanBegin(error))
        return 0;
    const std::string_view all = ToText(text, length);
    const size_t begin = all.find(kBegin);
    const size_t end = all.find("\n-----END ");
    size_t decodedLength = 0;
    if (begin != all.npos && end != all.npos && end > begin)
    {
        const std::string_view block = all.substr(0, end).substr(begin + kBegin.size());
        const size_t data = block.find_first_not_of("- \t\n\v\f\r", block.find('-')); // behind what it is
        if (data != block.npos)
            decodedLength = Base64Decode(&block[data], block.size() - data, output, capacity);
    }
    if (decodedLength == 0)
        quarntls_errorstate_raise_error(error, QUARNTLS_INVALID_FORMAT);
    return decodedLength;
}

// --- Lists ---

int quarntls_x509list::Append(const mbedtls_x509_crt* chain)
{
    for (; chain && chain->raw.p; chain = chain->next)
        if (const int result = mbedtls_x509_crt_parse_der(&first, chain->raw.p, chain->raw.len))
            return result;
    return 0;
}

void quarntls_x509list::Clear()
{
    mbedtls_x509_crt_free(&first);
    mbedtls_x509_crt_init(&first);
}

quarntls_x509list* quarntls_x509list_create(quarntls_errorstate* error)
{
    return CanBegin(error) ? NewWithLabel<quarntls_x509list>(kMemSecure) : nullptr;
}

void quarntls_x509list_free(quarntls_x509list* list)
{
    DeleteWithLabel(list, kMemSecure);
}

quarntls_x509list_ref quarntls_x509list_get_ref(quarntls_x509list* list, quarntls_errorstate* error)
{
    return CanBegin(error, list) ? quarntls_x509list_ref{reinterpret_cast<uint64_t>(&list->first)}
                                 : quarntls_x509list_ref{QUARNTLS_INVALID_HANDLE};
}

quarntls_x509_ref quarntls_x509list_get_x509(quarntls_x509list_ref list, size_t index, quarntls_errorstate* error)
{
    if (!CanBegin(error, IsValid(list)))
        return {QUARNTLS_INVALID_HANDLE};
    mbedtls_x509_crt* certificate = FromReference(list);
    for (; certificate && index > 0; index--)
        certificate = certificate->next;
    return certificate && certificate->raw.p ? ToReference(certificate) : quarntls_x509_ref{QUARNTLS_INVALID_HANDLE};
}

void quarntls_x509list_append_der(quarntls_x509list* list, const uint8_t* buffer, size_t length,
                                  quarntls_errorstate* error)
{
    if (!CanBegin(error, list && buffer && length != 0))
        return;
    if (const int result = mbedtls_x509_crt_parse_der(&list->first, buffer, length))
        RaiseError(error, QUARNTLS_INVALID_FORMAT, result);
}

void quarntls_x509list_append(quarntls_x509list* list, quarntls_x509_ref certificate, quarntls_errorstate* error)
{
    if (CanBegin(error, list && IsValid(certificate) && FromReference(certificate)->raw.p))
        quarntls_x509list_append_der(list, FromReference(certificate)->raw.p, FromReference(certificate)->raw.len,
                                     error);
}

size_t quarntls_x509list_append_pem(quarntls_x509list* list, const char* buffer, size_t length,
                                    quarntls_errorstate* error)
{
    if (!CanBegin(error, list && buffer && length != 0))
        return 0;
    const std::string_view text = ToText(buffer, length);
    dynamic_array<uint8_t> der(length, kMemTempAlloc);
    size_t count = 0;
    for (size_t at = text.find(kBegin); at != text.npos; at = text.find(kBegin, at + 1))
    {
        quarntls_errorstate blockError = quarntls_errorstate_create();
        const size_t derLength = quarntls_pem_decode(der.data(), der.size(), &text[at], text.size() - at, &blockError);
        quarntls_x509list_append_der(list, der.data(), derLength, &blockError);
        if (blockError.code == QUARNTLS_SUCCESS)
            count++;
        else
            *error = blockError;
    }
    if (count == 0 && text.find_first_not_of(kWhiteSpace) != text.npos)
        quarntls_errorstate_raise_error(error, QUARNTLS_INVALID_FORMAT);
    return count;
}

quarntls_x509list* quarntls_x509list_parse_der(const uint8_t* buffer, size_t length, quarntls_errorstate* error)
{
    quarntls_x509list* const list = quarntls_x509list_create(error);
    quarntls_x509list_append_der(list, buffer, length, error);
    if (CanBegin(error))
        return list;
    quarntls_x509list_free(list);
    return nullptr;
}

quarntls_x509list* quarntls_x509list_parse_pem(const char* text, size_t length, quarntls_errorstate* error)
{
    if (!CanBegin(error, text && length != 0))
        return nullptr;
    dynamic_array<uint8_t> der(length, kMemTempAlloc);
    const size_t derLength = quarntls_pem_decode(der.data(), der.size(), text, length, error);
    return quarntls_x509list_parse_der(der.data(), derLength, error);
}

quarntls_x509list* quarntls_x509list_create_from_pem(const char* text, size_t length, quarntls_errorstate* error)
{
    quarntls_x509list* const list = quarntls_x509list_create(error);
    quarntls_x509list_append_pem(list, text, length, error);
    if (CanBegin(error))
        return list;
    quarntls_x509list_free(list);
    return nullptr;
}

size_t quarntls_x509_export_der(quarntls_x509_ref certificate, uint8_t* buffer, size_t capacity,
                                quarntls_errorstate* error)
{
    if (!CanBegin(error, IsValid(certificate)))
        return 0;
    const mbedtls_x509_buf& der = FromReference(certificate)->raw;
    if (!buffer)
        return der.len;
    if (der.len > capacity)
    {
        quarntls_errorstate_raise_error(error, QUARNTLS_BUFFER_OVERFLOW);
        return 0;
    }
    std::copy_n(der.p, der.len, buffer);
    return der.len;
}
