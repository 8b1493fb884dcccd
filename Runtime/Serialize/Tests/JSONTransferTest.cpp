/*
 * Checks how values turn into JSON text and back, mostly with a document of one field called "v".
 * Write gives the text for a value; Read wraps a piece of JSON in such a document and reads it
 * into a field that already holds something, so that an ignored value can be told from one
 * converted to zero. Settings brings a version, nested arrays, structs and a reference together,
 * and kSettings is its exact text, which one test expects from the writer and another hands to the
 * reader.
 */
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Math/Vector3f.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/JSONText.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace
{
template <class T>
core::string Write(const T& value, uint32_t metaFlags = kMetaNone, uint64_t flags = 0)
{
    JSONWrite transfer(flags);
    transfer.Transfer(value, "v", metaFlags);
    core::string text;
    transfer.OutputToString(text, false);
    return text;
}

/// What a field that held `value` holds after reading {"v": json}.
template <class T>
T Read(const char* json, T value = T(), uint32_t metaFlags = kMetaNone)
{
    JSONRead transfer(core::string("{\"v\":") + json + "}");
    EXPECT_FALSE(transfer.GetErrorText()) << json;
    transfer.Transfer(value, "v", metaFlags);
    // The field counts as read even where its value cannot be converted and the old one stays, as
    // with "true" for an int64_t.
    EXPECT_TRUE(transfer.DidReadLastField());
    return value;
}

struct Settings
{
    // The sign of the negative zero is lost in the text: z is written as 0.0.
    Vector3f position = Vector3f(1, 2, -0.0F);
    dynamic_array<core::string> names = {core::string("a\"b"), core::string()};
    dynamic_array<dynamic_array<int32_t>> table = {{1, 2}, {}};
    dynamic_array<Rectf> areas = {Rectf(0, 0, 640, 0.1F)};
    PPtr<NamedObject> object = PPtr<NamedObject>(-12);
    int64_t added = 7;
    bool isOld = false;

    static const char* GetTypeString() { return "Settings"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(3);
        // Not a field of the text, just what the transfer says of the version: false for a stored
        // "3", true for a text without serializedVersion.
        isOld = transfer.IsVersionSmallerOrEqual(2);
        transfer.Transfer(position, "position");
        transfer.Transfer(names, "names");
        transfer.Transfer(table, "table");
        transfer.Transfer(areas, "areas");
        transfer.Transfer(object, "object");
        transfer.Transfer(added, "added");
    }
};
constexpr char kSettings[] =
    R"({"v":{"serializedVersion":"3","position":{"x":1.0,"y":2.0,"z":0.0},"names":["a\"b",""],"table":[[1,2],[]],)"
    R"("areas":[{"serializedVersion":"2","x":0.0,"y":0.0,"width":640.0,"height":0.10000000149011612}],)"
    R"("object":{"instanceID":-12},"added":7}})";
} // namespace

TEST(JSONWrite, WritesEveryKindOfField)
{
    EXPECT_EQ(Write(uint8_t(2)), R"({"v":2})");
    EXPECT_EQ(Write(uint8_t(2), kMetaBool), R"({"v":true})");
    EXPECT_EQ(Write(true), R"({"v":true})");
    EXPECT_EQ(Write(uint64_t(-1)), R"({"v":18446744073709551615})");
    // Hexadecimal text gives the lowest byte first, hence the 01 at the front.
    EXPECT_EQ(Write(int64_t(1), kMetaHexadecimal), R"({"v":"0100000000000000"})");
    EXPECT_EQ(Write(-0.0F), R"({"v":0.0})");
    EXPECT_EQ(Write(NAN), R"({"v":NaN})");
    EXPECT_EQ(Write(-INFINITY), R"({"v":-Infinity})");
    EXPECT_EQ(Write(ColorRGBA32(1, 2, 3, 4)), R"({"v":{"r":1,"g":2,"b":3,"a":4}})");
    // The meta flag alone leaves nothing out; the field disappears when the transfer has
    // kTransferSkipNamesInJSON as well.
    EXPECT_EQ(Write(1, kMetaNotInJSON), R"({"v":1})");
    EXPECT_EQ(Write(1, kMetaNotInJSON, kTransferSkipNamesInJSON), "{}");
    EXPECT_EQ(Write(Settings()), kSettings);

    // Two fields of the same name both end up in the text; the second does not replace the first.
    JSONWrite transfer;
    const dynamic_array<int32_t> numbers = {1};
    transfer.Transfer(numbers, "a");
    transfer.Transfer(numbers[0], "a");
    core::string text;
    transfer.OutputToString(text, true);
    EXPECT_EQ(text, "{\n    \"a\": [\n        1\n    ],\n    \"a\": 1\n}");
}

