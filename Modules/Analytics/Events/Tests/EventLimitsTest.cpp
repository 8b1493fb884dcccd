/*
 * Runs EventLimits with a fixture that is its owner: the limits ask it for the time and for
 * permission, and hand it the events that pass. The fixture appends each of them to one text,
 * along with the switching of continuous events, and the tests compare that text. Time stands
 * still unless a test sets it, so the hours are under control.
 */
#include "Modules/Analytics/Events/EventLimits.h"

#include "Modules/Analytics/Events/EventRecord.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Serialize/JSONRead.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

namespace
{
/// Checks events as the session service does, and writes down those that pass.
struct EventLimitsTest : testing::Test, ScriptingSystem, EventLimitsOwner
{
    bool AreEventsAllowed() const override { return isAllowed; }
    bool QueueEvent(EventRecord& event, const EventDelivery& delivery) override
    {
        const LimitEventConfig* const record = delivery.limits;
        const core::string fullName = EventLimits::FormatFullName(event.name, delivery.version, delivery.prefix);
        // An event that comes without a record is checked here under its full name. As the check
        // may queue a report itself, it comes before the event's own line is written.
        if (!record && limits.CheckEventLimit(fullName, nullptr, true) != kAnalyticsOk)
            return false;
        core::string line;
        // Version 0 gives the bare name without "msg", which keeps the expected lines short.
        // Nobody sets the time of these events, so "ts" is 0.
        SerializeEvent(event, nullptr, line, 0, nullptr);
        queued += line;
        if (record && !record->endPoint.empty())
            queued += " to " + record->endPoint;
        if (record && record->eventPriority)
            queued += core::Format(" with %u", *record->eventPriority);
        queued += '\n';
        return true;
    }
    void SetContinuousEventEnabled(const core::string& name, bool isEnabled) override
    {
        queued += name + (isEnabled ? " on\n" : " off\n");
    }
    uint64_t GetTime() const override { return time; }

    // Empties the text as well, so that the next comparison sees only what has come since.
    core::string TakeQueued() { return std::exchange(queued, core::string()); }
    AnalyticsResult Register(uint32_t perHour, uint32_t items = 1, const char* vendor = "quarn.test")
    {
        return limits.RegisterEventWithLimit("step", perHour, items, vendor, 1, "", "");
    }
    AnalyticsResult Send() { return limits.SendEventWithLimit("step", nullptr, 1, ""); }
    void Configure(const std::string& events)
    {
        JSONRead reader(("{\"connect\":{\"events\":{\"limits\":" + events + "}}}").c_str());
        limits.ReadConnectConfig("connect", reader);
    }

    bool isAllowed = true;
    uint64_t time = 1000;
    core::string queued;
    // Stands last, so that the members its callbacks use are there before it and are destroyed
    // after it.
    EventLimits limits{*this};
};
} // namespace

