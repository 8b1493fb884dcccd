/*
 * Keeps the pace of a device without one: each Write sleeps until its block would have been
 * played, and Stop ends the sleep for good.
 */
#include "Host/Sound/Output/Output.h"

#include <chrono>
#include <condition_variable>
#include <mutex>

namespace SoundKit
{
namespace
{
class SilentOutput final : public Output
{
public:
    explicit SilentOutput(int32_t sampleRate) : m_SampleRate(sampleRate), m_Next(Clock::now()) {}

    void Write(const float*, uint32_t frames) override
    {
        const auto now = Clock::now();
        if (now > m_Next + std::chrono::seconds(1)) // the machine slept
            m_Next = now;
        // Counted from the last deadline, not from now, so late wake-ups do not add up. 1024
        // frames at 48000 Hz move it by 21.3 ms; multiplying first keeps the fraction.
        m_Next += std::chrono::nanoseconds(int64_t(frames) * 1000000000 / m_SampleRate);
        std::unique_lock lock(m_Lock);
        m_Changed.wait_until(lock, m_Next, [&] { return m_IsStopped; });
    }
    void Stop() override
    {
        std::lock_guard lock(m_Lock);
        m_IsStopped = true;
        m_Changed.notify_all();
    }

private:
    using Clock = std::chrono::steady_clock;

    const int32_t m_SampleRate;
    Clock::time_point m_Next;
    std::mutex m_Lock;
    std::condition_variable m_Changed;
    bool m_IsStopped = false;
};
} // namespace

std::unique_ptr<Output> Output::CreateSilent(int32_t sampleRate)
{
    return std::make_unique<SilentOutput>(sampleRate);
}
} // namespace SoundKit
