/*
 * Gathers the time spent in a profiler marker, with one sample for each frame in which the marker
 * ended. The listener adds up durations in atomics on whatever thread the marker runs, and Update
 * collects the sum on the main thread. Timers are recycled through a free list and never deleted,
 * since a listener may be called late.
 */
#include "Modules/Analytics/Continuous/MarkerCollector.h"

#include "Runtime/Profiler/ProfilerManager.h"
#include "Stavlex/Timer.h"

namespace ContinuousEvent
{
namespace
{
/// Hears a marker on any thread. One that has been told to stop may still be called: timers stay as long as the
/// process, and serve the next collector.
struct MarkerTimer
{
    static void OnMarkerEvent(ProfilerMarker&, uint16_t event, uint16_t, const ProfilerMetadataValue*, void* userData)
    {
        auto& timer = *static_cast<MarkerTimer*>(userData);
        const uint64_t now = Stavlex_Timer_GetHighPrecisionTimerTicks(); // nanoseconds here
        // An end whose begin was never heard is ignored, as when listening starts inside the
        // marker. A begin at 1000 and an end at 1600 add 600.
        if (event == kProfilerBegin)
            timer.begin = now;
        else if (const uint64_t begin = timer.begin; event == kProfilerEnd && begin != 0)
        {
            timer.elapsed += now - begin;
            // Set after the time is added, so that Update finds the time once it sees the flag.
            timer.hasSample = true;
        }
    }

    static MarkerTimer& Take()
    {
        if (!s_Free)
            return *new MarkerTimer;
        MarkerTimer& timer = *s_Free;
        s_Free = timer.nextFree;
        // Cleared here and not in GiveBack, because a late call may still write to a timer in the
        // free list.
        timer.begin = timer.elapsed = 0;
        timer.hasSample = false;
        return timer;
    }
    void GiveBack()
    {
        nextFree = s_Free;
        s_Free = this;
    }

    ProfilerMarker::Listener listener{&OnMarkerEvent, this};
    std::atomic<uint64_t> begin{0};
    std::atomic<uint64_t> elapsed{0};
    std::atomic<bool> hasSample{false};

    MarkerTimer* nextFree = nullptr;
    static inline MarkerTimer* s_Free = nullptr; // main thread only
};

class MarkerCollector final : public ValueCollector<uint64_t>
{
public:
    explicit MarkerCollector(ProfilerMarker& marker) : m_Marker(marker) { m_Marker.AddListener(m_Timer.listener); }
    ~MarkerCollector() override
    {
        // Must precede GiveBack, or the next collector could take a timer that is still attached
        // to this marker.
        m_Marker.RemoveListener(m_Timer.listener);
        m_Timer.GiveBack();
    }

    void Update(float deltaTime, EventSender& sender) override
    {
        // The time is taken out even while disabled, so that it doesn't show up in the first
        // sample after enabling.
        if (m_Timer.hasSample.exchange(false))
            if (const uint64_t elapsed = m_Timer.elapsed.exchange(0); m_IsEnabled)
                AddSample(elapsed);
        // There is no provider, so the base class takes no samples of its own here and just runs
        // the period.
        ValueCollector::Update(deltaTime, sender);
    }

private:
    ProfilerMarker& m_Marker;
    MarkerTimer& m_Timer = MarkerTimer::Take();
};
} // namespace

std::unique_ptr<Collector> CreateMarkerCollector(const core::string& markerName)
{
    ProfilerManager* const profiler = ProfilerManager::Get();
    // Without a profiler or a marker of that name the result is null, and the manager lets the
    // event wait.
    ProfilerMarker* const marker =
        profiler ? profiler->FindMarker(ProfilerManager::kAnyCategory, markerName.c_str()) : nullptr;
    return marker ? std::make_unique<MarkerCollector>(*marker) : nullptr;
}

} // namespace ContinuousEvent
