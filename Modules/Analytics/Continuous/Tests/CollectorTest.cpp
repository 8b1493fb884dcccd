/*
 * Checks how collectors sum up samples, sort them into a histogram, keep their periods and time
 * profiler markers. The fixture is itself the sender that collectors report to: it turns each
 * event's parameters into JSON text and appends that to `sent`, which the tests compare. Samples
 * arrive either directly through AddSample, or through Update, which asks a provider or a marker
 * once enough time has passed. Time is only what the tests hand to Update, so no test has to wait.
 */
#include "Modules/Analytics/Continuous/Collector.h"

#include "Modules/Analytics/Continuous/MarkerCollector.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Serialize/JSONWrite.h"

#include <gtest/gtest.h>
#include <limits>
#include <regex>

using namespace ContinuousEvent;

namespace
{
// The marker test looks this marker up by its text, so both places have to keep the same name.
ProfilerMarker s_Light("CollectorTest.Light", kProfilerOther);

struct CollectorTest : testing::Test, EventSender
{
    CollectorTest() { InitializeCleanupRecord::InitializeAll(); }
    ~CollectorTest() { InitializeCleanupRecord::CleanupAll(); }

    void SendCollectorEvent(const Collector& collector) override
    {
        JSONWrite parameters;
        collector.WriteParameters(parameters);
        core::string text;
        parameters.OutputToString(text, false);
        sent.push_back(text.c_str());
    }
    // Sends what the collector holds without waiting for a period. The result is empty when
    // nothing was sent, and older events are cleared first so that they can't be mistaken for the
    // new one.
    std::string Sum(Collector& collector)
    {
        sent.clear();
        collector.SendAndReset(*this);
        return sent.empty() ? "" : sent[0];
    }
    // No Update runs here, which is why the expected texts have an elapsed time of 0.
    template <class T>
    std::string Sum(std::initializer_list<T> samples, const char* thresholds = "")
    {
        ValueCollector<T> collector;
        collector.Configure("lamps", true, {.histogramThresholds = thresholds});
        for (const T sample : samples)
            collector.AddSample(sample);
        return Sum(collector);
    }

    std::vector<std::string> sent;
};

// Each sample is also the number of times that the provider was asked, so min, max and count show
// which calls took part.
struct Steps final : ValueProvider<int32_t>
{
    int32_t Sample() override { return ++count; }
    int32_t count = 0;
};
} // namespace

TEST_F(CollectorTest, SumsUpItsSamples)
{
    EXPECT_EQ(Sum<double>({}), "") << "nothing to tell";
    EXPECT_EQ(Sum<double>({4}), R"({"min":4.0,"max":4.0,"mean":4.0,"variance":0.0,"count":1,"elapsed_time_ms":0})");
    // The variance divides by count - 1: the distances from the mean 6 are -2, 1 and 1, their
    // squares add up to 6, and 6 / 2 is 3. A single sample gives 0 instead of a division by zero.
    EXPECT_EQ(Sum<double>({4, 7, 7}),
              R"({"min":4.0,"max":7.0,"mean":6.0,"variance":3.0,"count":3,"elapsed_time_ms":0})");
    EXPECT_EQ(Sum<int32_t>({-8, -5, -5}),
              R"({"min":-8,"max":-5,"mean":-6,"variance":3,"count":3,"elapsed_time_ms":0})");
    // The true variance is the square of 2147483647, far beyond int32_t, so the expected value is
    // the type's greatest.
    constexpr int32_t kFarthest = std::numeric_limits<int32_t>::max();
    EXPECT_EQ(Sum<int32_t>({-kFarthest, kFarthest, 0}), R"({"min":-2147483647,"max":2147483647,"mean":0,)"
                                                        R"("variance":2147483647,"count":3,"elapsed_time_ms":0})");
}

TEST_F(CollectorTest, CountsBetweenThresholds)
{
    // Cuts off the statistics in front, so that only the histogram is compared. Its closing brace
    // and that of the whole object remain.
    const auto histogram = [&](const std::string& text) { return text.substr(text.find("\"histogram\"")); };
    EXPECT_EQ(histogram(Sum<uint64_t>({0, 5, 6, 10, 20, 21, 900}, "10, 5,20")),
              R"("histogram":{"0":1,"10":2,"20":3,"5":1}})");
    EXPECT_EQ(histogram(Sum<float>({0.25F, 3}, "0.5,2")), R"("histogram":{"0.500000":1,"2.000000":1}})");
}

TEST_F(CollectorTest, TellsOnceInAPeriod)
{
    const auto steps = std::make_shared<Steps>();
    ValueCollector<int32_t> collector(steps);
    collector.Configure("steps", true, {.interval = 0.5F, .period = 2});
    // Seven quarters make 1.75 seconds: samples are due at 0.5, 1 and 1.5, and the period of 2
    // isn't over. Quarters are exact in binary, so no rounding shifts these moments.
    for (int quarter = 1; quarter < 8; ++quarter)
        collector.Update(0.25F, *this);
    EXPECT_EQ(steps->count, 3);
    EXPECT_TRUE(sent.empty());
    // The eighth quarter reaches 2 seconds, which brings the fourth sample and then the event that
    // includes it.
    collector.Update(0.25F, *this);
    ASSERT_EQ(sent.size(), 1);
    // The time that the collector itself takes differs from run to run, so the pattern accepts any
    // digits there.
    EXPECT_TRUE(std::regex_match(sent[0], std::regex(R"(\{"min":1,"max":4,.*"count":4,"elapsed_time_ms":2000,)"
                                                     R"("collector_perf_ns":\d+\})")))
        << sent[0];

    collector.SetEnabled(false);
    collector.Update(10, *this);
    EXPECT_EQ(steps->count, 4);

    collector.Configure("steps", true, {}); // every frame is a period
    for (int second = 0; second < 3; ++second)
        collector.Update(1, *this);
    EXPECT_NE(sent.back().find("\"elapsed_time_ms\":1000,"), std::string::npos) << sent.back();
    // One event from the first period and three from the loop make four. A quarter of a second
    // under the new settings must not add a fifth.
    collector.Configure("steps", true, {.interval = 1, .period = 10});
    collector.Update(0.25F, *this);
    EXPECT_EQ(sent.size(), 4) << "there is nothing to catch up with";
}

TEST_F(CollectorTest, TakesTheTimeOfMarkers)
{
    EXPECT_FALSE(CreateMarkerCollector("CollectorTest.Unknown"));
    const std::unique_ptr<Collector> collector = CreateMarkerCollector("CollectorTest.Light");
    ASSERT_TRUE(collector);
    collector->Configure("light", true, {.period = 100});
    const auto runFrame = [&](int times)
    {
        for (int i = 0; i < times; ++i)
            const ProfilerMarker::AutoSample sample(s_Light);
        // No time passes, so the period of 100 never ends and the samples stay until Sum asks for
        // them.
        collector->Update(0, *this);
    };
    // Three runs within a frame are one sample, so these frames give two.
    for (const int times : {3, 0, 1}) // a frame without it is none
        runFrame(times);
    const std::string text = Sum(*collector);
    EXPECT_NE(text.find("\"count\":2"), std::string::npos) << text;
}
