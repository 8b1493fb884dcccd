/*
 * Checks that a process using X11 ends with code 1 and a message when it loses the server, whether
 * or not it is calling Xlib at that moment.
 */
#include "Host/DisplayServerLoss.h"
#include "Tests/Support/DisplayServer.h"

#include <X11/Xlib.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

TEST(DisplayServerLoss, EndsTheProgramWithoutItsDestructors)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // other tests have windows
    const auto loseServer = []
    {
        Host::EndWithX11Server();
        // Would turn the exit code into 2, so a code of 1 proves that exit handlers were skipped.
        atexit([] { _exit(2); });
        Display* const display = XOpenDisplay(nullptr);
        shutdown(ConnectionNumber(display), SHUT_RDWR);
        XSync(display, False);
    };
    EXPECT_EXIT(loseServer(), testing::ExitedWithCode(1), "is gone");

    const auto loseServerUnnoticed = []
    {
        Host::EndWithX11Server();
        for (int file = 3; file < 100; ++file)
            shutdown(file, SHUT_RDWR); // whichever leads to the server
        // Makes no Xlib call that could fail, so the loss has to be noticed by other means.
        sleep(20);
    };
    EXPECT_EXIT(loseServerUnnoticed(), testing::ExitedWithCode(1), "is gone");
}
