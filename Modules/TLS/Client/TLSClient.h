#pragma once

#include <cstddef>
#include <cstdint>

class TLSClientAgent;
struct quarntls_tlsctx;

// Sessions that scripts run by themselves, over datagrams or a stream, as either end:
//
//     quarntls_client_config config;
//     quarntls_client_init_config(&config);
//     config.hostName = "example.org"; ...
//     quarntls_client* client = quarntls_client_create(kTLSRoleClient, &config);
//     quarntls_client_init(client);
//     while (quarntls_client_handshake(client) == kTLSReturnedOnStep) {}
//     quarntls_client_send_data(client, data, size);
//
// A client is used by one thread at a time.

enum TLSClientRole : uint32_t
{
    kTLSRoleServer = 1,
    kTLSRoleClient = 2
};

enum TLSClientState : uint32_t
{
    kTLSClientCreated = 0,
    kTLSClientStarted = 1,
    kTLSClientHandshaking = 2,
    kTLSClientConnected = 3,
    kTLSClientFailed = 64
};

enum TLSClientResult : uint32_t
{
    kTLSSuccess = 0,
    kTLSFailure = 13,
    kTLSWouldBlock = 0x100001,
    kTLSReadFailed = 0x100004,
    kTLSWriteFailed = 0x100005,
    kTLSHelloVerifyRequired = 0x100007, ///< a server waits for the client's second hello: call again
    kTLSReturnedOnStep = 0x100008,
    kTLSNoClient = 0x200000
};

/// Scripts know where each field lies.
struct quarntls_client_config
{
    struct Text
    {
        const char* data;
        uint64_t length;
    };
    using SendCallback = int32_t (*)(void* userdata, const uint8_t* data, size_t length, uint64_t reserved);
    using ReceiveCallback = int32_t (*)(void* userdata, uint8_t* buffer, size_t capacity, uint64_t reserved);
    using TraceCallback = void (*)(uint32_t level, const char* file, size_t line, uint64_t reserved,
                                   const char* message, size_t messageLength);

    Text authorities; ///< certificates of those who sign the peer's, as PEM texts
    Text certificate;
    Text key;
    uint32_t clientAuthentication; ///< for a server: 2: clients must, 1: may show a certificate
    uint32_t transport;            ///< 0: a stream, 1: datagrams
    Text sharedKey;                ///< known to both before, in place of certificates
    Text sharedKeyIdentity;
    uint64_t reserved1;
    SendCallback send; ///< they return how many bytes were moved, or one of the TLS library's negative numbers
    ReceiveCallback receive;
    uint64_t reserved2;
    void* transportUserdata;
    uint64_t reserved3;
    uint32_t returnsOnStep;
    uint32_t returnsOnBlocked;
    uint32_t readTimeoutMsec;
    const char* hostName;
    uint32_t traceLevel;
    TraceCallback trace;
    uint32_t minHandshakeTimeoutMsec;
    uint32_t maxHandshakeTimeoutMsec;
    uint16_t mtu;
};
static_assert(offsetof(quarntls_client_config, transport) == 52 && offsetof(quarntls_client_config, send) == 96 &&
              offsetof(quarntls_client_config, transportUserdata) == 120 &&
              offsetof(quarntls_client_config, returnsOnStep) == 136 &&
              offsetof(quarntls_client_config, hostName) == 152 && offsetof(quarntls_client_config, trace) == 168 &&
              offsetof(quarntls_client_config, mtu) == 184);

struct quarntls_client
{
    TLSClientRole role;
    TLSClientState state;
    uint32_t handshakeState; ///< the TLS library's; 16: over
    quarntls_tlsctx* context;
    const quarntls_client_config* config; ///< the script's, for as long as the client lives
    TLSClientAgent* agent;
};
static_assert(sizeof(quarntls_client) == 40);

void quarntls_client_init_config(quarntls_client_config* config);
quarntls_client* quarntls_client_create(TLSClientRole role, const quarntls_client_config* config);
void quarntls_client_destroy(quarntls_client* client);
TLSClientResult quarntls_client_init(quarntls_client* client);
TLSClientResult quarntls_client_handshake(quarntls_client* client);
TLSClientResult quarntls_client_send_data(quarntls_client* client, const uint8_t* data, size_t length);
TLSClientResult quarntls_client_read_data(quarntls_client* client, uint8_t* buffer, size_t capacity, size_t* length);

/// Allows a cipher suite: call it before the handshake, at most 10 times. A client without any may use all that the
/// engine knows.
void quarntls_client_add_ciphersuite(quarntls_client* client, uint32_t suite);
uint32_t quarntls_client_get_ciphersuite(quarntls_client* client, uint32_t index);
uint32_t quarntls_client_get_ciphersuite_cnt(quarntls_client* client);

/// Tells a server the address of its client. Returns 1, or 0 when this is no server or has no session yet.
uint32_t quarntls_client_set_cookie_info(quarntls_client* client, const uint8_t* info, size_t length);
uint32_t quarntls_client_get_handshake_state(quarntls_client* client);
uint32_t quarntls_client_get_errorsState(quarntls_client* client, uint64_t* reserved);
TLSClientState quarntls_client_get_state(quarntls_client* client);
TLSClientRole quarntls_client_get_role(quarntls_client* client);

void BindTLSClients();
