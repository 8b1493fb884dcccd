#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace Host::Gpu
{
/// Threads that help a queue's thread with large triangles. They live as long as it does, and sleep between two
/// triangles:
///
///     std::atomic<int> next = 0;
///     RowThreads::Get().Run([&] { for (int row = next++; row < count; row = next++) Draw(row); });
class RowThreads
{
public:
    /// The threads that belong to the calling thread.
    static RowThreads& Get();

    ~RowThreads();

    /// Calls the function on this thread, and on each of the others that wakes up in time. The function has to share
    /// out the work itself. No thread is in it any more afterwards.
    void Run(const std::function<void()>& work);

private:
    RowThreads();
    void Help();

    std::mutex m_Mutex; // guards all but the threads
    std::condition_variable m_HasWork;
    std::condition_variable m_IsDone;
    const std::function<void()>* m_Work = nullptr;
    uint64_t m_Round = 0; // nobody helps twice with the same work
    uint32_t m_HelperCount = 0;
    bool m_IsEnding = false;
    std::vector<std::jthread> m_Threads; // last: they use all the others
};
} // namespace Host::Gpu
