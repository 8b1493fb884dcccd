/*
 * Turns a script's configuration into a TLS context and runs the handshake on it. Start() parses
 * the PEM texts and creates the context for its role, then SetUpContext() hands it to the client
 * and installs callbacks that lead back to the agent. During Handshake() the context calls these
 * for sending, receiving, verifying and telling its state, and the agent passes them on to the
 * script's functions or to the certificate checks. The results are kept in the client's state and
 * handshakeState and in the agent's error, which must be fresh before each round of the handshake.
 */
#include "Modules/TLS/Client/TLSClientAgent.h"

#include "Modules/TLS/ErrorState.h"

#include <algorithm>
#include <cstring>

static constexpr size_t kLongestHostName = 255;

static std::span<const uint8_t> ToBytes(const quarntls_client_config::Text& text)
{
    return {reinterpret_cast<const uint8_t*>(text.data), text.length};
}

// A text needs both a pointer and a length to count as configured.
static bool IsSet(const quarntls_client_config::Text& text)
{
    return text.data && text.length != 0;
}

TLSClientAgent::TLSClientAgent(quarntls_client& client) : m_Client(client)
{
    // strnlen() stops after 255 bytes even if no terminator comes: of a name with 300 characters
    // the first 255 are kept. Without a name m_HostName stays empty, which Verify() takes into
    // account for a server.
    if (const char* const name = GetConfig().hostName)
        m_HostName.assign(name, strnlen(name, kLongestHostName));
}

// The agent owns the list of authorities, since Verify() needs it for as long as handshakes can
// run.
TLSClientAgent::~TLSClientAgent()
{
    Trace(kTraceDetail, "agent destroyed.");
    quarntls_x509list_free(m_Authorities);
}

// --- Start ---

bool TLSClientAgent::LoadAuthorities()
{
    const quarntls_client_config::Text& text = GetConfig().authorities;
    if (IsSet(text))
        m_Authorities = quarntls_x509list_create_from_pem(text.data, text.length, &error);
    // It is no failure when no authorities are configured: m_Authorities then stays null, and
    // Verify() turns to the machine's own. False means that a text was given but gave no list.
    return m_Authorities || !IsSet(text);
}

// Lambdas without captures convert to plain function pointers, so the agent travels as their
// userdata. It must therefore stay at its address while the context uses the transport.
quarntls_tlsctx_callbacks TLSClientAgent::GetTransport()
{
    const auto receive = [](void* self, uint8_t* buffer, size_t capacity, quarntls_errorstate* error)
    { return static_cast<TLSClientAgent*>(self)->Receive(buffer, capacity, error); };
    const auto send = [](void* self, const uint8_t* data, size_t length, quarntls_errorstate* error)
    { return static_cast<TLSClientAgent*>(self)->Send(data, length, error); };
    return {receive, send, this};
}

void TLSClientAgent::SetUpContext(quarntls_tlsctx* context)
{
    // The client takes the context first, because Trace() writes nothing while m_Client.context is
    // null. From here on it is freed along with the client's session.
    m_Client.context = context;
    if (!context)
        return;
    const quarntls_client_config& config = GetConfig();
    if (config.mtu != 0)
        quarntls_tlsctx_set_mtu(context, config.mtu);
    quarntls_tlsctx_enable_timers(context);
    if (config.readTimeoutMsec != 0)
        quarntls_tlsctx_set_read_timeout(context, config.readTimeoutMsec);
    quarntls_tlsctx_set_handshake_timeout(context, config.minHandshakeTimeoutMsec, config.maxHandshakeTimeoutMsec);

    const auto trace =
        [](void* self, quarntls_tlsctx*, uint32_t level, const char* file, size_t line, const char* message)
    {
        // The configuration is read for each message, so a script may also have no trace function.
        // A null message is passed on as an empty text of length 0.
        const auto callback = static_cast<TLSClientAgent*>(self)->GetConfig().trace;
        if (callback)
            callback(level, file, line, 0, message ? message : "", message ? strlen(message) : 0);
    };
    quarntls_tlsctx_set_trace_callback(context, trace, this, &error);
    quarntls_tlsctx_set_trace_level(context, config.traceLevel);

    // VerifyChain() prefers a verify callback to its own choice of authorities, so Verify()
    // decides for each peer of this context.
    const auto verify = [](void* self, quarntls_x509list_ref chain, quarntls_errorstate* error)
    { return static_cast<TLSClientAgent*>(self)->Verify(chain, error); };
    quarntls_tlsctx_set_x509verify_callback(context, verify, this, &error);

    // Copies the library's state to the client after each step. Handshake() relies on this copy to
    // tell whether the handshake is over.
    const auto keepState = [](void* self, quarntls_tlsctx*, uint32_t state, quarntls_errorstate*)
    {
        auto& agent = *static_cast<TLSClientAgent*>(self);
        agent.Trace(kTraceInformation, "Current state: %u, error code x%08x (%d)", state, agent.error.code,
                    int(agent.error.code));
        agent.m_Client.handshakeState = state;
    };
    quarntls_tlsctx_set_handshake_state_callback(context, keepState, this, &error);
    Trace(kTraceDetail, "done - success");
}

