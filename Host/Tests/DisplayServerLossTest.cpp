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
    const auto loseServer = []
    {
        Host::EndWithX11Server();
        atexit([] { _exit(2); });
        Display* const display = XOpenDisplay(nullptr);
        shutdown(ConnectionNumber(display), SHUT_RDWR);
        XSync(display, False);
    };
    EXPECT_EXIT(loseServer(), testing::ExitedWithCode(1), "is gone");
}
