/*
 * Carries http and https hops over one curl handle, which is used again from hop to hop. DoRequest
 * stores the hop's handlers, sets the handle's options anew and gives the transfer to the shared
 * CurlMultiLoop. From then on curl calls the static callbacks on the loop's thread, and they pass
 * headers, body and upload data between curl and the request. End translates curl's result and
 * tells the request, after which CompleteTransfer can save the cookies. An abort only raises a
 * flag, which the steps and most callbacks look at when their turn comes.
 */
#include "Modules/WebRequest/Transport/TransportCurl.h"

#include "Modules/WebRequest/QuarnWebRequest.h"
#include "Modules/WebRequest/Transport/HttpLibrary.h"
#include "Modules/WebRequest/Transport/ProxySettings.h"
#include "Runtime/Core/EngineVersion.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <atomic>
#include <utility>

TransportCurl::TransportCurl()
{
    AcquireHttpLibrary();
    // This may give null. DoRequest then reports kWebErrorBackendInitialization.
    m_Handle = curl_easy_init();
}

// May run twice, by a call and again from the destructor: the exchanges leave null pointers, which
// curl ignores, and the library is released just once. The handle has to go before that release,
// which may shut curl down.
void TransportCurl::Cleanup()
{
    curl_slist_free_all(std::exchange(m_Headers, nullptr));
    curl_easy_cleanup(std::exchange(m_Handle, nullptr));
    if (std::exchange(m_UsesLibrary, false))
        ReleaseHttpLibrary();
}

// Returns 0 as long as no status line has come, and also after Cleanup.
int64_t TransportCurl::GetResponseCode() const
{
    long status = 0;
    if (m_Handle)
        curl_easy_getinfo(m_Handle, CURLINFO_RESPONSE_CODE, &status);
    return status;
}

// --- One hop ---

static void SetProxy(CURL* handle, core::string_ref url)
{
    const ProxySettings proxy = GetProxySettings(url);
    // An empty value is left out, so the option keeps the default that the reset in SetOptions
    // gave it.
    const auto set = [handle](CURLoption option, const core::string& value)
    {
        if (!value.empty())
            curl_easy_setopt(handle, option, value.c_str());
    };
    set(CURLOPT_PROXY, proxy.proxy);
    set(CURLOPT_NOPROXY, proxy.noProxy);
    set(CURLOPT_PROXYUSERPWD, proxy.credentials);
}

WebError TransportCurl::DoRequest(const TransportRequest& hop)
{
    static ProfilerMarker s_Marker("TransportCurl.DoRequest", kProfilerNetwork);
    const ProfilerMarker::AutoSample sample(s_Marker);
    if (m_IsAborted)
        return kWebErrorAborted;
    if (!m_Handle)
        return kWebErrorBackendInitialization;
    if (hop.method > QuarnWebRequest::kCustom || (hop.method == QuarnWebRequest::kCustom && hop.customMethod.empty()))
        return kWebErrorInvalidMethod;

    m_Request = &hop.request;
    m_UploadHandler = hop.uploadHandler;
    m_DownloadHandler = hop.downloadHandler;
    m_SuppressesErrors = hop.suppressesErrors;
    m_HasReceivedData = false;
    m_IsInHeaders = false;
    // ReportCurlError prints nothing for an empty text, so a message of the previous hop must not
    // stay here.
    m_ErrorText[0] = '\0';
    // This has to come first, because its reset would wipe out what the next three calls set.
    SetOptions(hop);
    SetProxy(m_Handle, hop.url);
    SetMethod(hop);
    ApplyCookies();

    // From here on the loop's thread may call the callbacks and End, so all members have to be set
    // by now. If the loop refuses the transfer, the returned error takes the place of
    // OnTransferDone.
    return CurlMultiLoop::Get().Add(*this) ? kWebErrorNone : kWebErrorAborted;
}

