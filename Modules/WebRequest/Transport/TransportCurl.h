#pragma once

#include "Modules/WebRequest/Transport/CookieCache.h"
#include "Modules/WebRequest/Transport/CurlMultiLoop.h"
#include "Modules/WebRequest/Transport/Transport.h"

/// Speaks http. The hops of its request share its handle, each with options of its own.
class TransportCurl final : public Transport, public CurlTransfer
{
public:
    TransportCurl();
    TransportCurl(const TransportCurl&) = delete;
    ~TransportCurl() override { Cleanup(); }

    WebError DoRequest(const TransportRequest& hop) override;
    bool IsSynchronous() const override { return false; }
    int64_t GetResponseCode() const override;
    WebError CompleteTransfer() override;
    void Cleanup() override;

    // These are for the loop.
    CURL* GetHandle() const override { return m_Handle; }
    bool IsAborted() const override { return m_IsAborted; }
    /// Prints the error, if there is one, and tells the request.
    void End(CURLcode result) override;

private:
    void SetOptions(const TransportRequest& hop);
    void SetMethod(const TransportRequest& hop);
    void ApplyCookies();
    bool IsForeignHost(core::string_ref url);

    static CURLcode OnTLSContext(CURL*, void* context, void* handler);
    static int OnProgress(void* self, curl_off_t, curl_off_t, curl_off_t, curl_off_t);
    static size_t OnHeader(char* data, size_t size, size_t count, void* self);
    static size_t OnBody(char* data, size_t size, size_t count, void* self);
    static size_t OnRead(char* buffer, size_t size, size_t count, void* self);
    static int OnSeek(void* self, curl_off_t offset, int origin);

    bool m_UsesLibrary = true;
    CURL* m_Handle;
    curl_slist* m_Headers = nullptr;
    CookieCache::Snapshot m_Cookies;
    core::string m_FirstHost{kMemWebRequest};
    char m_ErrorText[CURL_ERROR_SIZE] = {};

    // These belong to the present hop.
    QuarnWebRequest* m_Request = nullptr;
    UploadHandler* m_UploadHandler = nullptr;
    DownloadHandler* m_DownloadHandler = nullptr;
    bool m_SuppressesErrors = false;
    bool m_IsInHeaders = false; // the end of the headers hasn't come yet
    bool m_HasReceivedData = false;
    bool m_IsDropped = false; // the data belong to a redirect, or to an unwanted error page
};

WebError WebErrorFromCurl(CURLcode code);

/// Prints an error, unless a hundred have been printed one after the other.
WebError ReportCurlError(CURLcode code, const char* text, bool suppress);
