/*
 * Runs callbacks on one thread as posted work arrives, descriptors become readable or timers fall
 * due. Each pass drops released sources, sleeps in ppoll, then serves posted work, descriptors and
 * timers in that order. Other threads reach the loop through the locked queue, the stop flag and
 * the event descriptor that ends the sleep. The pass number ties it together: a nested Run raises
 * it, and the outer pass then stops using its outdated lists.
 */
#include "Host/RunLoop.h"

#include "Host/Clock.h"

#include <algorithm>
#include <cmath>
#include <sys/eventfd.h>
#include <unistd.h>

static constexpr uint64_t kTicksPerSecond = 1000000000;
static constexpr uint64_t kForever = UINT64_MAX;
static constexpr double kLongestInterval = 1e9; // seconds

Host::RunLoop& Host::RunLoop::GetMain()
{
    // Never destroyed: the process may end within a callback.
    static RunLoop& s_Main = *new RunLoop;
    return s_Main;
}

Host::RunLoop::RunLoop() : m_WakeUp(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

Host::RunLoop::~RunLoop()
{
    close(m_WakeUp);
}

void Host::RunLoop::Run()
{
    // The exchange clears the request, so one Stop ends one Run and an outer Run goes on.
    do
        RunPass();
    while (!m_StopRequested.exchange(false));
}

void Host::RunLoop::Stop()
{
    m_StopRequested = true;
    WakeUp();
}

void Host::RunLoop::Post(Callback callback)
{
    {
        const std::lock_guard lock(m_PostedMutex);
        m_Posted.push_back(std::move(callback));
    }
    WakeUp();
}

void Host::RunLoop::WakeUp()
{
    eventfd_write(m_WakeUp, 1);
}

Host::RunLoop::Registration Host::RunLoop::AddTimer(double seconds, Callback callback)
{
    // Rounding up keeps a tiny positive interval from becoming 0, which would mean every pass: 1.0
    // / 30 gives 33333334 ticks.
    const uint64_t interval = uint64_t(std::ceil(std::clamp(seconds, 0.0, kLongestInterval) * kTicksPerSecond));
    auto timer = std::make_shared<Source>(std::move(callback), -1, interval, GetClockTicks() + interval);
    // The loop holds only a weak pointer, so releasing the returned one ends the timer.
    m_Timers.push_back(timer);
    return timer;
}

Host::RunLoop::Registration Host::RunLoop::AddDescriptor(int descriptor, Callback callback)
{
    auto source = std::make_shared<Source>(std::move(callback), descriptor);
    m_Descriptors.push_back(source);
    return source;
}

void Host::RunLoop::Source::Call()
{
    isRunning = true;
    callback();
    isRunning = false;
}

void Host::RunLoop::RunPass()
{
    // A callback that runs the loop itself makes what this pass has found out of date: the rest waits for the next
    // pass.
    const uint64_t pass = ++m_Pass;
    const auto isGone = [](const std::weak_ptr<Source>& source) { return source.expired(); };
    std::erase_if(m_Timers, isGone);
    std::erase_if(m_Descriptors, isGone);

    WaitForWork();
    RunPosted(pass);
    RunReadyDescriptors(pass);
    RunDueTimers(pass);
}

void Host::RunLoop::WaitForWork()
{
    m_Polled.clear();
    for (const auto& source : m_Descriptors)
    {
        const auto watched = source.lock();
        // ppoll skips negative descriptors, but the entry stays so that indices match
        // m_Descriptors.
        m_Polled.push_back({watched && !watched->isRunning ? watched->descriptor : -1, POLLIN, 0});
    }
    m_Polled.push_back({m_WakeUp, POLLIN, 0});

    const uint64_t ticks = GetTicksUntilNextTimer();
    const timespec time = {time_t(ticks / kTicksPerSecond), long(ticks % kTicksPerSecond)};
    if (ppoll(m_Polled.data(), m_Polled.size(), ticks == kForever ? nullptr : &time, nullptr) < 0)
        for (pollfd& polled : m_Polled)
            polled.revents = 0; // a signal came

    eventfd_t ignored;
    // Reading resets the counter, however many wake-ups came. It happens before RunPosted, so a
    // later post still ends the next wait.
    if (m_Polled.back().revents)
        eventfd_read(m_WakeUp, &ignored);
}

uint64_t Host::RunLoop::GetTicksUntilNextTimer() const
{
    uint64_t due = kForever;
    // A running timer can't be called, and counting it could keep a nested loop from sleeping.
    for (const auto& source : m_Timers)
        if (const auto timer = source.lock(); timer && !timer->isRunning)
            due = std::min(due, timer->due);
    if (due == kForever)
        return kForever;
    const uint64_t now = GetClockTicks();
    return due > now ? due - now : 0;
}

void Host::RunLoop::RunPosted(uint64_t pass)
{
    std::unique_lock lock(m_PostedMutex);
    // What a callback posts has to wait for its turn, or the timers would have to.
    for (size_t count = m_Posted.size(); count > 0 && pass == m_Pass; --count)
    {
        const Callback callback = std::move(m_Posted.front());
        m_Posted.pop_front();
        // Unlocked, so that the callback and other threads can post meanwhile.
        lock.unlock();
        callback();
        lock.lock();
    }
}

void Host::RunLoop::RunReadyDescriptors(uint64_t pass)
{
    // Sources added by callbacks go to the end and leave these indices valid.
    for (size_t i = 0; pass == m_Pass && i + 1 < m_Polled.size(); ++i)
        if (m_Polled[i].revents)
            if (const auto source = m_Descriptors[i].lock())
                source->Call();
}

void Host::RunLoop::RunDueTimers(uint64_t pass)
{
    const uint64_t now = GetClockTicks();
    const size_t count = m_Timers.size();
    for (size_t i = 0; pass == m_Pass && i < count; ++i)
    {
        const auto timer = m_Timers[i].lock();
        if (!timer || timer->isRunning || timer->due > now)
            continue;
        // Skips missed times but keeps the rhythm: due 100, interval 30 and now 170 give 190. An
        // interval of 0 would divide by zero, and stays due as it is.
        if (timer->interval != 0)
            timer->due += ((now - timer->due) / timer->interval + 1) * timer->interval;
        timer->Call();
    }
}
