/* The TLS of curl's https connections. Curl knows it by the name of a library whose place it takes: see tools/curl. */
#include "curl_setup.h"

#include "urldata.h"

#include "Modules/TLS/quarntls.h"

#include "connect.h"
#include "select.h"
#include "sendf.h"
#include "vtls/vtls.h"
#include "vtls/vtls_int.h"

#include <errno.h>
#include <stdio.h>
#include <string.h>
#include <sys/socket.h>

#include <curl/mprintf.h>

#include "curl_memory.h" /* the last, as curl wants it */

/* Shared by all connections. While it is null, Connect and GetRandomBytes fail through
   HasInterface and Close returns early. Receive, Send and the context's callbacks use it
   unchecked, since they need a context, which SetUp makes only after Connect has passed that
   check. */
static const quarntls_interface* s_TLS;

/* One for each TLS connection, starting zeroed, so a null pointer means that nothing was created.
   SetUp fills it step by step and may stop halfway; Close frees whatever is there and zeroes it
   again. */
struct ssl_backend_data
{
    quarntls_x509list* authorities; /* null: those that this machine trusts */
    quarntls_x509list* clientCertificate;
    quarntls_key* key;
    quarntls_tlsctx* context;
    /* The socket callbacks get only this struct, and through this pointer they record in
       connecting_state which direction blocked. */
    struct ssl_connect_data* connection;
    curl_socket_t socket;
    bool mayHaveMore; /* the last read brought something */
};

/* Before curl is initialized. */
void Curl_quarntls_set_interface(const quarntls_interface* interface)
{
    s_TLS = interface;
}

/* A null transfer costs only the message; the answer is the same. */
static bool HasInterface(struct Curl_easy* transfer)
{
    if (!s_TLS && transfer)
        failf(transfer, "QuarnTls interface was not set. Call Curl_quarntls_set_interface first.");
    return s_TLS != NULL;
}

/* --- What the context calls --- */

static size_t ReadSocket(void* userdata, uint8_t* buffer, size_t capacity, quarntls_errorstate* error)
{
    struct ssl_backend_data* backend = userdata;
    const ssize_t count = recv(backend->socket, buffer, capacity, 0);
    if (count >= 0)
        return (size_t)count;
    /* Tells Connect, and curl's own polling through Curl_ssl_get_select_socks, to wait until the
       socket can be read. */
    backend->connection->connecting_state = ssl_connect_2_reading;
    /* EAGAIN and EINTR only mean "try again"; any other errno ends the connection's reading. The
       error has to be raised, because a plain 0 is also what recv returns when the peer has
       closed. */
    s_TLS->errorstate_raise_error(error,
                                  errno == EAGAIN || errno == EINTR ? QUARNTLS_WOULD_BLOCK : QUARNTLS_READ_FAILED);
    return 0;
}

static size_t WriteSocket(void* userdata, const uint8_t* data, size_t length, quarntls_errorstate* error)
{
    struct ssl_backend_data* backend = userdata;
    /* MSG_NOSIGNAL makes a send to a closed peer fail with an errno; otherwise SIGPIPE could end
       the whole process. */
    const ssize_t count = send(backend->socket, data, length, MSG_NOSIGNAL);
    if (count >= 0)
        return (size_t)count;
    /* The counterpart of the mark in ReadSocket: the handshake now waits until the socket can be
       written. */
    backend->connection->connecting_state = ssl_connect_2_writing;
    s_TLS->errorstate_raise_error(error, errno == EAGAIN || errno == EINTR || errno == EINPROGRESS
                                             ? QUARNTLS_WOULD_BLOCK
                                             : QUARNTLS_WRITE_FAILED);
    return 0;
}

/* Called by the context when the server asks for a client certificate. An output is left untouched
   if SetUp loaded nothing for it. The references point into the backend's list and key, so both
   must live as long as the context does. */
