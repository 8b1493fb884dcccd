/*
 * Lets scripts drive curl by binding native functions to names under CURL_CLASS. A script makes a
 * multi handle and requests, sets up and queues each request, then polls its status and takes
 * header lines and pieces of the body. Handles cross the border as raw pointers, so the script
 * decides when to give each one back. A multi handle holds the HTTP library from its creation
 * until its deferred destruction.
 */
#include "Modules/Curl/ScriptCurlRequest.h"
#include "Modules/WebRequest/Transport/HttpLibrary.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

#define CURL_CLASS "Quarn.Curl.QuarnCurl::"

static ScriptCurlMulti* CreateMultiHandle()
{
    AcquireHttpLibrary();
    return NewWithLabel<ScriptCurlMulti>(kMemNetwork);
}

/// Destroys the handle when its last transfer has ended.
static void DestroyMultiHandle(ScriptCurlMulti* multi)
{
    if (!multi)
        return;
    // Captures nothing, so it can be passed as a plain function; the handle travels as the job's
    // argument.
    const auto destroy = [](void* pointer)
    {
        auto* const multi = static_cast<ScriptCurlMulti*>(pointer);
        // The loop is a member of the handle, so it stops before the handle is deleted. The
        // library goes last, once nothing made under it is left.
        multi->loop.Stop();
        DeleteWithLabel(multi, kMemNetwork);
        ReleaseHttpLibrary();
    };
    // Waiting on the loop's own job keeps the script's thread from blocking here.
    GetBackgroundJobQueue()->ScheduleJob(destroy, multi, multi->loop.GetJob());
}

/// Texts come as the addresses of UTF-8 bytes with a zero at the end.
static const char* ToText(const uint8_t* text)
{
    return reinterpret_cast<const char*>(text);
}

static void BindCurl()
{
    using Request = ScriptCurlRequest;
    BindInternalCall<&CreateMultiHandle>(CURL_CLASS "CreateMultiHandle");
    BindInternalCall<&DestroyMultiHandle>(CURL_CLASS "DestroyMultiHandle");
    // The option goes back to the script, which must pass the same number to SetupEasyHandle.
    BindInternalCall(CURL_CLASS "CreateEasyHandle", [](const uint8_t* method, const uint8_t* url, uint32_t& option)
                     { return Request::Create(ToText(method), ToText(url), option); });
    BindInternalCall(CURL_CLASS "SetupEasyHandle",
                     [](Request* self, uint32_t option, curl_slist* headers, uint64_t bodyLength, uint32_t flags)
                     { self->SetUp(option, headers, bodyLength, flags); });
    BindInternalCall(CURL_CLASS "DestroyEasyHandle",
                     [](Request* self)
                     {
                         if (self)
                             self->Destroy();
                     });
    BindInternalCall(CURL_CLASS "QueueRequest", [](ScriptCurlMulti* multi, Request* self) { self->Queue(*multi); });
    // With a null list, curl starts a new one. The script must go on with the returned pointer,
    // which is null when the line couldn't be added.
    BindInternalCall(CURL_CLASS "AppendHeader",
                     [](curl_slist* headers, const uint8_t* line) { return curl_slist_append(headers, ToText(line)); });
    BindInternalCall<&curl_slist_free_all>(CURL_CLASS "FreeHeaderList");
    BindInternalCall(CURL_CLASS "GetRequestErrorCode", [](Request* self) { return self->GetErrorCode(); });
    BindInternalCall(CURL_CLASS "GetRequestStatus", [](Request* self) { return self->GetStatus(); });
    BindInternalCall(CURL_CLASS "GetRequestStatusCode", [](Request* self) { return self->GetResponseCode(); });
    BindInternalCall(CURL_CLASS "GetDownloadSize",
                     [](Request* self, uint64_t& downloaded, uint64_t& expected)
                     {
                         downloaded = self->GetDownloadedSize();
                         expected = self->GetExpectedSize();
                         return expected;
                     });
    // The bytes remain the request's own, so the script must read them before it destroys the
    // request.
    BindInternalCall(CURL_CLASS "GetResponseHeader", [](Request* self, uint32_t index, uint32_t& length)
                     { return reinterpret_cast<const uint8_t*>(self->GetResponseHeader(index, length)); });
    BindInternalCall(CURL_CLASS "GetMoreBody",
                     [](Request* self, uint32_t& length) { return self->GetMoreBody(length); });
    BindInternalCall(CURL_CLASS "SendMoreBody", [](Request* self, const uint8_t* data, uint32_t length, uint32_t mode)
                     { self->SendMoreBody(data, length, mode); });
    BindInternalCall(CURL_CLASS "AbortRequest", [](Request* self) { self->Abort(); });
}

void RegisterModule_Curl()
{
    // Static, so that the module outlives this function.
    static Module module{
        .registerInternalCalls = &BindCurl,
        // When the player quits, others wait for all jobs.
        .initialize = [] { GlobalCallbacks::Get().quitConfirmed.Register(&ScriptCurlRequest::AbortAll); },
        .cleanup = [] { GlobalCallbacks::Get().quitConfirmed.Unregister(&ScriptCurlRequest::AbortAll); }};
    ModuleCallbacks::Get().AddModule(module);
}
