#pragma once

#include "Modules/TLS/Certificates.h"
#include "Runtime/Core/String.h"

#include <chrono>
#include <mbedtls/ssl.h>
#include <mbedtls/ssl_cookie.h>
#include <span>

/// Sessions of the engine itself can do more than those of quarntls.h: datagrams (DTLS), pre-shared keys, and a
/// handshake that is looked at step by step.

enum quarntls_transport : uint32_t
{
    kTransportStream,
    kTransportDatagram
};

enum quarntls_tracelevel : uint32_t
{
    kTraceError = 1,
    kTraceWarning = 2,
    kTraceInformation = 4,
    kTraceDetail = 5
};

using quarntls_handshake_state_callback = void (*)(void* userdata, quarntls_tlsctx* context, uint32_t state,
                                                   quarntls_errorstate* error);
/// Called when the transport would block, with the TLS library's number. Returns true to try again at once.
using quarntls_step_callback = bool (*)(void* userdata, int32_t wouldBlock);
/// Looks up the key that belongs to an identity.
using quarntls_psk_callback = bool (*)(void* userdata, quarntls_tlsctx* context, std::span<const uint8_t> identity,
                                       std::span<const uint8_t>& key);

struct quarntls_tlsctx
{
    explicit quarntls_tlsctx(const quarntls_tlsctx_callbacks& callbacks);
    quarntls_tlsctx(const quarntls_tlsctx&) = delete;
    ~quarntls_tlsctx();

    bool IsClient() const { return configuration.endpoint == MBEDTLS_SSL_IS_CLIENT; }

    /// A level, and the place in the source that passes it.
    struct TracePoint
    {
        TracePoint(quarntls_tracelevel level, const char* file = __builtin_FILE(), int line = __builtin_LINE())
            : level(level), file(file), line(line)
        {
        }
        quarntls_tracelevel level;
        const char* file;
        int line;
    };
    void Trace(TracePoint point, const char* format, ...) __attribute__((format(printf, 3, 4)));

    mbedtls_ssl_context session;
    mbedtls_ssl_config configuration;
    quarntls_x509list ownChain; ///< of a client: whom it trusts
    quarntls_x509list clientCertificate;
    quarntls_x509list clientAuthorities; ///< of a server: who signs its clients' certificates
    quarntls_key privateKey;
    quarntls_tlsctx_callbacks callbacks;
    core::string expectedName{kMemTLS}; ///< the server's

    quarntls_certificate_callback certificateCallback = nullptr;
    void* certificateUserdata = nullptr;
    quarntls_handshake_state_callback stateCallback = nullptr;
    void* stateUserdata = nullptr;
    quarntls_x509verify_callback verifyCallback = nullptr;
    void* verifyUserdata = nullptr;
    quarntls_trace_callback traceCallback = nullptr;
    void* traceUserdata = nullptr;
    uint32_t traceLevel = 0;
    quarntls_psk_callback pskCallback = nullptr;
    void* pskUserdata = nullptr;

    quarntls_x509verify_result verifyResult = QUARNTLS_X509VERIFY_NOT_DONE; ///< of the present handshake
    quarntls_errorstate readError = quarntls_errorstate_create();           ///< what the callbacks raised last
    quarntls_errorstate writeError = quarntls_errorstate_create();
    bool isHandshakeDone = false;
    bool isClosed = false;

    dynamic_array<int> cipherSuites{kMemTLS}; ///< with a 0 at the end

    // Datagrams alone
    struct Timer
    {
        std::chrono::steady_clock::time_point start;
        std::chrono::milliseconds intermediate{0};
        std::chrono::milliseconds final{0}; ///< 0: not running
    } timer;
    mbedtls_ssl_cookie_ctx cookies;
    core::string transportID{kMemTLS}; ///< the client's address, for a server
};

quarntls_tlsctx* quarntls_tlsctx_create_server_ex(quarntls_tlsctx_protocolrange protocols, uint32_t transport,
                                                  quarntls_x509list_ref chain, quarntls_key_ref key,
                                                  quarntls_errorstate* error,
                                                  const quarntls_tlsctx_callbacks& callbacks);
/// Makes a context. The lists of whom to trust and of the own certificate, and its key, may be null.
quarntls_tlsctx* quarntls_tlsctx_create_client_ex(quarntls_tlsctx_protocolrange protocols, uint32_t transport,
                                                  const quarntls_x509list* trusted,
                                                  const quarntls_x509list* certificate, const quarntls_key* key,
                                                  const char* name, quarntls_errorstate* error,
                                                  const quarntls_tlsctx_callbacks& callbacks, size_t nameLength);

/// Sets whether clients show a certificate: with 2 they must, with 1 they may, and otherwise they needn't.
void quarntls_tlsctx_server_set_client_authmode(quarntls_tlsctx* context, quarntls_x509list_ref trusted, uint32_t mode,
                                                quarntls_errorstate* error);
void quarntls_tlsctx_set_handshake_state_callback(quarntls_tlsctx* context, quarntls_handshake_state_callback callback,
                                                  void* userdata, quarntls_errorstate* error);
void quarntls_tlsctx_set_psk(quarntls_tlsctx* context, std::span<const uint8_t> key, std::span<const uint8_t> identity,
                             quarntls_errorstate* error);
void quarntls_tlsctx_set_psk_callback(quarntls_tlsctx* context, quarntls_psk_callback callback, void* userdata,
                                      quarntls_errorstate* error);

void quarntls_tlsctx_set_mtu(quarntls_tlsctx* context, uint16_t mtu);
void quarntls_tlsctx_set_read_timeout(quarntls_tlsctx* context, uint32_t msec);
void quarntls_tlsctx_set_handshake_timeout(quarntls_tlsctx* context, uint32_t minMsec, uint32_t maxMsec);
/// Switches the timers on, which datagrams need.
void quarntls_tlsctx_enable_timers(quarntls_tlsctx* context);
/// Sets the address that a server's cookies are made for: a client shows by its cookie that datagrams to that address
/// reach it.
void quarntls_tlsctx_set_client_transport_id(quarntls_tlsctx* context, const void* id, size_t length);
/// Resets the session, so that the next handshake starts from the beginning.
void quarntls_tlsctx_reset_session(quarntls_tlsctx* context);

quarntls_x509verify_result quarntls_tlsctx_process_handshake_ex(quarntls_tlsctx* context, quarntls_errorstate* error,
                                                                quarntls_step_callback onBlocked, void* userdata,
                                                                bool returnsOnStep, bool returnsOnBlocked);
quarntls_x509verify_result quarntls_tlsctx_get_verify_result(quarntls_tlsctx* context, quarntls_errorstate* error);

// --- Between the files of this folder ---

/// The TLS library calls this to ask about the peer's certificates.
int VerifyPeer(void* context, mbedtls_x509_crt* certificate, int depth, uint32_t* flags);
/// Lets a server's callback choose the certificate.
int SelectServerCertificate(void* context, mbedtls_ssl_context* session, const unsigned char* name, size_t nameLength);
/// Sets the own key. The context keeps copies of it, and of a client's certificate with those that signed it.
void SetOwnKey(quarntls_tlsctx& context, const mbedtls_pk_context& key, quarntls_errorstate* error);
void SetClientCertificate(quarntls_tlsctx& context, const mbedtls_x509_crt& certificate, const mbedtls_pk_context& key,
                          quarntls_errorstate* error);
