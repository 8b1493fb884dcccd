/*
 * Wraps an mbedtls session, its configuration and its cookies in one context that callers drive
 * through plain functions. Creation fills in the configuration, binds the session to it, and frees
 * the context again if an error has been raised on the way. The session's input and output go
 * through Send and Receive to the caller's callbacks, whose last error states stay in the context.
 * Setters change the configuration later, and since mbedtls keeps pointers to much of what it is
 * given, certificates, keys and suite lists live in the context at fixed places.
 */
#include "Modules/TLS/TlsContext.h"

#include "Modules/TLS/ErrorState.h"
#include "Modules/TLS/RandomGenerator.h"
#include "Runtime/Allocator/Allocate.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <mbedtls/debug.h>
#include <mbedtls/platform_util.h>

quarntls_tlsctx::quarntls_tlsctx(const quarntls_tlsctx_callbacks& callbacks) : callbacks(callbacks)
{
    // All three are initialised before anything can fail, so the destructor can free them however
    // far creation got.
    mbedtls_ssl_init(&session);
    mbedtls_ssl_config_init(&configuration);
    mbedtls_ssl_cookie_init(&cookies);
}

quarntls_tlsctx::~quarntls_tlsctx()
{
    // The session refers to the configuration, so it goes first.
    mbedtls_ssl_free(&session);
    mbedtls_ssl_config_free(&configuration);
    mbedtls_ssl_cookie_free(&cookies);
}

void quarntls_tlsctx::Trace(TracePoint point, const char* format, ...)
{
    // Higher levels are more detailed. A message passes if its level is at or below traceLevel.
    if (!traceCallback || point.level > traceLevel)
        return;
    char line[512];
    va_list arguments;
    va_start(arguments, format);
    const int length = vsnprintf(line, sizeof(line), format, arguments);
    va_end(arguments);
    // vsnprintf returns the length the whole text needs. A text of 511 characters fits with its
    // terminator, while one of 512 is dropped rather than passed on cut short.
    if (length >= 0 && size_t(length) < sizeof(line))
        traceCallback(traceUserdata, this, point.level, point.file, size_t(point.line), line);
}

// --- Transport ---

/// Calls back with a new error state. Returns the count, or what the TLS library takes for "would block" or a failure.
template <class Callback, class Data>
static int Transfer(Callback callback, void* userdata, Data* data, size_t length, quarntls_errorstate& error,
                    int wouldBlock)
{
    // Starts afresh each time, or a "would block" from an earlier call would still be there after
    // a successful one. The state belongs to the context, so the callback's own code can be looked
    // up later, although mbedtls sees no more than -1.
    error = quarntls_errorstate_create();
    const size_t count = callback(userdata, data, length, &error);
    if (error.code == QUARNTLS_SUCCESS)
        return int(count);
    return error.code == QUARNTLS_WOULD_BLOCK ? wouldBlock : -1;
}

static int Send(void* self, const unsigned char* data, size_t length)
{
    auto& context = *static_cast<quarntls_tlsctx*>(self);
    // After WANT_WRITE mbedtls keeps the record and offers it again on a later call, so the
    // callback must report "would block" only for data it has not taken.
    return Transfer(context.callbacks.write, context.callbacks.userdata, data, length, context.writeError,
                    MBEDTLS_ERR_SSL_WANT_WRITE);
}

static int Receive(void* self, unsigned char* buffer, size_t capacity)
{
    auto& context = *static_cast<quarntls_tlsctx*>(self);
    return Transfer(context.callbacks.read, context.callbacks.userdata, buffer, capacity, context.readError,
                    MBEDTLS_ERR_SSL_WANT_READ);
}

// --- Creation ---

