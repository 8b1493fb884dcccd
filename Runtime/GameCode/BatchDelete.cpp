#include "Runtime/GameCode/BatchDelete.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Threads/Semaphore.h"
#include "Runtime/Threads/Thread.h"

#include <algorithm>

namespace
{
ProfilerMarker s_Commit("BatchDeleteObjects", kProfilerLoading);
ProfilerMarker s_Destroy("BatchDeleteObjectsThread", kProfilerLoading);

struct Group
{
    uint64_t count; // 0 ends the thread
    Object* objects[BatchDelete::kCapacity];
};

void Destroy(Object* const* objects, size_t count)
{
    ProfilerMarker::AutoSample sample(s_Destroy);
    for (size_t i = 0; i < count; ++i)
        if (objects[i])
            DeleteUnregisteredObject(objects[i]);
}

/// A ring of groups: the semaphores count what is full and what is free.
class BatchDeleteThread
{
public:
    explicit BatchDeleteThread(size_t groupCount) : m_Groups(kMemGarbageCollector)
    {
        m_Groups.resize_uninitialized(groupCount);
        for (size_t i = 0; i < groupCount; ++i)
            m_Free.Signal();
        m_Thread.SetName("BatchDeleteObjects");
        m_Thread.SetPriority(1);
        m_Thread.Run(&Run, this);
    }

    ~BatchDeleteThread()
    {
        Push(nullptr, 0);
        m_Thread.WaitForExit(false);
    }

    void Push(Object* const* objects, size_t count)
    {
        m_Free.WaitForSignal();
        Group& group = m_Groups[m_WritePosition++ % m_Groups.size()];
        group.count = count;
        std::copy_n(objects, count, group.objects);
        m_Full.Signal();
    }

private:
    static void* Run(void* userData)
    {
        auto& self = *static_cast<BatchDeleteThread*>(userData);
        for (size_t position = 0;; ++position)
        {
            self.m_Full.WaitForSignal();
            const Group& group = self.m_Groups[position % self.m_Groups.size()];
            if (group.count == 0)
                return nullptr;
            Destroy(group.objects, group.count);
            self.m_Free.Signal();
        }
    }

    dynamic_array<Group> m_Groups;
    size_t m_WritePosition = 0;
    Semaphore m_Full;
    Semaphore m_Free;
    Thread m_Thread;
};

BatchDeleteThread* s_Thread;
} // namespace

void StartBatchDeleteThread(uint64_t physicalMemoryMB)
{
    const size_t ringSize = physicalMemoryMB < 2048 ? 256 * 1024 : 1024 * 1024;
    s_Thread = NewWithLabel<BatchDeleteThread>(kMemGarbageCollector, ringSize / sizeof(Group));
}

void StopBatchDeleteThread()
{
    DeleteWithLabel(s_Thread, kMemGarbageCollector);
    s_Thread = nullptr;
}

void BatchDelete::Commit()
{
    if (m_Count == 0)
        return;
    ProfilerMarker::AutoSample sample(s_Commit);
    {
        ObjectRegistryLock lock(ObjectRegistryLock::kWrite);
        for (size_t i = 0; i < m_Count; ++i)
            if (m_Objects[i]->GetInstanceID() != 0)
                UnregisterObject(m_Objects[i]);
            else
                m_Objects[i] = nullptr; // it came twice
    }
    if (s_Thread)
        s_Thread->Push(m_Objects, m_Count);
    else
        Destroy(m_Objects, m_Count);
    m_Count = 0;
}

void DeleteObjectsByInstanceID(const int32_t* instanceIDs, size_t count)
{
    BatchDelete batch;
    for (size_t i = 0; i < count; ++i)
        if (Object* object = Object::FindLoaded(instanceIDs[i]))
            batch.Add(object);
}
