#pragma once

#include "Modules/WebRequest/CertificateHandler.h"
#include "Modules/WebRequest/DownloadHandler.h"
#include "Modules/WebRequest/UploadHandler.h"
#include "Modules/WebRequest/WebResponse.h"
#include "Runtime/Threads/Mutex.h"

#include <atomic>
#include <memory>

class QuarnWebRequestAsyncOperation;
class Transport;

/// Speaks with a server, or reads a local file, once:
///
///     QuarnWebRequest* request = QuarnWebRequest::Create();
///     request->SetURL("http://127.0.0.1:8000/map");
///     request->SetDownloadHandler(NewBuffer());
///     request->Begin();
///     ...                                          // until request->IsDone()
///     request->Release();
///
/// It does its work in steps, on the threads of background jobs, and follows redirects by itself. All settings belong
/// to the thread that made it, until it begins: from then on they can't be changed. Questions are for any thread.
class QuarnWebRequest : public SharedObject
{
public:
    enum State : uint32_t
    {
        kCreated = 1,
        kExecuting = 2,
        kDone = 3,
        kConnectionError = 4,
        kProtocolError = 5
    };
    enum Method : uint32_t
    {
        kGet,
        kPost,
        kPut,
        kHead,
        kCustom
    };
    static constexpr int32_t kMaximumRedirects = 128;

    /// Makes a request. The caller gets a reference of its own.
    static QuarnWebRequest* Create();

    /// Sends the request. Returns the error that keeps it from being sent. If there is an operation, it is told when
    /// the request is done.
    WebError Begin(QuarnWebRequestAsyncOperation* operation = nullptr);
    /// Ends the request early. Any thread may call it.
    void Abort();

    // These return an error if the request has begun.
    WebError SetURL(core::string_ref url);
    WebError SetMethod(Method method);
    WebError SetCustomMethod(core::string_ref method);
    WebError SetHeader(core::string_ref name, core::string_ref value);
    WebError SetUploadHandler(UploadHandler* handler) { return Set(m_UploadHandler, SharedObjectRef(handler)); }
    WebError SetDownloadHandler(DownloadHandler* handler) { return Set(m_DownloadHandler, SharedObjectRef(handler)); }
    WebError SetCertificateHandler(CertificateHandler* handler)
    {
        return Set(m_CertificateHandler, SharedObjectRef(handler));
    }
    WebError SetChunked(bool isChunked) { return Set(m_IsChunked, isChunked); }
    /// Sets the timeout of each hop. 0 means that there is none.
    WebError SetTimeoutMsec(uint32_t timeout) { return Set(m_TimeoutMsec, timeout); }
    /// Sets whether errors are printed without being errors in the log.
    WebError SetSuppressErrorsToConsole(bool suppress) { return Set(m_SuppressesErrors, suppress); }
    /// Sets how many redirects are followed. A negative limit means any number.
    WebError SetRedirectLimit(int32_t limit);
    void SetUse100Continue(bool use) { m_Uses100Continue = use; }

    core::string GetURL() const;
    Method GetMethod() const { return m_Method; }
    const core::string& GetCustomMethod() const { return m_CustomMethod; }
    const core::string* GetHeader(core::string_ref name) const { return m_Headers.Find(name); }
    bool IsChunked() const { return m_IsChunked; }
    uint32_t GetTimeoutMsec() const { return m_TimeoutMsec; }
    bool SuppressesErrorsToConsole() const { return m_SuppressesErrors; }
    int32_t GetRedirectLimit() const { return m_RedirectLimit; }
    bool Uses100Continue() const { return m_Uses100Continue; }
    DownloadHandler* GetDownloadHandler() const { return m_DownloadHandler.Get(); }

    State GetState() const { return m_State; }
    bool IsDone() const { return m_State > kExecuting; }
    WebError GetError() const { return m_Error; }

    // These are about the last hop.
    int64_t GetResponseCode() const;
    /// Returns a copy. It is empty until the answer's data begin to come, or the request is done.
    WebHeaderList GetResponseHeaders() const;

    float GetDownloadProgress() const;
    float GetUploadProgress() const;
    uint64_t GetDownloadedBytes() const { return m_DownloadHandler ? m_DownloadHandler->GetReceivedBytes() : 0; }
    uint64_t GetUploadedBytes() const { return m_UploadHandler ? m_UploadHandler->GetBytesSent() : 0; }
    /// Returns the progress of upload and download together.
    float GetProgress() const;

    // These are for the transport, on its own thread.
    void OnTransferDone(WebError error);
    void OnReceiveHeaderLine(core::string_ref line);
    /// Returns false if the answer leads elsewhere, and its data don't count.
    bool OnReceiveFirstData(int64_t status);

protected:
    explicit QuarnWebRequest(MemLabelId label) : SharedObject(label) {}
    ~QuarnWebRequest() override;

private:
    /// A piece of work on a thread of a background job. After a null, nothing goes on until somebody schedules the next
    /// step.
    using Step = void (QuarnWebRequest::*)();

    virtual std::unique_ptr<Transport> CreateTransport(core::string_ref url) = 0;

    template <class T, class Value>
    WebError Set(T& setting, Value value)
    {
        if (m_State != kCreated)
            return kWebErrorCannotModify;
        setting = std::move(value);
        return kWebErrorNone;
    }

    void ScheduleSteps();
    void RunSteps();

    // These are the steps, in their order.
    void PrepareStep();
    void TransferStep();
    void RedirectStep(); ///< TransferStep follows again
    void FinishStep();
    void PostCompleteStep();

    WebError SendHop();
    bool FollowRedirect();
    void ResolveRedirect();
    void StoreResponseCode();

    /// Sets the request's error. Only the first failure counts, and is returned.
    WebError SetError(WebError error);

    std::atomic<State> m_State{kCreated};
    std::atomic<WebError> m_Error{kWebErrorNone};
    std::atomic<Method> m_Method{kGet};
    core::string m_CustomMethod{kMemWebRequest};
    WebHeaderList m_Headers;
    SharedObjectRef<UploadHandler> m_UploadHandler;
    SharedObjectRef<DownloadHandler> m_DownloadHandler;
    SharedObjectRef<CertificateHandler> m_CertificateHandler;
    uint32_t m_TimeoutMsec = 0;
    bool m_IsChunked = false;
    bool m_SuppressesErrors = false;
    std::atomic<bool> m_Uses100Continue{true};
    int32_t m_RedirectLimit = 32;
    int32_t m_RedirectCount = 0;
    bool m_SendsBody = true; // until a redirect asks for something else

    mutable Mutex m_DataMutex; // guards the next two. Never held while anybody else is called.
    core::string m_URL{kMemWebRequest};
    dynamic_array<WebResponse> m_Responses{kMemWebRequest}; // one for each hop

    Mutex m_StepMutex;                           // held while steps run
    dynamic_array<Step> m_Steps{kMemWebRequest}; // the last one is the next to run
    std::atomic<Transport*> m_Transport{nullptr};
    QuarnWebRequestAsyncOperation* m_Operation = nullptr; // the request has a reference to it
    bool m_HasScripts = false;                            // the request began on a thread that runs scripts
};
