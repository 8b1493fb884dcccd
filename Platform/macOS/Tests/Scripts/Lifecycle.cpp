#include "Host/ScriptingRuntime/Script.h"

#include <cstdio>

// Static methods that tests have called while the player starts.

using namespace QuarnEngine;

namespace
{
struct Lifecycle
{
    static void Report() { puts("script runs"); }
    static void QuitWith7() { Application::Quit(7); }
};

const auto s_Lifecycle = Class<Lifecycle>("Game.Lifecycle")
                             .StaticMethod("Report", &Lifecycle::Report)
                             .StaticMethod("QuitWith7", &Lifecycle::QuitWith7);
} // namespace
