#pragma once

#include "ScriptClasses/AssetBundle.h"
#include "ScriptClasses/Audio.h"
#include "ScriptClasses/Textures.h"

namespace QuarnEngine
{

/// The base of the classes below. Each holds something of the player, until it is disposed of or collected.
template <CallName kRelease>
struct WebObject : System::Object
{
    ~WebObject() noexcept(false) { Dispose(); }

    void Dispose()
    {
        if (m_Ptr)
            CallEngine<kRelease>(this);
        m_Ptr = nullptr;
    }

protected:
    void* m_Ptr;
};

/// Takes what a web request brings.
struct DownloadHandler : WebObject<"QuarnEngine.Networking.DownloadHandler::Release">
{
    bool IsDone() { return CallEngine<"QuarnEngine.Networking.DownloadHandler::IsDone", bool>(this); }
    std::string GetError()
    {
        return CallEngine<"QuarnEngine.Networking.DownloadHandler::GetErrorMsg", std::string>(this);
    }
    std::string GetContentType()
    {
        return CallEngine<"QuarnEngine.Networking.DownloadHandler::GetContentType", std::string>(this);
    }

    /// Returns a copy of all that has come, as far as the handler keeps it.
    Array<uint8_t>* GetData();
    std::string GetText();
};

/// Keeps everything in memory.
struct DownloadHandlerBuffer : DownloadHandler
{
    DownloadHandlerBuffer() { m_Ptr = CallEngine<"QuarnEngine.Networking.DownloadHandlerBuffer::Create", void*>(this); }
};

/// Writes everything into a file.
struct DownloadHandlerFile : DownloadHandler
{
    explicit DownloadHandlerFile(std::string_view path, bool append = false)
    {
        m_Ptr = CallEngine<"QuarnEngine.Networking.DownloadHandlerFile::Create", void*>(this, path, append);
    }

    bool RemovesFileOnAbort()
    {
        return CallEngine<"QuarnEngine.Networking.DownloadHandlerFile::get_removeFileOnAbort", bool>(this);
    }
    void SetRemovesFileOnAbort(bool remove)
    {
        CallEngine<"QuarnEngine.Networking.DownloadHandlerFile::set_removeFileOnAbort">(this, remove);
    }
};

/// Gives the bytes to a class of the game, as they come:
///
///     struct Counter : DownloadHandlerScript
///     {
///         bool ReceiveData(Array<uint8_t>* data, int32_t length) override { count += length; return true; }
///         int32_t count = 0;
///     };
///     static const auto s_Counter = Class<Counter, DownloadHandlerScript>("Game.Counter");
struct DownloadHandlerScript : DownloadHandler
{
    /// If there is an array, the bytes always come in it.
    explicit DownloadHandlerScript(Array<uint8_t>* array = nullptr)
    {
        m_Ptr = array
                    ? CallEngine<"QuarnEngine.Networking.DownloadHandlerScript::CreatePreallocated", void*>(this, array)
                    : CallEngine<"QuarnEngine.Networking.DownloadHandlerScript::Create", void*>(this);
    }

    // Once a frame, on the main thread

    /// Called with the bytes that have come. Returning false ends the download.
    virtual bool ReceiveData(Array<uint8_t>* data, int32_t length) { return true; }
    virtual void ReceiveContentLengthHeader(uint64_t length) {}
    virtual void CompleteContent() {}
    virtual float GetProgress() { return 0; }
};

/// Makes an asset bundle of what comes.
#define CALL "QuarnEngine.Networking.DownloadHandlerAssetBundle::"
struct DownloadHandlerAssetBundle : DownloadHandler
{
    /// A checksum of 0 is not compared.
    explicit DownloadHandlerAssetBundle(std::string_view url, uint32_t crc = 0)
    {
        m_Ptr = CallEngine<CALL "Create", void*>(this, url, crc);
    }
    /// Keeps the bundle on the disk under its name and version, and transfers it only if it isn't there.
    DownloadHandlerAssetBundle(std::string_view url, std::string_view name, const Hash128& version, uint32_t crc = 0)
    {
        m_Ptr = CallEngine<CALL "CreateCached_Injected", void*>(this, url, name, version, crc);
    }

    /// Returns null if the bundle can't be loaded.
    AssetBundle* GetAssetBundle() { return CallEngine<CALL "get_assetBundle", AssetBundle*>(this); }
    /// Call this before the request is sent.
    void SetLoadsAutomatically(bool load) { CallEngine<CALL "set_autoLoadAssetBundle">(this, load); }
    bool IsDownloadComplete() { return CallEngine<CALL "get_isDownloadComplete", bool>(this); }
};
#undef CALL

/// Makes a sound of what comes.
#define CALL "QuarnEngine.Networking.DownloadHandlerAudioClip::"
struct DownloadHandlerAudioClip : DownloadHandler
{
    /// The ending of the address tells the type of the sound.
    explicit DownloadHandlerAudioClip(std::string_view url) { m_Ptr = CallEngine<CALL "Create", void*>(this, url, 0); }

