/*
 * Drives the TLS library's handshake step by step and decides whether the peer's certificate is
 * accepted. Each round of quarntls_tlsctx_process_handshake_ex() takes one step, in which the
 * library may call back VerifyPeer() or SelectServerCertificate(), and then tells the new state.
 * VerifyPeer() leaves its verdict in context.verifyResult, and quarntls_tlsctx_get_verify_result()
 * later joins it with the library's own flags. An error state that already holds an error stops
 * everything, so the order of reading results and raising errors matters.
 */
#include "Modules/TLS/ErrorState.h"
#include "Modules/TLS/TlsContext.h"

// --- Certificates ---

static quarntls_x509verify_result VerifyChain(quarntls_tlsctx& context, quarntls_x509list_ref chain,
                                              quarntls_errorstate* error)
{
    // A callback decides alone. Otherwise a client, and a server whose own list is empty (its
    // first certificate has no data), use the certificates that the machine trusts.
    if (context.verifyCallback)
        return context.verifyCallback(context.verifyUserdata, chain, error);
    if (context.IsClient() || !context.clientAuthorities.first.raw.p)
        return quarntls_x509verify_default_ca(chain, context.expectedName.data(), context.expectedName.size(), nullptr,
                                              nullptr, error);
    // A server expects no name, but a certificate that somebody of its list has signed.
    const quarntls_x509list_ref trusted = quarntls_x509list_get_ref(&context.clientAuthorities, error);
    const quarntls_x509verify_result result =
        quarntls_x509verify_explicit_ca(chain, trusted, "", 0, nullptr, nullptr, error);
    // Comparing with the empty name may report a mismatch that means nothing here, so that bit is
    // removed: a result with no other bit becomes 0. A fatal error is kept whole, since it is
    // compared as one value.
    return result == QUARNTLS_X509VERIFY_FATAL_ERROR ? result : result & ~QUARNTLS_X509VERIFY_NAME_MISMATCH;
}

// The library calls this for each certificate of the chain, from the topmost signer down to the
// peer's own at depth 0. Clearing the flags of the signers drops the library's opinion of them.
// The real check happens once, at depth 0, where the certificate leads to the rest of its chain.
int VerifyPeer(void* self, mbedtls_x509_crt* certificate, int depth, uint32_t* flags)
{
    auto& context = *static_cast<quarntls_tlsctx*>(self);
    if (depth != 0) // those that signed the peer's are looked at with it
    {
        *flags = 0;
        context.Trace(kTraceInformation, "verify invoked with depth %d", depth);
        return 0;
    }
    context.Trace(kTraceDetail, "verify: %s", context.verifyCallback ? "using callback" : "using default verify");
    quarntls_errorstate error = quarntls_errorstate_create();
    // A reference, so that the exact verdict stays in the context. The flags below carry just
    // accepted or MBEDTLS_X509_BADCERT_OTHER.
    quarntls_x509verify_result& result = context.verifyResult;
    result = VerifyChain(context, {reinterpret_cast<uint64_t>(certificate)}, &error);
    context.Trace(kTraceInformation, "verify result callback returned : x%08x (%d), errorState: (x%08x-x%08x)", result,
                  int(result), error.code, unsigned(error.reserved));
    const bool hasFailed = !CanBegin(&error);
    if (hasFailed)
        result = QUARNTLS_X509VERIFY_FATAL_ERROR;
    *flags = result == QUARNTLS_X509VERIFY_SUCCESS ? 0 : MBEDTLS_X509_BADCERT_OTHER;
    // A nonzero return makes the library abort the verification. A certificate that was merely
    // rejected returns 0 and is reported by its flags, so the configured authentication mode still
    // has its say.
    return hasFailed ? -1 : 0;
}

int SelectServerCertificate(void* self, mbedtls_ssl_context* session, const unsigned char* name, size_t nameLength)
{
    auto& context = *static_cast<quarntls_tlsctx*>(self);
    quarntls_errorstate error = quarntls_errorstate_create();
    quarntls_x509_ref certificate{QUARNTLS_INVALID_HANDLE};
    quarntls_key_ref key{QUARNTLS_INVALID_HANDLE};
    context.certificateCallback(context.certificateUserdata, &context, reinterpret_cast<const char*>(name), nameLength,
                                0, 0, &certificate, &key, &error);
    // A server can't go on without a certificate, so the callback must give both handles. Either
    // one missing raises an invalid argument and fails the handshake.
    if (!CanBegin(&error, IsValid(certificate) && IsValid(key)))
        return -1;
    return mbedtls_ssl_set_hs_own_cert(session, FromReference(certificate), FromReference(key));
}

