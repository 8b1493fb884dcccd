#include "Modules/Video/VideoPresentationClock.h"

#include <gtest/gtest.h>
#include <random>

namespace
{
struct FakeSource final : VideoSourceClock
{
    double GetTime() const override { return time; }

    double time = 0;
};
} // namespace

/// Against the plain sum of what each stretch of time adds.
TEST(VideoPresentationClockTest, GoesOnThroughPausesSpeedsAndSources)
{
    std::mt19937 random(7);
    const auto pick = [&](int count) { return int(random() % unsigned(count)); };
    FakeSource sources[2];
    sources[1].time = 1000;
    VideoExternalReference reference{.time = 50};

    VideoPresentationClock clock;
    clock.SetSourceClock(sources[0]);
    clock.SetExternalReference(&reference);
    int source = 0;
    double time = 0, followed = 0, rate = 1;
    bool isPlaying = false;
    for (int step = 0; step < 10000; ++step)
    {
        switch (pick(8))
        {
        case 0:
            clock.Start();
            isPlaying = true;
            break;
        case 1:
            clock.Pause();
            isPlaying = false;
            break;
        case 2:
            clock.Stop();
            isPlaying = false;
            time = followed = 0;
            break;
        case 3:
            clock.SetRate(rate = pick(4) * 0.5);
            break;
        case 4:
            clock.SetSourceClock(sources[source = pick(2)]);
            break;
        case 5:
            clock.m_IsResyncing = pick(2);
            clock.SetTime(time = pick(20));
            if (!clock.m_IsResyncing)
                followed = time;
            break;
        default:
            const double passed[] = {pick(10) * 0.1, pick(10) * 0.1};
            sources[0].time += passed[0];
            sources[1].time += passed[1];
            reference.Advance(0.25);
            if (!isPlaying)
                break;
            time += rate * passed[source];
            followed += rate * 0.25;
        }
        ASSERT_NEAR(clock.GetTime(), time, 1e-6) << "step " << step;
        ASSERT_NEAR(clock.GetReferenceTime(), followed, 1e-6) << "step " << step;
        ASSERT_EQ(clock.IsPlaying(), isPlaying);
    }
}
