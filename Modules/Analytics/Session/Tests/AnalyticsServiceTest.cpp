/*
 * Plays whole games against a web server of its own and checks which events arrive there, in which
 * order and with which text. A test calls BeginGame, runs frames until a state or an event has
 * come, and may call EndGame and BeginGame again for the same player's next game. Handle answers
 * the requests and sorts their lines into lists, which TakeTypes and FindLine read between frames.
 * The mutex guards what Handle shares with the test.
 */
#include "Modules/Analytics/Session/AnalyticsService.h"

#include "Modules/Analytics/AnalyticsClock.h"
#include "Modules/Analytics/Identity/PlayerSessionInfo.h"
#include "Modules/QuarnConnect/QuarnConnectSettings.h"
#include "Modules/WebRequest/Tests/WebRequestSystem.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <cstdlib>
#include <gmock/gmock.h>
#include <regex>

using testing::ElementsAre;
using testing::HasSubstr;

namespace
{
/// Games of one player, and the server of the statistics.
struct AnalyticsServiceTest : testing::Test, WebRequestSystem
{
    // HOME leads to `folder` for the whole test, so a later game finds what an earlier one has
    // stored there.
    AnalyticsServiceTest()
    {
        setenv("HOME", folder.GetPath().c_str(), 1);
        GetPlayerSettings().cloudProjectId = "project";
        settings.SetEnabled(true);
        settings.GetAnalytics().SetEnabled(true);
        settings.SetConfigUrl(server.GetURL("/config").c_str());
        settings.SetEventUrl(server.GetURL("/events").c_str());
        SetManagerPtrInContext(kQuarnConnectSettings, &settings);
    }
    // The game ends first, while the server and the lists still exist. The clock goes on in case a
    // test has stopped it.
    ~AnalyticsServiceTest()
    {
        EndGame();
        AnalyticsClock::Continue();
        WebRequestManager::Get().Shutdown();
    }

    static void BeginGame()
    {
        CreatePlayerSessionInfo();
        CreateAnalyticsService();
        GetPlayerSessionInfo()->SetSessionState(kSessionStarted, kSessionFirstSceneLoaded);
    }
    // The session hears of the quitting while the service still exists, and ThreeEvenings waits
    // for the appStop that follows. A second call finds no session and skips this, as happens in
    // the destructor when a test has ended its game itself.
    static void EndGame()
    {
        if (PlayerSessionInfo* const session = GetPlayerSessionInfo())
            session->OnPlayerQuit();
        DestroyAnalyticsService();
        DestroyPlayerSessionInfo();
    }
    static void RunGameFrame()
    {
        RunFrame();
        if (const PlayerLoopStep step =
                g_PlayerLoopStepTable[size_t(PlayerLoopSystem::EarlyUpdate_AnalyticsCoreStatsUpdate)])
            step();
    }
    template <class Condition>
    static void RunUntil(Condition condition)
    {
        for (const double start = GetTimeSinceStartup(); !condition() && GetTimeSinceStartup() - start < 20;)
            RunGameFrame();
        // The condition is asked once more here, so it must stay true once it has been. TakeTypes
        // and FindLine keep their results outside the lambda for this.
        EXPECT_TRUE(condition());
    }
    static void RunUntilState(AnalyticsSessionService::State state)
    {
        RunUntil([&] { return GetAnalyticsService()->GetState() == state; });
    }

