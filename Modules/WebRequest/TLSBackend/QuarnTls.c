/* The TLS of curl's https connections. Curl knows it by the name of a library whose place it takes: see tools/curl. */
#include "curl_setup.h"

#include "urldata.h"

#include "sendf.h"
#include "vtls/vtls.h"
#include "vtls/vtls_int.h"

#include <curl/mprintf.h>

/* Provisional: there is no TLS yet, and every https connection is refused. */

static size_t GetVersion(char* buffer, size_t size)
{
    return curl_msnprintf(buffer, size, "QuarnTls");
}

static CURLcode Connect(struct Curl_cfilter* filter, struct Curl_easy* transfer)
{
    failf(transfer, "QuarnTls interface was not set. Call Curl_quarntls_set_interface first.");
    return CURLE_USE_SSL_FAILED;
}

static CURLcode ConnectWithoutBlocking(struct Curl_cfilter* filter, struct Curl_easy* transfer, bool* isDone)
{
    *isDone = FALSE;
    return Connect(filter, transfer);
}

static int GetSockets(struct Curl_cfilter* filter, struct Curl_easy* transfer, curl_socket_t* sockets)
{
    return 0; /* none to wait for */
}

static void* GetInternals(struct ssl_connect_data* connection, CURLINFO info)
{
    return NULL;
}

static void Close(struct Curl_cfilter* filter, struct Curl_easy* transfer) {}

static ssize_t Receive(struct Curl_cfilter* filter, struct Curl_easy* transfer, char* buffer, size_t size,
                       CURLcode* result)
{
    *result = CURLE_RECV_ERROR;
    return -1;
}

static ssize_t Send(struct Curl_cfilter* filter, struct Curl_easy* transfer, const void* data, size_t size,
                    CURLcode* result)
{
    *result = CURLE_SEND_ERROR;
    return -1;
}

const struct Curl_ssl Curl_ssl_bearssl = {
    .info = {CURLSSLBACKEND_BEARSSL, "quarntls"},
    .supports = SSLSUPP_CA_PATH | SSLSUPP_SSL_CTX,
    .sizeof_ssl_backend_data = sizeof(void*),
    .init = Curl_none_init,
    .cleanup = Curl_none_cleanup,
    .version = GetVersion,
    .check_cxn = Curl_none_check_cxn,
    .shut_down = Curl_none_shutdown,
    .data_pending = Curl_none_data_pending,
    .random = Curl_none_random,
    .cert_status_request = Curl_none_cert_status_request,
    .connect_blocking = Connect,
    .connect_nonblocking = ConnectWithoutBlocking,
    .get_select_socks = GetSockets,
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
