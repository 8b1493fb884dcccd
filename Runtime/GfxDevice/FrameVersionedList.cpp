#include "Runtime/GfxDevice/FrameVersionedList.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/DynamicArray.h"

namespace
{
struct ReleaseQueue
{
    Mutex mutex; // locked before a list's
    dynamic_array<FrameVersionedList*> lists{kMemGfxDevice};
};
ReleaseQueue& GetReleaseQueue()
{
    static ReleaseQueue s_Queue;
    return s_Queue;
}
} // namespace

FrameVersionedList* FrameVersionedList::Create()
{
    return new (AllocateWithLabel(sizeof(FrameVersionedList), alignof(FrameVersionedList), kMemGfxDevice))
        FrameVersionedList;
}

FrameVersionedList::~FrameVersionedList()
{
    ReleaseOlderThan(UINT64_MAX);
    if (Version* newest = m_Newest)
        newest->Release();
}

void FrameVersionedList::Push(Version* version)
{
    Mutex::AutoLock queueLock(GetReleaseQueue().mutex);
    Mutex::AutoLock lock(m_Mutex);
    Version* const newest = m_Newest;
    const bool replaces = newest && newest->m_Frame == version->m_Frame;
    version->m_Older = replaces ? newest->m_Older.load() : newest;
    m_Newest = version;
    if (replaces)
        newest->Release();
    if (version->m_Older)
        Queue();
}

FrameVersionedList::Version* FrameVersionedList::Find(uint64_t frame) const
{
    Version* version = m_Newest;
    while (version && version->m_Frame > frame)
    {
        Version* const older = version->m_Older;
        if (!older)
            break;
        version = older;
    }
    return version;
}

bool FrameVersionedList::ReleaseOlderThan(uint64_t frame)
{
    Mutex::AutoLock lock(m_Mutex);
    Version* const valid = Find(frame);
    if (!valid)
        return true;
    for (Version* version = valid->m_Older.exchange(nullptr); version;)
    {
        Version* const older = version->m_Older;
        version->Release();
        version = older;
    }
    return valid == m_Newest;
}

void FrameVersionedList::Close()
{
    Mutex::AutoLock queueLock(GetReleaseQueue().mutex);
    Mutex::AutoLock lock(m_Mutex);
    m_IsClosed = true;
    for (Version* version = m_Newest; version; version = version->m_Older)
        version->OnOwnerClosed();
    Queue();
}

/// The caller holds both locks.
void FrameVersionedList::Queue()
{
    if (!m_IsQueued)
        GetReleaseQueue().lists.push_back(this);
    m_IsQueued = true;
}

void FrameVersionedList::ReleaseCompletedFrames(uint64_t frame)
{
    ReleaseQueue& queue = GetReleaseQueue();
    Mutex::AutoLock queueLock(queue.mutex);
    const auto isThrough = [frame](FrameVersionedList* list)
    {
        if (!list->ReleaseOlderThan(frame))
            return false;
        list->m_IsQueued = false;
        if (list->m_IsClosed)
            DeleteWithLabel(list, kMemGfxDevice);
        return true;
    };
    erase_if(queue.lists, isThrough);
}
