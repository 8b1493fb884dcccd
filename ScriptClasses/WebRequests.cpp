#include "ScriptClasses/WebRequests.h"

#include "Host/UnescapeURL.h"

#include <algorithm>

namespace QuarnEngine
{

Array<uint8_t>* DownloadHandler::GetData()
{
    int32_t length = 0;
    const auto* const bytes =
        CallEngine<"QuarnEngine.Networking.DownloadHandler::InternalGetByteArray", const uint8_t*>(this, &length);
    if (!bytes) // a file has them
        return Array<uint8_t>::New(0);
    Array<uint8_t>* const copy = Array<uint8_t>::New(uintptr_t(length));
    std::copy_n(bytes, length, copy->begin());
    return copy;
}

std::string DownloadHandler::GetText()
{
    Array<uint8_t>* const data = GetData();
    return {data->begin(), data->end()};
}

void QuarnWebRequest::Check(uint32_t error)
{
    if (error != 0)
        Throw<System::InvalidOperationException>(
            CallEngine<"QuarnEngine.Networking.QuarnWebRequest::GetWebErrorString", std::string>(error));
}

QuarnWebRequest* QuarnWebRequest::MakeUpload(Method method, std::string_view url, std::string_view text,
                                             std::string_view type)
{
    Array<uint8_t>* const data = Array<uint8_t>::New(text.size());
    std::copy(text.begin(), text.end(), data->begin());
    auto* const handler = New<UploadHandlerRaw>(data);
    handler->SetContentType(type);
    auto* const request = New<QuarnWebRequest>(url, method, New<DownloadHandlerBuffer>());
    request->SetUploadHandler(handler);
    return request;
}

std::string QuarnWebRequest::GetError()
{
    const Result result = GetResult();
    if (result == kSuccess) // even if it was aborted afterwards
        return {};
    if (result == kProtocolError)
        return "HTTP/1.1 " + std::to_string(GetResponseCode()) + " " +
               CallEngine<"QuarnEngine.Networking.QuarnWebRequest::GetHTTPStatusString", std::string>(
                   GetResponseCode());
    return CallEngine<"QuarnEngine.Networking.QuarnWebRequest::GetWebErrorString", std::string>(
        CallEngine<"QuarnEngine.Networking.QuarnWebRequest::GetError", uint32_t>(this));
}

// --- Addresses ---

/// People write "fog of war.png" and names in their own letters, where addresses have "%20" and the like.
static std::string EscapeURL(std::string_view url)
{
    std::string escaped;
    for (const char c : url)
    {
        if (uint8_t(c) > ' ' && uint8_t(c) < 0x7F)
        {
            escaped += c;
            continue;
        }
        constexpr char kDigits[] = "0123456789ABCDEF";
        escaped += {'%', kDigits[uint8_t(c) / 16], kDigits[uint8_t(c) % 16]};
    }
    return escaped;
}

/// Adds the path "/" to an address that names a server alone, as in "http://localhost:8000".
static std::string AddMissingPath(std::string url)
{
    const size_t scheme = url.find("://");
    if (scheme == std::string::npos)
        return url;
    const size_t server = scheme + 3;
    const size_t serverEnd = std::min(url.find_first_of("/?#", server), url.size());
    if (serverEnd > server && (serverEnd == url.size() || url[serverEnd] != '/'))
        url.insert(serverEnd, 1, '/');
    return url;
}

void QuarnWebRequest::SetURL(std::string_view url)
{
    constexpr char kSpaces[] = " \t\r\n"; // left over from the file or field that the address comes from
    url.remove_prefix(std::min(url.find_first_not_of(kSpaces), url.size()));
    url = url.substr(0, url.find_last_not_of(kSpaces) + 1);
    const bool isFile = url.starts_with("file://"); // the player opens it by its name as it is
    const std::string address = isFile ? Host::UnescapeURL(url) : AddMissingPath(EscapeURL(url));
    Check(CallEngine<"QuarnEngine.Networking.QuarnWebRequest::SetUrl", uint32_t>(this, address));
}

/// "a/./b/../c" is "a/c".
static std::string RemoveDots(std::string_view path)
{
    std::string clean;
    while (!path.empty())
    {
        const size_t length = std::min(path.find('/', 1), path.size());
        const std::string_view segment = path.substr(0, length);
        path.remove_prefix(length);
        const bool isUp = segment == "/..";
        if (isUp)
            clean.resize(std::min(clean.rfind('/'), clean.size()));
        if (!isUp && segment != "/.")
            clean += segment;
        else if (path.empty())
            clean += '/';
    }
    return clean;
}

/// The address to which a server redirects a request: another server, or a place beside the old one.
static std::string RedirectTo(std::string from, std::string location)
{
    constexpr auto kNone = std::string::npos;
    location = EscapeURL(location);
    const size_t scheme = location.find(':');
    if (scheme != kNone && scheme < location.find_first_of("/?#"))
        return AddMissingPath(location);
    const size_t host = from.find("://");
    if (host == kNone)
        return location;
    if (location.starts_with("//"))
        return from.substr(0, host + 1) + location;

    const size_t path = std::min(from.find_first_of("/?#", host + 3), from.size());
    const size_t pathEnd = std::min(from.find_first_of("?#", path), from.size());
    const std::string server = from.substr(0, path);
    const std::string oldPath = from.substr(path, pathEnd - path);
    if (location.empty() || location[0] == '?' || location[0] == '#')
        return server + oldPath + location;
    const size_t queryStart = std::min(location.find_first_of("?#"), location.size());
    std::string newPath = location.substr(0, queryStart);
    if (newPath[0] != '/')
        newPath = "/" + (oldPath.empty() ? "" : oldPath.substr(1, oldPath.rfind('/'))) + newPath;
    return server + RemoveDots(newPath) + location.substr(queryStart);
}

static constexpr char kAssembly[] = "QuarnEngine.QuarnWebRequestModule.dll";
#define NETWORKING "QuarnEngine.Networking."

static const auto s_DownloadHandler = Class<DownloadHandler>(NETWORKING "DownloadHandler", kAssembly);
static const auto s_DownloadHandlerBuffer =
    Class<DownloadHandlerBuffer, DownloadHandler>(NETWORKING "DownloadHandlerBuffer", kAssembly);
static const auto s_DownloadHandlerFile =
    Class<DownloadHandlerFile, DownloadHandler>(NETWORKING "DownloadHandlerFile", kAssembly);
static const auto s_DownloadHandlerScript =
    Class<DownloadHandlerScript, DownloadHandler>(NETWORKING "DownloadHandlerScript", kAssembly)
        .Method("ReceiveData", &DownloadHandlerScript::ReceiveData)
        .Method("ReceiveContentLengthHeader", &DownloadHandlerScript::ReceiveContentLengthHeader)
        .Method("CompleteContent", &DownloadHandlerScript::CompleteContent)
        .Method("GetProgress", &DownloadHandlerScript::GetProgress);
static const auto s_DownloadHandlerAssetBundle = Class<DownloadHandlerAssetBundle, DownloadHandler>(
    NETWORKING "DownloadHandlerAssetBundle", "QuarnEngine.QuarnWebRequestAssetBundleModule.dll");
static const auto s_DownloadHandlerAudioClip = Class<DownloadHandlerAudioClip, DownloadHandler>(
    NETWORKING "DownloadHandlerAudioClip", "QuarnEngine.QuarnWebRequestAudioModule.dll");
static const auto s_DownloadHandlerTexture = Class<DownloadHandlerTexture, DownloadHandler>(
    NETWORKING "DownloadHandlerTexture", "QuarnEngine.QuarnWebRequestTextureModule.dll");
static const auto s_UploadHandler = Class<UploadHandler>(NETWORKING "UploadHandler", kAssembly);
static const auto s_UploadHandlerRaw = Class<UploadHandlerRaw, UploadHandler>(NETWORKING "UploadHandlerRaw", kAssembly);
static const auto s_UploadHandlerFile =
    Class<UploadHandlerFile, UploadHandler>(NETWORKING "UploadHandlerFile", kAssembly);
static const auto s_CertificateHandler =
    Class<CertificateHandler>(NETWORKING "CertificateHandler", kAssembly)
        .Method("ValidateCertificateNative", &CertificateHandler::ValidateCertificate);
static const auto s_QuarnWebRequest = Class<QuarnWebRequest>(NETWORKING "QuarnWebRequest", kAssembly);
static const auto s_QuarnWebRequestAsyncOperation =
    Class<QuarnWebRequestAsyncOperation, AsyncOperation>(NETWORKING "QuarnWebRequestAsyncOperation", kAssembly)
        .ConstructedAtBirth();
static const auto s_WebRequestUtils =
    Class<void>("QuarnEngineInternal.WebRequestUtils", kAssembly).StaticMethod("RedirectTo", &RedirectTo);

} // namespace QuarnEngine