    /// The types of all events that have come since the last call, up to and with one of these.
    std::vector<std::string> TakeTypes(const std::string& last)
    {
        std::vector<std::string> types;
        const auto hasCome = [&]
        {
            const std::lock_guard lock(mutex);
            // Takes all lines at once. Events that came behind `last` in the same batch are in the
            // result too, and the next call sees only newer ones.
            for (const std::string& line : std::exchange(lines, {}))
            {
                std::smatch type;
                // Drops the prefix and the version: analytics.custom.v1 gives custom, and
                // game.queued.v2 gives game.queued.
                std::regex_search(line, type, std::regex(R"x("type":"(?:analytics\.)?([^"]*)\.v\d")x"));
                types.push_back(type[1]);
            }
            return contains(types, last);
        };
        RunUntil(hasCome);
        return types;
    }
    /// The newest event whose line has this.
    std::string FindLine(const std::string& part)
    {
        std::string found;
        RunUntil(
            [&]
            {
                const std::lock_guard lock(mutex);
                // A later match overwrites an earlier one. The lines stay in the list, so several
                // events can be looked for in any order. Both times become 0, since they differ
                // from run to run and the tests compare whole lines.
                for (const std::string& line : lines)
                    if (line.find(part) != std::string::npos)
                        found = std::regex_replace(line, std::regex(R"x("(ts|t_since_start)":\d+)x"), "\"$1\":0");
                return !found.empty();
            });
        return found;
    }

    WebServer::Answer Handle(const WebServer::Request& request)
    {
        // While a test holds the mutex, no request gets its answer. EventsWaitForTheSession makes
        // use of that.
        const std::lock_guard lock(mutex);
        if (!isOpen)
            return {.status = 503};
        if (request.path == "/config")
        {
            configBodies.push_back(request.body);
            return {.body = config};
        }
        std::istringstream body(request.body);
        for (std::string line; std::getline(body, line);)
            (line.starts_with("{\"common") ? headers : lines).push_back(line);
        return {};
    }

    std::mutex mutex;
    bool isOpen = true;
    std::string config = R"({"prefs": {"boxes": 12}, "connect": {"session": {"dispatch_retry_in_sec": [1]}}})";
    std::vector<std::string> lines, headers, configBodies;
    // Comes after the mutex and the lists, so that it is made after them and destroyed before
    // them: Handle uses them.
    WebServer server{[this](const WebServer::Request& request) { return Handle(request); }};
    QuarnConnectSettings& settings = *MakeObject<QuarnConnectSettings>();
};
} // namespace

// Three games share one folder. The first is an ordinary one, the second finds the server closed,
// and the third has to send what the second could not.
TEST_F(AnalyticsServiceTest, ThreeEvenings)
{
    BeginGame();
    RunUntilState(AnalyticsSessionService::kRunning);
    EXPECT_EQ(GetAnalyticsService()->GetRemoteSettings().GetNumber("boxes", 5), 12);
    EXPECT_THAT(TakeTypes("appInstall"), ElementsAre("appStart", "appInstall"));
    EndGame();
    EXPECT_THAT(TakeTypes("appStop"), ElementsAre("deviceInfo", "appRunning", "appStop"));
    EXPECT_THAT(headers.front(), HasSubstr(R"("appid":"project")"));
    EXPECT_THAT(configBodies.front(), testing::StartsWith(R"({"common":{"appid":"project",)"));
    EXPECT_THAT(configBodies.front(), testing::EndsWith("}}\n"));

    // The second without the server: what was settings is so still
    mutex.lock();
    isOpen = false;
    mutex.unlock();
    BeginGame();
    RunUntilState(AnalyticsSessionService::kRunning);
    // An answer of 503 doesn't replace the configuration file of the first game, so boxes is 12
    // and not the default 5.
    EXPECT_EQ(GetAnalyticsService()->GetRemoteSettings().GetNumber("boxes", 5), 12);
    EXPECT_FALSE(GetAnalyticsService()->GetRemoteSettings().WasLastUpdatedFromServer());
    GetAnalyticsService()->SendCustomEventName("lonely");
    EndGame();

    mutex.lock();
    isOpen = true;
    mutex.unlock();
    BeginGame();
    const std::vector<std::string> types = TakeTypes("custom");
    EXPECT_EQ(types.front(), "appStart") << "the oldest comes first";
    EXPECT_THAT(types, testing::Not(testing::Contains("appInstall")));
    // The second and the third game each have an appStart. If only one has come, the other is
    // awaited here.
    if (std::count(types.begin(), types.end(), "appStart") < 2) // that of the third may have come with them
        TakeTypes("appStart");
    EndGame();
    // The lonely event has arrived already. Another custom one would mean that it was sent twice.
    EXPECT_THAT(TakeTypes("appStop"), testing::Not(testing::Contains("custom")));
}

TEST_F(AnalyticsServiceTest, ScriptsSendEventsOfTheirOwn)
{
    // One event named limited is allowed per hour. One more leads to the customLimitReached that
    // is looked for below.
    config = R"({"analytics": {"events": {"custom_limits": {"limited": {"max_event_per_hour": 1}}}}})";
    RunScript("Game.Statistics", "AskWithoutService");
    BeginGame();
    RunUntilState(AnalyticsSessionService::kRunning);
    RunScript("Game.Statistics", "SendEvents");
    EXPECT_TRUE(GetAnalyticsService()->FlushArchivedEvents());
    EXPECT_EQ(FindLine("levelDone"),
              R"({"type":"analytics.custom.v1","msg":{"custom_params":{"level":3,"name":"bridge","a":-5,"b":5,"c":6,)"
              R"("d":true,"e":1.5},"ts":0,"t_since_start":0,"name":"levelDone"}})");
    EXPECT_EQ(FindLine("game.queued"),
              R"({"type":"game.queued.v2","msg":{"level":3,"name":"bridge","ts":0,"t_since_start":0}})");
    EXPECT_THAT(FindLine("transaction"), HasSubstr(R"("amount":1.5,"currency":"EUR","transactionid":)"));
    EXPECT_THAT(FindLine("customLimitReached"), HasSubstr("limited"));
    EXPECT_THAT(FindLine("analytics.step"), HasSubstr("bridge"));

    settings.GetAnalytics().SetEnabled(false);
    EXPECT_EQ(GetAnalyticsService()->SendCustomEventName("off"), kAnalyticsNotInProject);
}

TEST_F(AnalyticsServiceTest, ScriptsGatherValues)
{
    BeginGame();
    RunUntilState(AnalyticsSessionService::kRunning);
    RunScript("Game.Statistics", "GatherTemperatures");
    // Events of another year would have expired if they are uploaded only when the clock goes on.
    const uint64_t milliseconds = AnalyticsClock::GetMilliseconds();
    const double now = AnalyticsClock::GetSeconds();
    // The milliseconds stand still while the seconds go on by half a second each frame, so three
    // frames cover 1.5 seconds without waiting.
    for (const double later : {0.5, 1.0, 1.5})
    {
        AnalyticsClock::Stop(milliseconds, now + later);
        RunGameFrame();
    }
    GetAnalyticsService()->FlushArchivedEvents();
    AnalyticsClock::Continue();
    // The measured duration differs each time. A fixed word takes its place, and finding that word
    // shows that the field was there.
    const std::string line = std::regex_replace(FindLine("heat"), std::regex(R"("collector_perf_ns":\d+)"), "PERF");
    EXPECT_THAT(line, HasSubstr(R"("max":)"));
    EXPECT_THAT(line, HasSubstr(R"("histogram":{"15":)"));
    EXPECT_THAT(line, HasSubstr("PERF"));
}

TEST_F(AnalyticsServiceTest, SessionsPauseAndGoOn)
{
    RunScript("Game.Statistics", "Listen");
    BeginGame();
    PlayerSessionInfo& session = *GetPlayerSessionInfo();
    session.SetSessionState(kSessionPaused, kSessionPlayerPaused); // another window is in front
    session.SetSessionState(kSessionResumed, kSessionPlayerUnpaused);
    // The early pause may leave neither an appPause nor an appResume, and the two events of the
    // start come once each.
    EXPECT_THAT(TakeTypes("appInstall"), ElementsAre("appStart", "appInstall")) << "still owed";
    session.SetSessionState(kSessionPaused, kSessionPlayerPaused);
    TakeTypes("appPause");
    session.SetSessionState(kSessionResumed, kSessionPlayerUnpaused);
    EXPECT_THAT(TakeTypes("appResume"), testing::Not(testing::Contains("appStart")));
    const ScriptingObjectPtr told = RunScript("Game.Statistics", "TakeSessions");
    // Five numbers for five changes of state: the start in BeginGame, then two pauses, each with
    // its resumption.
    EXPECT_EQ(ScriptingStringToCppString(reinterpret_cast<ScriptingStringPtr>(told)), "1new 2 3 2 3 ");

    settings.SetEventUrl(server.GetURL("/events?other").c_str()); // by a script: the service begins anew
    session.SetSessionState(kSessionPaused, kSessionPlayerPaused);
    session.SetSessionState(kSessionResumed, kSessionPlayerUnpaused);
    RunUntilState(AnalyticsSessionService::kRunning);
    GetAnalyticsService()->SendCustomEventName("anew");
    GetAnalyticsService()->FlushArchivedEvents();
    FindLine("anew");
}

TEST_F(AnalyticsServiceTest, TheConfigurationMaySwitchItOff)
{
    config = R"({"connect": {"enabled": false}})";
    BeginGame();
    RunUntilState(AnalyticsSessionService::kPaused);
    EXPECT_EQ(GetAnalyticsService()->SendApiUsage("lamp"), 0);
    EndGame();
    EXPECT_TRUE(lines.empty());

    settings.SetConfigUrl("");
    BeginGame();
    RunGameFrame();
    EXPECT_EQ(GetAnalyticsService()->GetState(), AnalyticsSessionService::kCreated) << "no address, no statistics";
}

TEST_F(AnalyticsServiceTest, EventsWaitForTheSession)
{
    // Requests now wait in Handle, so no configuration can arrive. Until the unlock, TakeTypes and
    // FindLine must not be called, since they lock the mutex too.
    mutex.lock();
    isOpen = false;
    BeginGame();
    AnalyticsService& service = *GetAnalyticsService();
    // 50 events are kept until the session runs, and the 51st is refused.
    for (int i = 0; i < 50; ++i)
        EXPECT_EQ(service.SendEventJson("early", R"({"a": 1})"), 1);
    EXPECT_EQ(service.SendEventJson("early", R"({"a": 1})"), 0) << "there are too many";
    EXPECT_EQ(service.SendEventJson("broken", "{"), 0);
    isOpen = true;
    mutex.unlock();
    RunUntilState(AnalyticsSessionService::kRunning);
    EXPECT_EQ(service.SendApiUsage("lamp"), 1);
    service.FlushArchivedEvents();
    // apiUsage was sent last, so all 50 early events should be there once it has come.
    const std::vector<std::string> types = TakeTypes("apiUsage");
    EXPECT_EQ(std::count(types.begin(), types.end(), "early"), 50);
}
