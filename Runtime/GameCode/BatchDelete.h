#pragma once

#include <cstddef>
#include <cstdint>

class Object;

/// Destroys many objects. The main thread only takes them out of the object registry; a thread of its own runs their
/// destructors and frees the memory:
///
///     BatchDelete batch;
///     for (Object* object : unused)
///         batch.Add(object);
///
/// Objects leave in groups of up to 256: when a group is full, at Commit, and at the end. Main thread only.
class BatchDelete
{
public:
    static constexpr size_t kCapacity = 256;

    BatchDelete() = default;
    BatchDelete(const BatchDelete&) = delete;
    ~BatchDelete() { Commit(); }

    void Add(Object* object)
    {
        m_Objects[m_Count++] = object;
        if (m_Count == kCapacity)
            Commit();
    }
    void Commit();

private:
    size_t m_Count = 0;
    Object* m_Objects[kCapacity];
};

/// Deletes those that are in memory. An ID may come twice.
void DeleteObjectsByInstanceID(const int32_t* instanceIDs, size_t count);

/// Without the thread, objects are destroyed where they are committed. The main thread waits when the other one is too
/// far behind, which is sooner on a machine with little memory.
void StartBatchDeleteThread(uint64_t physicalMemoryMB);
void StopBatchDeleteThread(); ///< once all is destroyed
