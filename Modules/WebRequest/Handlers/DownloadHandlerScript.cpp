/*
 * Hands downloaded bytes to a script's methods on the main thread, though they arrive on the
 * thread that transfers. That thread stores them in OnReceiveData and waits when there is no room;
 * UpdateOnMainThread delivers them through DeliverPendingData and signals room again. Bytes are
 * kept either in rings, from which they are copied into an array for the script, or directly in a
 * large array that the script has supplied. An abort from either side sets a flag and wakes the
 * waiting thread, which then ends the transfer by taking nothing.
 */
#include "Modules/WebRequest/Handlers/DownloadHandlerScript.h"

#include "Modules/WebRequest/WebRequestManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Threads/ChainedRingBuffer.h"

#include <algorithm>
#include <cstring>

static constexpr size_t kLargestRing = 1 << 20;

DownloadHandlerScript::DownloadHandlerScript(MemLabelId label, ScriptingArrayPtr array) : DownloadHandler(label)
{
    // The strong handle keeps the array from being collected while the handler uses it. The script
    // object itself is held only weakly.
    if (array)
        m_Array.AcquireStrong(reinterpret_cast<ScriptingObjectPtr>(array));
}

void DownloadHandlerScript::OnBindScriptingObject(ScriptingObjectPtr object)
{
    if (!object)
    {
        LogWarning("DownloadHandlerScript::OnBindScriptingObject - bound to NULL scripting object");
        OnAbort();
        return;
    }
    const ScriptingClassPtr scriptClass = scripting_object_get_class(object);
    m_ReceiveData = FindScriptingMethodByName(scriptClass, "ReceiveData");
    m_ReceiveContentLengthHeader = FindScriptingMethodByName(scriptClass, "ReceiveContentLengthHeader");
    m_CompleteContent = FindScriptingMethodByName(scriptClass, "CompleteContent");
    m_GetProgress = FindScriptingMethodByName(scriptClass, "GetProgress");
    // This comes last, when the methods have been looked up, so an update can't find them unset.
    WebRequestManager::Get().AddHandler(*this);
}

void DownloadHandlerScript::OnReceiveContentLength(uint64_t length)
{
    // The length is stored before the flag, so the main thread, once it sees the flag, reads the
    // right length.
    m_AnnouncedLength = length;
    m_HasLengthToTell = true;
}

bool DownloadHandlerScript::UpdateOnMainThread()
{
    if (IsAborted() || IsDone())
        return true;
    const ScriptingObjectPtr object = GetScriptingObject();
    bool wantsMore = object != nullptr;
    // The exchange clears the flag as it reads it, so an announced length is told once, even if
    // the script has no method for it.
    if (wantsMore && m_HasLengthToTell.exchange(false) && m_ReceiveContentLengthHeader)
    {
        ScriptingInvocation invocation(object, m_ReceiveContentLengthHeader);
        invocation.AddUInt64(m_AnnouncedLength);
        ScriptingExceptionPtr exception = nullptr;
        invocation.Invoke(&exception);
        wantsMore = !exception;
    }
    if (wantsMore && HasPendingData())
        wantsMore = DeliverPendingData();
    // A script that is gone, has thrown or wants no more ends the download. The result is true
    // when the handler needs no further updates.
    if (!wantsMore)
        OnAbort();
    return !wantsMore;
}

bool DownloadHandlerScript::GiveToScript(ScriptingArrayPtr array, uint64_t count)
{
    bool wantsMore = true;
    if (const ScriptingObjectPtr object = GetScriptingObject(); object && m_ReceiveData)
    {
        ScriptingInvocation invocation(object, m_ReceiveData);
        invocation.AddArray(array);
        invocation.AddInt(int32_t(count));
        ScriptingExceptionPtr exception = nullptr;
        wantsMore = invocation.InvokeBoolean(&exception) && !exception;
    }
    // The bytes count as received even if the script has no ReceiveData or has refused them.
    m_ReceivedBytes += count;
    return wantsMore;
}

void DownloadHandlerScript::CompleteContent()
{
    if (IsAborted())
        return;
    if (const ScriptingObjectPtr object = GetScriptingObject(); object && m_CompleteContent)
        ScriptingInvocation(object, m_CompleteContent).Invoke();
    // This is set after the script's method has run, so whoever sees that the handler is done
    // finds the script's work done too.
    m_IsDone = true;
}

float DownloadHandlerScript::GetProgress() const
{
    const ScriptingObjectPtr object = GetScriptingObject();
    if (!object || !m_GetProgress)
        return 0;
    ScriptingExceptionPtr exception = nullptr;
    const ScriptingObjectPtr progress = ScriptingInvocation(object, m_GetProgress).Invoke(&exception);
    return progress && !exception ? std::clamp(GetScriptingObjectData<float>(progress), 0.0F, 1.0F) : 0;
}

void DownloadHandlerScript::OnAbort()
{
    // The flag has to be set before the signal. Otherwise the woken thread could find neither room
    // nor an abort, and wait again.
    DownloadHandler::OnAbort();
    TellRoom();
}