/// The server wants a certificate. The callback may have one.
static void SelectClientCertificate(quarntls_tlsctx& context, quarntls_errorstate* error)
{
    // If the callback leaves both handles invalid, the client goes on without a certificate, and
    // that is no error. Just one of the two is an error.
    quarntls_x509_ref certificate{QUARNTLS_INVALID_HANDLE};
    quarntls_key_ref key{QUARNTLS_INVALID_HANDLE};
    context.certificateCallback(context.certificateUserdata, &context, context.expectedName.c_str(),
                                context.expectedName.size(), 0, 0, &certificate, &key, error);
    if (IsValid(certificate) != IsValid(key))
    {
        context.Trace(kTraceError, "invalid cert. Fail");
        quarntls_errorstate_raise_error(error, QUARNTLS_INTERNAL_ERROR);
    }
    if (CanBegin(error) && IsValid(certificate))
        SetClientCertificate(context, *FromReference(certificate), *FromReference(key), error);
    if (CanBegin(error))
        return;
    context.Trace(kTraceError, "handshake failed, error raised:errorstate = (0x%08x- 0x%08x)", error->code,
                  unsigned(error->reserved));
    // The caller returns verifyResult when this function fails, so it must say fatal. The code
    // becomes QUARNTLS_INTERNAL_ERROR whatever the callback raised, while reserved keeps its
    // number.
    context.verifyResult = QUARNTLS_X509VERIFY_FATAL_ERROR;
    error->code = QUARNTLS_INTERNAL_ERROR;
}

// --- Steps ---

static void TellState(quarntls_tlsctx& context, quarntls_errorstate* error)
{
    if (context.stateCallback && CanBegin(error))
        context.stateCallback(context.stateUserdata, &context, uint32_t(context.session.state), error);
}

// Runs steps until the handshake is over, fails, blocks or has to return to the caller. It can be
// called again to continue, but with a fresh error state, since the errors for blocking and for
// single steps are also raised in it.
quarntls_x509verify_result quarntls_tlsctx_process_handshake_ex(quarntls_tlsctx* context, quarntls_errorstate* error,
                                                                quarntls_step_callback onBlocked, void* userdata,
                                                                bool returnsOnStep, bool returnsOnBlocked)
{
    if (!CanBegin(error, context))
        return QUARNTLS_X509VERIFY_FATAL_ERROR;
    mbedtls_ssl_context& session = context->session;
    // True just at the beginning of a session. A call that continues a handshake skips this, as it
    // would lose a verdict that VerifyPeer() has already given.
    if (session.state == MBEDTLS_SSL_HELLO_REQUEST)
    {
        context->verifyResult = QUARNTLS_X509VERIFY_NOT_DONE;
        TellState(*context, error);
    }
    while (CanBegin(error))
    {
        // Checked before stepping, because the library refuses a step once the handshake is over.
        if (session.state == MBEDTLS_SSL_HANDSHAKE_OVER)
        {
            context->isHandshakeDone = true;
            const quarntls_x509verify_result result = quarntls_tlsctx_get_verify_result(context, error);
            context->Trace(kTraceInformation,
                           "handshake over, get peer verify result returned 0x%08x (%d) errorstate = (0x%08x- 0x%08x)",
                           result, int(result), error->code, unsigned(error->reserved));
            return result;
        }

        const int step = mbedtls_ssl_handshake_step(&session);
        if (step == MBEDTLS_ERR_SSL_WANT_READ || step == MBEDTLS_ERR_SSL_WANT_WRITE)
        {
            context->Trace(kTraceInformation, "ssl handshake step: would block: res = 0x%08x (%d)", unsigned(step),
                           step);
            // With onBlocked, its answer decides: true tries the step again. Without it, the loop
            // tries again only if neither flag is set, and so spins until the transport has moved
            // on.
            if (onBlocked ? onBlocked(userdata, step) : !returnsOnBlocked && !returnsOnStep)
                continue;
            RaiseError(error, QUARNTLS_WOULD_BLOCK, step);
            return QUARNTLS_X509VERIFY_NOT_DONE;
        }
        // The server has asked the client to repeat its hello with a cookie. The session isn't
        // reset here, so the caller must do that before it calls again.
        if (step == MBEDTLS_ERR_SSL_HELLO_VERIFY_REQUIRED &&
            context->configuration.transport == MBEDTLS_SSL_TRANSPORT_DATAGRAM)
        {
            context->Trace(kTraceInformation, "ssl handshake requires HELLO VERIFY");
            RaiseError(error, QUARNTLS_HELLO_VERIFY_REQUIRED, step);
            return QUARNTLS_X509VERIFY_NOT_DONE;
        }
        if (step != 0)
        {
            // The verdict is read first: it is refused once an error is raised, and the reset
            // below clears the session that it is read from.
            const quarntls_x509verify_result result = quarntls_tlsctx_get_verify_result(context, error);
            RaiseError(error, QUARNTLS_INTERNAL_ERROR, step);
            context->Trace(kTraceError, "ssl handshake step failed: errorstate = (0x%08x- 0x%08x)", error->code,
                           unsigned(error->reserved));
            quarntls_tlsctx_reset_session(context);
            return result;
        }

        // At this state the server's request for a certificate has been read, which sets
        // client_auth, and the client's own certificate message is yet to be written. Earlier it
        // isn't known whether one is wanted, and later it would be too late.
        if (context->certificateCallback && context->IsClient() && session.state == MBEDTLS_SSL_SERVER_HELLO_DONE &&
            session.client_auth)
        {
            SelectClientCertificate(*context, error);
            if (!CanBegin(error))
                return context->verifyResult;
        }
        TellState(*context, error);
        // This comes before the check for the end, so a handshake whose last step was just taken
        // returns QUARNTLS_RETURNED_ON_STEP, and its verdict follows with the next call. An error
        // from the state callback skips this and ends the loop.
        if (returnsOnStep && CanBegin(error))
        {
            RaiseError(error, QUARNTLS_RETURNED_ON_STEP, QUARNTLS_RETURNED_ON_STEP);
            return QUARNTLS_X509VERIFY_NOT_DONE;
        }
    }
    return QUARNTLS_X509VERIFY_FATAL_ERROR; // a callback has raised an error
}