static void GiveCertificate(void* userdata, quarntls_tlsctx* context, const char* name, size_t nameLength,
                            uint64_t reserved1, uint64_t reserved2, quarntls_x509_ref* certificate,
                            quarntls_key_ref* key, quarntls_errorstate* error)
{
    const struct ssl_backend_data* backend = userdata;
    if (backend->clientCertificate)
        *certificate = s_TLS->x509list_get_x509(s_TLS->x509list_get_ref(backend->clientCertificate, error), 0, error);
    if (backend->key)
        *key = s_TLS->key_get_ref(backend->key, error);
}

/* Checks the server's chain and name, then drops the findings that the transfer's settings don't
   ask for. The userdata is the filter, not the backend as in the other callbacks, because the
   settings are reached through it. */
static quarntls_x509verify_result VerifyServer(void* userdata, quarntls_x509list_ref chain, quarntls_errorstate* error)
{
    struct Curl_cfilter* filter = userdata;
    const struct ssl_primary_config* settings = Curl_ssl_cf_get_primary_config(filter);
    const struct ssl_connect_data* connection = filter->ctx;
    quarntls_x509list* authorities = connection->backend->authorities;
    const char* name = connection->hostname;
    quarntls_x509verify_result result;

    if (!settings->verifypeer && !settings->verifyhost)
        return QUARNTLS_X509VERIFY_SUCCESS;
    if (authorities)
        result = s_TLS->x509verify_explicit_ca(chain, s_TLS->x509list_get_ref(authorities, error), name, strlen(name),
                                               NULL, NULL, error);
    else
        result = s_TLS->x509verify_default_ca(chain, name, strlen(name), NULL, NULL, error);
    /* These two say that no proper check took place. They are returned before the masks below,
       which could otherwise strip them down to something that looks like success. */
    if (result == QUARNTLS_X509VERIFY_NOT_DONE || result == QUARNTLS_X509VERIFY_FATAL_ERROR)
        return result;
    /* The result is a set of flags. Take an expired certificate with the wrong name: with only
       verifyhost on, the name mismatch alone remains; with only verifypeer on, the expiry remains
       and the mismatch is cleared. */
    if (!settings->verifypeer)
        return result & QUARNTLS_X509VERIFY_NAME_MISMATCH;
    return settings->verifyhost ? result : result & ~QUARNTLS_X509VERIFY_NAME_MISMATCH;
}

/* --- Set-up --- */

/* Null when it can't be read. */
static char* ReadFile(const char* path, size_t* length)
{
    FILE* file = fopen(path, "rb");
    char* buffer = NULL;
    long size;
    if (!file)
        return NULL;
    /* The size is known only if all three calls succeed, and the steps below use it only when
       there is a buffer. The extra byte keeps an empty file from asking malloc for 0 bytes, which
       may return null and look like a failure. No terminator is written, so callers go by the
       length. */
    if (fseek(file, 0, SEEK_END) == 0 && (size = ftell(file)) >= 0 && fseek(file, 0, SEEK_SET) == 0)
        buffer = malloc((size_t)size + 1);
    if (buffer)
        *length = fread(buffer, 1, (size_t)size, file);
    fclose(file);
    return buffer;
}

/* False both when the file can't be read and when its text can't be parsed. Only the second leaves
   a code in error, and an error raised before the call makes it false too. */
static bool AppendFile(quarntls_x509list* list, const char* path, quarntls_errorstate* error)
{
    size_t length = 0;
    char* text = ReadFile(path, &length);
    if (!text)
        return FALSE;
    s_TLS->x509list_append_pem(list, text, length, error);
    free(text);
    return error->code == QUARNTLS_SUCCESS;
}

/* Null when the file can't be read. The caller owns the key, which Close frees in the end. */
static quarntls_key* ParseKeyFile(const char* path, const char* password, quarntls_errorstate* error)
{
    size_t length = 0;
    char* text = ReadFile(path, &length);
    quarntls_key* key;
    if (!text)
        return NULL;
    key = s_TLS->key_parse_pem(text, length, password, password ? strlen(password) : 0, error);
    free(text);
    return key;
}

