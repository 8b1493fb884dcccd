/*
 * Starts a request that downloads into memory, and wraps both in a stream for the caller.
 */
#include "Modules/WebRequest/Download.h"

#include "Modules/WebRequest/DownloadStream.h"
#include "Modules/WebRequest/QuarnWebRequest.h"
#include "Runtime/Logging/LogEntry.h"

IWWWStream* StartDownload(const core::string& address)
{
    QuarnWebRequest* const request = QuarnWebRequest::Create();
    auto* const buffer = NewWithLabel<DownloadHandlerBuffer>(kMemWebRequest, kMemWebRequest);
    request->SetURL(address);
    request->SetDownloadHandler(buffer);
    IWWWStream* stream = nullptr;
    if (const WebError error = request->Begin())
        LogError("Cannot download %s: %s", address.c_str(), GetWebErrorString(error));
    else
        stream = NewWithLabel<DownloadStream>(kMemWebRequest, *buffer, request);
    // The stream holds its own references to both, so only the creator's are dropped here. If
    // Begin has failed, no stream holds any.
    buffer->Release();
    request->Release();
    return stream;
}