/// Sets all options for a request, and forgets those of the request before a redirection.
void TransportCurl::SetOptions(const TransportRequest& hop)
{
    const auto set = [this](CURLoption option, auto value) { curl_easy_setopt(m_Handle, option, value); };
    set(CURLOPT_COOKIEFILE, nullptr); // the reset would forget the list, and leak it
    // The reset clears the options but keeps the cookies, which ApplyCookies replaces later.
    curl_easy_reset(m_Handle);
    set(CURLOPT_PRIVATE, static_cast<CurlTransfer*>(this));
    set(CURLOPT_URL, hop.url.c_str());
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_NOPROGRESS, 0L);
    set(CURLOPT_XFERINFOFUNCTION, &OnProgress);
    set(CURLOPT_XFERINFODATA, this);
    set(CURLOPT_HEADERFUNCTION, &OnHeader);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_WRITEFUNCTION, &OnBody);
    set(CURLOPT_WRITEDATA, this);
    set(CURLOPT_READFUNCTION, &OnRead);
    set(CURLOPT_READDATA, this);
    set(CURLOPT_SEEKFUNCTION, &OnSeek);
    set(CURLOPT_SEEKDATA, this);
    set(CURLOPT_ERRORBUFFER, m_ErrorText);
    set(CURLOPT_ACCEPT_ENCODING, m_DownloadHandler ? m_DownloadHandler->GetAcceptedEncoding() : "");
    set(CURLOPT_BUFFERSIZE, 102400L); // what it reads at once
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_USERAGENT, core::Format("QuarnPlayer/%s (QuarnWebRequest/1.0, libcurl/%s)", kEngineVersion,
                                        curl_version_info(CURLVERSION_NOW)->version)
                               .c_str());
    // The last two options belong together: one keeps this hop off a connection whose handshake is
    // already over, the other keeps later requests off the connection that this handler has
    // judged.
    if (hop.certificateHandler)
    {
        set(CURLOPT_SSL_CTX_FUNCTION, &OnTLSContext);
        set(CURLOPT_SSL_CTX_DATA, hop.certificateHandler);
        set(CURLOPT_SSL_VERIFYHOST, 0L);
        set(CURLOPT_FRESH_CONNECT, 1L); // it should see every handshake
        set(CURLOPT_FORBID_REUSE, 1L);
    }
    // Zero leaves curl's defaults, 300 seconds to connect and no limit for the whole. Otherwise
    // the second limit includes the time spent on connecting.
    if (hop.timeoutMsec != 0)
    {
        set(CURLOPT_CONNECTTIMEOUT_MS, long(hop.timeoutMsec));
        set(CURLOPT_TIMEOUT_MS, long(hop.timeoutMsec));
    }
}

/// The certificate handler judges in place of the engine.
CURLcode TransportCurl::OnTLSContext(CURL*, void* context, void* handler)
{
    // It captures nothing, so that it converts to a plain function pointer. The handler comes back
    // through the first argument.
    const auto verify = [](void* handler, quarntls_x509list_ref chain, quarntls_errorstate* error)
    {
        const quarntls_x509_ref certificate = quarntls_x509list_get_x509(chain, 0, error);
        return static_cast<CertificateHandler*>(handler)->ValidateCertificate(certificate)
                   ? QUARNTLS_X509VERIFY_SUCCESS
                   : QUARNTLS_X509VERIFY_NOT_TRUSTED;
    };
    quarntls_errorstate error = quarntls_errorstate_create();
    quarntls_tlsctx_set_x509verify_callback(static_cast<quarntls_tlsctx*>(context), verify, handler, &error);
    // Any result but CURLE_OK makes curl give up the connection, so none is made without the
    // callback.
    return error.code == QUARNTLS_SUCCESS ? CURLE_OK : CURLE_SSL_CONNECT_ERROR;
}

