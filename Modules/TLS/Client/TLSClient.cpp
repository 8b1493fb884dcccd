/*
 * Lets scripts drive a TLS session through plain functions on a quarntls_client.
 * quarntls_client_create() stores just the role and the configuration. quarntls_client_init() then
 * makes the agent for that role, whose Start() makes the context, and from then on handshakes go
 * through the agent while data goes straight to the context. Agent and context share one sticky
 * error state, agent.error, which FinishTransfer() turns into a result for the script.
 * BindTLSClients() makes the functions callable from scripts.
 */
#include "Modules/TLS/Client/TLSClient.h"

#include "Modules/TLS/Client/TLSClientAgent.h"
#include "Modules/TLS/ErrorState.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Export/InternalCalls.h"

// Fields not named here become zero or null, which SetUpContext() takes as "not set" for the MTU
// and the read timeout. With these defaults a handshake returns after each step, so the script has
// to call it in a loop.
void quarntls_client_init_config(quarntls_client_config* config)
{
    *config = {.clientAuthentication = 1,
               .transport = kTransportDatagram,
               .returnsOnStep = 1,
               .returnsOnBlocked = 1,
               .traceLevel = kTraceWarning,
               .minHandshakeTimeoutMsec = 1000,
               .maxHandshakeTimeoutMsec = 60000};
}

// The configuration is kept by pointer and read again during the handshake and each transfer, so
// it must outlive the client. Agent and context start as null, and the state as kTLSClientCreated.
quarntls_client* quarntls_client_create(TLSClientRole role, const quarntls_client_config* config)
{
    return NewWithLabel<quarntls_client>(kMemSecure, quarntls_client{.role = role, .config = config});
}

/// Destroys the agent, and then its context, to which the agent writes until its end.
static void DestroyAgent(quarntls_client& client)
{
    DeleteWithLabel(client.agent, kMemSecure);
    quarntls_tlsctx_free(client.context);
    // quarntls_client_init() may run again on the same client, and the other functions take a null
    // agent as "no session".
    client.agent = nullptr;
    client.context = nullptr;
}

void quarntls_client_destroy(quarntls_client* client)
{
    DestroyAgent(*client);
    DeleteWithLabel(client, kMemSecure);
}

TLSClientResult quarntls_client_init(quarntls_client* client)
{
    DestroyAgent(*client);
    if (client->role == kTLSRoleServer)
        client->agent = NewWithLabel<TLSClientAgentServer>(kMemSecure, *client);
    else
        client->agent = NewWithLabel<TLSClientAgentClient>(kMemSecure, *client);
    // After a failed start the agent is kept, so that quarntls_client_get_errorsState() can still
    // tell the reason.
    const bool hasStarted = client->agent->Start();
    client->state = hasStarted ? kTLSClientStarted : kTLSClientFailed;
    if (hasStarted)
        client->agent->Trace(kTraceDetail, "agent started.");
    return hasStarted ? kTLSSuccess : kTLSFailure;
}

TLSClientResult quarntls_client_handshake(quarntls_client* client)
{
    return client->agent ? client->agent->Handshake() : kTLSFailure;
}

// --- Data ---

/// Finishes a transfer and returns its result. It is no lasting error that the transfer would block.
static TLSClientResult FinishTransfer(TLSClientAgent& agent, const char* blocked, TLSClientResult failure)
{
    quarntls_errorstate& error = agent.error;
    // A real failure stays in the agent's error state, so later transfers report it too until
    // Handshake() starts with a fresh one. A blocked transfer is wiped instead, so the script can
    // simply try again.
    if (error.code == QUARNTLS_SUCCESS)
        return kTLSSuccess;
    if (error.code == QUARNTLS_WOULD_BLOCK)
    {
        agent.Trace(kTraceDetail, blocked);
        error = quarntls_errorstate_create();
        return kTLSWouldBlock;
    }
    agent.Trace(kTraceError, "failed:  error code x%08x (%d) - x%08x (%d)", error.code, int(error.code),
                unsigned(error.reserved), int(error.reserved));
    return failure;
}

