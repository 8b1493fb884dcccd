/*
 * The engine's TLS as a table of plain functions, for curl's https connections and for scripts:
 *
 *     quarntls_errorstate error = tls->errorstate_create();
 *     quarntls_x509list* list = tls->x509list_create(&error);
 *     tls->x509list_append_pem(list, text, length, &error);
 *     if (error.code != QUARNTLS_SUCCESS)
 *         ...
 *
 * The first failure stays in the error state, and from then on every function that gets that state only returns its
 * failure value. So a row of calls needs a single check at the end. To go on after an error, create a new state.
 *
 * An error state, a key, a list and a context are each used by one thread at a time.
 */
#pragma once

#include <stddef.h>
#include <stdint.h>

/* --- Errors --- */

enum
{
    QUARNTLS_SUCCESS = 0,
    QUARNTLS_INVALID_ARGUMENT = 1,
    QUARNTLS_INVALID_FORMAT = 2,
    QUARNTLS_INVALID_PASSWORD = 3,
    QUARNTLS_INVALID_STATE = 4, /* the handshake isn't finished */
    QUARNTLS_BUFFER_OVERFLOW = 5,
    QUARNTLS_OUT_OF_MEMORY = 6,
    QUARNTLS_INTERNAL_ERROR = 7,
    QUARNTLS_ENTROPY_FAILED = 9,
    QUARNTLS_STREAM_CLOSED = 10,
    QUARNTLS_CERTIFICATE_PARSE_FAILED = 11, /* a server's own */
    QUARNTLS_KEY_PARSE_FAILED = 12,
    QUARNTLS_SETUP_FAILED = 13,
    QUARNTLS_HELLO_VERIFY_REQUIRED = 18, /* reset the session, and wait for the client's second hello */

    /* Raised by callbacks. The engine passes on any code from 0x100000 up. */
    QUARNTLS_WOULD_BLOCK = 0x100001,
    QUARNTLS_READ_FAILED = 0x100004,
    QUARNTLS_WRITE_FAILED = 0x100005,
    QUARNTLS_VERIFY_CALLBACK_FAILED = 0x100006,
    QUARNTLS_RETURNED_ON_STEP = 0x100008
};

#define QUARNTLS_ERRORSTATE_MAGIC 0x06CBFAC7u

typedef struct quarntls_errorstate
{
    uint32_t magic;
    uint32_t code;
    uint64_t reserved; /* the TLS library's own, negative number, if it failed */
} quarntls_errorstate;

/* --- Values --- */

/* Whoever creates an object frees it. A reference to it holds no longer than the object. The invalid one is 1. */
typedef struct quarntls_key quarntls_key;
typedef struct quarntls_x509list quarntls_x509list;
typedef struct quarntls_tlsctx quarntls_tlsctx;
typedef struct quarntls_key_ref
{
    uint64_t handle;
} quarntls_key_ref;
typedef struct quarntls_x509list_ref
{
    uint64_t handle;
} quarntls_x509list_ref;
typedef struct quarntls_x509_ref /* one certificate of a list */
{
    uint64_t handle;
} quarntls_x509_ref;
#define QUARNTLS_INVALID_HANDLE 1u

typedef uint32_t quarntls_protocol;
enum
{
    QUARNTLS_TLS_1_0,
    QUARNTLS_TLS_1_1,
    QUARNTLS_TLS_1_2,
    QUARNTLS_UNKNOWN_PROTOCOL
};
typedef struct quarntls_tlsctx_protocolrange
{
    quarntls_protocol min;
    quarntls_protocol max;
} quarntls_tlsctx_protocolrange;

typedef uint32_t quarntls_ciphersuite; /* its public number */
#define QUARNTLS_INVALID_CIPHERSUITE 0xFFFFFFu

typedef uint32_t quarntls_x509verify_result; /* 0, or flags */
#define QUARNTLS_X509VERIFY_SUCCESS 0u
#define QUARNTLS_X509VERIFY_EXPIRED 0x1u
#define QUARNTLS_X509VERIFY_REVOKED 0x2u
#define QUARNTLS_X509VERIFY_NAME_MISMATCH 0x4u
#define QUARNTLS_X509VERIFY_NOT_TRUSTED 0x8u
#define QUARNTLS_X509VERIFY_OTHER 0x8000000u
#define QUARNTLS_X509VERIFY_NOT_DONE 0x80000000u
#define QUARNTLS_X509VERIFY_FATAL_ERROR 0xFFFFFFFFu

/* --- Callbacks --- */

/* They return how many bytes were moved. One that can't move any now raises QUARNTLS_WOULD_BLOCK. */
typedef size_t (*quarntls_read_callback)(void* userdata, uint8_t* buffer, size_t capacity, quarntls_errorstate* error);
typedef size_t (*quarntls_write_callback)(void* userdata, const uint8_t* data, size_t length,
                                          quarntls_errorstate* error);
typedef struct quarntls_tlsctx_callbacks
{
    quarntls_read_callback read;
    quarntls_write_callback write;
    void* userdata;
} quarntls_tlsctx_callbacks;

