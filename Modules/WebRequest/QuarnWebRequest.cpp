/*
 * Runs a web request as a stack of steps on background jobs: prepare, transfer, finish and
 * post-complete, with a redirect step and another transfer for each redirect that is followed.
 * Where the steps must wait, RunSteps returns, and OnTransferDone, ResolveRedirect or the
 * completion task schedules them again. m_StepMutex keeps two runs from overlapping, and
 * m_DataMutex guards the URL and the responses that other threads ask for. The first failure stays
 * in m_Error. Later steps still run after it, so that the handler and the operation hear of the
 * end.
 */
#include "Modules/WebRequest/QuarnWebRequest.h"

#include "Modules/WebRequest/QuarnWebRequestAsyncOperation.h"
#include "Modules/WebRequest/Transport/FollowUpJobs.h"
#include "Modules/WebRequest/Transport/Transport.h"
#include "Modules/WebRequest/WebRequestScriptingClasses.h"
#include "Runtime/Core/EngineVersion.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Threads/CurrentThread.h"
#include "Runtime/Threads/Thread.h"

#include <algorithm>
#include <utility>

QuarnWebRequest::~QuarnWebRequest()
{
    Abort(); // also tells the handler of a request that was never sent
    delete m_Transport.load();
}

WebError QuarnWebRequest::SetError(WebError error)
{
    WebError present = m_Error;
    // A failed exchange loads the current error into present, and the loop tests it again. So a
    // failure set meanwhile by another thread is kept. The result is the error from before the
    // call, by which Abort knows whether it is the first to abort.
    while (error != kWebErrorNone && !IsFailure(present) && !m_Error.compare_exchange_weak(present, error))
    {
    }
    return present;
}

// --- Settings ---

WebError QuarnWebRequest::SetURL(core::string_ref url)
{
    Mutex::AutoLock lock(m_DataMutex);
    return Set(m_URL, url);
}

WebError QuarnWebRequest::SetMethod(Method method)
{
    if (const WebError error = Set(m_CustomMethod, core::string_ref()))
        return error;
    return Set(m_Method, method);
}

WebError QuarnWebRequest::SetCustomMethod(core::string_ref method)
{
    if (const WebError error = Set(m_CustomMethod, method))
        return error;
    return Set(m_Method, kCustom);
}

WebError QuarnWebRequest::SetHeader(core::string_ref name, core::string_ref value)
{
    return m_State == kCreated ? SetRequestHeader(m_Headers, name, value, true) : kWebErrorCannotModify;
}

WebError QuarnWebRequest::SetRedirectLimit(int32_t limit)
{
    // A limit of 128 is taken and 129 is refused, while -5 is stored as -1.
    return limit > kMaximumRedirects ? kWebErrorRedirectLimitInvalid : Set(m_RedirectLimit, std::max(limit, -1));
}

// --- What can be asked ---

core::string QuarnWebRequest::GetURL() const
{
    Mutex::AutoLock lock(m_DataMutex);
    return m_URL;
}

int64_t QuarnWebRequest::GetResponseCode() const
{
    Mutex::AutoLock lock(m_DataMutex);
    return m_Responses.empty() ? 0 : m_Responses.back().status;
}

WebHeaderList QuarnWebRequest::GetResponseHeaders() const
{
    // The handler is asked before the lock is taken, because m_DataMutex is never held during
    // calls to others.
    const bool hasCome = IsDone() || (m_DownloadHandler && m_DownloadHandler->HasReceivedData());
    Mutex::AutoLock lock(m_DataMutex);
    return hasCome && !m_Responses.empty() ? m_Responses.back().headers : WebHeaderList();
}

float QuarnWebRequest::GetDownloadProgress() const
{
    return IsDone() ? 1 : m_DownloadHandler ? m_DownloadHandler->GetProgress() : 0;
}

float QuarnWebRequest::GetUploadProgress() const
{
    return IsDone() ? 1 : m_UploadHandler ? m_UploadHandler->GetProgress() : 0;
}