/* Loads certificates and key, then creates the context, all into the backend. It runs once for
   each connection, in Connect's first pass. An early return frees nothing: what was made stays in
   the backend for Close. */
static CURLcode SetUp(struct Curl_cfilter* filter, struct Curl_easy* transfer)
{
    struct ssl_connect_data* connection = filter->ctx;
    struct ssl_backend_data* backend = connection->backend;
    const struct ssl_primary_config* settings = Curl_ssl_cf_get_primary_config(filter);
    const struct ssl_config_data* options = Curl_ssl_cf_get_config(filter, transfer);
    const char* authoritiesFile = settings->ca_info_blob ? NULL : settings->CAfile;
    const quarntls_tlsctx_callbacks callbacks = {ReadSocket, WriteSocket, backend};
    quarntls_tlsctx_protocolrange protocols = s_TLS->defaultProtocols;
    quarntls_errorstate error = s_TLS->errorstate_create();

    backend->connection = connection;
    backend->socket = Curl_conn_cf_get_socket(filter, transfer);

    switch (settings->version)
    {
    case CURL_SSLVERSION_DEFAULT:
        break;
    case CURL_SSLVERSION_TLSv1_0:
    case CURL_SSLVERSION_TLSv1_1:
    case CURL_SSLVERSION_TLSv1_2:
        /* Pins one exact version, relying on both sets of constants rising by one per version. For
           CURL_SSLVERSION_TLSv1_2 the difference is 2, so min and max are both two steps above
           QUARNTLS_TLS_1_0. The default case above keeps the library's own range. */
        protocols.min = protocols.max = settings->version - CURL_SSLVERSION_TLSv1_0 + QUARNTLS_TLS_1_0;
        break;
    default:
        failf(transfer, "quarntls only supports TLS 1.0-1.2");
        return CURLE_SSL_CONNECT_ERROR;
    }

    /* Once this list exists, VerifyServer checks against it instead of the authorities of the
       machine, even if nothing gets into it. */
    if (authoritiesFile || settings->CApath)
        backend->authorities = s_TLS->x509list_create(&error);
    if (authoritiesFile && !AppendFile(backend->authorities, authoritiesFile, &error))
    {
        failf(transfer, "Error reading ca cert file from %s", authoritiesFile);
        if (settings->verifypeer)
            return CURLE_SSL_CACERT_BADFILE;
        /* Without verifypeer a bad file is only reported. A parse error left in here could still
           be found by the check after the context's creation and fail the connection after all. */
        error = s_TLS->errorstate_create();
    }
    if (settings->CApath) /* folders are not read */
    {
        failf(transfer, "Error reading ca cert path from %s", settings->CApath);
        if (settings->verifypeer)
            return CURLE_SSL_CACERT_BADFILE;
    }

    if (settings->clientcert)
    {
        backend->clientCertificate = s_TLS->x509list_create(&error);
        if (!AppendFile(backend->clientCertificate, settings->clientcert, &error))
        {
            failf(transfer, "Error reading client cert file %s", settings->clientcert);
            return CURLE_SSL_CERTPROBLEM;
        }
    }
    if (options->key)
    {
        backend->key = ParseKeyFile(options->key, options->key_passwd, &error);
        if (!backend->key)
        {
            failf(transfer, "Error reading private key %s", options->key);
            return CURLE_SSL_CERTPROBLEM;
        }
    }

    /* The context keeps pointers to the backend and the filter for its callbacks, so neither may
       go before it. One error state gathers the outcome of the three calls and is checked once
       after them. */
    backend->context =
        s_TLS->tlsctx_create_client(protocols, callbacks, connection->hostname, strlen(connection->hostname), &error);
    s_TLS->tlsctx_set_certificate_callback(backend->context, GiveCertificate, backend, &error);
    s_TLS->tlsctx_set_x509verify_callback(backend->context, VerifyServer, filter, &error);
    if (error.code != QUARNTLS_SUCCESS)
    {
        failf(transfer, "Error creating and configuring qaurntls context: %i", (int)error.code);
        return CURLE_SSL_CONNECT_ERROR;
    }

    /* Runs last, when the context is complete, so that what the callback sets is not overwritten
       here. */
    if (options->fsslctx) /* it may put callbacks of its own in the place of these */
    {
        const CURLcode result = options->fsslctx(transfer, backend->context, options->fsslctxp);
        if (result != CURLE_OK)
        {
            failf(transfer, "error signaled by ssl ctx callback");
            return result;
        }
    }
    return CURLE_OK;
}