void DownloadHandlerScript::TellRoom()
{
    // At most one signal is thus left over, however many deliveries pass without a waiter. A
    // waiter that wakes for an old signal does no harm, as it looks for room again.
    m_Room.TryWaitForSignal(); // takes back the last signal, if nobody has waited for it
    m_Room.Signal();
}

namespace
{
/// Keeps the bytes that the script hasn't got yet in rings.
class RingHandler final : public DownloadHandlerScript
{
public:
    RingHandler(MemLabelId label, ScriptingArrayPtr array)
        : DownloadHandlerScript(label, array), m_Ring(64 * 1024, kLargestRing, label)
    {
    }

    size_t OnReceiveData(const uint8_t* data, size_t length) override
    {
        for (size_t done = 0; done < length;)
        {
            if (IsAborted())
                return 0;
            size_t size = length - done;
            // The size goes in as what is wanted and comes back as what fits in one piece, so a
            // block of data may take several rounds. A size of 0 means that the rings are full.
            uint8_t* const space = m_Ring.GetWritePtr(size);
            if (size == 0)
            {
                WaitForRoom();
                continue;
            }
            std::memcpy(space, data + done, size);
            m_Ring.CommitWrite(size);
            // Raised only after the commit, so the main thread never counts bytes that it can't
            // read yet.
            m_PendingSize += size;
            done += size;
        }
        return length;
    }

    bool HasPendingData() const override { return !IsAborted() && m_PendingSize > 0; }

private:
    bool DeliverPendingData() override
    {
        while (uint64_t count = m_PendingSize)
        {
            // The script's array limits each delivery: 5000 pending bytes with an array of 2048
            // arrive as 2048, 2048 and 904. Without an array, a new one is made that holds exactly
            // what is pending.
            ScriptingArrayPtr array = GetArray();
            if (array)
                count = std::min<uint64_t>(count, GetScriptingArrayLength(array));
            else
                array = scripting_array_new(GetCommonScriptingClasses().byte, uint32_t(count));
            for (size_t done = 0; done < count;)
            {
                size_t size = count - done;
                const uint8_t* const bytes = m_Ring.GetReadPtr(size);
                std::memcpy(GetScriptingArrayElements<uint8_t>(array) + done, bytes, size);
                m_Ring.CommitRead(size);
                done += size;
            }
            m_PendingSize -= count;
            // The bytes have been copied out of the ring, so the transfer can go on while the
            // script works on them.
            TellRoom();
            // The count is 0 only if the script's array has no elements. Nothing could ever be
            // delivered then, and the loop would run forever.
            if (count == 0 || !GiveToScript(array, count))
                return false;
        }
        return true;
    }

    ChainedRingBuffer m_Ring;
    std::atomic<uint64_t> m_PendingSize{0};
};

/// The script's array takes the bytes as they come.
class ArrayHandler final : public DownloadHandlerScript
{
public:
    ArrayHandler(MemLabelId label, ScriptingArrayPtr array) : DownloadHandlerScript(label, array) {}

    size_t OnReceiveData(const uint8_t* data, size_t length) override
    {
        for (size_t done = 0; done < length;)
        {
            if (IsAborted())
                return 0;
            const size_t size = Append(data + done, length - done);
            // Append has released the mutex by now. Waiting while holding it would keep the main
            // thread from emptying the array.
            if (size == 0)
                WaitForRoom();
            done += size;
        }
        return length;
    }

    bool HasPendingData() const override { return !IsAborted() && m_Size > 0; }

private:
    size_t Append(const uint8_t* data, size_t length)
    {
        Mutex::AutoLock lock(m_Mutex);
        // At most one byte less than the array's length is filled, so m_Size never exceeds that
        // and the subtraction can't wrap. In an array of 2,000,000 that holds 1,999,000 bytes, 999
        // more fit, and the rest waits.
        const size_t size = std::min(length, GetScriptingArrayLength(GetArray()) - 1 - m_Size);
        std::memcpy(GetScriptingArrayElements<uint8_t>(GetArray()) + m_Size, data, size);
        m_Size += size;
        return size;
    }

    bool DeliverPendingData() override
    {
        {
            // The script reads the very array that the transfer fills, so the mutex is held during
            // the call, and the array counts as empty only after it.
            Mutex::AutoLock lock(m_Mutex);
            if (!GiveToScript(GetArray(), m_Size))
                return false;
            m_Size = 0;
        }
        TellRoom();
        return true;
    }

    Mutex m_Mutex; // guards the array
    std::atomic<size_t> m_Size{0};
};
} // namespace

DownloadHandlerScript* DownloadHandlerScript::Create(ScriptingObjectPtr object, ScriptingArrayPtr array)
{
    DownloadHandlerScript* handler;
    // An array above 1 MiB serves as the buffer itself, which saves a copy. One of exactly 1048576
    // bytes still gets rings.
    if (array && GetScriptingArrayLength(array) > kLargestRing)
        handler = NewWithLabel<ArrayHandler>(kMemWebRequest, kMemWebRequest, array);
    else
        handler = NewWithLabel<RingHandler>(kMemWebRequest, kMemWebRequest, array);
    // Binding calls a virtual method and registers the handler with the manager, so it has to wait
    // until the object is fully constructed.
    handler->BindScriptingObject(object);
    return handler;
}