TEST(JSONRead, ConvertsValuesToTheFieldsType)
{
    for (const char* three : {"3", "3.7", "\"3\"", "\" 3.7\""})
        EXPECT_EQ(Read<int32_t>(three), 3) << three;
    EXPECT_EQ(Read<int32_t>("-3.7"), -3);
    // Without kMetaBool a bool gives an int32_t 0 and overwrites the 5, while the int64_t further
    // down keeps its 9.
    EXPECT_EQ(Read<int32_t>("true", 5), 0);
    EXPECT_EQ(Read<uint8_t>("true"), 0);
    EXPECT_EQ(Read<uint8_t>("true", 0, kMetaBool), 1);
    EXPECT_EQ(Read<uint32_t>("\"TRUE\"", 0, kMetaBool), 1u);
    // Too big for 16 bits, so the upper bits are dropped: 70000 - 65536 = 4464.
    EXPECT_EQ(Read<uint16_t>("70000"), 4464);
    EXPECT_EQ(Read<int32_t>("1e300"), -1); // the low bits of the largest number

    EXPECT_EQ(Read<int64_t>("1.5"), 1);
    EXPECT_EQ(Read<int64_t>("-1.5"), -1);
    EXPECT_EQ(Read<uint64_t>("-1"), 4294967295u);
    EXPECT_EQ(Read<int64_t>("5000000000.0"), 5000000000);
    // 64-bit fields stop at their greatest value instead of dropping bits.
    EXPECT_EQ(Read<int64_t>("18446744073709551615"), INT64_MAX);
    EXPECT_EQ(Read<uint64_t>("1e30"), UINT64_MAX);
    EXPECT_EQ(Read<uint64_t>("18446744073709551615"), UINT64_MAX);
    EXPECT_EQ(Read<int64_t>("true", 9), 9);
    EXPECT_EQ(Read<int64_t>("\"ffffffffffffffff\"", 0, kMetaHexadecimal), -1);

    // Inside quotes the number ends at the e; outside them the exponent counts.
    EXPECT_EQ(Read<float>("\"1e5\""), 1);
    EXPECT_EQ(Read<float>("1e5"), 100000);
    EXPECT_TRUE(std::isinf(Read<float>("-Infinity")));
    EXPECT_TRUE(Read<bool>("\"True\""));
    EXPECT_TRUE(Read<bool>("2"));
    EXPECT_FALSE(Read<bool>("0.0"));
    EXPECT_FALSE(Read<bool>("\"yes\""));
    EXPECT_EQ(Read<core::string>("12"), "12");
    EXPECT_EQ(Read<core::string>("1.5"), "1.500000");
    EXPECT_EQ(Read<core::string>("null", "old"), "");

    const dynamic_array<int32_t> five = {1, 2, 3, 4, 5};
    // An array takes the length of the text and null empties it, while an object is no array and
    // leaves the five elements alone.
    EXPECT_EQ(Read("[7,8,9]", five), (dynamic_array<int32_t>{7, 8, 9}));
    EXPECT_EQ(Read("null", five), dynamic_array<int32_t>());
    EXPECT_EQ(Read("{}", five), five);
}

TEST(JSONRead, ReadsWhatWasWritten)
{
    JSONRead transfer(kSettings);
    Settings settings;
    // Each stored member gets another value than the text has, or the comparison at the end would
    // also pass for fields that were not read.
    settings.position = Vector3f(9, 9, 9);
    settings.names.clear();
    settings.table.clear();
    settings.areas.clear();
    settings.object = PPtr<NamedObject>();
    settings.added = 0;
    transfer.Transfer(settings, "v");
    EXPECT_FALSE(settings.isOld);
    EXPECT_EQ(Write(settings), kSettings);
}