    /// Call this once the request has been sent.
    AudioClip* GetAudioClip() { return CallEngine<CALL "get_audioClip", AudioClip*>(this); }
    /// Sets whether the clip can play while it still comes.
    void SetStreamsAudio(bool streams) { CallEngine<CALL "set_streamAudio">(this, streams); }
};
#undef CALL

/// Makes a texture of a PNG or JPG file that comes.
struct DownloadHandlerTexture : DownloadHandler
{
    explicit DownloadHandlerTexture(bool isReadable = true)
    {
        m_Ptr = CallEngine<"QuarnEngine.Networking.DownloadHandlerTexture::Create", void*>(this, isReadable);
    }

    /// Call this once the request is done. Returns null if the file is damaged.
    Texture2D* GetTexture()
    {
        return CallEngine<"QuarnEngine.Networking.DownloadHandlerTexture::InternalGetTextureNative", Texture2D*>(this);
    }
};

/// Gives what a web request sends.
struct UploadHandler : WebObject<"QuarnEngine.Networking.UploadHandler::Release">
{
    std::string GetContentType()
    {
        return CallEngine<"QuarnEngine.Networking.UploadHandler::InternalGetContentType", std::string>(this);
    }
    /// Call this before the request is sent.
    void SetContentType(std::string_view type)
    {
        CallEngine<"QuarnEngine.Networking.UploadHandler::InternalSetContentType">(this, type);
    }
    float GetProgress() { return CallEngine<"QuarnEngine.Networking.UploadHandler::InternalGetProgress", float>(this); }
};

/// Sends bytes from memory.
struct UploadHandlerRaw : UploadHandler
{
    explicit UploadHandlerRaw(Array<uint8_t>* data) : m_Data(data)
    {
        m_Ptr = CallEngine<"QuarnEngine.Networking.UploadHandlerRaw::Create", void*>(this, data->begin(),
                                                                                     int32_t(data->Length()));
    }

private:
    Array<uint8_t>* m_Data; // the player reads it
};

/// Sends a file.
struct UploadHandlerFile : UploadHandler
{
    explicit UploadHandlerFile(std::string_view path)
    {
        m_Ptr = CallEngine<"QuarnEngine.Networking.UploadHandlerFile::Create", void*>(this, path);
    }
};

/// Decides whether a request may speak to a server, whatever the player thinks of it:
///
///     struct OurServer : CertificateHandler
///     {
///         bool ValidateCertificate(Array<uint8_t>* certificate) override { return IsOurs(certificate); }
///     };
///     static const auto s_OurServer = Class<OurServer, CertificateHandler>("Game.OurServer");
struct CertificateHandler : WebObject<"QuarnEngine.Networking.CertificateHandler::Release">
{
    CertificateHandler() { m_Ptr = CallEngine<"QuarnEngine.Networking.CertificateHandler::Create", void*>(this); }

    /// Called on another thread. The certificate has the form DER.
    virtual bool ValidateCertificate(Array<uint8_t>* certificate) { return false; }
};

struct QuarnWebRequestAsyncOperation : AsyncOperation
{
    QuarnWebRequestAsyncOperation() {}
};

/// Speaks with a server, once:
///
///     auto* request = QuarnWebRequest::Get("http://127.0.0.1:8000/news.txt");
///     co_yield request->Send();
///     if (request->GetResult() == QuarnWebRequest::kSuccess)
///         Debug::Log(request->GetDownloadHandler()->GetText());
///
/// Without TLS, games speak with their own machine alone. With others they do if the program that writes the data sets
/// `data.Manager("PlayerSettings")["insecureHttpOption"] = 2`.
#define CALL "QuarnEngine.Networking.QuarnWebRequest::"
struct QuarnWebRequest : WebObject<"QuarnEngine.Networking.QuarnWebRequest::Release">
{
    enum Method : uint32_t
    {
        kGet,
        kPost,
        kPut,
        kHead
    };
    enum Result : uint32_t
    {
        kInProgress,
        kSuccess,
        kConnectionError,
        kProtocolError, ///< the server has answered, with a status of 400 or above
        kDataProcessingError
    };

