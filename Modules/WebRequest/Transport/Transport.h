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
    UploadHandler* uploadHandler; ///< null if nothing is sent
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

    /// Ends what runs, soon. Any thread may call it.
    void Abort() { m_IsAborted = true; }

    /// Transfers one hop. A synchronous transport has done everything when this returns. Others call the request's
    /// OnTransferDone later, unless an error is returned.
    virtual WebError DoRequest(const TransportRequest& hop) = 0;
    virtual bool IsSynchronous() const = 0;

    /// These may be called after each hop.
    virtual int64_t GetResponseCode() const = 0;
    virtual WebError CompleteTransfer() { return kWebErrorNone; }

    /// Called after the last hop.
    virtual void Cleanup() {}

protected:
    std::atomic<bool> m_IsAborted{false};
};
