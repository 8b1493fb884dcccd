#pragma once

#include "Modules/WebRequest/QuarnWebRequest.h"

class CloudDownloadHandler;

/// Hears the end of a request, on a thread of the web requests.
class CloudWebRequestListener
{
public:
    /// The status is 0 when there was no answer. A transfer that was cut off has failed, whatever the server said; one
    /// that was answered with an error page, too.
    virtual void OnTransferFinished(uint32_t status, bool hasFailed) = 0;

protected:
    ~CloudWebRequestListener() = default;
};

/// How the statistics talk to their servers: a POST that can be sent again and again, each time with what has been set.
///
///     request.SetUrl(url);
///     request.SetRequestHeader("X-Event-Count", 3);
///     request.SetUploadData(body);
///     if (!request.Send(&listener)) ...              // then nobody will hear of it
///
/// One thread at a time. Whoever lets go of a request, by Release, another Send or its end, is never told afterwards:
/// that waits for a listener that is just being told, unless it is the one who lets go.
class CloudWebRequest
{
public:
    CloudWebRequest();
    CloudWebRequest(const CloudWebRequest&) = delete;
    ~CloudWebRequest();

    /// The answer goes into a file, whose folder is made if need be. Without one it is only counted.
    void SetOutputFile(core::string_ref path) { m_OutputFile = path; }
    void SetUrl(core::string_ref url) { m_Url = url; }
    /// Replaces a header of the same name, whatever its case.
    void SetRequestHeader(core::string_ref name, core::string_ref value) { m_Headers.Set(name, value, true); }
    void SetRequestHeader(core::string_ref name, uint32_t value);
    /// Stays the caller's, and must stay until it has been sent.
    void SetUploadData(core::string_ref data) { m_UploadData = data; }

    bool Send(CloudWebRequestListener* listener);
    /// Ends the transfer, too.
    void Release();

private:
    core::string m_Url;
    core::string m_OutputFile;
    core::string_ref m_UploadData;
    WebHeaderList m_Headers;
    SharedObjectRef<QuarnWebRequest> m_Request;
    SharedObjectRef<CloudDownloadHandler> m_DownloadHandler;
};
