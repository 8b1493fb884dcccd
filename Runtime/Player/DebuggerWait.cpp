#include "Runtime/Player/DebuggerWait.h"

#include "Host/Alert.h"
#include "Host/Debugger.h"
#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/Core/FormatIndexed.h"

#include <chrono>
#include <cstdlib>
#include <thread>

namespace
{
BootConfigParameter<bool> s_WaitForNativeDebugger("wait-for-native-debugger", false);
BootConfigParameter<bool> s_WaitForManagedDebugger("wait-for-managed-debugger", false);

constexpr int kNoDebuggerPort = -1; // compiled scripts have none

bool IsWanted(const BootConfigParameter<bool>& option)
{
    return getenv("QUARN_GIVE_CHANCE_TO_ATTACH_DEBUGGER") || option.Get();
}

/// For when no alert can be shown, in which one could say when to go on.
void WaitUntilAttached()
{
    while (!Host::IsDebuggerAttached())
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
}
} // namespace

void WaitForNativeDebugger()
{
    static bool s_IsDone;
    if (s_IsDone || !IsWanted(s_WaitForNativeDebugger))
        return;
    if (!Host::IsDebuggerAttached() && !Host::ShowAlert("You can attach a native debugger now if you want", ""))
        WaitUntilAttached();
    s_IsDone = true;
}

void WaitForManagedDebugger()
{
    static bool s_IsDone;
    if (s_IsDone || !IsWanted(s_WaitForManagedDebugger))
        return;
    const core::string message = core::FormatIndexed(
        "You can attach a managed debugger now if you want. Debugger is using port: {0}", kNoDebuggerPort);
    Host::ShowAlert("Debug (Player)", message.c_str());
    s_IsDone = true;
}