TEST_F(EventLimitsTest, KnowsEventsByTheirRegistration)
{
    EXPECT_EQ(Send(), kAnalyticsDisabled);
    // These values are just past what is allowed: 10001 events an hour and 1001 items. The
    // registration further down takes 10000 and 1000.
    EXPECT_EQ(Register(10001), kAnalyticsSizeLimit);
    EXPECT_EQ(Register(1, 1001), kAnalyticsTooManyItems);
    EXPECT_EQ(Register(1, 0), kAnalyticsInvalidData);
    EXPECT_EQ(Register(1, 1, "Quarn.test"), kAnalyticsInvalidData);
    // None of the refused registrations has left an event behind, so there is nothing to give a
    // priority to.
    EXPECT_EQ(limits.SetEventWithLimitPriority("step", 8, 1, ""), kAnalyticsDisabled);

    EXPECT_EQ(limits.RegisterEventWithLimit("step", 10000, 1000, "quarn.test", 1, "", "test.dll"), kAnalyticsOk);
    EXPECT_EQ(limits.SetEventWithLimitPriority("step", 8, 1, ""), kAnalyticsOk);
    // The prefix "analytics" and the empty one lead to the same event: the end point set here
    // turns up when Send uses the empty prefix.
    EXPECT_EQ(limits.SetEventWithLimitEndPoint("step", "there", 1, "analytics"), kAnalyticsOk);
    EXPECT_EQ(Send(), kAnalyticsOk);
    EXPECT_EQ(TakeQueued(), "{\"type\":\"step\",\"assembly_info\":\"test.dll\",\"ts\":0} to there with 8\n");

    EXPECT_EQ(limits.EnableEventWithLimit("step", false, 1, ""), kAnalyticsOk);
    EXPECT_EQ(TakeQueued(), "analytics.step.v1 off\n");
    EXPECT_EQ(Send(), kAnalyticsDisabled);
    limits.EnableEventWithLimit("step", true, 1, "");
    EXPECT_EQ(limits.IsEventWithLimitEnabled("step", 1, ""), kAnalyticsOk);
    // The configuration can switch off an event that the script has just enabled.
    Configure(R"({"analytics.step.v1":{"enabled":false}})");
    EXPECT_EQ(limits.IsEventWithLimitEnabled("step", 1, ""), kAnalyticsDisabled);
    EXPECT_EQ(Send(), kAnalyticsDisabled);
    // This replaces the entry that disabled the event. The full name analytics.step.v1 has 17
    // characters, one more than the 16 given here.
    Configure(R"({"analytics.step.v1":{"limits":16}})");
    EXPECT_EQ(Send(), kAnalyticsSizeLimit);
    // Takes the limit away again, so that the refusal below comes from isAllowed alone.
    Configure("null");
    isAllowed = false;
    EXPECT_EQ(Send(), kAnalyticsDisabled);
}

TEST_F(EventLimitsTest, DropsWhatIsTooMuchForAnHour)
{
    Register(2);
    // Ten minutes into the hour. The hour is counted from 0 and not from the registration at 1000,
    // so 600000 are over and 3600000 - 600000 = 3000000 are left.
    time = 600000;
    for (const AnalyticsResult expected : {kAnalyticsOk, kAnalyticsOk, kAnalyticsRateLimit, kAnalyticsRateLimit})
        EXPECT_EQ(Send(), expected);
    // Two events pass and two are dropped, but the limit is reported just once.
    const char* const expected = "{\"type\":\"step\",\"ts\":0}\n{\"type\":\"step\",\"ts\":0}\n"
                                 "{\"type\":\"eventLimitReached\",\"ts\":0,\"limit\":2,"
                                 "\"time_remaining_in_msec\":600000,\"limit_reached_in_msec\":3000000,"
                                 "\"name\":\"analytics.step.v1\"}\n";
    EXPECT_EQ(TakeQueued(), expected);
    // The first event of the next hour brings the report of the two dropped ones, which is queued
    // ahead of the event itself.
    time = 3600000;
    EXPECT_EQ(Send(), kAnalyticsOk);
    EXPECT_EQ(TakeQueued(), "{\"type\":\"eventLimitResumed\",\"ts\":0,\"dropped_events\":2,"
                            "\"name\":\"analytics.step.v1\"}\n{\"type\":\"step\",\"ts\":0}\n");
}

TEST_F(EventLimitsTest, ReportsOfLimitsHaveLimits)
{
    Configure(R"({"analytics.eventLimitReached.v1":{"max_event_per_hour":1}})");
    // With a limit of 0, every window turns its first event away and has something to report. The
    // three reports share one name, which may be sent once an hour, so one line is left.
    EventWindow windows[3];
    for (EventWindow& window : windows)
        EXPECT_FALSE(limits.AdmitToWindow(0, window, "custom", false));
    EXPECT_EQ(std::count(queued.begin(), queued.end(), '\n'), 1);
}

TEST_F(EventLimitsTest, TakesFullNamesApart)
{
    core::string name, prefix = "none";
    uint32_t version = 5;
    // A name without dots sets only the name. Version and prefix keep what the caller put there.
    EventLimits::ParseFullName("alone", name, version, prefix);
    EXPECT_EQ(name, "alone");
    EXPECT_EQ(prefix, "none");
    EXPECT_EQ(version, 5U);
    EventLimits::ParseFullName("analytics.appStart.v12", name, version, prefix);
    EXPECT_EQ(prefix, "analytics");
    EXPECT_EQ(name, "appStart");
    EXPECT_EQ(version, 12U);
}
