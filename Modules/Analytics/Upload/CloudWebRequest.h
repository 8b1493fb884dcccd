#pragma once

#include "Modules/WebRequest/QuarnWebRequest.h"

class CloudDownloadHandler;

/// Is told of the end of a request, on a thread of the web requests.
class CloudWebRequestListener
{
public:
    /// The status is 0 if there was no answer. A transfer has failed if it was cut off, whatever the server said, or if
    /// the answer was an error page.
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
/// One thread at a time. After Release, another Send or the request's end, the listener is never called again. These
/// wait for a call that is under way, unless it is the listener itself that makes them.
class CloudWebRequest
{
public:
    CloudWebRequest();
    CloudWebRequest(const CloudWebRequest&) = delete;
    ~CloudWebRequest();

    /// Sets the file for the answer. Its folder is made if need be. Without a file, the answer is only counted.
    void SetOutputFile(core::string_ref path) { m_OutputFile = path; }
    void SetUrl(core::string_ref url) { m_Url = url; }
    /// Sets a header. It replaces one of the same name, whatever its case.
    void SetRequestHeader(core::string_ref name, core::string_ref value) { m_Headers.Set(name, value, true); }
    void SetRequestHeader(core::string_ref name, uint32_t value);
    /// Sets the data to send. They belong to the caller, and must live until they have been sent.
    void SetUploadData(core::string_ref data) { m_UploadData = data; }

    bool Send(CloudWebRequestListener* listener);
    /// Ends the transfer, and releases the request.
    void Release();

private:
    core::string m_Url;
    core::string m_OutputFile;
    core::string_ref m_UploadData;
    WebHeaderList m_Headers;
    SharedObjectRef<QuarnWebRequest> m_Request;
    SharedObjectRef<CloudDownloadHandler> m_DownloadHandler;
};
