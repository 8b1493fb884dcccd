/*
 * Tests a callback array under changes during a call, when it is full, and with two threads. The
 * callbacks of the first test write into one shared text, so its order shows who was called at
 * which depth.
 */
#include "Runtime/Core/CallbackArray.h"

#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>
#include <string>
#include <thread>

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
    // The entry removes itself and adds another while the array is being walked.
    s_Callbacks.Unregister(&Once);
    s_Callbacks.Register(&Note, const_cast<char*>("new"));
}
void Again(int depth)
{
    // Only depth 0 calls again, which ends the recursion after one level.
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
    // Unregistering took out the earlier of the two equal entries, so "b" comes before "a". The
    // inner call runs Once, and the outer one then skips it but reaches "new".
    s_Callbacks.Invoke(0);
    EXPECT_EQ(s_Calls, "b1 a1 new1 b0 a0 new0 ");
    EXPECT_EQ(s_Callbacks.GetCount(), 4u);
}

TEST(CallbackArray, ReportsWhenItIsFull)
{
    static constinit CallbackArray<> s_Full{};
    CapturedLog log;
    // The loop registers one callback more than there is room for; the last is refused and logged.
    for (uint32_t i = 0; i <= kMaxCallback; ++i)
        s_Full.Register([] {});
    EXPECT_EQ(log.GetText(), "Callback registration failed. Increase kMaxCallback.\n");
    EXPECT_EQ(s_Full.GetCount(), kMaxCallback);
}

TEST(CallbackArray, SeveralThreadsMayInvokeIt)
{
    static constinit CallbackArray<std::atomic<int>&> s_Shared{};
    const auto count = [](std::atomic<int>& calls) { ++calls; };
    s_Shared.Register(count);
    std::atomic<int> calls = 0;
    const auto invoke = [&]
    {
        for (int i = 0; i < 10000; ++i)
            s_Shared.Invoke(calls);
    };
    std::thread other(invoke);
    invoke();
    other.join();
    // Two threads with 10000 calls each must add up, with none lost or doubled.
    EXPECT_EQ(calls, 20000);
    s_Shared.Unregister(count);
    EXPECT_EQ(s_Shared.GetCount(), 0u) << "nobody invokes it any more";
}