static quarntls_tlsctx* Create(int endpoint, quarntls_tlsctx_protocolrange protocols, uint32_t transport,
                               const quarntls_tlsctx_callbacks& callbacks, quarntls_errorstate* error)
{
    // Nothing has been allocated yet when this or the next check fails, so callers have nothing to
    // free on null.
    if (!CanBegin(error, protocols.max >= protocols.min && callbacks.read && callbacks.write))
        return nullptr;
    // As max is at least min here, an unknown min means that max is unknown too. The error then
    // names min, otherwise max.
    if (protocols.max >= QUARNTLS_UNKNOWN_PROTOCOL)
    {
        RaiseError(error, QUARNTLS_INVALID_ARGUMENT,
                   protocols.min >= QUARNTLS_UNKNOWN_PROTOCOL ? protocols.min : protocols.max);
        return nullptr;
    }
    // The label has to match the one in quarntls_tlsctx_free.
    auto* const context = NewWithLabel<quarntls_tlsctx>(kMemTLS, callbacks);
    mbedtls_ssl_config& configuration = context->configuration;
    const int result = mbedtls_ssl_config_defaults(&configuration, endpoint,
                                                   transport == kTransportDatagram ? MBEDTLS_SSL_TRANSPORT_DATAGRAM
                                                                                   : MBEDTLS_SSL_TRANSPORT_STREAM,
                                                   MBEDTLS_SSL_PRESET_DEFAULT);
    // The context is returned even so. The raised error makes the callers' CanBegin checks skip
    // further steps, and Finish frees the context.
    if (result != 0)
        RaiseError(error, QUARNTLS_SETUP_FAILED, result);
    mbedtls_ssl_conf_rng(&configuration, &RandomGenerator::Fill, &RandomGenerator::Get());
    // mbedtls counts TLS versions as minor versions of 3, starting with 1 for TLS 1.0. A protocol
    // value of 0 thus becomes 3.1, and a value of 2 becomes 3.3, which is TLS 1.2.
    mbedtls_ssl_conf_min_version(&configuration, MBEDTLS_SSL_MAJOR_VERSION_3, int(protocols.min) + 1);
    mbedtls_ssl_conf_max_version(&configuration, MBEDTLS_SSL_MAJOR_VERSION_3, int(protocols.max) + 1);
    mbedtls_ssl_conf_verify(&configuration, &VerifyPeer, context);
    // The null stands for a read function with a timeout. Without one mbedtls calls Receive, which
    // waits no longer than the caller's callback does.
    mbedtls_ssl_set_bio(&context->session, context, &Send, &Receive, nullptr);
    // Each record gets a datagram of its own, instead of several sharing one.
    mbedtls_ssl_set_datagram_packing(&context->session, 0);
    return context;
}

/// Returns null if something has gone wrong. The context is gone then.
static quarntls_tlsctx* Finish(quarntls_tlsctx* context, quarntls_errorstate* error)
{
    // Goes by the error state and not by a result, so one call at the end covers all the steps
    // before it.
    if (CanBegin(error))
        return context;
    quarntls_tlsctx_free(context);
    return nullptr;
}

/// Raises the TLS library's error, if it tells one.
static void Check(int result, uint32_t code, quarntls_errorstate* error)
{
    if (result != 0)
        RaiseError(error, code, result);
}

// Copies a key by writing it out as DER and parsing that again, which gives the context a key of
// its own. If writing fails the old key stays, but if parsing fails it is already gone.
void SetOwnKey(quarntls_tlsctx& context, const mbedtls_pk_context& key, quarntls_errorstate* error)
{
    constexpr size_t kLongestKey = 5679; // the TLS library knows no longer ones
    dynamic_array<uint8_t> der(kLongestKey, kMemTempAlloc);
    // mbedtls writes DER to the end of the buffer and returns its length. A key of 1200 bytes
    // starts at offset 5679 - 1200 = 4479, hence the end minus length below.
    const int length = mbedtls_pk_write_key_der(const_cast<mbedtls_pk_context*>(&key), der.data(), der.size());
    if (length < 0)
        RaiseError(error, length == MBEDTLS_ERR_ASN1_BUF_TOO_SMALL ? QUARNTLS_BUFFER_OVERFLOW : QUARNTLS_INTERNAL_ERROR,
                   length);
    else
    {
        // The key is replaced in place, because the configuration may already point to this
        // object.
        mbedtls_pk_free(&context.privateKey.pk);
        mbedtls_pk_init(&context.privateKey.pk);
        Check(mbedtls_pk_parse_key(&context.privateKey.pk, der.end() - length, size_t(length), nullptr, 0),
              QUARNTLS_KEY_PARSE_FAILED, error);
    }
    // The buffer has held the private key in plain form. Both branches come through here, so an
    // early return above would leave it in memory.
    mbedtls_platform_zeroize(der.data(), der.size());
}

