#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Threads/CurrentThread.h"

#include <atomic>

/// The one way in which the engine starts a thread. The owner names it, sets its priority, runs it and waits for it:
///
///     m_Thread.SetName("Loading.AsyncRead");
///     m_Thread.Run(&AsyncReadManager::ThreadLoop, this);
///     ...
///     m_Thread.WaitForExit(Thread::kSignalQuit);
///
/// Quitting is cooperative: the thread's own loop asks `ShouldQuit`. A finished thread may run again.
class Thread
{
public:
    using EntryFunction = void* (*)(void* userData);

    static constexpr int32_t kNormalPriority = 2;
    static constexpr uint64_t kDefaultTempAllocatorSize = 65536;
    static constexpr uint32_t kNoProcessorMask = 0xFFFFFFFF;

    Thread() = default;
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;

    void SetName(core::string_ref name) { m_Name = name; }
    const core::string& GetName() const { return m_Name; }
    void SetTempAllocatorSize(uint64_t size) { m_TempAllocatorSize = size; } ///< 0: the thread gets none

    void Run(EntryFunction entry, void* userData, uint64_t stackSize = 0)
    {
        RunWithAffinity(entry, userData, stackSize, kNoProcessorMask);
    }
    void RunWithAffinity(EntryFunction entry, void* userData, uint64_t stackSize, uint32_t processorMask);

    void SignalQuit() { m_ShouldQuit = true; }
    bool ShouldQuit() const { return m_ShouldQuit; }
    static constexpr bool kSignalQuit = true;
    void WaitForExit(bool signalQuit = false);
    bool IsRunning() const { return m_Running; }
    CurrentThread::ThreadID GetID() const { return m_Handle; } ///< 0 while there is no thread

    /// The level goes from 0 to 5. It is applied as far as the system allows.
    void SetPriority(int32_t level);
    int32_t GetPriority() const { return m_Priority; }

    static bool IsMainThread() { return CurrentThread::IsMainThread(); }
    static void Sleep(double seconds);
    static void YieldProcessor();

private:
    static void* EntryRoutine(void* thread);
    void ApplyPriority();

    pthread_t m_Handle = 0; // 0 while there is no thread to join
    uint32_t m_ProcessorMask = kNoProcessorMask;
    void* m_UserData = nullptr;
    EntryFunction m_Entry = nullptr;
    std::atomic<bool> m_Running{false};
    std::atomic<bool> m_ShouldQuit{false};
    std::atomic<int32_t> m_Priority{kNormalPriority};
    std::atomic<int32_t> m_SystemNumber{0}; // by which the system knows the running thread
    uint64_t m_TempAllocatorSize = kDefaultTempAllocatorSize;
    core::string m_Name{kMemThread};
};
