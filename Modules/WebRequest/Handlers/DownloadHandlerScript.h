#pragma once

#include "Modules/WebRequest/DownloadHandler.h"
#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Mono/ScriptingTypes.h"
#include "Runtime/Threads/Semaphore.h"

/// Hands the bytes to a script, once a frame, as they come. A slow script slows the transfer down.
class DownloadHandlerScript : public DownloadHandler
{
public:
    /// Makes a handler, with a reference for the caller. The script gets its bytes in the given array. Without one, it
    /// gets a new array each time. A large array takes all bytes directly.
    static DownloadHandlerScript* Create(ScriptingObjectPtr object, ScriptingArrayPtr array);

    /// Returns true if the script will hear no more.
    bool UpdateOnMainThread();

    void OnReceiveContentLength(uint64_t length) override;
    void CompleteContent() override;
    bool CompletesOnMainThread() const override { return true; }
    void OnAbort() override;

    // The script has the bytes, and the handler keeps none.
    uint64_t GetDataLength() const override { return 0; }
    uint64_t GetCapacity() const override { return 0; }
    float GetProgress() const override;
    /// A script may refuse the last data when the transfer is already over.
    WebError GetErrorCode() const override { return IsAborted() ? kWebErrorWriteData : kWebErrorNone; }

protected:
    DownloadHandlerScript(MemLabelId label, ScriptingArrayPtr array);
    ~DownloadHandlerScript() override { m_Array.Release(); }

    /// Returns false if the script wants no more.
    virtual bool DeliverPendingData() = 0;
    bool GiveToScript(ScriptingArrayPtr array, uint64_t count);

    ScriptingArrayPtr GetArray() const { return reinterpret_cast<ScriptingArrayPtr>(m_Array.Resolve()); }
    void WaitForRoom() { m_Room.WaitForSignal(); }
    void TellRoom();

private:
    void OnBindScriptingObject(ScriptingObjectPtr object) override;

    ScriptingMethodPtr m_ReceiveData = nullptr;
    ScriptingMethodPtr m_ReceiveContentLengthHeader = nullptr;
    ScriptingMethodPtr m_CompleteContent = nullptr;
    ScriptingMethodPtr m_GetProgress = nullptr;
    ScriptingGCHandle m_Array;
    Semaphore m_Room; // at most one thread waits for it
    std::atomic<uint64_t> m_AnnouncedLength{0};
    std::atomic<bool> m_HasLengthToTell{false};
};
