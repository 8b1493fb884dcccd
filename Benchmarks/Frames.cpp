#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/ScriptingSystem.h"

#include <benchmark/benchmark.h>
#include <cstdlib>

/// A game with so many empty scripts, in a process of its own. The time is that of a frame.
static void PlayFrame(benchmark::State& state)
{
    GameBundle game(TEST_BUILD_FOLDER "/BenchmarkScripts/GameAssembly.dylib");
    const GameData::ObjectRef director = game.data.AddScript("Director", "Crowd");
    GameData::SerializedFile& scene = game.data.AddScene("Assets/Square.quarn").objects;
    GameData::AddScriptComponent(scene, GameData::AddGameObject(scene, "Director"), director, {});
    for (auto _ : state)
    {
        game.Play("-logfile - -crowd " + std::to_string(state.range(0)));
        constexpr char kResult[] = "seconds a frame: ";
        const size_t result = game.output.find(kResult);
        if (result == std::string::npos)
        {
            state.SkipWithError("The game has measured nothing.");
            break;
        }
        state.SetIterationTime(strtod(&game.output[result + sizeof(kResult) - 1], nullptr));
    }
}
BENCHMARK(PlayFrame)->Arg(0)->Arg(10'000)->ArgName("scripts")->Iterations(1)->UseManualTime();

/// What the player loop itself costs: all its systems are there, and none has anything to do.
static void RunEmptyPlayerLoop(benchmark::State& state)
{
    ScriptingSystem system;
    for (auto _ : state)
    {
        BeginPlayerLoopFrame();
        PlayerLoop();
    }
    ShutdownPlayerLoop();
}
BENCHMARK(RunEmptyPlayerLoop);