    explicit QuarnWebRequest(std::string_view url, Method method = kGet, DownloadHandler* download = nullptr)
    {
        m_Ptr = CallEngine<CALL "Create", void*>();
        SetURL(url);
        SetMethod(method);
        SetDownloadHandler(download);
    }
    /// Fetches an address into memory.
    static QuarnWebRequest* Get(std::string_view url)
    {
        return New<QuarnWebRequest>(url, kGet, New<DownloadHandlerBuffer>());
    }
    static QuarnWebRequest* Post(std::string_view url, std::string_view text, std::string_view type)
    {
        return MakeUpload(kPost, url, text, type);
    }
    static QuarnWebRequest* Put(std::string_view url, std::string_view text) { return MakeUpload(kPut, url, text, ""); }

    /// Sends the request. Returns null if it has been aborted already.
    QuarnWebRequestAsyncOperation* Send()
    {
        return CallEngine<CALL "BeginWebRequest", QuarnWebRequestAsyncOperation*>(this);
    }
    void Abort() { CallEngine<CALL "Abort">(this); }
    /// Gives up what still comes, and the handler, too. A request that is only forgotten goes on.
    void Dispose()
    {
        if (m_Ptr && GetResult() == kInProgress)
        {
            Abort();
            if (m_DownloadHandler)
                m_DownloadHandler->Dispose(); // or a bundle that is being loaded would stay until it is collected
        }
        WebObject::Dispose();
    }

    // Call these before the request is sent. Afterwards, and for what can't be sent, they throw.
    /// Spaces and the letters of all languages are fine.
    void SetURL(std::string_view url);
    void SetMethod(Method method) { Check(CallEngine<CALL "SetMethod", uint32_t>(this, method)); }
    void SetCustomMethod(std::string_view method) { Check(CallEngine<CALL "SetCustomMethod", uint32_t>(this, method)); }
    void SetRequestHeader(std::string_view name, std::string_view value)
    {
        Check(CallEngine<CALL "InternalSetRequestHeader", uint32_t>(this, name, value));
    }
    void SetTimeout(int32_t seconds) { Check(CallEngine<CALL "SetTimeoutMsec", uint32_t>(this, seconds * 1000)); }
    void SetDownloadHandler(DownloadHandler* handler)
    {
        Check(CallEngine<CALL "SetDownloadHandler", uint32_t>(this, handler));
        m_DownloadHandler = handler;
    }
    void SetUploadHandler(UploadHandler* handler)
    {
        Check(CallEngine<CALL "SetUploadHandler", uint32_t>(this, handler));
        m_UploadHandler = handler;
    }
    void SetCertificateHandler(CertificateHandler* handler)
    {
        Check(CallEngine<CALL "SetCertificateHandler", uint32_t>(this, handler));
        m_CertificateHandler = handler;
    }
    /// Sets whether errors of the request are left out of the log.
    void SetSuppressesErrors(bool suppress)
    {
        Check(CallEngine<CALL "SetSuppressErrorsToConsole", uint32_t>(this, suppress));
    }
    /// Sends the data in pieces, without telling their length before.
    void SetChunked(bool chunked) { Check(CallEngine<CALL "SetChunked", uint32_t>(this, chunked)); }
    /// With -1, there may be any number of redirects.
    void SetRedirectLimit(int32_t limit) { CallEngine<CALL "SetRedirectLimitFromScripting">(this, limit); }

    DownloadHandler* GetDownloadHandler() { return m_DownloadHandler; }
    std::string GetURL() { return CallEngine<CALL "GetUrl", std::string>(this); }
    Result GetResult() { return CallEngine<CALL "get_result", Result>(this); }
    /// Returns an empty text if there is no error. Servers are quoted: "HTTP/1.1 404 Not Found".
    std::string GetError();
    int64_t GetResponseCode() { return CallEngine<CALL "get_responseCode", int64_t>(this); }
    /// Returns an empty text if there is no such header.
    std::string GetResponseHeader(std::string_view name)
    {
        return CallEngine<CALL "GetResponseHeader", std::string>(this, name);
    }
    float GetDownloadProgress() { return CallEngine<CALL "GetDownloadProgress", float>(this); }
    float GetUploadProgress() { return CallEngine<CALL "GetUploadProgress", float>(this); }
    uint64_t GetUploadedBytes() { return CallEngine<CALL "get_uploadedBytes", uint64_t>(this); }
    uint64_t GetDownloadedBytes() { return CallEngine<CALL "get_downloadedBytes", uint64_t>(this); }

    /// Removes all cookies that requests have kept.
    static void ClearCookieCache()
    {
        CallEngine<CALL "ClearCookieCache">(static_cast<String*>(nullptr), static_cast<String*>(nullptr));
    }

private:
    static void Check(uint32_t error);
    static QuarnWebRequest* MakeUpload(Method method, std::string_view url, std::string_view text,
                                       std::string_view type);

    DownloadHandler* m_DownloadHandler;
    UploadHandler* m_UploadHandler;
    CertificateHandler* m_CertificateHandler;
};
#undef CALL

} // namespace QuarnEngine