/* --- Handshake --- */

static CURLcode ReportRefusedCertificate(struct Curl_easy* transfer, quarntls_x509verify_result result, int code)
{
    /* A fatal error is not a set of flags, so it skips the loop and is reported as a whole below. */
    if (result != QUARNTLS_X509VERIFY_FATAL_ERROR)
    {
        /* Logs one message for each flag that is set. The 1 is unsigned because i reaches 31, and
           shifting a signed 1 that far would overflow. The shift binds tighter than the &. */
        for (int i = 0; i < 32; i++)
            if (result & 1u << i)
                failf(transfer, "Cert verify failed. %s. QuarnTls error code: %i",
                      s_TLS->x509verify_result_to_string(1u << i), code);
        if (result & QUARNTLS_X509VERIFY_REVOKED)
            return CURLE_SSL_CACERT_BADFILE;
        if (result != QUARNTLS_X509VERIFY_NOT_DONE)
            return CURLE_PEER_FAILED_VERIFICATION;
    }
    failf(transfer, "Cert handshake failed. %s. QuarnTls error code: %i", s_TLS->x509verify_result_to_string(result),
          code);
    return CURLE_SSL_CONNECT_ERROR;
}

/* Drives the handshake for both kinds of connect. The position is kept in connecting_state and the
   context, so a call that returns CURLE_OK with isDone false is continued by the next. With waits
   set, CURLE_OK is returned only once the handshake is complete. */
static CURLcode Connect(struct Curl_cfilter* filter, struct Curl_easy* transfer, bool waits, bool* isDone)
{
    struct ssl_connect_data* connection = filter->ctx;
    struct ssl_backend_data* backend = connection->backend;
    *isDone = FALSE;
    if (!HasInterface(transfer))
        return CURLE_USE_SSL_FAILED;
    while (connection->state != ssl_connection_complete)
    {
        quarntls_errorstate error = s_TLS->errorstate_create();
        quarntls_x509verify_result result;
        /* Taken anew in each pass, so that the waits together, not each alone, stay within the
           limit. */
        const timediff_t left = Curl_timeleft(transfer, NULL, TRUE); /* 0: no limit */
        if (left < 0)
        {
            failf(transfer, "SSL connection timeout");
            return CURLE_OPERATION_TIMEDOUT;
        }
        /* True only until SetUp has succeeded. Later passes and later calls go on with the same
           context. */
        if (connection->connecting_state == ssl_connect_1)
        {
            const CURLcode code = SetUp(filter, transfer);
            if (code != CURLE_OK)
                return code;
            connection->connecting_state = ssl_connect_2;
        }

        result = s_TLS->tlsctx_process_handshake(backend->context, &error);
        /* Comes before the look at result, which is no verdict yet while the handshake is merely
           paused. */
        if (error.code == QUARNTLS_WOULD_BLOCK)
        {
            const bool isWriting = connection->connecting_state == ssl_connect_2_writing;
            if (!waits)
                return CURLE_OK;
            /* Waits for the one direction that blocked; CURL_SOCKET_BAD leaves the other out. A
               left of 250 waits at most 250 ms, while 0, no limit, becomes -1, which waits without
               end. The return value isn't needed: the next pass finds out whether time is up or
               the socket is ready. */
            Curl_socket_check(isWriting ? CURL_SOCKET_BAD : backend->socket, CURL_SOCKET_BAD,
                              isWriting ? backend->socket : CURL_SOCKET_BAD, left > 0 ? left : -1);
            continue;
        }
        /* Checked before the error code, so that a refused certificate is reported with its
           reasons rather than as a bare number. */
        if (result != QUARNTLS_X509VERIFY_SUCCESS)
            return ReportRefusedCertificate(transfer, result, (int)error.code);
        if (error.code != QUARNTLS_SUCCESS)
        {
            failf(transfer, "Handshake failed. QuarnTls error code: %i", (int)error.code);
            return CURLE_SSL_CONNECT_ERROR;
        }
        /* Ends the loop, and makes any later Connect on this connection report done at once. */
        connection->state = ssl_connection_complete;
        connection->connecting_state = ssl_connect_1;
    }
    *isDone = TRUE;
    return CURLE_OK;
}

