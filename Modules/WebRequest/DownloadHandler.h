#pragma once

#include "Modules/WebRequest/WebError.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Threads/Mutex.h"

#include <atomic>

class WebHeaderList;

/// Takes what a web request brings, and makes something of it. Its request, its script object and all other users have
/// a reference each.
///
/// The request calls it in this order: OnStartDownload; OnReceiveContentLength, when the server tells the length;
/// OnReceiveHeaders, and OnReceiveData again and again; in the end OnContentReceived and CompleteContent, or OnAbort.
class DownloadHandler : public SharedObject
{
public:
    explicit DownloadHandler(MemLabelId label) : SharedObject(label) {}
    ~DownloadHandler() override;

    /// Call this once if the handler is made for a script object. The object may be gone before the handler.
    void BindScriptingObject(ScriptingObjectPtr object);
    ScriptingObjectPtr GetScriptingObject() const { return m_ScriptingObject.Resolve(); }

    // These are called on the thread that transfers.

    /// Takes data, and returns how many bytes it has taken. If it takes fewer than there are, the transfer ends.
    virtual size_t OnReceiveData(const uint8_t* data, size_t length) = 0;
    virtual void OnReceiveContentLength(uint64_t length) = 0;
    virtual void OnReceiveHeaders(const WebHeaderList& headers);
    /// Returns whether the handler gets the data if the server answers with an error.
    virtual bool WantsErrorPages() const { return true; }

    // These are called on the threads of the request's steps.

    /// Returns an error, or that there is nothing to transfer.
    virtual WebError OnStartDownload();
    /// Returns how the server may compress its data, as "Accept-Encoding" has it. An empty string allows everything.
    virtual const char* GetAcceptedEncoding() const { return ""; }
    /// Called when the transfer has ended without an error.
    virtual void OnContentReceived() {}
    virtual void CompleteContent() = 0;
    virtual bool CompletesOnMainThread() const { return false; }
    /// Returns whether the handler still has data to work on. The request isn't complete before that.
    virtual bool HasPendingData() const { return false; }

    // Any thread may call these.

    virtual void OnAbort() { m_IsAborted = true; }
    virtual bool IsDone() const { return m_IsDone; }
    bool IsAborted() const { return m_IsAborted; }
    /// Returns whether data of the last answer have begun to come.
    bool HasReceivedData() const { return m_HasReceivedData; }
    bool IsContentLengthKnown() const { return m_IsContentLengthKnown; }
    /// Returns the length that the headers tell.
    int64_t GetContentLength() const { return m_ContentLength; }
    uint64_t GetReceivedBytes() const { return m_ReceivedBytes; }
    core::string GetContentType() const;

    /// Between Lock and Unlock, the data neither grow nor move.
    virtual void Lock() const {}
    virtual void Unlock() const {}
    /// Returns all data that have come, or null if the handler keeps none. They stay in their place as long as the
    /// handler lives.
    virtual const uint8_t* GetData() { return nullptr; }
    virtual uint64_t GetDataLength() const = 0;
    /// Returns the length that the data will have, as far as it is known.
    virtual uint64_t GetCapacity() const = 0;
    virtual float GetProgress() const = 0;
    virtual WebError GetErrorCode() const { return kWebErrorNone; }
    virtual core::string GetErrorMessage() const { return {}; }
    /// Returns the time in seconds.
    double GetEstimatedTimeRemaining() const;

protected:
    virtual void OnBindScriptingObject(ScriptingObjectPtr object) {}
    static float ComputeProgress(bool isDone, uint64_t length, uint64_t expectedLength);

    std::atomic<bool> m_IsDone{false};
    std::atomic<bool> m_IsAborted{false};
    std::atomic<uint64_t> m_ReceivedBytes{0};

private:
    ScriptingGCHandle m_ScriptingObject; // a weak handle
    std::atomic<bool> m_HasReceivedData{false};
    std::atomic<bool> m_IsContentLengthKnown{false};
    std::atomic<int64_t> m_ContentLength{0};
    std::atomic<double> m_StartTime{0};
    mutable Mutex m_ContentTypeMutex;
    core::string m_ContentType{kMemWebRequest}; // guarded by the mutex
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
    dynamic_array<dynamic_array<uint8_t>> m_OldData; // older data, which somebody may still read
    bool m_IsInUse = false;                          // somebody has been given the present data
    std::atomic<uint64_t> m_ExpectedLength{0};
};
