/*
 * Compares events with the exact text they become, so the order of the members, the escaping and
 * the members that are left out all count. Line serializes an event with the usual version and
 * prefix, and some tests use version 0 to get the flat form. Several events are written twice, to
 * show that writing doesn't use up their parameters.
 */
#include "Modules/Analytics/Events/CustomEventData.h"
#include "Modules/Analytics/Events/LimitEvents.h"
#include "Modules/Analytics/Events/TransactionEventRecord.h"

#include <gtest/gtest.h>

namespace
{
core::string Line(const EventRecord& event, uint32_t version = 1, const char* prefix = "analytics")
{
    core::string text;
    SerializeEvent(event, nullptr, text, version, prefix);
    return text;
}
} // namespace

TEST(EventRecordTest, IsOneLineOfText)
{
    EventRecord event("appPause", 0);
    event.ts = 1700000000000;
    EXPECT_EQ(Line(event), R"({"type":"analytics.appPause.v1","msg":{"ts":1700000000000}})");
    // Until now the time since the start was 0 and didn't appear in the line.
    event.tSinceStart = 5;
    EXPECT_EQ(Line(event, 0), R"({"type":"appPause","ts":1700000000000,"t_since_start":5})");
    core::string type, text;
    // Without a prefix the name has no leading dot, but the version is still added.
    SerializeEvent(event, &type, text, 2, nullptr);
    EXPECT_EQ(type, "appPause.v2");

    TransactionEventRecord purchase;
    purchase.productID = "lamp \"red\"\n";
    purchase.amount = 1.5;
    purchase.currency = "EUR";
    // This is 9223372036854775807, the largest signed 64-bit number, which must come out with all
    // its digits.
    purchase.transactionID = UINT64_MAX >> 1;
    // The closing braces are missing, so that the same text serves with and without a receipt.
    const core::string beforeReceipt =
        R"({"type":"analytics.transaction.v1","msg":{"ts":0,"productid":"lamp \"red\"\n","amount":1.5,"currency":"EUR",)"
        R"("transactionid":9223372036854775807,"iap_service":false)";
    EXPECT_EQ(Line(purchase), beforeReceipt + "}}");
    purchase.receiptSignature = "s";
    EXPECT_EQ(Line(purchase), beforeReceipt + R"(,"receipt":{"signature":"s"}}})");

    EXPECT_EQ(Line(LimitReachedEvent(2, 600000, 3000000, "a.b.v1", false)),
              R"({"type":"analytics.eventLimitReached.v1","msg":{"ts":0,"limit":2,"time_remaining_in_msec":600000,)"
              R"("limit_reached_in_msec":3000000,"name":"a.b.v1"}})");
    EXPECT_EQ(Line(LimitResumedEvent(3, "", true)),
              R"({"type":"analytics.customLimitResumed.v1","msg":{"ts":0,"dropped_events":3}})");
}

TEST(EventRecordTest, ParametersStandAmongTheFields)
{
    ParamsEventRecord event("level", 0);
    EXPECT_EQ(Line(event), R"({"type":"analytics.level.v1","msg":{"ts":0}})");
    // Text that breaks off adds nothing: the line expected below holds only what the next call and
    // the number bring.
    EXPECT_FALSE(ParamsEventRecord::FillFromJson(event.GetParameters(), "{\"a\":"));
    // Spaces and line breaks between the tokens go, while the escaped quote in the name stays. The
    // event must remain a single line.
    EXPECT_TRUE(ParamsEventRecord::FillFromJson(event.GetParameters(), "{ \"a\\\"\" : [ 1, null ],\n\"b\": {} }"));
    int32_t number = 7;
    event.GetParameters().Transfer(number, "c");

    const char* const expected = R"({"type":"level","a\"":[1,null],"b":{},"c":7,"ts":0})";
    EXPECT_EQ(Line(event, 0), expected);
    EXPECT_EQ(Line(event, 0), expected) << "the parameters are still there";

    JSONWrite text;
    EXPECT_TRUE(ParamsEventRecord::FillFromJson(text, "[1]"));
    EXPECT_EQ(Line(ParamsEventRecord("list", text), 0), R"({"type":"list","ts":0})");
}

TEST(EventRecordTest, ScriptsPutEventsTogether)
{
    CustomEventData event("levelDone");
    // As long as nothing is added, there is no "custom_params".
    EXPECT_EQ(Line(event), R"({"type":"analytics.custom.v1","msg":{"ts":0,"name":"levelDone"}})");
    EXPECT_TRUE(event.AddString("title", "cellar"));
    EXPECT_TRUE(event.AddInt32("count", -2));
    // A name can be used once, even if the second value has another type.
    EXPECT_FALSE(event.AddDouble("title", 1));
    // The names and the text have 5 + 6 + 5 characters, and the int32 adds 4 bytes: 20. The
    // refused value isn't counted.
    EXPECT_EQ(event.GetItemsSize(), 20U);
    EXPECT_EQ(event.GetItemCount(), 2U);
    EXPECT_TRUE(event.AddUInt64("all", UINT64_MAX));
    EXPECT_TRUE(event.AddBool("alone", true));

    const char* const expected = R"({"type":"analytics.custom.v1","msg":{"custom_params":{"title":"cellar","count":-2,)"
                                 R"("all":18446744073709551615,"alone":true},"ts":0,"name":"levelDone"}})";
    EXPECT_EQ(Line(event), expected);
    EXPECT_EQ(Line(event), expected) << "it can be sent again";
}