/// Sets the method, and the headers, some of which depend on it.
void TransportCurl::SetMethod(const TransportRequest& hop)
{
    const auto set = [this](CURLoption option, auto value) { curl_easy_setopt(m_Handle, option, value); };
    const uint64_t size = m_UploadHandler ? m_UploadHandler->GetRemainingSize() : 0;
    // Makes the hop an upload, which curl calls PUT by itself. A given name replaces only that
    // word in the request line, while curl goes on as for any upload.
    const auto send = [&](const char* method)
    {
        if (method)
            set(CURLOPT_CUSTOMREQUEST, method);
        set(CURLOPT_UPLOAD, 1L);
        set(CURLOPT_INFILESIZE_LARGE, curl_off_t(size));
    };

    // curl doesn't copy this list. The old one can go now because the reset has made curl forget
    // it, and the new one has to live until the transfer has ended.
    curl_slist_free_all(m_Headers);
    m_Headers = nullptr;
    const auto addHeader = [this](const char* line) { m_Headers = curl_slist_append(m_Headers, line); };
    // If just the name were replaced, curl would wait for the body that a Content-Length
    // announces.
    const bool isHead = hop.method == QuarnWebRequest::kCustom && hop.customMethod == "HEAD"; // no body will come
    switch (isHead ? QuarnWebRequest::kHead : hop.method)
    {
    case QuarnWebRequest::kGet:
        // Without data nothing needs to be set, since GET is curl's default after the reset.
        if (size > 0)
            send("GET");
        break;
    case QuarnWebRequest::kPost:
        set(CURLOPT_POST, 1L);
        set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(size));
        // With this header curl sends chunks and leaves out the Content-Length. The other methods
        // take no notice of isChunked.
        if (hop.isChunked && size > 0)
            addHeader("Transfer-Encoding: chunked");
        break;
    case QuarnWebRequest::kPut:
        send(nullptr);
        break;
    case QuarnWebRequest::kHead:
        set(CURLOPT_NOBODY, 1L);
        break;
    default:
        send(hop.customMethod.c_str());
    }
    // For larger bodies curl adds "Expect: 100-continue" by itself and waits a while for the
    // answer. A name with nothing after the colon takes the header out.
    if (size == 0 || !hop.uses100Continue)
        addHeader("Expect:"); // none

    // After a redirect to another host, the three headers named below stay behind and the others
    // still go along. The first hop needs this call too, as it is then that IsForeignHost notes
    // the host.
    const bool isForeign = IsForeignHost(hop.url);
    for (const WebHeaderList::Header& header : hop.headers)
    {
        const auto is = [&](const char* name) { return core::EqualsIgnoringCase(header.name, name); };
        if (!isForeign || !(is("Authorization") || is("Cookie") || is("Host"))) // they are for the first one
            addHeader((header.name + ": " + header.value).c_str());
    }
    set(CURLOPT_HTTPHEADER, m_Headers);
}

/// Whether a redirect has led away from the first hop's host.
bool TransportCurl::IsForeignHost(core::string_ref url)
{
    // An address that can't be parsed leaves this empty, which counts as foreign once a first host
    // is known. Port and scheme play no part in the comparison.
    core::string host;
    char* part = nullptr;
    CURLU* const parts = curl_url();
    if (curl_url_set(parts, CURLUPART_URL, core::string(url).c_str(), CURLU_GUESS_SCHEME) == CURLUE_OK &&
        curl_url_get(parts, CURLUPART_HOST, &part, 0) == CURLUE_OK)
        host = part;
    curl_free(part);
    curl_url_cleanup(parts);
    if (m_FirstHost.empty())
        m_FirstHost = host;
    return !core::EqualsIgnoringCase(host, m_FirstHost);
}

// --- Cookies ---

void TransportCurl::ApplyCookies()
{
    m_Cookies = CookieCache::Get().TakeSnapshot();
    curl_easy_setopt(m_Handle, CURLOPT_COOKIEFILE, ""); // no file, but cookies
    // Cookies of the previous hop are still in the handle. Without this, one that has left the
    // cache in the meantime would be sent again.
    curl_easy_setopt(m_Handle, CURLOPT_COOKIELIST, "ALL");
    for (const core::string& line : m_Cookies.lines)
        curl_easy_setopt(m_Handle, CURLOPT_COOKIELIST, line.c_str());
}

WebError TransportCurl::CompleteTransfer()
{
    if (m_IsAborted)
        return kWebErrorAborted;
    if (GetResponseCode() >= 400)
        return kWebErrorHTTP;
    dynamic_array<core::string> cookies(kMemWebRequest);
    curl_slist* list = nullptr;
    // curl lists all cookies it knows, including those that ApplyCookies put in. The snapshot
    // shows Merge which ones were there at the start. The list has to be freed here.
    curl_easy_getinfo(m_Handle, CURLINFO_COOKIELIST, &list);
    for (const curl_slist* cookie = list; cookie; cookie = cookie->next)
        cookies.emplace_back(cookie->data);
    curl_slist_free_all(list);
    CookieCache::Get().Merge(m_Cookies, cookies);
    return kWebErrorNone;
}