void SetClientCertificate(quarntls_tlsctx& context, const mbedtls_x509_crt& certificate, const mbedtls_pk_context& key,
                          quarntls_errorstate* error)
{
    // Emptied first, so that a repeated call replaces the certificate and does not extend the
    // chain.
    context.clientCertificate.Clear();
    Check(context.clientCertificate.Append(&certificate), QUARNTLS_INTERNAL_ERROR, error);
    SetOwnKey(context, key, error);
    // mbedtls adds an entry to its list with each such call, so calling again would list the same
    // pair twice.
    if (CanBegin(error) && !context.configuration.key_cert) // else it knows already where both lie
        Check(
            mbedtls_ssl_conf_own_cert(&context.configuration, &context.clientCertificate.first, &context.privateKey.pk),
            QUARNTLS_SETUP_FAILED, error);
}

// A cookie shows that a client gets what is sent to its address, before the server does any work for it.

static int WriteCookie(void* self, unsigned char** at, unsigned char* end, const unsigned char*, size_t)
{
    auto& context = *static_cast<quarntls_tlsctx*>(self);
    // The cookie is bound to transportID, and the client id that mbedtls passes is ignored. The id
    // therefore has to be set before the first hello is handled.
    return mbedtls_ssl_cookie_write(&context.cookies, at, end,
                                    reinterpret_cast<const uint8_t*>(context.transportID.data()),
                                    context.transportID.size());
}

static int CheckCookie(void* self, const unsigned char* cookie, size_t length, const unsigned char*, size_t)
{
    auto& context = *static_cast<quarntls_tlsctx*>(self);
    // Needs the same id that WriteCookie used. If it has changed in between, the check fails and
    // the client is asked for a new cookie.
    return mbedtls_ssl_cookie_check(&context.cookies, cookie, length,
                                    reinterpret_cast<const uint8_t*>(context.transportID.data()),
                                    context.transportID.size());
}

quarntls_tlsctx* quarntls_tlsctx_create_server_ex(quarntls_tlsctx_protocolrange protocols, uint32_t transport,
                                                  quarntls_x509list_ref chain, quarntls_key_ref key,
                                                  quarntls_errorstate* error,
                                                  const quarntls_tlsctx_callbacks& callbacks)
{
    if (!CanBegin(error, IsValid(chain) && IsValid(key)))
        return nullptr;
    quarntls_tlsctx* const context = Create(MBEDTLS_SSL_IS_SERVER, protocols, transport, callbacks, error);
    if (!context)
        return nullptr;
    mbedtls_ssl_config& configuration = context->configuration;
    mbedtls_x509_crt& own = context->ownChain.first;
    Check(context->ownChain.Append(FromReference(chain)), QUARNTLS_CERTIFICATE_PARSE_FAILED, error);
    // The first certificate is the server's own, and those after it serve as authorities. With a
    // leaf, an intermediate and a root, the list starts at the intermediate; with a leaf alone it
    // is null. This has to follow Append, which fills the chain, and setting the client
    // authentication mode later replaces the list.
    mbedtls_ssl_conf_ca_chain(&configuration, own.next, nullptr);
    if (CanBegin(error))
        SetOwnKey(*context, *FromReference(key), error);
    if (CanBegin(error))
        Check(mbedtls_ssl_conf_own_cert(&configuration, &own, &context->privateKey.pk), QUARNTLS_SETUP_FAILED, error);
    // Makes the random key that cookies are signed with, so cookies of one context do not pass in
    // another.
    if (CanBegin(error))
        Check(mbedtls_ssl_cookie_setup(&context->cookies, &RandomGenerator::Fill, &RandomGenerator::Get()),
              QUARNTLS_SETUP_FAILED, error);
    // mbedtls uses these on datagram transports only, so a stream server can set them as well.
    mbedtls_ssl_conf_dtls_cookies(&configuration, &WriteCookie, &CheckCookie, context);
    // The session keeps a pointer to the configuration and no copy. The setters below can
    // therefore still change settings after creation.
    if (CanBegin(error))
        Check(mbedtls_ssl_setup(&context->session, &configuration), QUARNTLS_SETUP_FAILED, error);
    return Finish(context, error);
}