bool TLSClientAgentServer::Start()
{
    const quarntls_client_config& config = GetConfig();
    // A server needs a certificate text that can be parsed. Without one it stops here, before
    // there is a context.
    quarntls_x509list* const chain =
        quarntls_x509list_create_from_pem(config.certificate.data, config.certificate.length, &error);
    if (!chain)
        return false;
    LoadAuthorities();
    quarntls_key* const key = quarntls_key_parse_pem(config.key.data, config.key.length, nullptr, 0, &error);
    // This reference points into chain, so chain may be freed only after the last call below that
    // takes it.
    const quarntls_x509list_ref chainReference = quarntls_x509list_get_ref(chain, &error);
    quarntls_tlsctx* const context =
        quarntls_tlsctx_create_server_ex({QUARNTLS_TLS_1_0, QUARNTLS_TLS_1_2}, config.transport, chainReference,
                                         quarntls_key_get_ref(key, &error), &error, GetTransport());
    quarntls_tlsctx_server_set_client_authmode(context, chainReference, config.clientAuthentication, &error);

    const auto findKey =
        [](void* self, quarntls_tlsctx*, std::span<const uint8_t> identity, std::span<const uint8_t>& key)
    {
        // The key is looked up at each request and points into the script's own memory, which must
        // hold it at least until then. Identities must match in length and in every byte: "ab"
        // doesn't match "abc". Without a configured key no identity matches.
        const quarntls_client_config& config = static_cast<TLSClientAgentServer*>(self)->GetConfig();
        key = ToBytes(config.sharedKey);
        return IsSet(config.sharedKey) && std::ranges::equal(identity, ToBytes(config.sharedKeyIdentity));
    };
    quarntls_tlsctx_set_psk_callback(context, findKey, this, &error);
    SetUpContext(context);
    quarntls_x509list_free(chain);
    quarntls_key_free(key);
    return true;
}

bool TLSClientAgentClient::Start()
{
    const quarntls_client_config& config = GetConfig();
    // Authorities that are named but can't be parsed end the start. Going on would leave
    // m_Authorities null, and Verify() would trust the machine's list instead of the script's.
    if (!LoadAuthorities())
        return false;
    quarntls_x509list* certificate = nullptr;
    quarntls_key* key = nullptr;
    // A client may stay anonymous. A certificate without a key, or a key without a certificate, is
    // ignored as if neither were set.
    if (IsSet(config.certificate) && IsSet(config.key))
    {
        certificate = quarntls_x509list_parse_pem(config.certificate.data, config.certificate.length, &error);
        key = quarntls_key_parse_pem(config.key.data, config.key.length, nullptr, 0, &error);
    }
    // An error raised while parsing means that no context is made.
    if (CanBegin(&error))
    {
        quarntls_tlsctx* const context = quarntls_tlsctx_create_client_ex(
            {QUARNTLS_TLS_1_0, QUARNTLS_TLS_1_2}, config.transport, m_Authorities, certificate, key, m_HostName.c_str(),
            &error, GetTransport(), m_HostName.size());
        if (IsSet(config.sharedKey))
            quarntls_tlsctx_set_psk(context, ToBytes(config.sharedKey), ToBytes(config.sharedKeyIdentity), &error);
        SetUpContext(context);
    }
    // If both texts are set, both must have been parsed: a good certificate with an unreadable key
    // gives false. If either text is missing, the client is ready without them.
    const bool isReady = (certificate && key) || !(IsSet(config.certificate) && IsSet(config.key));
    quarntls_x509list_free(certificate);
    quarntls_key_free(key);
    return isReady;
}

