#include "Host/OpenExternally.h"

#include <spawn.h>
#include <sys/wait.h>

extern char** environ;

bool Host::OpenExternally(const char* pathOrAddress)
{
    // An argument vector, never a shell: the text may come from anywhere.
    const char* arguments[] = {"xdg-open", pathOrAddress, nullptr};
    pid_t opener;
    if (posix_spawnp(&opener, arguments[0], nullptr, nullptr, const_cast<char**>(arguments), environ) != 0)
        return false;
    int status = 0;
    return waitpid(opener, &status, 0) == opener && WIFEXITED(status) && WEXITSTATUS(status) == 0;
}
