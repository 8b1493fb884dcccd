/*
 * Keeps the records of all read-backs and moves them through three lists: pending, completed and
 * free. A request takes a free record, UpdateFrame moves it to the completed ones when it is over,
 * and the next UpdateFrame recycles it. Handles hold a pointer and a version, and recycling raises
 * the version, so old handles find nothing. Callbacks may make new requests, so the lists must be
 * in order before any is called.
 */
#include "Runtime/Graphics/Readback/AsyncGPUReadbackManager.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Logging/LogEntry.h"

namespace
{
bool IsOver(const AsyncGPUReadbackRecord& record)
{
    return record.data.GetStatus() != kAsyncReadbackPending;
}

/// Calls the callback once. It may set another one, or ask about the same request.
void TellCallback(AsyncGPUReadbackRecord& record)
{
    // Moved out before the call, so that a callback set during it isn't overwritten or destroyed,
    // and asking about the request again doesn't call this one twice.
    if (const std::unique_ptr<AsyncGPUReadbackCallback> callback = std::move(record.callback))
        callback->Invoke({&record, record.version});
}

bool CheckRoom(uint64_t size, const ReadbackNativeArrayData* array, const char* source)
{
    // Without an array the read-back has its own memory and there is always room. A negative size
    // is sorted out before the cast, which would make it huge.
    const bool isRoom = !array || (array->size >= 0 && size <= uint64_t(array->size));
    if (!isRoom)
        LogError("Size of source %s data (%u bytes) is larger than the destination nativeArray (%lld bytes).", source,
                 uint32_t(size), static_cast<long long>(array->size));
    return isRoom;
}
} // namespace

AsyncGPUReadbackRecord* AsyncGPUReadbackRequest::Find() const
{
    // Records are reused but not deleted before the manager is, so the version of an outdated
    // handle's record can still be read.
    return record && record->version == version ? record : nullptr;
}

// --- Life ---

AsyncGPUReadbackManager& AsyncGPUReadbackManager::Get()
{
    static AsyncGPUReadbackManager s_Manager;
    return s_Manager;
}

AsyncGPUReadbackManager::AsyncGPUReadbackManager()
{
    GlobalCallbacks::Get().playerCleanup.Register([] { Get().Shutdown(); });
}

AsyncGPUReadbackManager::~AsyncGPUReadbackManager()
{
    for (Records* records : {&m_Pending, &m_Completed, &m_Free})
        for (AsyncGPUReadbackRecord* record : *records)
            DeleteWithLabel(record, kMemGfxDevice);
}

void AsyncGPUReadbackManager::Shutdown()
{
    // Waiting calls the callbacks, which may ask for more. Those requests are still pending
    // afterwards and are dropped with the rest, without a call.
    WaitAllRequests();
    Recycle(m_Completed);
    Recycle(m_Pending);
}

// --- Requests ---

AsyncGPUReadbackRecord& AsyncGPUReadbackManager::Acquire(uint64_t size, const ReadbackNativeArrayData* array)
{
    if (m_Free.empty())
        m_Free.push_back(NewWithLabel<AsyncGPUReadbackRecord>(kMemGfxDevice));
    AsyncGPUReadbackRecord& record = *m_Free.back();
    m_Free.pop_back();
    // The record is pending even if its request fails right away. The next UpdateFrame then finds
    // it over and tells its callback, as with any other.
    m_Pending.push_back(&record);
    record.data.Init(size, kMemTempBackgroundJobAlloc, array ? array->buffer : nullptr);
    return record;
}

AsyncGPUReadbackRequest AsyncGPUReadbackManager::RequestBuffer(GfxBufferID buffer, uint64_t bufferSize, uint64_t size,
                                                               uint64_t offset, const ReadbackNativeArrayData* array)
{
    // Checked before a record is taken, so a refusal costs none and returns an empty handle.
    if (!ValidateBufferReadback(buffer, bufferSize, size, offset) || !CheckRoom(size, array, "buffer"))
        return {};
    AsyncGPUReadbackRecord& record = Acquire(size, array);
    record.data.RequestBuffer(buffer, bufferSize, size, offset);
    return {&record, record.version};
}

AsyncGPUReadbackRequest AsyncGPUReadbackManager::RequestTexture(const Texture* texture, const TextureRegion& region,
                                                                GraphicsFormat format,
                                                                const ReadbackNativeArrayData* array)
{
    const uint64_t size = ValidateTextureReadback(texture, region, format);
    if (size == 0 || !CheckRoom(size, array, "texture"))
        return {};
    AsyncGPUReadbackRecord& record = Acquire(size, array);
    record.data.RequestTexture(*texture, region, format);
    return {&record, record.version};
}

void AsyncGPUReadbackManager::SetCallback(const AsyncGPUReadbackRequest& request,
                                          std::unique_ptr<AsyncGPUReadbackCallback> callback)
{
    AsyncGPUReadbackRecord* record = request.Find();
    if (!record)
    {
        // Nothing will ever finish for this handle, so the callback hears of it now and finds the
        // request in error.
        callback->Invoke(request);
        return;
    }
    record->callback = std::move(callback);
    if (IsOver(*record))
        TellCallback(*record);
}

void AsyncGPUReadbackManager::Update(const AsyncGPUReadbackRequest& request, bool wait)
{
    AsyncGPUReadbackRecord* record = request.Find();
    // The record stays in its list even when it is over; only UpdateFrame moves it. The callback
    // is gone by then and isn't called twice.
    if (record && record->data.Update(wait) != kAsyncReadbackPending)
        TellCallback(*record);
}

void AsyncGPUReadbackManager::WaitAllRequests()
{
    // Callbacks may ask for more; that is not waited for.
    const Records pending(m_Pending, kMemTempAlloc);
    for (AsyncGPUReadbackRecord* record : pending)
        if (record->data.Update(true) != kAsyncReadbackPending)
            TellCallback(*record);
}

// --- Frames ---

void AsyncGPUReadbackManager::Recycle(Records& records)
{
    for (AsyncGPUReadbackRecord* record : records)
    {
        // Waits for the device if need be. Then the version goes up, which cuts off all handles
        // before the record can be taken again.
        record->data.Release();
        record->callback.reset();
        ++record->version;
        m_Free.push_back(record);
    }
    records.clear();
}

void AsyncGPUReadbackManager::UpdateFrame()
{
    // Those that finished in the last update have had their time: their data can be read from then
    // until here.
    Recycle(m_Completed);
    size_t pendingCount = 0;
    // Closes the gaps while it goes: if B of A, B and C is over, C moves to the second place and
    // the list is cut to two.
    for (AsyncGPUReadbackRecord* record : m_Pending)
    {
        if (record->data.Update() == kAsyncReadbackPending)
            m_Pending[pendingCount++] = record;
        else
            m_Completed.push_back(record);
    }
    m_Pending.resize(pendingCount);
    // Called only after the pending list has been cut, since a callback that makes a request adds
    // to that list.
    for (AsyncGPUReadbackRecord* record : m_Completed)
        TellCallback(*record);
}