void TLSClientAgent::AddCipherSuite(uint32_t suite)
{
    constexpr size_t kMostCipherSuites = 10;
    // An eleventh suite is dropped without an error.
    if (m_CipherSuites.size() >= kMostCipherSuites)
        return;
    m_CipherSuites.push_back(suite);
    // push_back() may move the array, so its address and size are handed over anew each time.
    if (m_Client.context)
        quarntls_tlsctx_set_supported_ciphersuites(m_Client.context, m_CipherSuites.data(), m_CipherSuites.size(),
                                                   &error);
}

// --- Handshake ---

quarntls_x509verify_result TLSClientAgent::Verify(quarntls_x509list_ref chain, quarntls_errorstate* error)
{
    // Authorities from the configuration replace the machine's own, they don't add to them.
    if (!m_Authorities)
    {
        Trace(kTraceDetail, "invoked, calling quarntls_x509verify_default_ca");
        return quarntls_x509verify_default_ca(chain, m_HostName.c_str(), m_HostName.size(), nullptr, nullptr, error);
    }
    Trace(kTraceDetail, "invoked, calling quarntls_x509verify_explicit_ca");
    const quarntls_x509verify_result result =
        quarntls_x509verify_explicit_ca(chain, quarntls_x509list_get_ref(m_Authorities, error), m_HostName.c_str(),
                                        m_HostName.size(), nullptr, nullptr, error);
    // A client always insists on the name, even if none is configured. A server without a host
    // name has nothing to compare, so just the mismatch bit is cleared and all other findings
    // stay. A fatal error is returned whole, because it is later compared as one value and
    // clearing a bit could change it.
    const bool expectsName = m_Client.role == kTLSRoleClient || !m_HostName.empty();
    return expectsName || result == QUARNTLS_X509VERIFY_FATAL_ERROR ? result
                                                                    : result & ~QUARNTLS_X509VERIFY_NAME_MISMATCH;
}

