/*
 * Checks when queued callbacks run: at the next Trigger, one Trigger later if put off, or at the
 * latest when the queue is destroyed.
 */
#include "Runtime/BaseClasses/EndOfFrameCallbacks.h"

#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>

namespace
{
std::string s_Runs;
std::atomic<int> s_Count;

struct Note final : EndOfFrameCallback
{
    explicit Note(std::string name) : name(std::move(name)) {}
    void Run() override
    {
        s_Runs += name;
        // A callback deletes itself, so the queue must not touch it after Run.
        delete this;
    }
    std::string name;
};

struct Count final : EndOfFrameCallback
{
    void Run() override
    {
        ++s_Count;
        delete this;
    }
};
} // namespace

TEST(EndOfFrameCallbacks, RunAtTheirFrame)
{
    {
        EndOfFrameCallbacks callbacks;
        callbacks.Enqueue(new Note("a"));
        callbacks.Enqueue(new Note("next "), true);
        callbacks.Enqueue(new Note("b "));
        callbacks.Trigger();
        EXPECT_EQ(s_Runs, "ab ");
        callbacks.Trigger();
        EXPECT_EQ(s_Runs, "ab next ");
        callbacks.Enqueue(new Note("later "), true);
        callbacks.Enqueue(new Note("now "));
    }
    // The destructor runs put-off callbacks too, in the order they were queued.
    EXPECT_EQ(s_Runs, "ab next now later ");
}

TEST(EndOfFrameCallbacks, ComeFromAnyThread)
{
    constexpr int kCount = 5000;
    {
        EndOfFrameCallbacks callbacks;
        const auto enqueue = [&]
        {
            for (int i = 0; i < kCount; ++i)
                callbacks.Enqueue(new Count, i % 2 == 0);
        };
        std::thread first(enqueue), second(enqueue);
        // Triggers while both threads are still adding. The loop may end with up to half of the
        // 10000 callbacks outstanding; the destructor runs those after the joins.
        while (s_Count < kCount)
            callbacks.Trigger();
        first.join();
        second.join();
    }
    EXPECT_EQ(s_Count, 2 * kCount);
}