static CURLcode ConnectAndWait(struct Curl_cfilter* filter, struct Curl_easy* transfer)
{
    bool isDone;
    /* isDone can be dropped: when waiting, anything unfinished comes back as an error code. */
    return Connect(filter, transfer, TRUE, &isDone);
}

static CURLcode ConnectWithoutWaiting(struct Curl_cfilter* filter, struct Curl_easy* transfer, bool* isDone)
{
    return Connect(filter, transfer, FALSE, isDone);
}

/* --- Connections --- */

/* Nothing comes on a connection that rests, but the news that the server has closed it. */
static int IsAlive(struct Curl_cfilter* filter, struct Curl_easy* transfer)
{
    char byte;
    const curl_socket_t socket = Curl_conn_cf_get_socket(filter, transfer);
    /* Peeks at one byte without taking it or blocking. A return of 0 is a closed connection and 1
       is unasked data, such as a TLS closing notice; both mean that the connection can't be used
       again. Only "nothing there yet" counts as alive. */
    return recv(socket, &byte, 1, MSG_PEEK | MSG_DONTWAIT) < 0 && (errno == EAGAIN || errno == EINTR);
}

/* Tells curl three things apart: a count, 0 with CURLE_OK for the end of the stream, and -1 with a
   reason in result. CURLE_AGAIN is the harmless reason, and is not logged. */
static ssize_t Receive(struct Curl_cfilter* filter, struct Curl_easy* transfer, char* buffer, size_t size,
                       CURLcode* result)
{
    struct ssl_backend_data* backend = ((struct ssl_connect_data*)filter->ctx)->backend;
    quarntls_errorstate error = s_TLS->errorstate_create();
    const size_t count = s_TLS->tlsctx_read(backend->context, (uint8_t*)buffer, size, &error);
    /* Also cleared by a read that brings nothing; otherwise HasDataPending would keep curl reading
       in circles instead of waiting for the socket. */
    backend->mayHaveMore = count > 0;
    *result = CURLE_OK;
    if (error.code == QUARNTLS_SUCCESS)
        return (ssize_t)count;
    if (error.code == QUARNTLS_STREAM_CLOSED)
        return 0;
    *result = error.code == QUARNTLS_WOULD_BLOCK ? CURLE_AGAIN : CURLE_RECV_ERROR;
    if (*result != CURLE_AGAIN)
        failf(transfer, "Receiving data failed with quarntls error code %i", (int)error.code);
    return -1;
}

/* Curl reads on at once, rather than look at the socket after each 16 KB. */
static bool HasDataPending(struct Curl_cfilter* filter, const struct Curl_easy* transfer)
{
    /* Bytes that the context has already taken from the socket would not wake a wait on that
       socket. The price is one extra read, which finds nothing and clears the flag. */
    return ((const struct ssl_connect_data*)filter->ctx)->backend->mayHaveMore;
}

/* Answers as Receive does, except that a closed stream is an error here, since the data can no
   longer be delivered. */
static ssize_t Send(struct Curl_cfilter* filter, struct Curl_easy* transfer, const void* data, size_t size,
                    CURLcode* result)
{
    const struct ssl_connect_data* connection = filter->ctx;
    quarntls_errorstate error = s_TLS->errorstate_create();
    const size_t count = s_TLS->tlsctx_write(connection->backend->context, data, size, &error);
    *result = CURLE_OK;
    if (error.code == QUARNTLS_SUCCESS)
        return (ssize_t)count;
    *result = error.code == QUARNTLS_WOULD_BLOCK ? CURLE_AGAIN : CURLE_SEND_ERROR;
    if (*result != CURLE_AGAIN)
        failf(transfer, "Sending data failed with quarntls error code %i", (int)error.code);
    return -1;
}

