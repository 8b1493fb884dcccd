#include "Host/ScriptingRuntime/Script.h"

#include <cstdio>

using namespace QuarnEngine;

namespace
{
struct Game
{
    /// Before the first scene.
    static void Start()
    {
        printf("The lanterns are lit.\n");
        Application::Quit();
    }
};

const auto s_Game = Class<Game>("Lanterns.Game").StaticMethod("Start", &Game::Start);
} // namespace
