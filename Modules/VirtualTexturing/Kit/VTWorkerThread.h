#pragma once

#include "Runtime/Threads/Mutex.h"
#include "Runtime/Threads/Semaphore.h"
#include "Runtime/Threads/Thread.h"

/// A thread that works off items, the most urgent first:
///
///     m_Worker.Start("TileDecoder", {.run = &Decode, .getPriority = &GetLevel});
///     m_Worker.Enqueue(tile);
///
/// Any thread may add items. They stay the caller's; those that wait when the worker stops are not run.
class VTWorkerThread
{
public:
    static constexpr uint32_t kCapacity = 1024;

    struct Functions
    {
        void (*run)(void* item);
        uint32_t (*getPriority)(void* item);
        void (*start)(VTWorkerThread& worker) = nullptr; ///< called on the thread, before the first item
    };

    VTWorkerThread() = default;
    ~VTWorkerThread() { Stop(); }

    /// The system shows the first 31 bytes of the name.
    void Start(core::string_ref name, const Functions& functions);
    /// Returns false if the queue is full.
    bool Enqueue(void* item);
    /// Waits for the present item, and ends the thread. Returns false if the thread isn't running.
    bool Stop();

private:
    static void* ThreadMain(void* worker);
    void* Pop();

    Functions m_Functions = {};
    Thread m_Thread;
    bool m_IsRunning = false;
    std::atomic<bool> m_Stops{false};
    Semaphore m_WakeUp; ///< has one unit for each item, and one to stop

    Mutex m_Mutex; ///< guards the items
    void* m_Items[kCapacity];
    uint32_t m_Count = 0;
};
