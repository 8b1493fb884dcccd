#include "Runtime/Core/CallbackArray.h"

#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>
#include <string>

namespace
{
constinit CallbackArray<int> s_Callbacks{};
std::string s_Calls;

void Note(void* name, int depth)
{
    s_Calls += static_cast<const char*>(name) + std::to_string(depth) + " ";
}
void Once(int)
{
    s_Callbacks.Unregister(&Once);
    s_Callbacks.Register(&Note, const_cast<char*>("new"));
}
void Again(int depth)
{
    if (depth == 0)
        s_Callbacks.Invoke(1);
}
} // namespace

TEST(CallbackArray, MayChangeWhileItIsInvoked)
{
    char first[] = "a", last[] = "b";
    s_Callbacks.Register(&Note, first);
    s_Callbacks.Register(&Again);
    s_Callbacks.Register(&Once);
    s_Callbacks.Register(&Note, last);
    s_Callbacks.Register(&Note, first);
    s_Callbacks.Unregister(&Note, first);
    s_Callbacks.Invoke(0);
    EXPECT_EQ(s_Calls, "b1 a1 new1 b0 a0 new0 ");
    EXPECT_EQ(s_Callbacks.GetCount(), 4u);
}

TEST(CallbackArray, ReportsWhenItIsFull)
{
    static constinit CallbackArray<> s_Full{};
    CapturedLog log;
    for (uint32_t i = 0; i <= kMaxCallback; ++i)
        s_Full.Register([] {});
    EXPECT_EQ(log.GetText(), "Callback registration failed. Increase kMaxCallback.\n");
    EXPECT_EQ(s_Full.GetCount(), kMaxCallback);
}
