/*
 * Splits the deletion of objects into a short registry step and a slow destruction step. Commit
 * unregisters a group under one write lock, then pushes the pointers through a stream to the
 * thread, or destroys them on the spot while no thread runs. Stopping the thread waits until the
 * groups already pushed are destroyed.
 */
#include "Runtime/GameCode/BatchDelete.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Threads/Thread.h"
#include "Runtime/Threads/ThreadedStreamBuffer.h"

namespace
{
ProfilerMarker s_Commit("BatchDeleteObjects", kProfilerLoading);
ProfilerMarker s_Destroy("BatchDeleteObjectsThread", kProfilerLoading);

void Destroy(Object* const* objects, size_t count)
{
    ProfilerMarker::AutoSample sample(s_Destroy);
    for (size_t i = 0; i < count; ++i)
        if (objects[i])
            DeleteUnregisteredObject(objects[i]);
}

/// The thread's stream holds the number of objects in each group, then the objects. 0 ends the thread.
class BatchDeleteThread
{
public:
    explicit BatchDeleteThread(uint32_t streamSize)
        : m_Stream(ThreadedStreamBuffer::kThreaded, streamSize, kMemGarbageCollector)
    {
        m_Stream.SetSpinCount(0); // nobody waits for it, and most frames destroy something
        m_Thread.SetName("BatchDeleteObjects");
        m_Thread.SetPriority(1);
        m_Thread.Run(&Run, &m_Stream);
    }

    ~BatchDeleteThread()
    {
        m_Stream.WriteValue(uint32_t(0));
        m_Stream.SubmitWrite();
        m_Thread.WaitForExit();
    }

    void Push(Object* const* objects, uint32_t count)
    {
        m_Stream.WriteValue(count);
        m_Stream.WriteArray(objects, count);
        m_Stream.SubmitWrite();
    }

private:
    static void* Run(void* userData)
    {
        auto& stream = *static_cast<ThreadedStreamBuffer*>(userData);
        while (const uint32_t count = stream.ReadValue<uint32_t>())
        {
            Destroy(stream.ReadArray<Object*>(count), count);
            // The array from ReadArray is in use until Destroy returns, so its space goes back to
            // the writer only now.
            stream.ReleaseRead();
        }
        return nullptr;
    }

    // Declared before the thread, so that it is built first and destroyed last; Run reads from it.
    ThreadedStreamBuffer m_Stream;
    Thread m_Thread;
};

BatchDeleteThread* s_Thread;
} // namespace

void StartBatchDeleteThread(uint64_t physicalMemoryMB)
{
    const uint32_t streamSize = physicalMemoryMB < 2048 ? 256 * 1024 : 1024 * 1024;
    s_Thread = NewWithLabel<BatchDeleteThread>(kMemGarbageCollector, streamSize);
}

void StopBatchDeleteThread()
{
    DeleteWithLabel(s_Thread, kMemGarbageCollector);
    s_Thread = nullptr;
}

void BatchDelete::Commit()
{
    // An empty group must not be pushed: its count of 0 would end the thread.
    if (m_Count == 0)
        return;
    ProfilerMarker::AutoSample sample(s_Commit);
    {
        ObjectRegistryLock lock(ObjectRegistryLock::kWrite);
        // For a group of A, B, A the second A already has ID 0 and its slot turns null, so Destroy
        // frees A once.
        for (size_t i = 0; i < m_Count; ++i)
            if (m_Objects[i]->GetInstanceID() != 0)
                UnregisterObject(m_Objects[i]);
            else
                m_Objects[i] = nullptr; // it came twice
    }
    if (s_Thread)
        s_Thread->Push(m_Objects, uint32_t(m_Count));
    else
        Destroy(m_Objects, m_Count);
    m_Count = 0;
}

// An ID that comes twice in one group is sorted out by Commit; in a later group FindLoaded no
// longer finds the object, which Commit has unregistered.
void DeleteObjectsByInstanceID(const int32_t* instanceIDs, size_t count)
{
    BatchDelete batch;
    for (size_t i = 0; i < count; ++i)
        if (Object* object = Object::FindLoaded(instanceIDs[i]))
            batch.Add(object);
}