static void Close(struct Curl_cfilter* filter, struct Curl_easy* transfer)
{
    struct ssl_connect_data* connection = filter->ctx;
    struct ssl_backend_data* backend = connection->backend;
    /* ReadSocket and WriteSocket may have moved this since the handshake. Back at the first step,
       a new Connect runs SetUp again. */
    connection->connecting_state = ssl_connect_1;
    /* Without the interface Connect never got as far as SetUp, so there is nothing to free. */
    if (!s_TLS)
        return;
    if (backend->context)
    {
        quarntls_errorstate error = s_TLS->errorstate_create();
        /* Sends through WriteSocket, which uses the backend's socket and connection, so it must
           come before the memset. Its error is ignored, as the connection ends either way. */
        s_TLS->tlsctx_notify_close(backend->context, &error);
        s_TLS->tlsctx_free(backend->context);
    }
    /* Freed after the context, whose callbacks hand out references into these. */
    s_TLS->x509list_free(backend->authorities);
    s_TLS->x509list_free(backend->clientCertificate);
    s_TLS->key_free(backend->key);
    /* Nulls the freed pointers, so a second Close does not touch them again. */
    memset(backend, 0, sizeof(*backend));
}

/* --- The rest of what curl asks --- */

static size_t GetVersion(char* buffer, size_t size)
{
    return curl_msnprintf(buffer, size, "QuarnTls");
}

static CURLcode GetRandomBytes(struct Curl_easy* transfer, unsigned char* buffer, size_t length)
{
    quarntls_errorstate error;
    /* Checks for itself, because curl may want random bytes without any TLS connection having been
       started. */
    if (!HasInterface(transfer))
        return CURLE_FAILED_INIT;
    error = s_TLS->errorstate_create();
    s_TLS->random_generate_bytes(buffer, length, &error);
    return error.code == QUARNTLS_SUCCESS ? CURLE_OK : CURLE_FAILED_INIT;
}

static void* GetInternals(struct ssl_connect_data* connection, CURLINFO info)
{
    /* The same pointer whatever info asks for, and null before SetUp and after Close. */
    return connection->backend->context;
}

/* The table through which curl reaches everything above. SSLSUPP_SSL_CTX is what lets a transfer
   set the fsslctx callback that SetUp calls. The Curl_none entries do nothing or decline: there is
   no session cache, so each new connection makes a full handshake, and the closing notice is sent
   by Close, not by shut_down. */
const struct Curl_ssl Curl_ssl_bearssl = {
    .info = {(curl_sslbackend)15, "quarntls"},
    .supports = SSLSUPP_CA_PATH | SSLSUPP_SSL_CTX,
    .sizeof_ssl_backend_data = sizeof(struct ssl_backend_data),
    .init = Curl_none_init,
    .cleanup = Curl_none_cleanup,
    .version = GetVersion,
    .check_cxn = IsAlive,
    .shut_down = Curl_none_shutdown,
    .data_pending = HasDataPending,
    .random = GetRandomBytes,
    .cert_status_request = Curl_none_cert_status_request,
    .connect_blocking = ConnectAndWait,
    .connect_nonblocking = ConnectWithoutWaiting,
    .get_select_socks = Curl_ssl_get_select_socks,
    .get_internals = GetInternals,
    .close = Close,
    .close_all = Curl_none_close_all,
    .session_free = Curl_none_session_free,
    .set_engine = Curl_none_set_engine,
    .set_engine_default = Curl_none_set_engine_default,
    .engines_list = Curl_none_engines_list,
    .false_start = Curl_none_false_start,
    .recv_plain = Receive,
    .send_plain = Send,
};