quarntls_tlsctx* quarntls_tlsctx_create_client_ex(quarntls_tlsctx_protocolrange protocols, uint32_t transport,
                                                  const quarntls_x509list* trusted,
                                                  const quarntls_x509list* certificate, const quarntls_key* key,
                                                  const char* name, quarntls_errorstate* error,
                                                  const quarntls_tlsctx_callbacks& callbacks, size_t nameLength)
{
    // Create asks CanBegin before anything else and gives null once an error is raised, so the
    // missing name is not read below.
    if (!name)
        RaiseError(error, QUARNTLS_INVALID_ARGUMENT, 7);
    quarntls_tlsctx* const context = Create(MBEDTLS_SSL_IS_CLIENT, protocols, transport, callbacks, error);
    if (!context)
        return nullptr;
    mbedtls_ssl_config& configuration = context->configuration;
    // The name needs no terminator, as its length counts: "example.org/index" with a length of 11
    // gives "example.org". The copy supplies the terminator that mbedtls_ssl_set_hostname needs.
    context->expectedName.assign(name, nameLength);
    if (trusted)
        Check(context->ownChain.Append(&trusted->first), QUARNTLS_INTERNAL_ERROR, error);
    // On a client ownChain holds the authorities it trusts, not its own certificates. Without a
    // trusted list it stays empty.
    mbedtls_ssl_conf_ca_chain(&configuration, &context->ownChain.first, nullptr);
    // One without the other is ignored, and the client then has no certificate to show.
    if (certificate && key)
        SetClientCertificate(*context, certificate->first, key->pk, error);
    mbedtls_ssl_conf_renegotiation(&configuration, MBEDTLS_SSL_RENEGOTIATION_DISABLED);
    if (CanBegin(error))
        Check(mbedtls_ssl_setup(&context->session, &configuration), QUARNTLS_SETUP_FAILED, error);
    // mbedtls sends this name to the server and also compares it with the server's certificate.
    if (CanBegin(error))
        Check(mbedtls_ssl_set_hostname(&context->session, context->expectedName.c_str()), QUARNTLS_SETUP_FAILED, error);
    return Finish(context, error);
}

quarntls_tlsctx* quarntls_tlsctx_create_server(quarntls_tlsctx_protocolrange protocols,
                                               quarntls_tlsctx_callbacks callbacks, quarntls_x509list_ref chain,
                                               quarntls_key_ref key, quarntls_errorstate* error)
{
    return quarntls_tlsctx_create_server_ex(protocols, kTransportStream, chain, key, error, callbacks);
}

quarntls_tlsctx* quarntls_tlsctx_create_client(quarntls_tlsctx_protocolrange protocols,
                                               quarntls_tlsctx_callbacks callbacks, const char* name, size_t nameLength,
                                               quarntls_errorstate* error)
{
    return quarntls_tlsctx_create_client_ex(protocols, kTransportStream, nullptr, nullptr, nullptr, name, error,
                                            callbacks, nameLength);
}

void quarntls_tlsctx_free(quarntls_tlsctx* context)
{
    DeleteWithLabel(context, kMemTLS);
}

// --- Callbacks ---

/// Stores both, if there is a context and a callback.
template <class Callback>
static bool SetCallback(quarntls_tlsctx* context, Callback quarntls_tlsctx::*member,
                        void* quarntls_tlsctx::*userdataMember, Callback callback, void* userdata,
                        quarntls_errorstate* error)
{
    // A null callback is refused, so a callback can be replaced but not removed. The functions
    // handed to mbedtls below rely on this and call theirs without a check.
    if (!CanBegin(error, context && callback))
        return false;
    context->*member = callback;
    context->*userdataMember = userdata;
    return true;
}

void quarntls_tlsctx_set_certificate_callback(quarntls_tlsctx* context, quarntls_certificate_callback callback,
                                              void* userdata, quarntls_errorstate* error)
{
    // SetCallback has to come first, since it turns away a null context before IsClient is called
    // on it. Only a server chooses a certificate by the name a client asks for.
    if (SetCallback(context, &quarntls_tlsctx::certificateCallback, &quarntls_tlsctx::certificateUserdata, callback,
                    userdata, error) &&
        !context->IsClient())
        mbedtls_ssl_conf_sni(&context->configuration, &SelectServerCertificate, context);
}

