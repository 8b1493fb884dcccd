#include "Host/EndRequests.h"

#include <atomic>
#include <csignal>

static std::atomic<bool> s_IsAskedToEnd = false;

void Host::HearEndRequests()
{
    struct sigaction action = {}, before;
    action.sa_handler = [](int) { s_IsAskedToEnd = true; };
    action.sa_flags = SA_RESETHAND | SA_RESTART;
    for (const int signal : {SIGTERM, SIGHUP, SIGINT})
        if (sigaction(signal, nullptr, &before) == 0 && before.sa_handler == SIG_DFL)
            sigaction(signal, &action, nullptr);
}

bool Host::TakeEndRequest()
{
    return s_IsAskedToEnd.exchange(false);
}