TLSClientResult quarntls_client_send_data(quarntls_client* client, const uint8_t* data, size_t length)
{
    if (!client->agent)
        return kTLSWriteFailed;
    TLSClientAgent& agent = *client->agent;
    agent.Trace(kTraceInformation, "invoked with %u bytes", unsigned(length));
    const size_t written = quarntls_tlsctx_write(client->context, data, length, &agent.error);
    const TLSClientResult result = FinishTransfer(agent, "send would block, no bytes sent.", kTLSWriteFailed);
    if (result != kTLSSuccess)
        return result;
    // The script gets no count of the bytes written, so a short write without an error has to be
    // reported as a failure.
    if (written != length)
    {
        agent.Trace(kTraceError, "Send() failed: wanted %u bytes, wrote %u:", unsigned(length), unsigned(written));
        return kTLSWriteFailed;
    }
    agent.Trace(kTraceInformation, "wrote %u bytes", unsigned(written));
    return kTLSSuccess;
}

TLSClientResult quarntls_client_read_data(quarntls_client* client, uint8_t* buffer, size_t capacity, size_t* length)
{
    *length = 0;
    if (!client->agent)
        return kTLSReadFailed;
    TLSClientAgent& agent = *client->agent;
    agent.Trace(kTraceDetail, "invoked with max %u bytes", unsigned(capacity));
    *length = quarntls_tlsctx_read(client->context, buffer, capacity, &agent.error);
    const TLSClientResult result = FinishTransfer(agent, "read would block, no bytes read.", kTLSReadFailed);
    if (result == kTLSSuccess)
        agent.Trace(kTraceInformation, "read %u bytes", unsigned(*length));
    return result;
}

// --- Properties ---

static std::span<const uint32_t> GetCipherSuites(const quarntls_client& client)
{
    // Before quarntls_client_init() the list is empty, so the count is 0 and any index yields 0.
    return client.agent ? client.agent->GetCipherSuites() : std::span<const uint32_t>();
}

void quarntls_client_add_ciphersuite(quarntls_client* client, uint32_t suite)
{
    // The agent holds the list, so a suite added before quarntls_client_init() is dropped, and
    // calling that again empties the list.
    if (client->agent)
        client->agent->AddCipherSuite(suite);
}

uint32_t quarntls_client_get_ciphersuite(quarntls_client* client, uint32_t index)
{
    const std::span<const uint32_t> suites = GetCipherSuites(*client);
    return index < suites.size() ? suites[index] : 0;
}

uint32_t quarntls_client_get_ciphersuite_cnt(quarntls_client* client)
{
    return uint32_t(GetCipherSuites(*client).size());
}

uint32_t quarntls_client_set_cookie_info(quarntls_client* client, const uint8_t* info, size_t length)
{
    if (client->role != kTLSRoleServer || !client->context)
        return 0;
    quarntls_tlsctx_set_client_transport_id(client->context, info, length);
    return 1;
}

uint32_t quarntls_client_get_handshake_state(quarntls_client* client)
{
    // The agent's state callback writes this number during the handshake.
    return client->handshakeState;
}

uint32_t quarntls_client_get_errorsState(quarntls_client* client, uint64_t* reserved)
{
    // Without a client or an agent, the number behind reserved is left untouched.
    if (!client || !client->agent)
        return kTLSNoClient;
    *reserved = client->agent->error.reserved;
    return client->agent->error.code;
}

TLSClientState quarntls_client_get_state(quarntls_client* client)
{
    return client->state;
}

TLSClientRole quarntls_client_get_role(quarntls_client* client)
{
    return client->role;
}

void BindTLSClients()
{
// The function's name is also its name for scripts: BIND(quarntls_client_init) binds
// &quarntls_client_init to "Quarn.TLS.LowLevel.Binding::quarntls_client_init".
#define BIND(NAME) BindInternalCall<&NAME>("Quarn.TLS.LowLevel.Binding::" #NAME)
    BIND(quarntls_client_send_data);
    BIND(quarntls_client_read_data);
    BIND(quarntls_client_add_ciphersuite);
    BIND(quarntls_client_get_ciphersuite);
    BIND(quarntls_client_get_ciphersuite_cnt);
    BIND(quarntls_client_init_config);
    BIND(quarntls_client_create);
    BIND(quarntls_client_destroy);
    BIND(quarntls_client_init);
    BIND(quarntls_client_handshake);
    BIND(quarntls_client_set_cookie_info);
    BIND(quarntls_client_get_handshake_state);
    BIND(quarntls_client_get_errorsState);
    BIND(quarntls_client_get_state);
    BIND(quarntls_client_get_role);
#undef BIND
}