void quarntls_tlsctx_set_x509verify_callback(quarntls_tlsctx* context, quarntls_x509verify_callback callback,
                                             void* userdata, quarntls_errorstate* error)
{
    SetCallback(context, &quarntls_tlsctx::verifyCallback, &quarntls_tlsctx::verifyUserdata, callback, userdata, error);
}

void quarntls_tlsctx_set_handshake_state_callback(quarntls_tlsctx* context, quarntls_handshake_state_callback callback,
                                                  void* userdata, quarntls_errorstate* error)
{
    SetCallback(context, &quarntls_tlsctx::stateCallback, &quarntls_tlsctx::stateUserdata, callback, userdata, error);
}

void quarntls_tlsctx_set_trace_callback(quarntls_tlsctx* context, quarntls_trace_callback callback, void* userdata,
                                        quarntls_errorstate* error)
{
    if (!SetCallback(context, &quarntls_tlsctx::traceCallback, &quarntls_tlsctx::traceUserdata, callback, userdata,
                     error))
        return;
    const auto trace = [](void* self, int level, const char* file, int line, const char* text)
    {
        auto* const context = static_cast<quarntls_tlsctx*>(self);
        // Does not compare with traceLevel as Trace does. The library's threshold has already
        // decided which messages get here.
        context->traceCallback(context->traceUserdata, context, uint32_t(level), file, size_t(line), text);
    };
    mbedtls_ssl_conf_dbg(&context->configuration, trace, context);
    // Passes on the level the context already has, which may never have reached the library.
    quarntls_tlsctx_set_trace_level(context, context->traceLevel);
}

void quarntls_tlsctx_set_trace_level(quarntls_tlsctx* context, uint32_t level)
{
    constexpr int kNoSecrets = 2; // from 3 on the TLS library tells the session's keys
    context->traceLevel = level;
    // The threshold is global in mbedtls, so the last call decides for all contexts. Below
    // kTraceDetail the library is silent, and only messages from Trace are left.
    mbedtls_debug_set_threshold(level >= kTraceDetail ? kNoSecrets : 0);
}

void quarntls_tlsctx_set_psk_callback(quarntls_tlsctx* context, quarntls_psk_callback callback, void* userdata,
                                      quarntls_errorstate* error)
{
    if (!SetCallback(context, &quarntls_tlsctx::pskCallback, &quarntls_tlsctx::pskUserdata, callback, userdata, error))
        return;
    const auto find = [](void* self, mbedtls_ssl_context* session, const unsigned char* identity, size_t length)
    {
        auto* const context = static_cast<quarntls_tlsctx*>(self);
        std::span<const uint8_t> key;
        // A result other than 0 tells mbedtls that the identity is unknown, and the handshake
        // fails.
        if (!context->pskCallback(context->pskUserdata, context, {identity, length}, key))
            return -1;
        // mbedtls copies the key for this one handshake, so the callback's memory has to last only
        // until this returns.
        return mbedtls_ssl_set_hs_psk(session, key.data(), key.size());
    };
    mbedtls_ssl_conf_psk_cb(&context->configuration, find, context);
}

// --- Settings ---

void quarntls_tlsctx_server_set_client_authmode(quarntls_tlsctx* context, quarntls_x509list_ref trusted, uint32_t mode,
                                                quarntls_errorstate* error)
{
    if (!CanBegin(error, context && IsValid(trusted) && !context->IsClient()))
        return;
    // The list is refilled in place, so the configuration gets the same address each time. It
    // takes over from the server's own chain as the list that clients are checked against.
    context->clientAuthorities.Clear();
    Check(context->clientAuthorities.Append(FromReference(trusted)), QUARNTLS_INTERNAL_ERROR, error);
    mbedtls_ssl_conf_ca_chain(&context->configuration, &context->clientAuthorities.first, nullptr);
    // With 2 a client must show a valid certificate. With 1 it is asked for one, but the handshake
    // goes on without it. Other values ask for none.
    mbedtls_ssl_conf_authmode(&context->configuration, mode == 2   ? MBEDTLS_SSL_VERIFY_REQUIRED
                                                       : mode == 1 ? MBEDTLS_SSL_VERIFY_OPTIONAL
                                                                   : MBEDTLS_SSL_VERIFY_NONE);
}

