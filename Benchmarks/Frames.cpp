#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/Player/FramePacing.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "TestFolders.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/ScriptingSystem.h"

#include <benchmark/benchmark.h>
#include <cmath>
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
    SetManagerPtrInContext(kPlayerSettings, MakeObject<PlayerSettings>());
    NullGfxDevice device(kMemGfxDevice);
    SetGfxDevice(&device);
    for (auto _ : state)
    {
        BeginPlayerLoopFrame();
        PlayerLoop();
    }
    ShutdownPlayerLoop();
    SetGfxDevice(nullptr);
}
BENCHMARK(RunEmptyPlayerLoop);

/// Sixty frames a second, and the share of them that come more than 0.2 ms early or late.
static void HoldFramesBack(benchmark::State& state)
{
    constexpr double kTolerance = 0.0002;
    GameObjectSystem system;
    SetTargetFrameRate(60);
    GetTimeManager().NotifyFramePhase(FramePhase::TimeUpdate);
    double last = GetTimeSinceStartup();
    int missed = 0;
    for (auto _ : state)
    {
        GetTimeManager().NotifyFramePhase(FramePhase::TimeUpdate);
        const double now = GetTimeSinceStartup();
        missed += std::abs(now - last - 1.0 / GetTargetFrameRate()) > kTolerance;
        last = now;
    }
    state.counters["missed"] = benchmark::Counter(missed, benchmark::Counter::kAvgIterations);
    SetTargetFrameRate(-1);
}
BENCHMARK(HoldFramesBack)->Iterations(300)->UseRealTime()->Unit(benchmark::kMillisecond);