float QuarnWebRequest::GetProgress() const
{
    const int count = (m_DownloadHandler ? 1 : 0) + (m_UploadHandler ? 1 : 0);
    // With both handlers this is the mean: 0.5 down and 1 up give 0.75. With one handler, the
    // missing one adds 0 while the request runs. Once it is done both parts are 1, and the clamp
    // brings 2 / 1 back to 1.
    return count == 0 ? 0 : std::clamp((GetDownloadProgress() + GetUploadProgress()) / float(count), 0.0F, 1.0F);
}

// --- From its begin to its end ---

WebError QuarnWebRequest::Begin(QuarnWebRequestAsyncOperation* operation)
{
    if (m_State != kCreated)
        return kWebErrorAlreadySent;
    if (!IsFailure(m_Error) && !IsInsecureConnectionAllowed(m_URL))
        SetError(kWebErrorInsecureConnection);
    // An earlier failure, such as an Abort before Begin, ends the request here. No step runs and
    // the operation isn't told, so the caller must look at the returned error.
    if (const WebError error = m_Error; IsFailure(error))
    {
        m_State = kConnectionError;
        return error;
    }

    if (m_UploadHandler && !m_Headers.Find("Content-Type"))
    {
        const core::string& type = m_UploadHandler->contentType;
        m_Headers.Set("Content-Type", type.empty() ? core::string_ref("application/octet-stream") : type, true);
    }
    m_Headers.Set("X-Quarn-Version", kEngineVersion, true);
    m_HasScripts = IsScriptingRuntimeRunning() && (CurrentThread::IsMainThread() || IsScriptingThreadAttached());
    if (operation)
    {
        operation->Retain();
        m_Operation = operation;
    }
    // The last entry runs first, so this reads backwards: prepare, transfer, finish.
    m_Steps = {&QuarnWebRequest::FinishStep, &QuarnWebRequest::TransferStep, &QuarnWebRequest::PrepareStep};
    m_State = kExecuting;
    // Must come before ScheduleSteps, since the steps may be through before that call returns.
    // RunSteps gives this reference back when the stack is empty.
    AddRef(); // as long as steps run
    ScheduleSteps();
    return kWebErrorNone;
}

void QuarnWebRequest::Abort()
{
    const WebError before = SetError(kWebErrorAborted);
    const State state = m_State;
    if (state != kCreated && state != kExecuting)
        return;
    // There is no transport until PrepareStep has made one.
    if (Transport* const transport = m_Transport)
        transport->Abort();
    if (m_DownloadHandler && before != kWebErrorAborted)
        m_DownloadHandler->OnAbort();
}

void QuarnWebRequest::ScheduleSteps()
{
    ScheduleFollowUp([](void* self) { static_cast<QuarnWebRequest*>(self)->RunSteps(); }, this);
}

void QuarnWebRequest::RunSteps()
{
    {
        Mutex::AutoLock lock(m_StepMutex);
        while (!m_Steps.empty())
        {
            const Step step = m_Steps.back();
            // The step leaves the stack before it runs, because it may push others that have to
            // come next.
            m_Steps.pop_back();
            if (!step)
                return;
            (this->*step)();
        }
    }
    // The lock has ended with the block above. This may be the last reference, and the mutex must
    // not be held when the request is destroyed.
    Release();
}

void QuarnWebRequest::PrepareStep()
{
    if (IsFailure(m_Error))
        return;
    if (m_DownloadHandler)
        if (const WebError error = m_DownloadHandler->OnStartDownload())
        {
            SetError(error);
            return;
        }
    Transport* const transport = CreateTransport(GetURL()).release();
    // The transport is stored before m_Error is read, while Abort sets m_Error before it reads
    // m_Transport. Whichever thread is later sees what the other wrote, so an abort can't get lost
    // between them.
    m_Transport = transport;
    if (IsFailure(m_Error)) // the caller of Abort may not have seen it
        transport->Abort();
}

