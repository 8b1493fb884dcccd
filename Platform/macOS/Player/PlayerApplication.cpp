#include "Platform/macOS/Player/PlayerApplication.h"

#include "Platform/macOS/Player/PlayerAppDelegate.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/Logging/Console.h"

#include <cstdlib>
#include <cstring>

bool PlayerApplication::IsActive() const
{
    const ScreenManagerOSXStandalone* screenManager = ScreenManagerOSXStandalone::Get();
    const Host::View* view = screenManager ? screenManager->GetMainView() : nullptr;
    return Application::IsActive() && !(view && view->GetWindow()->IsMiniaturized());
}

void RunPlayerApplication(int argumentCount, const char* const* arguments)
{
    if (!Host::Desktop::Connect())
    {
        PrintfConsole("No display to open a window on: without one, start the player with -batchmode\n");
        exit(1);
    }
    PlayerAppDelegate delegate(argumentCount, arguments);
    // The desktop starts an application with the address that it should open.
    if (argumentCount > 1 && arguments[1][0] != '-' && strstr(arguments[1], "://"))
        delegate.OpenURL(arguments[1]);
    PlayerApplication(delegate).Run();
}
