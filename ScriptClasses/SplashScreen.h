#pragma once

#include "Host/ScriptingRuntime/CallEngine.h"

namespace QuarnEngine
{

/// The picture that the window shows while the game starts. The first scenes go on behind it.
struct SplashScreen
{
    static bool IsFinished() { return CallEngine<"QuarnEngine.Rendering.SplashScreen::get_isFinished", bool>(); }
};

} // namespace QuarnEngine
