#include "ScriptClasses/Script.h"

// What scripts may say when the player asks whether it may quit.

using namespace QuarnEngine;

static const auto s_QuitChecks =
    Class<void, System::Object>("Game.QuitChecks")
        .StaticMethod("Refuse", [] { Application::SetQuitCheck([] { return false; }); })
        .StaticMethod("Fail", [] { Application::SetQuitCheck([]() -> bool { Throw<System::Exception>("Oops"); }); });
