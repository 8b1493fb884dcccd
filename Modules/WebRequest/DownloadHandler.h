#pragma once

#include "Modules/WebRequest/WebError.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Threads/Mutex.h"

#include <atomic>

class WebHeaderList;

/// Takes what a web request brings, and makes something of it. Its request, its script object and whoever else uses it
/// have a reference each.
///
/// The request calls it in this order: OnStartDownload; OnReceiveContentLength, when the server tells the length;
/// OnReceiveHeaders, and OnReceiveData again and again; in the end OnContentReceived and CompleteContent, or OnAbort.
class DownloadHandler : public SharedObject
{
public:
    explicit DownloadHandler(MemLabelId label) : SharedObject(label) {}
    ~DownloadHandler() override;

    /// Once, by whoever makes it for a script object, which may go before it does.
    void BindScriptingObject(ScriptingObjectPtr object);
    ScriptingObjectPtr GetScriptingObject() const { return m_ScriptingObject.Resolve(); }

    // What follows runs on the thread that transfers.

    /// Returns how many bytes it has taken. Fewer than there are end the transfer.
    virtual size_t OnReceiveData(const uint8_t* data, size_t length) = 0;
    virtual void OnReceiveContentLength(uint64_t length) = 0;
    virtual void OnReceiveHeaders(const WebHeaderList& headers);
    /// Without this, the handler gets no data when the server answers with an error.
    virtual bool WantsErrorPages() const { return true; }

    // On the threads of the request's steps

    /// An error, or that there is nothing to transfer.
    virtual WebError OnStartDownload();
    /// How the server may compress what it sends, as "Accept-Encoding" has it. Empty: in any way.
    virtual const char* GetAcceptedEncoding() const { return ""; }
    /// The transfer has ended without an error.
    virtual void OnContentReceived() {}
    virtual void CompleteContent() = 0;
    virtual bool CompletesOnMainThread() const { return false; }
    /// While there is some, the request isn't complete.
    virtual bool HasPendingData() const { return false; }

    // Any thread

    virtual void OnAbort() { m_IsAborted = true; }
    virtual bool IsDone() const { return m_IsDone; }
    bool IsAborted() const { return m_IsAborted; }
    /// Whether the last answer has begun to come.
    bool HasReceivedData() const { return m_HasReceivedData; }
    bool IsContentLengthKnown() const { return m_IsContentLengthKnown; }
    /// The length that the headers tell.
    int64_t GetContentLength() const { return m_ContentLength; }
    uint64_t GetReceivedBytes() const { return m_ReceivedBytes; }
    core::string GetContentType() const;

    /// Between Lock and Unlock, the data neither grow nor move.
    virtual void Lock() const {}
    virtual void Unlock() const {}
    /// All that has come, null when the handler keeps none of it. It stays in its place as long as the handler lives.
    virtual const uint8_t* GetData() { return nullptr; }
    virtual uint64_t GetDataLength() const = 0;
    /// The length that the data will have, as far as it is known.
    virtual uint64_t GetCapacity() const = 0;
    virtual float GetProgress() const = 0;
    virtual WebError GetErrorCode() const { return kWebErrorNone; }
    virtual core::string GetErrorMessage() const { return {}; }
    /// The time in seconds.
    double GetEstimatedTimeRemaining() const;

protected:
    virtual void OnBindScriptingObject(ScriptingObjectPtr object) {}
    static float ComputeProgress(bool isDone, uint64_t length, uint64_t expectedLength);

    std::atomic<bool> m_IsDone{false};
    std::atomic<bool> m_IsAborted{false};
    std::atomic<uint64_t> m_ReceivedBytes{0};

private:
    ScriptingGCHandle m_ScriptingObject; // weak
    std::atomic<bool> m_HasReceivedData{false};
    std::atomic<bool> m_IsContentLengthKnown{false};
    std::atomic<int64_t> m_ContentLength{0};
    std::atomic<double> m_StartTime{0};
    mutable Mutex m_ContentTypeMutex;
    core::string m_ContentType{kMemWebRequest}; // guarded
};

/// Keeps everything in memory:
///
///     SharedObjectRef<QuarnWebRequest> request = ...;
///     request->SetDownloadHandler(buffer);
///     request->Begin();
///     ...
///     Use(buffer->GetData(), buffer->GetDataLength());
class DownloadHandlerBuffer : public DownloadHandler
{
public:
    explicit DownloadHandlerBuffer(MemLabelId label) : DownloadHandler(label), m_Data(label), m_OldData(label) {}

    size_t OnReceiveData(const uint8_t* data, size_t length) override;
    void OnReceiveContentLength(uint64_t length) override { m_ExpectedLength = length; }
    void CompleteContent() override { m_IsDone = true; }

    void Lock() const override { m_Mutex.Lock(); }
    void Unlock() const override { m_Mutex.Unlock(); }
    const uint8_t* GetData() override;
    uint64_t GetDataLength() const override;
    uint64_t GetCapacity() const override;
    float GetProgress() const override;

private:
    mutable Mutex m_Mutex; // guards the next three
    dynamic_array<uint8_t> m_Data;
    dynamic_array<dynamic_array<uint8_t>> m_OldData; // somebody may still read it
    bool m_IsInUse = false;                          // somebody has been given the present data
    std::atomic<uint64_t> m_ExpectedLength{0};
};
