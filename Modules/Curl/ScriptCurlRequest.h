#pragma once

#include "Modules/WebRequest/Transport/CurlMultiLoop.h"
#include "Runtime/Core/String.h"
#include "Runtime/GfxDevice/SharedObject.h"

#include <atomic>
#include <deque>

/// A loop in which scripts run as many exchanges of their own as they like.
struct ScriptCurlMulti
{
    CurlMultiLoop loop;
};

/// An http exchange that a script runs piece by piece. The script's thread asks how far it is, takes what has come, and
/// gives more to be sent; the loop's thread talks to the server, and waits for neither:
///
///     auto* request = ScriptCurlRequest::Create("GET", "http://127.0.0.1:8000/news.txt", option);
///     request->SetUp(option, headers, 0, ScriptCurlRequest::kCollectsBody);
///     request->Queue(multi);
///     while (request->GetStatus() < ScriptCurlRequest::kDone) ...
///
/// The script has a reference, and so has the loop until the exchange has ended.
class ScriptCurlRequest final : public SharedObject, public CurlTransfer
{
public:
    enum Status : uint32_t
    {
        kCreated,
        kQueued, ///< the loop has it
        kSendingBody,
        kReceivingHeaders,
        kReceivingBody,
        kDone,
        kFailed
    };
    enum Flags : uint32_t
    {
        kSendsBody = 1, ///< which comes through SendMoreBody
        kCollectsHeaders = 2,
        kCollectsBody = 4,
        kFollowsRedirects = 8
    };
    enum BodyMode : uint32_t
    {
        kCopied,
        kHandedOver, ///< memory under the label kMemNativeArray, which the request frees
        kLent        ///< the script keeps it until it is sent, or the request destroyed
    };

    /// Makes a request. `methodOption` is the option that sets the method, for SetUp.
    static ScriptCurlRequest* Create(const char* method, const char* url, uint32_t& methodOption);
    /// Releases the script's reference, and aborts the exchange if it still runs.
    void Destroy();
    static void AbortAll();

    void SetUp(uint32_t methodOption, curl_slist* headers, uint64_t bodyLength, uint32_t flags);
    void Queue(ScriptCurlMulti& multi);
    void Abort();

    /// Gives the next piece of the body. A length of 0 ends it.
    void SendMoreBody(const uint8_t* data, uint32_t length, uint32_t mode);
    /// Returns the oldest piece that has come, or null. The caller frees it, under the label kMemNativeArray.
    uint8_t* GetMoreBody(uint32_t& length);
    /// Returns a whole line, which stays until the request is destroyed, or null behind the last.
    const char* GetResponseHeader(uint32_t index, uint32_t& length);

    Status GetStatus() const { return m_Status; }
    uint32_t GetErrorCode() const { return m_ErrorCode; }
    uint32_t GetResponseCode() const { return m_ResponseCode; } ///< 0: none yet
    uint64_t GetDownloadedSize() const { return m_DownloadedSize; }
    uint64_t GetExpectedSize() const { return m_ExpectedSize; } ///< 0: unknown

    // For SharedObject and the loop
    ScriptCurlRequest();
    ~ScriptCurlRequest() override;
    CURL* GetHandle() const override { return m_Handle; }
    bool IsAborted() const override { return m_IsAborted; }
    void OnRound() override;
    void End(CURLcode result) override;

private:
    struct Piece
    {
        uint8_t* data;
        uint32_t length; ///< of what it holds
        uint32_t capacity;
        uint32_t sentLength = 0;
        bool isOwned = true;

        void Free() const;
    };

    void UpdateResponseCode();
    size_t OnBody(const uint8_t* data, size_t length);
    size_t OnHeader(const char* line, size_t length);
    size_t OnRead(uint8_t* buffer, size_t capacity);

    CURL* m_Handle;
    CurlMultiLoop* m_Loop = nullptr;
    std::atomic<Status> m_Status{kCreated};
    std::atomic<uint32_t> m_ErrorCode{0};
    std::atomic<bool> m_IsAborted{false};
    std::atomic<uint32_t> m_ResponseCode{0};
    std::atomic<uint64_t> m_ExpectedSize{0};
    std::atomic<uint64_t> m_DownloadedSize{0};
    uint64_t m_BodyLength = 0; ///< 0: unknown
    uint64_t m_SentSize = 0;
    bool m_SendsBody = false;
    bool m_WaitsForBody = false; ///< the loop's own: the transfer rests

    Mutex m_Mutex; // guards what follows
    std::deque<Piece> m_Received;
    std::deque<Piece> m_ToSend;
    std::deque<core::string> m_Headers; ///< a deque, since lines must not move
    size_t m_FirstHeader = 0;           ///< of the last answer
};