TLSClientResult TLSClientAgent::Handshake()
{
    const quarntls_client_config& config = GetConfig();
    Trace(kTraceDetail, "started");
    m_Client.state = kTLSClientHandshaking;
    // The last call may have left an error such as QUARNTLS_RETURNED_ON_STEP, with which the
    // context would refuse to go on.
    error = quarntls_errorstate_create();
    // Without a context this raises an invalid argument and returns a fatal error, so the call
    // ends in the failure below.
    const quarntls_x509verify_result result = quarntls_tlsctx_process_handshake_ex(
        m_Client.context, &error, nullptr, nullptr, config.returnsOnStep != 0, config.returnsOnBlocked != 0);

    // No certificate is verified with a pre-shared key, or when a server doesn't ask the client for one.
    const bool isOver = m_Client.handshakeState == MBEDTLS_SSL_HANDSHAKE_OVER;
    if (error.code == QUARNTLS_SUCCESS &&
        (result == QUARNTLS_X509VERIFY_SUCCESS || (result == QUARNTLS_X509VERIFY_NOT_DONE && isOver)))
    {
        Trace(kTraceInformation, "Handshake succeeded, complete.");
        m_Client.state = kTLSClientConnected;
        return kTLSSuccess;
    }
    if (result == QUARNTLS_X509VERIFY_NOT_DONE)
    {
        switch (error.code)
        {
        case QUARNTLS_WOULD_BLOCK:
            Trace(kTraceInformation, "read or write would block");
            // Blocking is expected, so the state stays kTLSClientHandshaking and no error is left
            // for the script to find.
            error = quarntls_errorstate_create();
            return kTLSWouldBlock;
        // The last step returns this too, even though the library's state is then already over.
        // Only the next call finds that out and returns kTLSSuccess.
        case QUARNTLS_RETURNED_ON_STEP:
            return kTLSReturnedOnStep;
        case QUARNTLS_HELLO_VERIFY_REQUIRED:
            Trace(kTraceInformation, "need client verify => 0x%08x (%d)", result, int(result));
            // The client's second hello starts the exchange anew, so the session must go back to
            // its beginning before the next call.
            quarntls_tlsctx_reset_session(m_Client.context);
            return kTLSHelloVerifyRequired;
        default:
            break;
        }
    }
    // A rejected certificate can arrive here without any error raised. This gives it a code, and
    // reserved then holds the verify result, which scripts get from
    // quarntls_client_get_errorsState().
    quarntls_errorstate_raise_error(&error, kTLSFailure);
    error.reserved = result;
    m_Client.state = kTLSClientFailed;
    Trace(kTraceError,
          result == QUARNTLS_X509VERIFY_FATAL_ERROR ? "handshake failed on fatal error: 0x%08x (%d)"
                                                    : "handshake failed on verify error: 0x%08x (%d)",
          result, int(result));
    return kTLSFailure;
}

// --- Transport ---

size_t TLSClientAgent::FinishTransfer(int32_t result, int32_t wouldBlock, const char* what, quarntls_errorstate* error)
{
    // Zero or more is a count of bytes, and 0 is no error here. Of the negative numbers just the
    // one for this direction means blocking; any other is stored as the code in unsigned form, so
    // -1024 becomes 0xFFFFFC00.
    if (result >= 0)
        return size_t(result);
    if (result == wouldBlock)
        Trace(kTraceInformation, "%s would block", what);
    else
        Trace(kTraceError, "%s failed: %d", what, result);
    error->code = result == wouldBlock ? uint32_t(QUARNTLS_WOULD_BLOCK) : uint32_t(result);
    return 0;
}

// Stands in for a callback's result when there is none to call, and passes through
// FinishTransfer() as an ordinary failure.
static constexpr int32_t kNoTransport = -1024;

size_t TLSClientAgent::Send(const uint8_t* data, size_t length, quarntls_errorstate* error)
{
    const quarntls_client_config& config = GetConfig();
    Trace(kTraceInformation, "write invoked with bufferLen %u, code = %d/%d", unsigned(length), int(error->code),
          int(error->reserved));
    // The userdata must be set as well: a send function with null userdata isn't called. The
    // parameter error hides the agent's member of that name, so the outcome goes to the state that
    // the caller passed.
    const int32_t result =
        config.send && config.transportUserdata ? config.send(config.transportUserdata, data, length, 0) : kNoTransport;
    if (result >= 0)
        Trace(kTraceInformation, "wrote %u bytes, code = 0x%08x (%d)", unsigned(length), unsigned(result), result);
    return FinishTransfer(result, MBEDTLS_ERR_SSL_WANT_WRITE, "write", error);
}

size_t TLSClientAgent::Receive(uint8_t* buffer, size_t capacity, quarntls_errorstate* error)
{
    const quarntls_client_config& config = GetConfig();
    Trace(kTraceDetail, "read invoked with buffer of len %u, errroCode/code = %d/%d", unsigned(capacity),
          int(error->code), int(error->reserved));
    const int32_t result = config.receive && config.transportUserdata
                               ? config.receive(config.transportUserdata, buffer, capacity, 0)
                               : kNoTransport;
    if (result >= 0)
        Trace(kTraceInformation, "read %u bytes, code = %d", unsigned(capacity), result);
    return FinishTransfer(result, MBEDTLS_ERR_SSL_WANT_READ, "read", error);
}
