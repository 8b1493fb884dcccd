#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <poll.h>
#include <vector>

namespace Host
{
/// Lets a thread wait for what concerns it, and calls back on that thread: timers, descriptors, work from other
/// threads.
///
///     auto frames = loop.AddTimer(1.0 / 30, [] { PlayerLoop(); }); // until frames is let go
///     loop.Run();
///
/// A callback may run the loop again, while it waits for the user, say. Everything goes on meanwhile, except for the
/// callbacks that are still running: none is ever entered twice.
class RunLoop
{
public:
    using Callback = std::function<void()>;

    /// Whoever holds it keeps the callback coming. Let it go on the loop's thread; the callback itself may do so.
    using Registration = std::shared_ptr<void>;

    static RunLoop& GetMain();

    RunLoop();
    ~RunLoop();
    RunLoop(const RunLoop&) = delete;

    void Run();

    /// Any thread may call this. The innermost Run returns at the end of its present pass; when none runs, the next one
    /// makes a single pass.
    void Stop();

    /// Any thread may call this. The run loop calls the callback once, in the order in which callbacks were posted.
    void Post(Callback callback);

    /// Repeats every so many seconds, or with 0 in every pass of the loop. Times missed are made up for by a single
    /// call.
    [[nodiscard]] Registration AddTimer(double seconds, Callback callback);

    /// Calls back as long as the descriptor has something to read. It must stay open until the registration is let go.
    [[nodiscard]] Registration AddDescriptor(int descriptor, Callback callback);

private:
    struct Source
    {
        Callback callback;
        int descriptor;
        uint64_t interval; // in clock ticks, like the next
        uint64_t due;
        bool isRunning = false;

        void Call();
    };
    using Sources = std::vector<std::weak_ptr<Source>>;

    void RunPass();
    void RunPosted(uint64_t pass);
    void RunReadyDescriptors(uint64_t pass);
    void RunDueTimers(uint64_t pass);
    void WaitForWork();
    void WakeUp();
    uint64_t GetTicksUntilNextTimer() const;

    const int m_WakeUp; // an event descriptor
    std::atomic<bool> m_StopRequested = false;
    std::mutex m_PostedMutex;
    std::deque<Callback> m_Posted;

    // The loop's own thread alone uses these.
    Sources m_Timers;
    Sources m_Descriptors;
    std::vector<pollfd> m_Polled; // one for each of m_Descriptors, then m_WakeUp
    uint64_t m_Pass = 0;
};
} // namespace Host
