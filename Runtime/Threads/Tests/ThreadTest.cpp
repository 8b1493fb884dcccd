/*
 * Runs one Thread object twice, with the default stack size and with 1 MiB. Its loop fills plain
 * fields that the test reads only after WaitForExit has joined the thread, so they need no lock.
 */
#include "Runtime/Threads/Thread.h"

#include <gtest/gtest.h>

#include <sched.h>

TEST(Thread, RunsUntilItIsAskedToQuit)
{
    struct State
    {
        Thread thread;
        std::string name;
        int policy = -1;
    } state;
    const auto loop = [](void* userData) -> void*
    {
        State& state = *static_cast<State*>(userData);
        char name[32] = "";
        pthread_getname_np(pthread_self(), name, sizeof(name));
        state.name = name;
        state.policy = sched_getscheduler(0);
        while (!state.thread.ShouldQuit())
            Thread::YieldProcessor();
        return nullptr;
    };
    state.thread.SetName("A name that is too long");
    state.thread.SetPriority(4);
    for (const uint64_t stackSize : {0, 1 << 20}) // a finished thread may run again
    {
        SCOPED_TRACE(stackSize);
        state.thread.Run(loop, &state, stackSize);
        EXPECT_TRUE(state.thread.IsRunning());
        // Changes the level only in the first pass, from 4; in the second it is 0 already.
        state.thread.SetPriority(0);
        state.thread.WaitForExit(Thread::kSignalQuit);
        EXPECT_FALSE(state.thread.IsRunning());
        EXPECT_EQ(state.name, "A name that is ");
        EXPECT_EQ(state.policy, SCHED_OTHER); // a real-time thread could shut out all others
    }
    // No handle is left by now, so nothing is joined.
    state.thread.WaitForExit(Thread::kSignalQuit);
}