void quarntls_tlsctx_server_request_client_authentication(quarntls_tlsctx* context, quarntls_x509list_ref trusted,
                                                          quarntls_errorstate* error)
{
    quarntls_tlsctx_server_set_client_authmode(context, trusted, 1, error);
}

size_t quarntls_tlsctx_set_supported_ciphersuites(quarntls_tlsctx* context, const quarntls_ciphersuite* suites,
                                                  size_t count, quarntls_errorstate* error)
{
    if (!CanBegin(error, context && suites && count != 0))
        return 0;
    // The index of the first invalid suite, or count if there is none. For a list whose second
    // entry is invalid this returns 1 and leaves the earlier list in force. As 0 is also the
    // result on success, the caller has to look at the error.
    const size_t invalid = size_t(std::find(suites, suites + count, QUARNTLS_INVALID_CIPHERSUITE) - suites);
    if (!CanBegin(error, invalid == count))
        return invalid;
    context->cipherSuites.clear();
    for (const quarntls_ciphersuite suite : std::span(suites, count))
        context->cipherSuites.push_back(int(suite));
    // mbedtls reads the list up to a 0 and keeps only a pointer to it. So the vector belongs to
    // the context, and its address is taken after the last push_back, which may move the data.
    context->cipherSuites.push_back(0);
    mbedtls_ssl_conf_ciphersuites(&context->configuration, context->cipherSuites.data());
    return 0;
}

void quarntls_tlsctx_set_psk(quarntls_tlsctx* context, std::span<const uint8_t> key, std::span<const uint8_t> identity,
                             quarntls_errorstate* error)
{
    // mbedtls copies the key and the identity, so both spans have to last only for this call.
    if (CanBegin(error, context))
        Check(mbedtls_ssl_conf_psk(&context->configuration, key.data(), key.size(), identity.data(), identity.size()),
              QUARNTLS_OUT_OF_MEMORY, error);
}

void quarntls_tlsctx_set_mtu(quarntls_tlsctx* context, uint16_t mtu)
{
    // Matters for datagrams only, where longer handshake messages are split to fit.
    mbedtls_ssl_set_mtu(&context->session, mtu);
}

void quarntls_tlsctx_set_read_timeout(quarntls_tlsctx* context, uint32_t msec)
{
    mbedtls_ssl_conf_read_timeout(&context->configuration, msec);
}

void quarntls_tlsctx_set_handshake_timeout(quarntls_tlsctx* context, uint32_t minMsec, uint32_t maxMsec)
{
    // Used for datagrams, where lost messages are sent again. The wait doubles from the minimum up
    // to the maximum: 1000 and 5000 give waits of 1000, 2000, 4000 and 5000 before the handshake
    // gives up.
    mbedtls_ssl_conf_handshake_timeout(&context->configuration, minMsec, maxMsec);
}

// Gives mbedtls the timer it needs to resend over datagrams. Nothing fires by itself: the library
// asks for the state during its own calls, so a handshake has to be called again for a resend to
// happen.
void quarntls_tlsctx_enable_timers(quarntls_tlsctx* context)
{
    using Timer = quarntls_tlsctx::Timer;
    const auto set = [](void* self, uint32_t intermediate, uint32_t final)
    {
        auto& timer = *static_cast<Timer*>(self);
        timer.intermediate = std::chrono::milliseconds(intermediate);
        timer.final = std::chrono::milliseconds(final);
        // A final delay of 0 cancels the timer, and the start time is then not looked at.
        if (final != 0)
            timer.start = std::chrono::steady_clock::now();
    };
    const auto get = [](void* self)
    {
        const auto& timer = *static_cast<const Timer*>(self);
        if (timer.final.count() == 0)
            return -1;
        const auto elapsed = std::chrono::steady_clock::now() - timer.start;
        // The final delay is tested first, as it is the later one. With 250 and 1000 the result is
        // 0 after 100 milliseconds, 1 after 300 and 2 from 1000 on.
        return elapsed >= timer.final ? 2 : elapsed >= timer.intermediate ? 1 : 0;
    };
    mbedtls_ssl_set_timer_cb(&context->session, &context->timer, set, get);
}

void quarntls_tlsctx_set_client_transport_id(quarntls_tlsctx* context, const void* id, size_t length)
{
    // Copies the bytes by length, so an id may contain zeros and the caller need not keep it.
    context->transportID.assign(static_cast<const char*>(id), length);
}
