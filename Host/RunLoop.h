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
/// Lets a thread wait for timers, descriptors and work from other threads, and calls back on that thread.
///
///     auto frames = loop.AddTimer(1.0 / 30, [] { PlayerLoop(); }); // until frames is let go
///     loop.Run();
///
/// A callback may run the loop again, for example while it waits for the user. Everything goes on meanwhile, except for
/// the callbacks that are still running: none is ever entered twice.
class RunLoop
{
public:
    using Callback = std::function<void()>;

    /// Keeps a callback registered until it is released. Release it on the loop's thread; the callback itself may do
    /// so.
    using Registration = std::shared_ptr<void>;

    static RunLoop& GetMain();

    RunLoop();
    ~RunLoop();
    RunLoop(const RunLoop&) = delete;

    void Run();

    /// Ends the innermost Run after its present pass. When none runs, the next one makes a single pass. Any thread may
    /// call this.
    void Stop();

    /// Has the loop call back once. Callbacks run in the order in which they were posted. Any thread may call this.
    void Post(Callback callback);

    /// Calls back every so many seconds, or in every pass of the loop when that is 0. If several times were missed,
    /// there is a single call for all of them.
    [[nodiscard]] Registration AddTimer(double seconds, Callback callback);

    /// Calls back while the descriptor has something to read. It must stay open until the registration is released.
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

    // Used only by the loop's own thread.
    Sources m_Timers;
    Sources m_Descriptors;
    std::vector<pollfd> m_Polled; // m_Descriptors in the same order, then m_WakeUp
    uint64_t m_Pass = 0;
};
} // namespace Host