// --- What curl calls, on the loop's thread ---

int TransportCurl::OnProgress(void* self, curl_off_t, curl_off_t, curl_off_t, curl_off_t)
{
    // curl calls this even while no data flow, so that a stalled transfer can be aborted too. A
    // result other than 0 ends it with CURLE_ABORTED_BY_CALLBACK.
    return static_cast<TransportCurl*>(self)->m_IsAborted ? 1 : 0;
}

size_t TransportCurl::OnHeader(char* data, size_t size, size_t count, void* self)
{
    auto& transport = *static_cast<TransportCurl*>(self);
    if (transport.m_IsAborted)
        return 0;
    const core::string_ref line(data, size * count);
    // One hop can bring several blocks of headers, such as a "100 Continue" before the real
    // answer. Each begins with a status line and ends with an empty one. If the flag is still up
    // in End, the response broke off within a block.
    if (line.starts_with("HTTP/"))
        transport.m_IsInHeaders = true;
    else if (line == "\r\n" || line == "\n")
        transport.m_IsInHeaders = false;
    transport.m_Request->OnReceiveHeaderLine(line);
    return size * count;
}

size_t TransportCurl::OnBody(char* data, size_t size, size_t count, void* self)
{
    auto& transport = *static_cast<TransportCurl*>(self);
    DownloadHandler* const handler = transport.m_DownloadHandler;
    if (transport.m_IsAborted)
        return 0;
    // The first piece decides for the whole body, as the status is known by then.
    if (!transport.m_HasReceivedData)
    {
        transport.m_HasReceivedData = true;
        const int64_t status = transport.GetResponseCode();
        transport.m_IsDropped = !transport.m_Request->OnReceiveFirstData(status) ||
                                (status >= 400 && handler && !handler->WantsErrorPages());
        // curl gives -1 if the server names no length, as with chunks. The handler hears only of
        // lengths above zero.
        curl_off_t length = -1;
        curl_easy_getinfo(transport.m_Handle, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &length);
        if (length > 0 && handler && !transport.m_IsDropped)
            handler->OnReceiveContentLength(uint64_t(length));
    }
    // Dropped data count as taken, so that curl reads on to the end instead of failing with a
    // write error.
    if (transport.m_IsDropped || !handler)
        return size * count;
    // If the handler takes less than it was given, curl stops with CURLE_WRITE_ERROR.
    return handler->OnReceiveData(reinterpret_cast<const uint8_t*>(data), size * count);
}

size_t TransportCurl::OnRead(char* buffer, size_t size, size_t count, void* self)
{
    auto& transport = *static_cast<TransportCurl*>(self);
    if (transport.m_IsAborted || !transport.m_UploadHandler)
        return CURL_READFUNC_ABORT;
    const uint64_t read = transport.m_UploadHandler->Read(buffer, size * count);
    // kCannotRead is no number of bytes and would exceed curl's buffer, so it has to be
    // translated. A 0 ends the upload.
    return read == UploadHandler::kCannotRead ? CURL_READFUNC_ABORT : read;
}

/// The server has closed a connection that was kept: all is sent again on a new one.
int TransportCurl::OnSeek(void* self, curl_off_t offset, int origin)
{
    auto& transport = *static_cast<TransportCurl*>(self);
    // Rewind knows only the way to the first byte, so any other position is refused.
    if (offset != 0 || origin != SEEK_SET || !transport.m_UploadHandler)
        return CURL_SEEKFUNC_CANTSEEK;
    transport.m_UploadHandler->Rewind();
    return CURL_SEEKFUNC_OK;
}

// --- Errors ---

