/*
 * Connects the script class QuarnWebRequest to the native one. BindWebRequests registers a native
 * function for each script method, and thin lambdas pass the call on where no more is needed. The
 * functions in the anonymous namespace do the rest: BeginWebRequest and SetRedirectLimit turn
 * errors into script exceptions, and GetResult folds the request's state and the download
 * handler's error into one value. Both BeginWebRequest and SetRedirectLimit insist on a request
 * that is still in kCreated.
 */
#include "Modules/WebRequest/WebRequestCalls.h"

#include "Modules/WebRequest/QuarnWebRequestAsyncOperation.h"
#include "Modules/WebRequest/Transport/CookieCache.h"
#include "Modules/WebRequest/WebRequestScriptingClasses.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Player/AsyncOperationWrapper.h"

// Adjacent literals are joined at compile time, so WEB_REQUEST "Abort" becomes
// "QuarnEngine.Networking.QuarnWebRequest::Abort". The last part has to match the script method's
// name, including the get_ or set_ of a property.
#define WEB_REQUEST "QuarnEngine.Networking.QuarnWebRequest::"

namespace
{
using Request = NativeReceiver<QuarnWebRequest>;

ScriptingObjectPtr BeginWebRequest(Request self, ScriptingExceptionPtr* exception)
{
    if (self->GetState() != QuarnWebRequest::kCreated)
    {
        *exception = CreateInvalidOperationException(
            "QuarnWebRequest has already been sent; cannot begin sending the request again");
        return nullptr;
    }
    // Begin needs the operation, so it is made first. If Begin fails, no wrapper is made for it
    // and the reference has to be given back below.
    auto* const operation = NewWithLabel<QuarnWebRequestAsyncOperation>(kMemWebRequest, *self);
    const WebError error = self->Begin(operation);
    // kWebErrorNothingToTransfer is no failure, so a request whose data are there already still
    // gets its operation.
    if (!IsFailure(error))
        return CreateAsyncOperationWrapper(operation, GetWebRequestScriptingClasses().QuarnWebRequestAsyncOperation);
    operation->Release();
    // An abort stays silent: the script gets null and no exception.
    if (error != kWebErrorAborted)
        *exception = CreateInvalidOperationException("%s", GetWebErrorString(error));
    return nullptr;
}

// Checks the state first, since the limit is fixed once the request has left kCreated, then the
// value. Whatever error the native setter returns is reported as a limit that is too high.
void SetRedirectLimit(Request self, int32_t limit, ScriptingExceptionPtr* exception)
{
    if (self->GetState() != QuarnWebRequest::kCreated)
        *exception = CreateInvalidOperationException(
            "QuarnWebRequest has already been sent and its redirect limit cannot be altered");
    else if (self->SetRedirectLimit(limit) != kWebErrorNone)
        *exception = CreateArgumentException("Cannot set a redirect limit higher than %d redirects",
                                             QuarnWebRequest::kMaximumRedirects);
}

// Scripts receive these as numbers, from 0 for kInProgress to 4 for kDataProcessingError, so the
// order has to stay in step with the script side.
enum Result
{
    kInProgress,
    kSuccess,
    kConnectionError,
    kProtocolError,
    kDataProcessingError
};

// The state decides first, and the handler's error counts only in kDone. A request that ended in
// kProtocolError reports that even if its handler failed too.
Result GetResult(Request self)
{
    switch (self->GetState())
    {
    case QuarnWebRequest::kDone:
    {
        const DownloadHandler* const handler = self->GetDownloadHandler();
        // The transfer can succeed while the handler can't use the data, as with a broken asset
        // bundle. Without a handler, kDone means success.
        return handler && IsFailure(handler->GetErrorCode()) ? kDataProcessingError : kSuccess;
    }
    case QuarnWebRequest::kConnectionError:
        return kConnectionError;
    case QuarnWebRequest::kProtocolError:
        return kProtocolError;
    // Takes in kCreated as well as kExecuting, so a request that hasn't been sent also reads as in
    // progress.
    default:
        return kInProgress;
    }
}

// Keeps a missing header apart from an empty one: the first becomes null, the second an empty
// string.
ScriptingStringPtr ToScriptOrNull(const core::string* text)
{
    return text ? scripting_string_new(*text) : nullptr;
}
} // namespace

