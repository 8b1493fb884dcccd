/*
 * Times the settings that a game gets from a server, from the JSON text to a single lookup, and
 * one analytics step of the player loop. MakeConfiguration writes the text for the engine's store
 * and for nlohmann::json alike. The last benchmark first brings a whole session up against a local
 * web server, and then times a single entry of the loop's table.
 */
#include "Modules/Analytics/Identity/PlayerSessionInfo.h"
#include "Modules/Analytics/RemoteSettings/RemoteConfigSettings.h"
#include "Modules/Analytics/Session/AnalyticsService.h"
#include "Modules/QuarnConnect/QuarnConnectSettings.h"
#include "Modules/WebRequest/Tests/WebRequestSystem.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"

#include <benchmark/benchmark.h>
#include <nlohmann/json.hpp>

/// What a server says about a game, with so many settings. 400 are 8 KB.
static core::string MakeConfiguration(int64_t count)
{
    core::string text = R"({"connect": {"session": {"dispatch_retry_in_sec": [10, 30]}}, "prefs": {)";
    for (int64_t i = 0; i < count; ++i)
    {
        // The four kinds of value take turns: setting5 gets 0.25, as 5 % 4 is 1. With a count of 0
        // the text is still whole, with empty prefs.
        const char* const kValues[] = {"12", "0.25", "true", R"("lamp oil")"};
        text += core::Format(i == 0 ? R"("setting%d": %s)" : R"(, "setting%d": %s)", int(i), kValues[i % 4]);
    }
    return text + "}}";
}

/// Up to the values that scripts read.
static void ReadConfiguration(benchmark::State& state)
{
    const core::string text = MakeConfiguration(state.range(0));
    auto& store = *new RemoteConfigStore;
    for (auto _ : state)
    {
        // The text is the same in each iteration, so the store drops the last response before it
        // gets the next.
        store.ForgetLastResponse();
        store.ApplyResponse(text, true, true, 200);
    }
    store.Release();
    state.counters["bytes"] = double(text.size());
}
BENCHMARK(ReadConfiguration)->Arg(400);

static void ReadConfigurationNlohmann(benchmark::State& state)
{
    // The parsed tree is also destroyed inside the loop, so the time includes freeing it.
    const core::string text = MakeConfiguration(state.range(0));
    for (auto _ : state)
        benchmark::DoNotOptimize(nlohmann::json::parse(text.begin(), text.end()));
}
BENCHMARK(ReadConfigurationNlohmann)->Arg(400);

static void ReadSetting(benchmark::State& state)
{
    auto& store = *new RemoteConfigStore;
    RemoteConfigSettings prefs("prefs");
    prefs.Attach(store);
    store.ApplyResponse(MakeConfiguration(state.range(0)), true, true, 200);
    // Made outside the loop, so that formatting the key is not part of the lookup's time.
    const core::string key = core::Format("setting%d", int(state.range(0) / 2));
    for (auto _ : state)
        benchmark::DoNotOptimize(prefs.GetNumber(key, 0));
    // The store is released while prefs still exists, so prefs lets go of it first.
    prefs.Detach();
    store.Release();
}
BENCHMARK(ReadSetting)->Arg(500);

/// What the statistics cost a frame in which nothing happens.
static void RunServiceFrame(benchmark::State& state)
{
    WebRequestSystem system;
    const WebServer server([](const WebServer::Request&) { return WebServer::Answer{.body = "{}"}; });
    // From here on, whatever looks for the home folder finds the test's own.
    setenv("HOME", system.folder.GetPath().c_str(), 1);
    GetPlayerSettings().cloudProjectId = "benchmark";
    auto& settings = *MakeObject<QuarnConnectSettings>();
    settings.SetEnabled(true);
    settings.GetAnalytics().SetEnabled(true);
    settings.SetConfigUrl(server.GetURL("/config").c_str());
    settings.SetEventUrl(server.GetURL("/events").c_str());
    SetManagerPtrInContext(kQuarnConnectSettings, &settings);
    CreatePlayerSessionInfo();
    CreateAnalyticsService();
    GetPlayerSessionInfo()->SetSessionState(kSessionStarted, kSessionFirstSceneLoaded);
    // Starting up takes several frames with requests to the server. They are run here, so that the
    // loop below times a service that is already running.
    while (GetAnalyticsService()->GetState() != AnalyticsSessionService::kRunning)
        WebRequestSystem::RunFrame();

    const PlayerLoopStep step = g_PlayerLoopStepTable[size_t(PlayerLoopSystem::EarlyUpdate_AnalyticsCoreStatsUpdate)];
    for (auto _ : state)
        step();
    GetPlayerSessionInfo()->OnPlayerQuit();
    DestroyAnalyticsService();
    DestroyPlayerSessionInfo();
    WebRequestManager::Get().Shutdown();
}
BENCHMARK(RunServiceFrame);