void TransportCurl::End(CURLcode result)
{
    if (result == CURLE_OK && m_IsInHeaders) // the server hung up in the middle, which is fine with curl
        result = CURLE_RECV_ERROR;
    // After an abort the message goes to the console and not to the error log.
    WebError error = ReportCurlError(result, m_ErrorText, m_SuppressesErrors || m_IsAborted);
    if (result == CURLE_WRITE_ERROR && GetResponseCode() >= 400) // the handler has no use for an error page
        error = kWebErrorHTTP;
    m_Request->OnTransferDone(error); // afterwards the transport may be gone
}

WebError ReportCurlError(CURLcode code, const char* text, bool suppress)
{
    constexpr int kLimit = 100;
    static std::atomic<int> s_Left{kLimit};
    if (code == CURLE_OK || text[0] == '\0')
    {
        s_Left = kLimit;
        return WebErrorFromCurl(code);
    }
    // All transports share this counter. Of the errors in a row, the first hundred see 100 down to
    // 1 and are printed, the next sees 0 and prints the notice, and those after it see -1 and stay
    // silent. A success, or an error without text, sets it back to 100.
    const int left = s_Left < 0 ? -1 : s_Left--;
    const bool isExpected = code == CURLE_COULDNT_RESOLVE_PROXY || code == CURLE_COULDNT_RESOLVE_HOST ||
                            code == CURLE_COULDNT_CONNECT || code == CURLE_SSL_CONNECT_ERROR ||
                            code == CURLE_ABORTED_BY_CALLBACK;
    if (left == 0)
        PrintfConsole("Curl error limit reached: %d consecutive messages printed\n", kLimit);
    else if (left > 0 && (isExpected || suppress))
        PrintfConsole("Curl error %i: %s\n", code, text);
    else if (left > 0)
        LogError("Curl error %i: %s", code, text);
    return WebErrorFromCurl(code);
}

// The results are cast from plain numbers, so the compiler won't notice if the enum is renumbered:
// both have to change together. A code without a case, such as CURLE_PARTIAL_FILE, becomes
// kWebErrorUnknown.
WebError WebErrorFromCurl(CURLcode code)
{
    switch (code)
    {
    case CURLE_OK:
        return kWebErrorNone;
    case CURLE_FAILED_INIT:
        return WebError(3);
    case CURLE_URL_MALFORMAT:
        return WebError(5);
    case CURLE_COULDNT_RESOLVE_PROXY:
        return WebError(6);
    case CURLE_COULDNT_RESOLVE_HOST:
        return WebError(7);
    case CURLE_COULDNT_CONNECT:
        return WebError(8);
    case CURLE_REMOTE_ACCESS_DENIED:
        return WebError(9);
    case CURLE_HTTP_RETURNED_ERROR:
        return WebError(10);
    case CURLE_WRITE_ERROR:
        return WebError(11);
    case CURLE_READ_ERROR:
        return WebError(12);
    case CURLE_OUT_OF_MEMORY:
        return WebError(13);
    case CURLE_OPERATION_TIMEDOUT:
        return WebError(14);
    case CURLE_HTTP_POST_ERROR:
        return WebError(15);
    case CURLE_SSL_CONNECT_ERROR:
        return WebError(16);
    case CURLE_ABORTED_BY_CALLBACK:
        return WebError(17);
    case CURLE_TOO_MANY_REDIRECTS:
        return WebError(18);
    case CURLE_GOT_NOTHING:
        return WebError(19);
    case CURLE_SSL_ENGINE_NOTFOUND:
    case CURLE_SSL_ENGINE_SETFAILED:
    case CURLE_USE_SSL_FAILED:
    case CURLE_SSL_ENGINE_INITFAILED:
        return WebError(20);
    case CURLE_SEND_ERROR:
        return WebError(21);
    case CURLE_RECV_ERROR:
        return WebError(22);
    case CURLE_SSL_CERTPROBLEM:
        return WebError(23);
    case CURLE_SSL_CIPHER:
        return WebError(24);
    case CURLE_PEER_FAILED_VERIFICATION:
        return WebError(25);
    case CURLE_BAD_CONTENT_ENCODING:
        return WebError(26);
    case CURLE_LOGIN_DENIED:
        return WebError(27);
    case CURLE_SSL_SHUTDOWN_FAILED:
        return WebError(28);
    default:
        return kWebErrorUnknown;
    }
}
