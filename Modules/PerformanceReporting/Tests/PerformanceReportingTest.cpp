#include "Modules/PerformanceReporting/FrameStatistics.h"

#include "GameData/Managers.h"
#include "GameData/Scene.h"
#include "Runtime/Serialize/JSONWrite.h"
#include "TestFolders.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/WebServer/WebServer.h"

#include <gmock/gmock.h>
#include <mutex>
#include <regex>

using testing::AllOf;
using testing::HasSubstr;

static std::string Write(const FrameStatistics& statistics, int32_t targetFrameRate)
{
    JSONWrite writer;
    core::string text;
    statistics.Write(writer, targetFrameRate);
    writer.OutputToString(text, false);
    return text.c_str();
}

TEST(FrameStatisticsTest, CountsFramesBySecond)
{
    constexpr char kNothing[] = R"("frames_since_reset":0,"long_frames_since_reset":0,"time_since_reset_dtms":0,)"
                                R"("mean_dtms":0,"min_dtms":0,"max_dtms":0,"variance_dtms":0,"draw_calls":0,)"
                                R"("batches":0,"frame_count_by_second":{}})";
    FrameStatistics statistics;
    EXPECT_THAT(Write(statistics, -1),
                AllOf(HasSubstr(R"({"target_frame_rate":0,"total_frames":0)"), HasSubstr(kNothing)));

    for (int i = 0; i < 64; ++i) // the last one isn't counted in its second
        statistics.AddFrame(1.0F / 64, 100, 50, 64);
    for (int i = 0; i < 4; ++i)
        statistics.AddFrame(0.25F, 100, 50, 64);
    EXPECT_EQ(Write(statistics, 64),
              R"({"target_frame_rate":64,"total_frames":68,"total_long_frames":4,"frames_since_reset":68,)"
              R"("long_frames_since_reset":4,"time_since_reset_dtms":2000,"mean_dtms":29,"min_dtms":15,"max_dtms":250,)"
              R"("variance_dtms":3,"draw_calls":99,"batches":49,"frame_count_by_second":{"5":1,"70":1}})");
    statistics.Reset();
    EXPECT_THAT(Write(statistics, 64),
                AllOf(HasSubstr(R"("total_frames":68,"total_long_frames":4)"), HasSubstr(kNothing)));
    statistics.AddFrame(2.5F, 0, 0, -1);
    statistics.AddFrame(0.5F, 0, 0, -1);
    EXPECT_THAT(Write(statistics, -1), AllOf(HasSubstr(R"("variance_dtms":2000)"), HasSubstr(R"({"5":2}})")));
}

/// A whole game without a window, played twice: the first time it doesn't know yet what the server wants to be told.
TEST(PerformanceReportingGameTest, TellsHowTheGameStartsAndGoesOn)
{
    std::mutex mutex;
    std::string events;
    WebServer server(
        [&](const WebServer::Request& request) -> WebServer::Answer
        {
            if (request.path == "/config")
                return {.body = R"({"connect": {"events": {"limits": {
                    "perf.renderingInfo.v3": {}, "perf.sceneLoadingTime.v1": {},
                    "perf.memory.v1": {"continuous_event_config":
                        {"collector_name": "col_native_memory_used", "interval": 0, "period": 100}}}}}})"};
            const std::lock_guard lock(mutex);
            events += request.body;
            return {};
        });
    GameBundle game(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib");
    GameData::StoredObject settings = GameData::DefaultQuarnConnectSettings();
    settings["m_Enabled"] = true;
    settings["m_ConfigUrl"] = server.GetURL("/config");
    settings["m_EventUrl"] = server.GetURL("/events");
    settings["PerformanceReportingSettings"]["m_Enabled"] = true;
    settings["CrashReportingSettings"]["m_Enabled"] = true; // takes its time when a session begins
    settings["CrashReportingSettings"]["m_EventUrl"] = server.GetURL("/crashes");
    game.data.managers.push_back(settings);
    game.data.assemblies.push_back({"QuarnEngine.QuarnAnalyticsModule.dll", 2});
    GameData::SerializedFile& scene = game.data.AddScene("Assets/Street.quarn").objects;
    AddScriptComponent(scene, AddGameObject(scene, "Wanderer"), game.data.AddScript("Wanderer", "Game"), {});
    game.data.AddScene("Assets/Square.quarn");

    ASSERT_EQ(game.Play("-batchmode -nographics -logfile -"), 7) << game.output;
    std::unique_lock lock(mutex);
    EXPECT_THAT(events,
                AllOf(HasSubstr("perf.startupTime.v1"), HasSubstr(R"("gfx_before_init":)"),
                      HasSubstr(R"("gfx_done":)"), HasSubstr(R"("scene_done":)")));
    EXPECT_THAT(events, HasSubstr(R"("scene_name":"Square","scene_index":1,"background_time":)"));
    EXPECT_THAT(events, HasSubstr("perf.memory.v1"));
    events.clear();
    lock.unlock();

    ASSERT_EQ(game.Play("-batchmode -nographics -logfile -"), 7) << game.output;
    lock.lock();
    std::string contexts;
    const std::regex context(R"x("ctx_name":"(\w+)")x");
    for (std::sregex_iterator found(events.begin(), events.end(), context), end; found != end; ++found)
        contexts += (*found)[1].str() + " ";
    EXPECT_THAT(contexts, HasSubstr("scene_loaded_after_awake changed_target_frame_rate")) << events;
}
