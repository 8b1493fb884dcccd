#pragma once

#include "Modules/WebRequest/WebError.h"
#include "Modules/WebRequest/WebHeaderList.h"
#include "Runtime/Core/String.h"

#include <atomic>

class CertificateHandler;
class DownloadHandler;
class QuarnWebRequest;
class UploadHandler;

/// One hop of a request, as its transport needs it.
struct TransportRequest
{
    QuarnWebRequest& request;
    core::string url;
    uint32_t method;
    core::string customMethod;
    const WebHeaderList& headers;
    UploadHandler* uploadHandler; ///< null: nothing is sent
    DownloadHandler* downloadHandler;
    CertificateHandler* certificateHandler;
    uint32_t timeoutMsec;
    bool isChunked;
    bool uses100Continue;
    bool suppressesErrors;
};

/// Carries the hops of one request.
class Transport
{
public:
    virtual ~Transport() = default;

    /// Any thread. What runs ends soon.
    void Abort() { m_IsAborted = true; }

    /// A synchronous transport has done everything afterwards. The others call the request's OnTransferDone, unless the
    /// answer is an error.
    virtual WebError DoRequest(const TransportRequest& hop) = 0;
    virtual bool IsSynchronous() const = 0;

    /// After each hop.
    virtual int64_t GetResponseCode() const = 0;
    virtual WebError CompleteTransfer() { return kWebErrorNone; }

    /// After the last one.
    virtual void Cleanup() {}

protected:
    std::atomic<bool> m_IsAborted{false};
};
