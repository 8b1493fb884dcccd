#include "Platform/Metal/Programs/CounterBufferUpgrade.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace
{
std::string Declare(const std::string& buffer)
{
    return "\n    device atomic_uint *" + buffer + "_counter = reinterpret_cast<device atomic_uint *> (" + buffer +
           ");";
}
std::string Skip(const std::string& buffer)
{
    return "\n    " + buffer + "_data = reinterpret_cast<device " + buffer +
           "_Type *> (reinterpret_cast<device atomic_uint *> (" + buffer + ") + 1);";
}

struct Upgrade
{
    explicit Upgrade(const std::string& source) : isUpgraded(UpgradeCounterBuffers(source, text, counters, error)) {}

    core::string text, error;
    MetalCounterTable counters = {};
    bool isUpgraded;
};
} // namespace

TEST(CounterBufferUpgradeTest, CountersBecomeParametersInTheFreePlaces)
{
    const std::string head =
        "kernel void computeMain(\n\tdevice char *Foo [[ buffer(0) ]],\n\tconstant Globals& Bar [[ "
        "buffer(2) ]]";
    const std::string rest = ",\n\tuint3 id [[ thread_position_in_grid ]])\n{";
    const std::string end = "\n    Foo_data[0] = 1;\n}\n";
    const Upgrade upgrade(head + rest + Declare("Foo") + Declare("Bar") + Skip("Foo") + Skip("Bar") + end);
    EXPECT_TRUE(upgrade.isUpgraded);
    EXPECT_EQ(upgrade.text, (head +
                             ",\n\t\tdevice atomic_uint* Bar_counter [[ buffer(1) ]],\n\t\tdevice atomic_uint* "
                             "Foo_counter [[ buffer(3) ]]" +
                             rest + end)
                                .c_str());
    EXPECT_EQ(upgrade.counters[0], 4);
    EXPECT_EQ(upgrade.counters[2], 2);
}

TEST(CounterBufferUpgradeTest, TextsWithoutSuchCountersStay)
{
    const std::string parameter = "void main(device char *Foo [[ buffer(0) ]])\n{";
    EXPECT_FALSE(Upgrade(parameter + Declare("Foo") + "\n}").isUpgraded);

    // The counter of another buffer is none of ours.
    const std::string foreign = "\n device atomic_uint *Foo_counter = reinterpret_cast<device atomic_uint *> (Bar);";
    const Upgrade upgrade(parameter + foreign + Skip("Foo") + "\n}");
    EXPECT_TRUE(upgrade.isUpgraded);
    EXPECT_EQ(upgrade.text, (parameter + foreign + "\n}").c_str());
    EXPECT_EQ(upgrade.counters, MetalCounterTable());
}

TEST(CounterBufferUpgradeTest, WhatHasNoPlaceIsAnError)
{
    const auto getError = [](const std::string& parameters)
    {
        const Upgrade upgrade(parameters + Declare("Foo") + Skip("Foo"));
        EXPECT_FALSE(upgrade.isUpgraded);
        return std::string(upgrade.error);
    };
    std::string all;
    for (int i = 0; i < 31; ++i)
        all += "device char *" + std::string(i == 0 ? "Foo" : "Other") + " [[ buffer(" + std::to_string(i) + ") ]] ";
    EXPECT_THAT(getError(all), HasSubstr("too many buffer bindings (max is 31)"));
    EXPECT_THAT(getError("device char *Foo [[ buffer(40) ]]"), HasSubstr("40 is out of range"));
    EXPECT_THAT(getError("device char *Foo [[ buffer(4294967296) ]]"), HasSubstr("out of range"));
    EXPECT_THAT(getError("device char *Other [[ buffer(1) ]]"), HasSubstr("'Foo' has a counter"));
}

TEST(CounterBufferUpgradeTest, LongTextsTakeNoTime)
{
    const std::string noise(4 << 20, 'x');
    EXPECT_TRUE(Upgrade("device char *Foo [[ buffer(0) ]]" + noise + Declare("Foo") + Skip("Foo") + noise).isUpgraded);
}
