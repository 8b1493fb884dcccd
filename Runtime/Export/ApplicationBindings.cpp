#include "Runtime/Export/ApplicationBindings.h"

#include "Runtime/Core/CommandLine.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Player/FramePacing.h"
#include "Runtime/Player/PlayerPause.h"

static void Quit(int32_t exitCode)
{
    GetInputManager().RequestQuit(exitCode);
}

static void CancelQuit()
{
    GetInputManager().CancelQuit();
}

// Provisional: only what concerns the player's life. The application's identity, its folders and its log are missing.
void RegisterApplicationBindings()
{
    scripting_add_internal_call("QuarnEngine.Application::Quit", &Quit);
    scripting_add_internal_call("QuarnEngine.Application::CancelQuit", &CancelQuit);
    scripting_add_internal_call("QuarnEngine.Application::get_isFocused", &IsApplicationFocused);
    scripting_add_internal_call("QuarnEngine.Application::get_runInBackground", &GetRunInBackground);
    scripting_add_internal_call("QuarnEngine.Application::set_runInBackground", &SetRunInBackground);
    scripting_add_internal_call("QuarnEngine.Application::get_isBatchMode", &IsBatchmode);
    scripting_add_internal_call("QuarnEngine.Application::get_targetFrameRate", &GetTargetFrameRate);
    scripting_add_internal_call("QuarnEngine.Application::set_targetFrameRate", &SetTargetFrameRate);
}