TEST(JSONRead, KeepsFieldsWithoutAMember)
{
    RegisterAllowNameConversion("Settings", "count", "added");
    // The text holds neither version nor names: names keeps its two defaults, and count lands in
    // added through the registered conversion.
    JSONRead transfer(R"({"v":{"count":3}})");
    Settings settings;
    transfer.Transfer(settings, "v");
    EXPECT_TRUE(settings.isOld);
    EXPECT_EQ(settings.added, 3);
    EXPECT_EQ(settings.names.size(), 2u);
    transfer.Transfer(settings, "w");
    EXPECT_FALSE(transfer.DidReadLastField());

    // Of several old names, the order of the text does not decide.
    RegisterAllowNameConversion("Settings", "amount", "added");
    JSONRead both(R"({"v":{"count":3,"amount":4}})");
    both.Transfer(settings, "v");
    EXPECT_EQ(settings.added, 4);
}

TEST(JSONRead, RefusesDamagedTextHoweverDeep)
{
    const core::string deep(200000, '[');
    EXPECT_TRUE(JSONRead(deep).GetErrorText());
    EXPECT_FALSE(JSONRead(deep + core::string(200000, ']')).GetErrorText());

    int32_t value = 5;
    JSONRead cut(R"({"v":3,)");
    EXPECT_STREQ(cut.GetErrorText(), "Missing a name for object member.");
    // The 3 stands before the damage, yet nothing is taken from a text with an error.
    cut.Transfer(value, "v");
    EXPECT_EQ(value, 5);
}

TEST(JSONRead, ReadsTextsWhateverTheyHold)
{
    // Puts each character from 1 to 127, quotes, backslashes and control characters among them, at
    // each place of the text; the ~ around it needs no escape.
    for (const size_t length : {1, 3, 4, 7, 10, 17})
        for (size_t place = 0; place < length; ++place)
            for (int character = 1; character < 128; ++character)
            {
                core::string text(length, '~');
                text[place] = char(character);
                core::string read;
                JSONRead(Write(text)).Transfer(read, "v");
                EXPECT_EQ(read, text);
            }
}

TEST(JSONRead, ReadsFilesOfAnyEditor)
{
    JSONRead transfer("\xEF\xBB\xBF{\r\n\t\"v\": 3\r\n}\r\n");
    int32_t value = 0;
    transfer.Transfer(value, "v");
    EXPECT_EQ(value, 3);
}

TEST(JSONRead, ReadsTheNearestNumberThereIs)
{
    std::mt19937_64 random(5);
    char number[400];
    for (int round = 0; round < 20'000; ++round)
    {
        // The shift by 0 to 63 bits gives whole numbers of very different length, every third of
        // them negative; dividing by a power of two then adds fractions.
        const double digits = double(random() >> random() % 64) * (round % 3 ? 1.0 : -1.0);
        const int length =
            snprintf(number, sizeof(number), "%.*f", int(random() % 20), digits / double(1ULL << random() % 64));
        // Every second number gets an exponent from -340 to 299, which reaches past both ends of
        // double. strtod decides what is right, and what it calls infinite is skipped.
        if (round % 2)
            snprintf(number + length, sizeof(number) - length, "e%i", int(random() % 640) - 340);
        if (const double expected = strtod(number, nullptr); std::isfinite(expected))
        {
            ASSERT_EQ(Read<double>(number), expected) << number;
        }
    }
    // Too small for a double, the number becomes zero but keeps its sign, which == would not tell.
    EXPECT_TRUE(std::signbit(Read<double>("-1e-400")));
    EXPECT_TRUE(JSONRead("[1e-400e-400]").GetErrorText());
}

TEST(JSONRead, RefusesNumbersThatNoDoubleHolds)
{
    for (const char* number : {"1e400", "-2e308", "4.7090047569621357569460614024633582421e319"})
    {
        const core::string text = core::string("[1,") + number + "]";
        const JSONRead transfer(text);
        EXPECT_STREQ(transfer.GetErrorText(), "Number too big to be stored in double.");
        // The offset is that of the number's first character: "[1," takes places 0 to 2.
        EXPECT_EQ(transfer.GetErrorOffset(), 3u);
        core::string compact;
        EXPECT_FALSE(MinifyJSON(text, compact));
    }
}
