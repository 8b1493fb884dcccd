/*
 * Drives the delayed call manager with a clock of fixed steps and compares the order of events as
 * text. Note writes the name of a call when it runs, NoteCleanup writes the same name after a "~"
 * when its data is released, and Frame moves time on, runs one pass and hands back what was
 * written. So "a~a" means that a ran and was then cleaned up.
 */
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/GameObjectSystem.h"

#include <cmath>
#include <gtest/gtest.h>

namespace
{
std::string s_Trace;

int32_t Note(Object*, void* name)
{
    s_Trace += static_cast<const char*>(name);
    return 1;
}
void NoteCleanup(void* name)
{
    s_Trace += std::string("~") + static_cast<const char*>(name);
}
// Changes the list from within a pass: it cancels the calls of Note whose names start with b, and
// adds a new one without delay.
int32_t CancelB(Object* object, void*)
{
    s_Trace += "x";
    GetDelayedCallManager().CancelCallDelayed(object->GetInstanceID(), &Note,
                                              [](void* name, void*) { return *static_cast<const char*>(name) == 'b'; });
    GetDelayedCallManager().CallDelayed(&Note, object->GetInstanceID(), const_cast<char*>("n"), nullptr,
                                        kRunDynamicFrameRate, 0);
    return 0;
}

struct DelayedCallManagerTest : testing::Test, GameObjectSystem
{
    DelayedCallManagerTest()
    {
        s_Trace.clear();
        // Each update of the time manager now adds one second, so a delay of 2 ends with the
        // second Frame.
        GetTimeManager().SetCaptureDeltaTime(1);
    }

    void Call(const char* name, uint32_t mode, float delay, float repeatRate = 0)
    {
        calls.CallDelayed(&Note, target->GetInstanceID(), const_cast<char*>(name), &NoteCleanup, mode, delay,
                          repeatRate);
    }
    std::string Frame(uint32_t mode = kRunDynamicFrameRate)
    {
        GetTimeManager().Update(0);
        calls.Update(mode);
        return std::exchange(s_Trace, "");
    }

    DelayedCallManager& calls = GetDelayedCallManager();
    // Any object will do, since Note does not look at it; the manager needs its instance ID.
    Object* target = MakeObject<TimeManager>();
};
} // namespace

// Calls due at the same time run in the order they were added, so b, c and r share the second
// frame. The call f is due at once but waits for a fixed pass. As r repeats, no "~r" follows it
// until its target is deleted; then the cleanup comes without a run.
TEST_F(DelayedCallManagerTest, CallsRunWhenTheyAreDue)
{
    Call("b", kRunDynamicFrameRate, 2);
    Call("c", kRunDynamicFrameRate, 2);
    Call("a", kRunDynamicFrameRate, 1);
    Call("f", kRunFixedFrameRate, 0);
    Call("r", kRunDynamicFrameRate, 2, 2);
    Call("?", kRunDynamicFrameRate, std::nanf("")); // never, and in nobody's way
    EXPECT_EQ(Frame(), "a~a");
    EXPECT_EQ(Frame(), "b~bc~cr");
    EXPECT_EQ(Frame(kRunFixedFrameRate), "f~f");
    EXPECT_EQ(Frame(), "r");
    Call("w", kRunDynamicFrameRate | kWaitForNextFrame, 0);
    // A second pass in the same frame, without a step of time, must leave w alone.
    calls.Update(kRunDynamicFrameRate);
    EXPECT_EQ(s_Trace, "");
    EXPECT_EQ(Frame(), "w~w");

    DeleteObjectInternal(target);
    EXPECT_EQ(Frame(), "~r");
    calls.ClearAll();
    EXPECT_EQ(s_Trace, "~?");
}

/// Five frames of 0.02 seconds are 0.1, however the numbers are rounded.
TEST_F(DelayedCallManagerTest, WaitsThatEndWithAFrameTakeNoOtherOne)
{
    for (const int rate : {100, 60, 50, 30, 20, 10})
    {
        GetTimeManager().SetCaptureDeltaTime(1 / float(rate));
        // The rates are multiples of ten, so the expected count is whole: 30 frames a second and
        // 0.7 seconds give 21. The hundred rounds start at ever later times, where floats round
        // differently.
        for (const int tenths : {1, 2, 3, 6, 7, 11})
            for (int i = 0; i < 100; ++i)
            {
                Call("c", kRunDynamicFrameRate, float(tenths) / 10);
                int frameCount = 1;
                while (Frame().empty())
                    ++frameCount;
                ASSERT_EQ(frameCount, rate * tenths / 10) << rate << ' ' << tenths << ' ' << i;
            }
    }
}

TEST_F(DelayedCallManagerTest, CallbacksMayChangeTheCalls)
{
    calls.CallDelayed(&CancelB, target->GetInstanceID(), nullptr, nullptr, kRunDynamicFrameRate, 0);
    Call("b", kRunDynamicFrameRate, 0);
    Call("c", kRunDynamicFrameRate, 0);
    EXPECT_TRUE(calls.HasDelayedCall(target->GetInstanceID(), &CancelB));
    // The call b was due in this very pass but is cancelled before its turn, so only its cleanup
    // shows. The new call n waits for the next frame despite its delay of 0.
    EXPECT_EQ(Frame(), "x~bc~c");
    EXPECT_EQ(Frame(), "n");
}

TEST_F(DelayedCallManagerTest, CancellingSparesOtherObjects)
{
    const int32_t first = target->GetInstanceID();
    // Neighbouring IDs with mixed delays. No pass is run, so the IDs need not belong to objects.
    for (int32_t i = 0; i < 10000; ++i)
        calls.CallDelayed(&Note, first + i, nullptr, nullptr, kRunDynamicFrameRate, float(i % 7));
    calls.CancelCallDelayed(first, &Note);
    EXPECT_FALSE(calls.HasDelayedCall(first, &Note));
    for (int32_t i = 1; i < 10000; ++i)
        EXPECT_TRUE(calls.HasDelayedCall(first + i, &Note)) << i;
}

// The inner pass runs s, whose mode fits both passes, and the outer one must not run it again. It
// must still get to b, and leave n, added in the middle, to the next frame.
TEST_F(DelayedCallManagerTest, ACallbackMayRunAPassOfItsOwn)
{
    const auto loadScene = [](Object* object, void*) -> int32_t
    {
        GetDelayedCallManager().CallDelayed(&Note, object->GetInstanceID(), const_cast<char*>("n"), nullptr,
                                            kRunDynamicFrameRate, 0);
        GetDelayedCallManager().Update(kAfterSceneLoad);
        return 0;
    };
    calls.CallDelayed(loadScene, target->GetInstanceID(), nullptr, nullptr, kRunDynamicFrameRate, 0);
    Call("s", kRunDynamicFrameRate | kAfterSceneLoad, 0);
    Call("b", kRunDynamicFrameRate, 0);
    EXPECT_EQ(Frame(), "s~sb~b");
    EXPECT_EQ(Frame(), "n");
}