/* Levels: 1 error, 2 warning, 4 information, 5 detail. */
typedef void (*quarntls_trace_callback)(void* userdata, quarntls_tlsctx* context, uint32_t level, const char* file,
                                        size_t line, const char* message);

/* Supplies an own certificate and its key. Both come as the invalid handle; a client may leave it at that. The name
 * is the server's. */
typedef void (*quarntls_certificate_callback)(void* userdata, quarntls_tlsctx* context, const char* name,
                                              size_t nameLength, uint64_t reserved1, uint64_t reserved2,
                                              quarntls_x509_ref* certificate, quarntls_key_ref* key,
                                              quarntls_errorstate* error);

/* Judges the peer's chain, in place of the default. */
typedef quarntls_x509verify_result (*quarntls_x509verify_callback)(void* userdata, quarntls_x509list_ref chain,
                                                                   quarntls_errorstate* error);

/* Judges one certificate of a chain, of which the flags tell what is wrong so far. */
typedef quarntls_x509verify_result (*quarntls_x509verify_certificate_callback)(void* userdata,
                                                                               quarntls_x509_ref certificate,
                                                                               quarntls_x509verify_result result,
                                                                               quarntls_errorstate* error);

/* --- Functions --- */

quarntls_errorstate quarntls_errorstate_create(void);
/* Unless there is an error already. */
void quarntls_errorstate_raise_error(quarntls_errorstate* error, uint32_t code);

/* Private keys */
quarntls_key_ref quarntls_key_get_ref(quarntls_key* key, quarntls_errorstate* error);
quarntls_key* quarntls_key_parse_der(const uint8_t* buffer, size_t length, const char* password, size_t passwordLength,
                                     quarntls_errorstate* error);
quarntls_key* quarntls_key_parse_pem(const char* buffer, size_t length, const char* password, size_t passwordLength,
                                     quarntls_errorstate* error);
void quarntls_key_free(quarntls_key* key);

/* Certificates. Those in a list stay where they are when others come. */
/* Without a buffer it only tells the length. */
size_t quarntls_x509_export_der(quarntls_x509_ref certificate, uint8_t* buffer, size_t capacity,
                                quarntls_errorstate* error);
quarntls_x509list_ref quarntls_x509list_get_ref(quarntls_x509list* list, quarntls_errorstate* error);
/* The invalid handle behind the last one. */
quarntls_x509_ref quarntls_x509list_get_x509(quarntls_x509list_ref list, size_t index, quarntls_errorstate* error);
quarntls_x509list* quarntls_x509list_create(quarntls_errorstate* error);
void quarntls_x509list_append(quarntls_x509list* list, quarntls_x509_ref certificate, quarntls_errorstate* error);
void quarntls_x509list_append_der(quarntls_x509list* list, const uint8_t* buffer, size_t length,
                                  quarntls_errorstate* error);
/* All that the text holds, and returns how many. A damaged one raises an error, but doesn't keep the others away. */
size_t quarntls_x509list_append_pem(quarntls_x509list* list, const char* buffer, size_t length,
                                    quarntls_errorstate* error);
void quarntls_x509list_free(quarntls_x509list* list);

/* Verifies a chain against what this machine trusts, or against a list. The callback may be null. */
quarntls_x509verify_result quarntls_x509verify_default_ca(quarntls_x509list_ref chain, const char* name,
                                                          size_t nameLength,
                                                          quarntls_x509verify_certificate_callback callback,
                                                          void* userdata, quarntls_errorstate* error);
quarntls_x509verify_result quarntls_x509verify_explicit_ca(quarntls_x509list_ref chain, quarntls_x509list_ref trusted,
                                                           const char* name, size_t nameLength,
                                                           quarntls_x509verify_certificate_callback callback,
                                                           void* userdata, quarntls_errorstate* error);
const char* quarntls_x509verify_result_to_string(quarntls_x509verify_result result);

/* A context runs a session, whose data pass through the callbacks. It keeps copies of certificates and keys. A client
 * verifies the server by its name and what this machine trusts, unless there is a callback for that. */
quarntls_tlsctx* quarntls_tlsctx_create_server(quarntls_tlsctx_protocolrange protocols,
                                               quarntls_tlsctx_callbacks callbacks, quarntls_x509list_ref chain,
                                               quarntls_key_ref key, quarntls_errorstate* error);
quarntls_tlsctx* quarntls_tlsctx_create_client(quarntls_tlsctx_protocolrange protocols,
                                               quarntls_tlsctx_callbacks callbacks, const char* name, size_t nameLength,
                                               quarntls_errorstate* error);
/* Clients may do without a certificate. */
void quarntls_tlsctx_server_request_client_authentication(quarntls_tlsctx* context, quarntls_x509list_ref trusted,
                                                          quarntls_errorstate* error);
void quarntls_tlsctx_set_certificate_callback(quarntls_tlsctx* context, quarntls_certificate_callback callback,
                                              void* userdata, quarntls_errorstate* error);