quarntls_x509verify_result quarntls_tlsctx_process_handshake(quarntls_tlsctx* context, quarntls_errorstate* error)
{
    return quarntls_tlsctx_process_handshake_ex(context, error, nullptr, nullptr, false, true);
}

quarntls_x509verify_result quarntls_tlsctx_get_verify_result(quarntls_tlsctx* context, quarntls_errorstate* error)
{
    if (!CanBegin(error, context))
        return QUARNTLS_X509VERIFY_FATAL_ERROR;
    const uint32_t flags = mbedtls_ssl_get_verify_result(&context->session);
    context->Trace(kTraceInformation, "mbedtls_ssl_get_verify_result returned 0x%08x (%u)", flags, flags);
    switch (flags)
    {
    // The library has no result at this point, for example because no certificate was handled yet.
    // What the context has stored still holds, be it "not done" or a fatal error from
    // VerifyPeer().
    case ~0u:
        context->Trace(kTraceError, "mbedtls_ssl_get_verify_result: result not available (returned -1u)");
        context->Trace(kTraceError, "failed - bad args");
        return context->verifyResult;
    case MBEDTLS_X509_BADCERT_SKIP_VERIFY:
        context->Trace(kTraceInformation, "mbedtls_ssl_get_verify_result: SKIP VERIFY flag set");
        break;
    case 0:
        context->Trace(kTraceInformation, "mbedtls_ssl_get_verify_result: success (returned 0)");
        break;
    default:
        char description[256];
        const int length =
            mbedtls_x509_crt_verify_info(description, sizeof(description), "mbedtls_ssl_get_verify_result:", flags);
        // The library returns a negative number if the text doesn't fit, and then just the flags
        // are written.
        if (length > 0 && size_t(length) < sizeof(description))
            context->Trace(kTraceError, "%s", description);
        else
            context->Trace(kTraceError, "mbedtls_ssl_get_verify_result: %d (description unavailable)", int(flags));
    }

    // MBEDTLS_X509_BADCERT_OTHER is what VerifyPeer() sets for any rejection, so it adds nothing
    // to verifyResult. Other flags are the library's own findings and are converted and added to
    // it.
    if (flags & ~uint32_t(MBEDTLS_X509_BADCERT_SKIP_VERIFY | MBEDTLS_X509_BADCERT_OTHER))
        return ToVerifyResult(flags) | context->verifyResult;
    // A server that verified no client certificate is done once the handshake is over, so a stored
    // "not done" is cleared. A client in the same position keeps it, and its caller must judge
    // whether that is acceptable.
    const bool needsNone = !context->IsClient() && flags & MBEDTLS_X509_BADCERT_SKIP_VERIFY &&
                           context->session.state == MBEDTLS_SSL_HANDSHAKE_OVER;
    return needsNone ? context->verifyResult & ~QUARNTLS_X509VERIFY_NOT_DONE : context->verifyResult;
}

void quarntls_tlsctx_reset_session(quarntls_tlsctx* context)
{
    // The session returns to its first state while its configuration stays. verifyResult isn't
    // touched here: the next handshake sets it to "not done" when it finds the session at its
    // beginning.
    mbedtls_ssl_session_reset(&context->session);
    context->isHandshakeDone = false;
    context->isClosed = false;
}
