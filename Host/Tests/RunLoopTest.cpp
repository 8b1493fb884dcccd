#include "Host/RunLoop.h"

#include <gtest/gtest.h>

#include <chrono>
#include <string>
#include <thread>
#include <unistd.h>

TEST(RunLoop, ServesPostsDescriptorsAndTimersInOnePass)
{
    Host::RunLoop loop;
    int pipe[2];
    ASSERT_EQ(::pipe(pipe), 0);
    std::string trace;
    const auto tick = [&]
    {
        trace += 't';
        if (trace.size() > 5)
            loop.Stop();
    };
    const auto readByte = [&]
    {
        char byte = 0;
        ASSERT_EQ(read(pipe[0], &byte, 1), 1);
        trace += byte;
    };
    auto timer = loop.AddTimer(0, tick);
    const auto reader = loop.AddDescriptor(pipe[0], readByte);
    const auto postAgain = [&] { loop.Post([&] { trace += 'q'; }); }; // runs when the timer has had its turn
    loop.Post([&] { trace += 'p', postAgain(); });
    ASSERT_EQ(write(pipe[1], "d", 1), 1);
    loop.Run();
    EXPECT_EQ(trace, "pdtqtt");

    // From another thread, and without a timer to wake the loop up.
    timer.reset();
    trace.clear();
    std::thread other([&] { loop.Post([&] { trace += 'o'; }), loop.Stop(); });
    loop.Run();
    other.join();
    EXPECT_EQ(trace, "o");
    close(pipe[0]);
    close(pipe[1]);
}

TEST(RunLoop, GoesOnWithinACallbackButNeverEntersOneTwice)
{
    Host::RunLoop loop;
    int depth = 0, frames = 0, otherTicks = 0;
    Host::RunLoop::Registration other;
    const auto tickOther = [&]
    {
        if (++otherTicks < 3)
            return;
        other.reset(); // within its own callback
        loop.Stop();
    };
    const auto frame = [&]
    {
        EXPECT_EQ(++depth, 1);
        if (++frames == 2)
        {
            loop.Post([&] { other = loop.AddTimer(0.001, tickOther); });
            loop.Run();
        }
        if (frames == 4)
            loop.Stop();
        --depth;
    };
    const auto timer = loop.AddTimer(0, frame);
    loop.Run();
    EXPECT_EQ(frames, 4);
    EXPECT_EQ(otherTicks, 3);
}

TEST(RunLoop, MakesUpForMissedTimesOnce)
{
    Host::RunLoop loop;
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(12);
    int ticks = 0;
    const auto tick = [&]
    {
        if (++ticks == 1)
            usleep(9000);
        else if (ticks == 3)
            loop.Stop();
    };
    const auto timer = loop.AddTimer(0.002, tick);
    loop.Run();
    EXPECT_GE(std::chrono::steady_clock::now(), end); // at 2 ms, once after the sleep, then at a multiple of 2 ms again
}