void QuarnWebRequest::TransferStep()
{
    if (m_Error != kWebErrorNone)
        return;
    const WebError error = SendHop();
    SetError(error);
    // The transfer may end on another thread before the null is pushed. OnTransferDone then waits
    // for m_StepMutex, which RunSteps holds until it has met the null and returned. A synchronous
    // or failed transfer goes straight on to FinishStep.
    if (!IsFailure(error) && !m_Transport.load()->IsSynchronous())
        m_Steps.push_back(nullptr); // the steps end here; OnTransferDone goes on
    else
        StoreResponseCode();
}

WebError QuarnWebRequest::SendHop()
{
    UploadHandler* const body = m_SendsBody ? m_UploadHandler.Get() : nullptr;
    // An earlier hop may have read the body already, and a 307 or 308 sends it again from its
    // start.
    if (body)
        body->Rewind();
    {
        Mutex::AutoLock lock(m_DataMutex);
        // Each hop gets its own response, and header lines and status go into the last one. The
        // lock ends before GetURL, which takes it too.
        m_Responses.emplace_back();
    }
    return m_Transport.load()->DoRequest({.request = *this,
                                          .url = GetURL(),
                                          .method = m_Method,
                                          .customMethod = m_CustomMethod,
                                          .headers = m_Headers,
                                          .uploadHandler = body,
                                          .downloadHandler = m_DownloadHandler.Get(),
                                          .certificateHandler = m_CertificateHandler.Get(),
                                          .timeoutMsec = m_TimeoutMsec,
                                          .isChunked = m_IsChunked,
                                          .uses100Continue = m_Uses100Continue,
                                          .suppressesErrors = m_SuppressesErrors});
}

void QuarnWebRequest::StoreResponseCode()
{
    const int64_t status = m_Transport.load()->GetResponseCode();
    Mutex::AutoLock lock(m_DataMutex);
    m_Responses.back().status = status;
}

void QuarnWebRequest::FinishStep()
{
    if (Transport* const transport = m_Transport)
        transport->Cleanup();
    DownloadHandler* const handler = m_DownloadHandler.Get();
    if (!handler)
        return PostCompleteStep();
    while (handler->HasPendingData())
        Thread::Sleep(0.01);
    // Tested after the wait, so that an abort during it still counts.
    if (IsFailure(m_Error))
    {
        handler->OnAbort();
        return PostCompleteStep();
    }
    handler->OnContentReceived();
    if (!handler->CompletesOnMainThread())
    {
        handler->CompleteContent();
        return PostCompleteStep();
    }
    // The null is on top and stops RunSteps. PostCompleteStep stays below it until the task has
    // completed the content and schedules the steps again.
    m_Steps.push_back(&QuarnWebRequest::PostCompleteStep);
    m_Steps.push_back(nullptr);
    GetBackgroundJobQueue()->ScheduleTask(
        [](void* self)
        {
            auto& request = *static_cast<QuarnWebRequest*>(self);
            request.m_DownloadHandler->CompleteContent();
            request.ScheduleSteps();
        },
        this);
}

void QuarnWebRequest::PostCompleteStep()
{
    if (m_DownloadHandler)
        SetError(m_DownloadHandler->GetErrorCode());
    const WebError error = m_Error;
    m_State = !IsFailure(error) || error == kWebErrorDataProcessing ? kDone
              : error == kWebErrorHTTP                              ? kProtocolError
                                                                    : kConnectionError;
    // The request's reference goes over to the task, and is released after the event or when the
    // task is dropped.
    if (m_Operation)
        GetBackgroundJobQueue()->ScheduleTask(
            [](void* done)
            {
                auto* const operation = static_cast<QuarnWebRequestAsyncOperation*>(done);
                operation->InvokeCompletionEvent();
                operation->Release();
            },
            std::exchange(m_Operation, nullptr),
            [](void* dropped) { static_cast<QuarnWebRequestAsyncOperation*>(dropped)->Release(); });
}

// --- From the transport ---

void QuarnWebRequest::OnReceiveHeaderLine(core::string_ref line)
{
    Mutex::AutoLock lock(m_DataMutex);
    ParseHeaderLines(m_Responses.back().headers, line);
}