void quarntls_tlsctx_set_trace_callback(quarntls_tlsctx* context, quarntls_trace_callback callback, void* userdata,
                                        quarntls_errorstate* error);
void quarntls_tlsctx_set_x509verify_callback(quarntls_tlsctx* context, quarntls_x509verify_callback callback,
                                             void* userdata, quarntls_errorstate* error);
/* Returns the index of an invalid one. */
size_t quarntls_tlsctx_set_supported_ciphersuites(quarntls_tlsctx* context, const quarntls_ciphersuite* suites,
                                                  size_t count, quarntls_errorstate* error);
/* From 5 on the TLS library tells what it does, too, for all contexts. */
void quarntls_tlsctx_set_trace_level(quarntls_tlsctx* context, uint32_t level);
/* Goes on until all is done, something failed, or a callback would block. The peer may be spoken to only when the
 * result is 0 and there is no error. */
quarntls_x509verify_result quarntls_tlsctx_process_handshake(quarntls_tlsctx* context, quarntls_errorstate* error);
quarntls_ciphersuite quarntls_tlsctx_get_ciphersuite(quarntls_tlsctx* context, quarntls_errorstate* error);
quarntls_protocol quarntls_tlsctx_get_protocol(quarntls_tlsctx* context, quarntls_errorstate* error);
size_t quarntls_tlsctx_read(quarntls_tlsctx* context, uint8_t* buffer, size_t capacity, quarntls_errorstate* error);
size_t quarntls_tlsctx_write(quarntls_tlsctx* context, const uint8_t* data, size_t length, quarntls_errorstate* error);
void quarntls_tlsctx_notify_close(quarntls_tlsctx* context, quarntls_errorstate* error);
void quarntls_tlsctx_free(quarntls_tlsctx* context);

void quarntls_random_generate_bytes(uint8_t* buffer, size_t length, quarntls_errorstate* error);

/* --- The table. Scripts know the order. --- */

typedef struct quarntls_interface
{
    uint64_t invalidHandle;
    quarntls_tlsctx_protocolrange defaultProtocols;

    __typeof__(&quarntls_errorstate_create) errorstate_create;
    __typeof__(&quarntls_errorstate_raise_error) errorstate_raise_error;
    __typeof__(&quarntls_key_get_ref) key_get_ref;
    __typeof__(&quarntls_key_parse_der) key_parse_der;
    __typeof__(&quarntls_key_parse_pem) key_parse_pem;
    __typeof__(&quarntls_key_free) key_free;
    __typeof__(&quarntls_x509_export_der) x509_export_der;
    __typeof__(&quarntls_x509list_get_ref) x509list_get_ref;
    __typeof__(&quarntls_x509list_get_x509) x509list_get_x509;
    __typeof__(&quarntls_x509list_create) x509list_create;
    __typeof__(&quarntls_x509list_append) x509list_append;
    __typeof__(&quarntls_x509list_append_der) x509list_append_der;
    __typeof__(&quarntls_x509list_append_pem) x509list_append_pem;
    __typeof__(&quarntls_x509list_free) x509list_free;
    __typeof__(&quarntls_x509verify_default_ca) x509verify_default_ca;
    __typeof__(&quarntls_x509verify_explicit_ca) x509verify_explicit_ca;
    __typeof__(&quarntls_tlsctx_create_server) tlsctx_create_server;
    __typeof__(&quarntls_tlsctx_create_client) tlsctx_create_client;
    __typeof__(&quarntls_tlsctx_server_request_client_authentication) tlsctx_server_request_client_authentication;
    __typeof__(&quarntls_tlsctx_set_certificate_callback) tlsctx_set_certificate_callback;
    __typeof__(&quarntls_tlsctx_set_trace_callback) tlsctx_set_trace_callback;
    __typeof__(&quarntls_tlsctx_set_x509verify_callback) tlsctx_set_x509verify_callback;
    __typeof__(&quarntls_tlsctx_set_supported_ciphersuites) tlsctx_set_supported_ciphersuites;
    __typeof__(&quarntls_tlsctx_get_ciphersuite) tlsctx_get_ciphersuite;
    __typeof__(&quarntls_tlsctx_get_protocol) tlsctx_get_protocol;
    __typeof__(&quarntls_tlsctx_process_handshake) tlsctx_process_handshake;
    __typeof__(&quarntls_tlsctx_read) tlsctx_read;
    __typeof__(&quarntls_tlsctx_write) tlsctx_write;
    __typeof__(&quarntls_tlsctx_notify_close) tlsctx_notify_close;
    __typeof__(&quarntls_tlsctx_free) tlsctx_free;
    __typeof__(&quarntls_random_generate_bytes) random_generate_bytes;
    __typeof__(&quarntls_x509verify_result_to_string) x509verify_result_to_string;
    __typeof__(&quarntls_tlsctx_set_trace_level) tlsctx_set_trace_level;
} quarntls_interface;

/* Of the same content: one for curl, and one for scripts, which keep it. */
const quarntls_interface* quarntls_get_interface(void);
const quarntls_interface* quarntls_get_scripting_interface(void);
