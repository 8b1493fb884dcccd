#include "Runtime/Director/Tests/DirectorSystem.h"

#include <cmath>
#include <gtest/gtest.h>
#include <random>

struct PlayableTest : testing::Test, DirectorSystem
{
};

TEST_F(PlayableTest, PortsThatAreTakenOrMissingRefuse)
{
    Playable &clip = Make(), &mixer = Make();
    EXPECT_EQ(clip.GetInputCount(), 0);
    EXPECT_EQ(clip.GetOutputCount(), 1);
    EXPECT_FALSE(Playable::Connect(&clip, &mixer, 1, -1));
    EXPECT_EQ(log.TakeText(), "attempting to explicitly set an output connection to a non-existing port\n");
    EXPECT_FALSE(Playable::Connect(&clip, &mixer, 0, 0)); // the mixer has no input
    EXPECT_EQ(clip.GetOutput(0), nullptr);

    EXPECT_TRUE(Playable::Connect(&clip, &mixer, -1, -1));
    EXPECT_FALSE(Playable::Connect(&clip, &mixer, 0, -1));
    EXPECT_EQ(log.TakeText(), "Cannot connect output 0, it is already connected, the tree topology will be invalid. "
                              "Disconnect it first\n");
    EXPECT_EQ(mixer.GetInputWeight(0), 1);
    mixer.SetInputWeight(0, -1);
    EXPECT_EQ(mixer.GetInputWeight(0), 0);
    mixer.SetInputWeight(0, 0.25F);

    Playable& other = Make();
    EXPECT_TRUE(Playable::Connect(&other, &mixer, 0, 0)); // takes the clip's place
    EXPECT_EQ(clip.GetOutput(0), nullptr);
    EXPECT_EQ(mixer.GetInputWeight(0), 0.25F);
    mixer.DisconnectInput(0);
    EXPECT_EQ(mixer.GetInputWeight(0), 1);
    EXPECT_EQ(other.GetOutput(0), nullptr);
    mixer.DisconnectInput(-1);
    EXPECT_EQ(log.TakeText(), "Attempt to disconnect invalid input (-1)\n");
}

TEST_F(PlayableTest, BothEndsOfEachLinkAgreeWhateverHappens)
{
    std::mt19937 random(3);
    const auto below = [&](size_t end) { return int32_t(random() % end); };
    std::vector<Playable*> playables;
    for (int step = 0; step < 20000; ++step)
    {
        if (playables.size() < 12)
            playables.push_back(&Make());
        Playable& playable = *playables[below(playables.size())];
        Playable& other = *playables[below(playables.size())];
        const int32_t action = below(20);
        const int32_t port = below(other.GetOutputCount() + 1);
        if (action < 14 && port < other.GetOutputCount() && !other.GetOutput(port))
            Playable::Connect(below(10) ? &other : nullptr, &playable, port, below(5) - 1);
        else if (action == 15 && playable.GetInputCount())
            playable.DisconnectInput(below(playable.GetInputCount()));
        else if (action == 16)
            playable.SetInputCount(below(below(20) ? 8 : 200));
        else if (action == 17)
            playable.SetOutputCount(below(5));
        else if (action == 18)
            erase(playables, &playable), graph.DestroyPlayable(playable);

        for (Playable* end : playables)
        {
            for (int32_t i = 0; i < end->GetInputCount(); ++i)
                ASSERT_TRUE(!end->GetInput(i) || end->GetInput(i)->GetOutput(end->GetInputs()[i].sourcePort) == end);
            for (int32_t port = 0; port < end->GetOutputCount(); ++port)
                if (Playable* destination = end->GetOutput(port))
                {
                    int fed = 0;
                    for (int32_t i = 0; i < destination->GetInputCount(); ++i)
                        fed += destination->GetInput(i) == end && destination->GetInputs()[i].sourcePort == port;
                    ASSERT_EQ(fed, 1);
                }
        }
    }
    EXPECT_EQ(graph.GetPlayableCount(), int32_t(playables.size()));
}

TEST_F(PlayableTest, TimeWrapsAtTheDuration)
{
    const struct
    {
        TimeWrapMode mode;
        double duration;
        std::vector<double> times; // after each step of 0.6
        bool isDone;
    } kCases[] = {
        {kTimeWrapNone, 1, {0.6, 1, 1}, true},  {kTimeWrapNone, 1, {0.6, 1}, false},
        {kTimeWrapHold, 1, {0.6, 1, 1}, false}, {kTimeWrapLoop, 1, {0.6, 0.2, 0.8, 0.4}, false},
        {kTimeWrapLoop, 0, {0, 0}, false},
    };
    for (const auto& [mode, duration, times, isDone] : kCases)
    {
        SCOPED_TRACE(testing::PrintToString(times));
        Playable& playable = Make();
        playable.SetTimeWrapMode(mode);
        playable.SetDuration(duration);
        for (const double time : times)
        {
            playable.AdvanceTime(0.6);
            EXPECT_NEAR(playable.GetTime(), time, 1e-12);
        }
        EXPECT_EQ(playable.IsDone(), isDone);
        if (duration == 0 || mode == kTimeWrapNone)
            continue;
        for (const double number : {double(INFINITY), double(NAN)}) // as by scripts that divide by 0
        {
            playable.SetTime(number);
            playable.AdvanceTime(0.6);
            playable.AdvanceTime(0.6);
            EXPECT_TRUE(playable.GetTime() >= 0 && playable.GetTime() <= duration) << number;
        }
    }

    Playable &parent = Make(), &child = Make();
    Playable::Connect(&child, &parent, 0, -1);
    parent.SetPropagateSetTime(true);
    parent.AdvanceTime(0.25);
    parent.SetTime(5);
    parent.SetTime(6);
    parent.AdvanceTime(1); // it has been set for this frame
    EXPECT_EQ(parent.GetTime(), 6);
    EXPECT_EQ(parent.GetPreviousTime(), 0.25);
    EXPECT_EQ(child.GetTime(), 6);

    parent.SetLeadTime(-0.5F);
    EXPECT_EQ(log.TakeText(), "Can't set a negative lead time (-0.50), value clamped to 0.0f.\n");
}
