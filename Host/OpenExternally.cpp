#include "Host/OpenExternally.h"

#include <spawn.h>
#include <sys/wait.h>
#include <thread>

extern char** environ;

bool Host::OpenExternally(const char* pathOrAddress)
{
    if (*pathOrAddress == '-')
        return false; // the opener would take it for an option

    // An argument vector, never a shell: the text may come from anywhere.
    const char* arguments[] = {"xdg-open", pathOrAddress, nullptr};
    pid_t opener;
    if (posix_spawnp(&opener, arguments[0], nullptr, nullptr, const_cast<char**>(arguments), environ) != 0)
        return false;

    // The opener may live as long as the application that it starts, and somebody has to take note of its end.
    std::thread([opener] { waitpid(opener, nullptr, 0); }).detach();
    return true;
}
