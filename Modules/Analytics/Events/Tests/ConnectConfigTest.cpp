/*
 * Checks how the configuration is read from JSON, and how the stored values of the statistics are
 * saved and loaded. The tests read several texts into the same object, one after another, because
 * the point is what stays when a later text leaves something out or holds a value that can't be
 * used.
 */
#include "Modules/Analytics/Events/ConnectConfig.h"
#include "Modules/Analytics/Events/AnalyticsValues.h"
#include "Runtime/Serialize/JSONRead.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::ElementsAre;

namespace
{
// The assertion ends only this function when the text can't be parsed. The test that called it
// goes on, with the config as it was.
void Read(ConnectConfigValue& config, const char* text)
{
    JSONRead reader(text);
    ASSERT_FALSE(reader.GetErrorText()) << text;
    ReadConnectConfigValue(config, "connect", reader);
}

/// "name limits" of all events.
std::string Limits(const ConnectConfigValue& config)
{
    std::string text;
    for (const auto& [name, event] : config.events.limits)
        text += std::string(name.c_str()) + ' ' + std::to_string(event.maxNameSize) + ' ';
    return text;
}
} // namespace

TEST(ConnectConfigTest, KeepsWhatATextLeavesOut)
{
    ConnectConfigValue config;
    // A list in place of the object changes nothing, and the "enabled" of another section doesn't
    // count.
    Read(config, R"({"connect":[1],"other":{"enabled":false}})");
    EXPECT_TRUE(config.isEnabled);
    // Values of other types are converted where that works: "600" and "12" become numbers, while
    // "no" switches off. Zeros are dropped from lists, so [0,45,0,90] gives 45 and 90. As nothing
    // is left of [0,0], the list of before stays.
    Read(config, R"({"connect":{"enabled":"no","events_end_point":"e","app_running_timeout_in_sec":[0,45,0,90],)"
                 R"("session":{"resume_timeout_in_sec":"600","dispatch_retry_in_sec":[0,0],)"
                 R"("grouping":{"max_num_in_group":true,"max_num_in_queue":"12"}}}})");
    // A timeout of 0 doesn't replace the 600 that was read before.
    Read(config, R"({"connect":{"session":{"resume_timeout_in_sec":0}}})");
    EXPECT_FALSE(config.isEnabled);
    EXPECT_EQ(config.eventsEndPoint, "e");
    EXPECT_THAT(config.appRunningTimeoutInSec, ElementsAre(45, 90));
    EXPECT_THAT(config.session.dispatchRetryInSec, ElementsAre(1, 2, 30, 60, 120, 300));
    EXPECT_EQ(config.session.resumeTimeoutInSec, 600);
    EXPECT_EQ(config.session.grouping.maxNumInGroup, 0U);
    EXPECT_EQ(config.session.grouping.maxNumInQueue, 12U);
    EXPECT_EQ(config.session.grouping.maxTimeoutInSec, 300U);

    // The list has 21 entries: a zero and the numbers from 2 to 21. Without the zero there would
    // be 20, so the expected 19 show that the length is limited as well.
    Read(config,
         R"({"connect":{"app_running_timeout_in_sec":[0,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17,18,19,20,21]}})");
    EXPECT_EQ(config.appRunningTimeoutInSec.size(), 19U);
}

TEST(ConnectConfigTest, HasLimitsByName)
{
    ConnectConfigValue config;
    const auto read = [&](const std::string& limits)
    {
        Read(config, ("{\"connect\":{\"events\":{\"limits\":" + limits + "}}}").c_str());
        return Limits(config);
    };
    // The second "b" wins with its 5. The 3 that is read next is no map and changes nothing.
    EXPECT_EQ(read(R"({"b":{},"a":{"limits":7},"b":{"limits":5}})"), "a 7 b 5 ");
    EXPECT_EQ(read("3"), "a 7 b 5 ");
    // The list replaces the whole map, so "b" is gone, and of the two entries for "a" the first
    // one stays.
    EXPECT_EQ(read(R"([{"first":"a","second":{"limits":5}},{"first":"a","second":{"limits":7}}])"), "a 5 ");
    EXPECT_EQ(read("null"), "");

    // A priority of -1 means that none is set, while 0 is a priority like others.
    read(R"({"none":{"event_priority":-1},"zero":{"event_priority":0},)"
         R"("collected":{"continuous_event_config":{"collector_name":"c","interval":"0.5","period":300}}})");
    EXPECT_FALSE(config.events.limits["none"].eventPriority.has_value());
    EXPECT_EQ(config.events.limits["zero"].eventPriority, 0U);
    const EventDataConfig& collected = config.events.limits["collected"].continuousEventConfig;
    EXPECT_EQ(collected.collectorName, "c");
    EXPECT_EQ(collected.interval, 0.5F);
    EXPECT_EQ(collected.period, 300);
}

TEST(AnalyticsValuesTest, OutliveTheGame)
{
    AnalyticsValues values;
    core::string text;
    SaveAnalyticsValues(values, text);
    EXPECT_EQ(text, R"({"config_etag":"","app_info_hash":0,"app_installed":false,"engine_ver":"","app_ver":"",)"
                    R"("registered_events":{}})");
    // The hash is too large for a signed 32-bit number, so the round trip also shows that its
    // upper half survives.
    const char* const stored = R"({"config_etag":"abc","app_info_hash":4000000000,"app_installed":true,)"
                               R"("engine_ver":"e","app_ver":"1.0","registered_events":{"x":2}})";
    EXPECT_TRUE(LoadAnalyticsValues(values, stored));
    EXPECT_FALSE(LoadAnalyticsValues(values, ""));
    // Text that breaks off is still reported as loaded, but it changes none of the values, as the
    // comparison below shows.
    EXPECT_TRUE(LoadAnalyticsValues(values, "{\"app_ver\":"));
    SaveAnalyticsValues(values, text);
    EXPECT_EQ(text, stored);

    // Reset clears the tag, the hash and the installed flag. The engine's version and the
    // registered events stay.
    values.Reset();
    EXPECT_TRUE(LoadAnalyticsValues(values, R"({"app_ver":"2"})"));
    SaveAnalyticsValues(values, text);
    EXPECT_EQ(text, R"({"config_etag":"","app_info_hash":0,"app_installed":false,"engine_ver":"e","app_ver":"2",)"
                    R"("registered_events":{"x":2}})");
}