void BindWebRequests()
{
    BindInternalCall<&QuarnWebRequest::Create>(WEB_REQUEST "Create");
    BindInternalCall(WEB_REQUEST "Release", [](Request self) { self->Release(); });
    BindInternalCall<&BeginWebRequest>(WEB_REQUEST "BeginWebRequest");
    BindInternalCall(WEB_REQUEST "Abort", [](Request self) { self->Abort(); });

    BindInternalCall(WEB_REQUEST "SetMethod",
                     [](Request self, QuarnWebRequest::Method method) { return self->SetMethod(method); });
    BindInternalCall(WEB_REQUEST "SetCustomMethod",
                     [](Request self, core::string_ref method) { return self->SetCustomMethod(method); });
    BindInternalCall(WEB_REQUEST "GetMethod", [](Request self) { return self->GetMethod(); });
    BindInternalCall(WEB_REQUEST "GetCustomMethod", [](Request self) { return self->GetCustomMethod(); });
    BindInternalCall(WEB_REQUEST "GetError", [](Request self) { return self->GetError(); });
    BindInternalCall(WEB_REQUEST "get_use100Continue", [](Request self) { return self->Uses100Continue(); });
    BindInternalCall(WEB_REQUEST "set_use100Continue", [](Request self, bool use) { self->SetUse100Continue(use); });
    BindInternalCall(WEB_REQUEST "GetUrl", [](Request self) { return self->GetURL(); });
    BindInternalCall(WEB_REQUEST "SetUrl", [](Request self, core::string_ref url) { return self->SetURL(url); });
    BindInternalCall(WEB_REQUEST "get_responseCode", [](Request self) { return self->GetResponseCode(); });
    BindInternalCall(WEB_REQUEST "GetUploadProgress", [](Request self) { return self->GetUploadProgress(); });
    BindInternalCall(WEB_REQUEST "GetDownloadProgress", [](Request self) { return self->GetDownloadProgress(); });
    BindInternalCall(WEB_REQUEST "IsExecuting",
                     [](Request self) { return self->GetState() == QuarnWebRequest::kExecuting; });
    // Not the opposite of IsExecuting: both are false once the request has finished or failed.
    BindInternalCall(WEB_REQUEST "get_isModifiable",
                     [](Request self) { return self->GetState() == QuarnWebRequest::kCreated; });
    BindInternalCall<&GetResult>(WEB_REQUEST "get_result");
    BindInternalCall(WEB_REQUEST "get_uploadedBytes", [](Request self) { return self->GetUploadedBytes(); });
    BindInternalCall(WEB_REQUEST "get_downloadedBytes", [](Request self) { return self->GetDownloadedBytes(); });
    BindInternalCall(WEB_REQUEST "GetRedirectLimit", [](Request self) { return self->GetRedirectLimit(); });
    BindInternalCall<&SetRedirectLimit>(WEB_REQUEST "SetRedirectLimitFromScripting");
    BindInternalCall(WEB_REQUEST "GetChunked", [](Request self) { return self->IsChunked(); });
    BindInternalCall(WEB_REQUEST "SetChunked", [](Request self, bool chunked) { return self->SetChunked(chunked); });
    BindInternalCall(WEB_REQUEST "GetTimeoutMsec", [](Request self) { return self->GetTimeoutMsec(); });
    // The cast turns a negative timeout into a large one: -1 arrives as 4294967295.
    BindInternalCall(WEB_REQUEST "SetTimeoutMsec",
                     [](Request self, int32_t timeout) { return self->SetTimeoutMsec(uint32_t(timeout)); });
    BindInternalCall(WEB_REQUEST "GetSuppressErrorsToConsole",
                     [](Request self) { return self->SuppressesErrorsToConsole(); });
    BindInternalCall(WEB_REQUEST "SetSuppressErrorsToConsole",
                     [](Request self, bool suppress) { return self->SetSuppressErrorsToConsole(suppress); });

    BindInternalCall(WEB_REQUEST "GetRequestHeader",
                     [](Request self, core::string_ref name) { return ToScriptOrNull(self->GetHeader(name)); });
    BindInternalCall(WEB_REQUEST "InternalSetRequestHeader",
                     [](Request self, core::string_ref name, core::string_ref value)
                     { return self->SetHeader(name, value); });
    BindInternalCall(WEB_REQUEST "GetResponseHeader", [](Request self, core::string_ref name)
                     { return ToScriptOrNull(self->GetResponseHeaders().Find(name)); });
    BindInternalCall(WEB_REQUEST "GetResponseHeaderKeys",
                     [](Request self)
                     {
                         // Names come in the order of the list. WebHeaderList::Set merges repeated
                         // headers, so a name appears once, however often the server sent it.
                         dynamic_array<core::string> names(kMemTempAlloc);
                         for (const WebHeaderList::Header& header : self->GetResponseHeaders())
                             names.push_back(header.name);
                         return names;
                     });

    BindInternalCall(WEB_REQUEST "SetUploadHandler",
                     [](Request self, Held<UploadHandler> handler) { return self->SetUploadHandler(handler); });
    BindInternalCall(WEB_REQUEST "SetDownloadHandler",
                     [](Request self, Held<DownloadHandler> handler) { return self->SetDownloadHandler(handler); });
    BindInternalCall(WEB_REQUEST "SetCertificateHandler", [](Request self, Held<CertificateHandler> handler)
                     { return self->SetCertificateHandler(handler); });

    // These last three take no request, so they work without one.
    BindInternalCall<&GetWebErrorString>(WEB_REQUEST "GetWebErrorString");
    BindInternalCall<&GetHTTPStatusString>(WEB_REQUEST "GetHTTPStatusString");
    BindInternalCall(WEB_REQUEST "ClearCookieCache", [](const core::string* domain, const core::string* path)
                     { CookieCache::Get().Clear(domain, path); });
}
