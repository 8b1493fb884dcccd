/*
 * Answers requests for files of this machine, reading them piece by piece on the calling thread.
 * DoRequest relies on an address that IsLocalFileURL has accepted, and cuts the scheme off without
 * another look. A file that can't be opened appears as status 404, so that it resembles an answer
 * from a server.
 */
#include "Modules/WebRequest/Transport/TransportFile.h"

#include "Modules/WebRequest/DownloadHandler.h"
#include "Modules/WebRequest/QuarnWebRequest.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Files/File.h"

#include <algorithm>

static constexpr core::string_ref kScheme = "file://";

/// Takes the name of this machine off the beginning.
static bool SkipLocalHost(core::string_ref& text)
{
    for (const core::string_ref host : {"localhost", "127.0.0.1"})
        if (core::BeginsWithCaseInsensitive(text, host))
        {
            text.remove_prefix(host.size());
            return true;
        }
    return false;
}

bool IsLocalFileURL(core::string_ref url)
{
    if (!core::BeginsWithCaseInsensitive(url, kScheme))
        return false;
    url.remove_prefix(kScheme.size());
    return SkipLocalHost(url) || (url.starts_with("/") && !url.starts_with("//"));
}

WebError TransportFile::DoRequest(const TransportRequest& hop)
{
    constexpr uint64_t kPieceSize = 32768;
    if (m_IsAborted)
        return kWebErrorAborted;
    if (hop.method != QuarnWebRequest::kGet)
        return kWebErrorInvalidMethod;

    core::string_ref path = core::string_ref(hop.url).substr(kScheme.size());
    SkipLocalHost(path);
    File file;
    m_Status = file.Open(path, kFileModeRead) ? 200 : 404;
    if (m_Status == 404)
        return kWebErrorHTTP;

    DownloadHandler* const handler = hop.downloadHandler;
    uint64_t left = file.GetSize();
    if (handler)
        handler->OnReceiveContentLength(left);
    uint8_t piece[kPieceSize];
    // The size was fixed at the start: a file that grows is cut there, and one that shrinks ends
    // in a read error. 70000 bytes come as 32768, 32768 and 4464.
    while (left > 0)
    {
        uint64_t size = 0;
        if (!file.Read(std::min(left, kPieceSize), piece, size) || size == 0)
            return kWebErrorReadData;
        left -= size;
        if (m_IsAborted || (handler && handler->OnReceiveData(piece, size) < size))
            return kWebErrorAborted;
    }
    return kWebErrorNone;
}
