/*
 * Starts Xvfb as a child process, which picks a free display and writes its number into a pipe,
 * and puts that number into DISPLAY.
 */
#include "Tests/Support/DisplayServer.h"

#include <csignal>
#include <cstdlib>
#include <string>
#include <sys/prctl.h>
#include <unistd.h>

static bool Start()
{
    int display[2];
    if (pipe(display) != 0)
        return false;
    if (fork() == 0)
    {
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        dup2(display[1], 3);
        execlp("Xvfb", "Xvfb", "-displayfd", "3", "-screen", "0", "1280x1024x24", "-nolisten", "tcp", nullptr);
        _exit(1);
    }
    // The child has its own copy. If this one stayed open, the loop below would wait forever for a
    // child that failed to start.
    close(display[1]);
    // A line, which may come in pieces. The server ends when nobody reads the last one.
    std::string number;
    for (char character; !number.ends_with('\n') && read(display[0], &character, 1) == 1;)
        number += character;
    close(display[0]);
    return number.ends_with('\n') && setenv("DISPLAY", (":" + std::to_string(atoi(number.c_str()))).c_str(), 1) == 0;
}

bool StartDisplayServer()
{
    static const bool s_IsStarted = Start();
    return s_IsStarted;
}