bool QuarnWebRequest::OnReceiveFirstData(int64_t status)
{
    WebHeaderList headers;
    {
        Mutex::AutoLock lock(m_DataMutex);
        WebResponse& response = m_Responses.back();
        response.status = status;
        if (response.IsRedirectWithLocation())
            return false;
        // Copied under the lock, so that the handler can be called without it. For a redirect the
        // handler hears nothing of the headers.
        headers = response.headers;
    }
    if (m_DownloadHandler)
        m_DownloadHandler->OnReceiveHeaders(headers);
    return true;
}

void QuarnWebRequest::OnTransferDone(WebError error)
{
    Mutex::AutoLock lock(m_StepMutex);
    SetError(error);
    StoreResponseCode();
    if (IsFailure(m_Error) || !FollowRedirect())
        ScheduleSteps();
}

/// Whether the hop leads to another one. Then the steps go on when its address is known.
bool QuarnWebRequest::FollowRedirect()
{
    const WebResponse& response = m_Responses.back();
    if (!response.IsRedirectWithLocation())
    {
        SetError(m_Transport.load()->CompleteTransfer());
        return false;
    }
    ++m_RedirectCount;
    // With a limit of 2, the third redirect makes the count 3 and fails. With 0, the first one
    // does.
    if (m_RedirectLimit >= 0 && m_RedirectCount > m_RedirectLimit)
        SetError(kWebErrorRedirectLimitExceeded);
    else if (!response.headers.Find("Location"))
        SetError(kWebErrorInvalidRedirect);
    if (IsFailure(m_Error))
        return false;

    // RedirectStep is pushed last and runs first. FinishStep still lies below both.
    m_Steps.push_back(&QuarnWebRequest::TransferStep);
    m_Steps.push_back(&QuarnWebRequest::RedirectStep);
    const auto resolve = [](void* self) { static_cast<QuarnWebRequest*>(self)->ResolveRedirect(); };
    if (m_HasScripts)
        GetBackgroundJobQueue()->ScheduleJob(resolve, this);
    else
        GetBackgroundJobQueue()->ScheduleTask(resolve, this);
    return true;
}

/// Scripts put the new address together.
void QuarnWebRequest::ResolveRedirect()
{
    // Stays empty if there is no script method, or if it throws or returns null. The steps are
    // scheduled in these cases too, so the request doesn't hang.
    core::string target(kMemWebRequest);
    const ScriptingMethodPtr method =
        IsScriptingRuntimeRunning() ? GetWebRequestScriptingClasses().WebRequestUtils_RedirectTo : nullptr;
    if (method)
    {
        const ScopedThreadAttachCounted attach;
        ScriptingInvocation invocation(method);
        invocation.AddString(GetURL());
        // FollowRedirect has made sure that this header is there.
        invocation.AddString(*m_Responses.back().headers.Find("Location"));
        invocation.logExceptions = false;
        ScriptingExceptionPtr exception = nullptr;
        const ScriptingObjectPtr result = invocation.Invoke(&exception);
        if (exception)
            LogScriptingException(exception, 0, "QuarnWebRequest redirect failed: ");
        else if (result)
            target = ScriptingStringToCppString(reinterpret_cast<ScriptingStringPtr>(result));
    }
    {
        Mutex::AutoLock lock(m_DataMutex);
        m_URL = target;
    }
    ScheduleSteps();
}

void QuarnWebRequest::RedirectStep()
{
    const int64_t status = m_Responses.back().status;
    if ((status == 302 || status == 303) && m_Method != kHead)
    {
        m_Method = kGet;
        if (!m_DownloadHandler)
            LogWarning("Redirect to %s expects a GET, but DownloadHandler is not set", m_URL.c_str());
    }
    // Once the body is dropped it stays dropped: after a 302, a later 307 sends none either.
    m_SendsBody = m_SendsBody && (status == 307 || status == 308);
    SetError(m_Transport.load()->CompleteTransfer());
    // Begin has checked only the first address, so each new one is checked here. After a failure,
    // the TransferStep that follows returns at once.
    if (!IsInsecureConnectionAllowed(m_URL))
        SetError(kWebErrorInsecureConnection);
}
