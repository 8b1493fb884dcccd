#include "Modules/TLS/ErrorState.h"
#include "Modules/TLS/TlsContext.h"

#include <algorithm>

static bool CanTalk(const quarntls_tlsctx* context, quarntls_errorstate* error, bool areArgumentsValid = true)
{
    if (!CanBegin(error, context && areArgumentsValid))
        return false;
    if (!context->isHandshakeDone)
        quarntls_errorstate_raise_error(error, QUARNTLS_INVALID_STATE);
    else if (context->isClosed)
        quarntls_errorstate_raise_error(error, QUARNTLS_STREAM_CLOSED);
    return CanBegin(error);
}

/// Ends a read or a write. An error that the callback has raised comes before all others.
static size_t Finish(quarntls_tlsctx& context, int result, const quarntls_errorstate& callbackError,
                     quarntls_errorstate* error)
{
    if (result >= 0)
        return size_t(result);
    *error = callbackError;
    switch (result)
    {
    case MBEDTLS_ERR_SSL_PEER_CLOSE_NOTIFY:
        context.isClosed = true;
        quarntls_errorstate_raise_error(error, QUARNTLS_STREAM_CLOSED);
        break;
    case MBEDTLS_ERR_SSL_WANT_READ:
    case MBEDTLS_ERR_SSL_WANT_WRITE:
        quarntls_errorstate_raise_error(error, QUARNTLS_WOULD_BLOCK);
        break;
    default:
        RaiseError(error, QUARNTLS_INTERNAL_ERROR, result);
    }
    return 0;
}

size_t quarntls_tlsctx_read(quarntls_tlsctx* context, uint8_t* buffer, size_t capacity, quarntls_errorstate* error)
{
    if (!CanTalk(context, error, buffer) || capacity == 0)
        return 0;
    context->readError = quarntls_errorstate_create(); // what is there already comes without a callback
    return Finish(*context, mbedtls_ssl_read(&context->session, buffer, capacity), context->readError, error);
}

size_t quarntls_tlsctx_write(quarntls_tlsctx* context, const uint8_t* data, size_t length, quarntls_errorstate* error)
{
    if (!CanTalk(context, error, data) || length == 0)
        return 0;
    context->writeError = quarntls_errorstate_create();
    return Finish(*context, mbedtls_ssl_write(&context->session, data, length), context->writeError, error);
}

void quarntls_tlsctx_notify_close(quarntls_tlsctx* context, quarntls_errorstate* error)
{
    if (!CanTalk(context, error))
        return;
    const int result = mbedtls_ssl_close_notify(&context->session);
    if (result == 0)
        context->isClosed = true;
    else if (result == MBEDTLS_ERR_SSL_WANT_READ || result == MBEDTLS_ERR_SSL_WANT_WRITE)
        quarntls_errorstate_raise_error(error, QUARNTLS_WOULD_BLOCK);
    else
        RaiseError(error, QUARNTLS_INTERNAL_ERROR, result);
}

quarntls_ciphersuite quarntls_tlsctx_get_ciphersuite(quarntls_tlsctx* context, quarntls_errorstate* error)
{
    if (!CanTalk(context, error))
        return QUARNTLS_INVALID_CIPHERSUITE;
    return quarntls_ciphersuite(mbedtls_ssl_get_ciphersuite_id(mbedtls_ssl_get_ciphersuite(&context->session)));
}

quarntls_protocol quarntls_tlsctx_get_protocol(quarntls_tlsctx* context, quarntls_errorstate* error)
{
    if (!CanTalk(context, error))
        return QUARNTLS_UNKNOWN_PROTOCOL;
    const auto protocol = quarntls_protocol(context->session.minor_ver - MBEDTLS_SSL_MINOR_VERSION_1);
    return std::min<quarntls_protocol>(protocol, QUARNTLS_UNKNOWN_PROTOCOL);
}
