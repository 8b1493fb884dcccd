#include "Host/Gpu/DisplayLink.h"

#include "Host/Desktop.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

namespace Host::Gpu
{
/// The time between two pictures of the screen, in seconds. It is all that is known of the screen's rhythm: nobody
/// tells when a picture really begins.
static double FindRefreshPeriod(uint32_t display)
{
    for (const Screen& screen : Desktop::Get().GetScreens())
        if (screen.id == display && screen.refreshPeriod.scale)
            return double(screen.refreshPeriod.value) / screen.refreshPeriod.scale;
    return 1 / 60.0;
}

namespace
{
class TimedDisplayLink final : public DisplayLink
{
public:
    TimedDisplayLink(uint32_t display, std::function<void()> onRefresh)
        : m_Period(FindRefreshPeriod(display)), m_OnRefresh(std::move(onRefresh)), m_Thread([this] { Run(); })
    {
    }
    ~TimedDisplayLink() override
    {
        {
            const std::lock_guard lock(m_Mutex);
            m_IsStopped = true;
        }
        m_Stopped.notify_one();
        m_Thread.join();
    }

    void SetDisplay(uint32_t display) override { m_Period = FindRefreshPeriod(display); }
    double GetRefreshPeriod() const override { return m_Period; }

private:
    void Run()
    {
        using Clock = std::chrono::steady_clock;
        auto next = Clock::now();
        std::unique_lock lock(m_Mutex);
        for (;;)
        {
            next += std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(m_Period));
            if (m_Stopped.wait_until(lock, next, [&] { return m_IsStopped; }))
                return;
            lock.unlock();
            m_OnRefresh();
            lock.lock();
            next = std::max(next, Clock::now()); // refreshes that were missed are gone
        }
    }

    std::atomic<double> m_Period;
    const std::function<void()> m_OnRefresh;
    std::mutex m_Mutex; // guards the flag
    std::condition_variable m_Stopped;
    bool m_IsStopped = false;
    std::thread m_Thread; // last: it uses all the others
};
} // namespace

std::unique_ptr<DisplayLink> DisplayLink::Start(uint32_t display, std::function<void()> onRefresh)
{
    return std::make_unique<TimedDisplayLink>(display, std::move(onRefresh));
}
} // namespace Host::Gpu
