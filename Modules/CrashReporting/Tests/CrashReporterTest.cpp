/*
 * Checks the reporter from the first exception to the request that arrives, against a web server
 * run by the test itself. The fixture stores settings that point to this server, initializes the
 * reporter and invokes the graphics callback, so Configure runs as it does in a player. The
 * reporter is shared by the whole process, so TearDown has to shut it down for the next test to
 * start from waiting. Further tests cover the ring of log messages and a real game that crashes
 * and is started again.
 */
#include "Modules/CrashReporting/CrashReporter.h"

#include "GameData/Managers.h"
#include "Modules/QuarnConnect/QuarnConnectSettings.h"
#include "Modules/WebRequest/Tests/WebRequestSystem.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Serialize/JSONText.h"
#include "TestFolders.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/StoredObjects.h"

#include <gmock/gmock.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::UnorderedElementsAre;

namespace
{
/// Keeps what is sent to it.
struct Collector
{
    // Empties the list as well, so a later call returns just what has come since.
    std::vector<std::string> TakeReports()
    {
        Mutex::AutoLock lock(mutex);
        return std::exchange(reports, {});
    }

    // The mutex and the list stand before the server, so they are destroyed after it; its handler
    // uses both.
    Mutex mutex;
    std::vector<std::string> reports;
    WebServer server{[this](const WebServer::Request& request)
                     {
                         Mutex::AutoLock lock(mutex);
                         reports.push_back(request.method + " " + request.path + " " +
                                           request.headers.at("content-type") + " " + request.body);
                         return WebServer::Answer{.status = 202};
                     }};
};

struct CrashReporterTest : testing::Test, WebRequestSystem
{
    CrashReporterTest()
    {
        // Set first, because Configure may look for an old crash below the home folder, and the
        // test should not find one of the real user.
        setenv("HOME", folder.GetPath().c_str(), 1);
        SetManagerPtrInContext(kBuildSettings, MakeObject<BuildSettings>());
        GetPlayerSettings().cloudProjectId = "lamps";
        SetManagerPtrInContext(kQuarnConnectSettings, &settings);
        GameData::StoredObject stored = GameData::DefaultQuarnConnectSettings();
        stored["CrashReportingSettings"]["m_EventUrl"] = collector.server.GetURL("");
        stored["CrashReportingSettings"]["m_Enabled"] = true;
        // Room for two messages, so a third pushes out the oldest.
        stored["CrashReportingSettings"]["m_LogBufferSize"] = uint32_t(2);
        ReadStored(settings, stored);
        reporter.Initialize();
        // Initialize has just registered the callback that this invokes. Without it the reporter
        // would stay in waiting and ignore what the tests throw.
        GlobalCallbacks::Get().engineGraphicsInitialized.Invoke();
    }
    void TearDown() override
    {
        reporter.Shutdown();
        WebRequestManager::Get().Shutdown(); // the server waits for open connections
    }

    static void Throw(const char* className, const char* message, const char* stackTrace)
    {
        // The entry carries the address of this local as an integer, so it must be read before
        // Throw returns. The 5 shows up as absolute_pc and relative_pc in the JSON.
        const uintptr_t address = 5;
        LogEntry entry{.message = message, .exceptionClassName = className, .stackTrace = stackTrace};
        entry.mode = kScriptException | kScriptError | kStackTraceIncluded;
        entry.extraValue2 = reinterpret_cast<int64_t>(&address);
        entry.extraValue3 = 1;
        SubmitLogEntry(entry);
    }

    Collector collector;
    QuarnConnectSettings& settings = *MakeObject<QuarnConnectSettings>();
    CrashReporter& reporter = CrashReporter::Get();
};
} // namespace

TEST_F(CrashReporterTest, CountsExceptionsThatComeAgain)
{
    // With a buffer of two, this message is gone by the time the first exception is reported.
    LogWarning("forgotten");
    LogWarning("first %s", std::string(2000, 'x').c_str());
    LogMessage("second");
    for (int i = 0; i < 3; ++i)
        Throw("Broken", "the lamp", "at Street");
    // The class and stack trace are the same, so this is the third repeat, though the message
    // differs.
    Throw("Broken", "another lamp", "at Street"); // the same place
    // Without a class name the message goes into the fingerprint, so this is a second exception.
    // It comes once and adds nothing to the flush, which therefore sends one report.
    Throw("", "the lamp", "at Street");
    EXPECT_EQ(reporter.FlushPendingReports(), 1U);
    EXPECT_EQ(reporter.FlushPendingReports(), 0U);
    reporter.FinishUploads();

    std::vector<std::string> reports = collector.TakeReports();
    std::sort(reports.begin(), reports.end(), [](const auto& a, const auto& b) { return a.size() < b.size(); });
    // Two first arrivals and the one flushed report with counter 3.
    ASSERT_EQ(reports.size(), 3U);
    const char* const kAddress = "POST /api/v2/projects/lamps/reports application/json {\"app_build\":";
    const char* const kBroken =
        R"("managed_exception":{"type":"Broken","message":"the lamp","stack_trace":"at Street",)"
        R"("native_thread_info":{"number":0,"name":"","crashed":false,"frames":[{"image_uuid":"","image_name":"",)"
        R"("image_base_address":0,"pdb_name":"","is_user_image":true,"absolute_pc":5,"relative_pc":5,"managed":false,)"
        R"("managed_frame_desc":""}]}},"log_messages":[{"message":"first xxx)";
    EXPECT_THAT(reports, testing::Each(HasSubstr(kAddress)));
    EXPECT_THAT(reports, UnorderedElementsAre(AllOf(HasSubstr("\"counter\":1,"), HasSubstr(kBroken)),
                                              AllOf(HasSubstr("\"counter\":3,"), HasSubstr(kBroken)),
                                              HasSubstr("\"type\":\"\"")));
    // "first " takes 6 characters and 1018 times x follow, so a message is cut at 1024.
    EXPECT_THAT(reports[0], AllOf(Not(HasSubstr(std::string(1019, 'x'))), HasSubstr(std::string(1018, 'x') + '"')));
}

TEST_F(CrashReporterTest, GivesUpWhenThereIsTooMuchToTell)
{
    const auto throwTwice = [](int place)
    {
        for (int i = 0; i < 2; ++i)
            Throw("Broken", "lamp", std::to_string(place).c_str());
    };
    // Shows first that repeats are counted and flushed while the limit is far off.
    throwTwice(0);
    EXPECT_EQ(reporter.FlushPendingReports(), 1U);
    // Place 101 makes the map hold 101 reports, more than the 100 allowed. The reporter gives up
    // and flushes at that throw, so its repeat is ignored.
    for (int place = 1; place <= 101; ++place)
        throwTwice(place);
    // Configuring again must not bring the reporter back, so place 102 leaves nothing to flush.
    reporter.Configure(settings.GetCrashReporting());
    throwTwice(102);
    EXPECT_EQ(reporter.FlushPendingReports(), 0U);
}

TEST_F(CrashReporterTest, ScriptsSayWhatElseIsToBeTold)
{
    Throw("Broken", "the lamp", "at Street");
    // A repeat that stays pending until the script turns capturing off, which flushes it. With the
    // first arrival that makes two reports; the exception thrown after the script is ignored.
    Throw("Broken", "the lamp", "at Street");
    RunScript("Game.CrashReports", "CheckLimits"); // turns it off in the end
    Throw("Broken", "another lamp", "at Square");
    reporter.FinishUploads();
    EXPECT_EQ(collector.TakeReports().size(), 2U);

    // An empty report shows the names and order of the fields that are written without an
    // exception or a crash. A field that is added, renamed or moved fails here.
    const CrashReport report;
    const core::string text = report.ToJson();
    JSONRead reader(text);
    std::string names;
    JSONMemberVisitor visitor([&](core::string_ref name) { names.append(name.data(), name.size()) += ' '; });
    reader.TransferBasicData(visitor);
    EXPECT_EQ(names,
              "app_build install_mode install_store name version build_guid build_tags client_report_id client_ts "
              "userid debug_device cpu cpu_count cpu_freq device_info_flags rooted_or_jailbroken device_model "
              "device_ram screen_size screen_dpi refresh_rate sensor_flags system_language device_type device_vram "
              "enabled_vr_devices gpu_api gpu_caps gpu_copy_texture_support gpu_device_id gpu_vendor_id gpu_driver "
              "gpu_max_cubemap_size gpu_max_texture_size gfx gpu_render_texture_support gpu_shader_caps "
              "gpu_supported_render_target_count gpu_texture_format_support gpu_vendor gpu_version installation_id "
              "is_editor is_fullscreen is_wsar_remote is_ar_app localprojectid os_family os platform platformid appid "
              "screen_orientation scripting_backend sessionid sdk_ver sdk_ver_full vr_device_name vr_device_model "
              "counter log_messages user_metadata ");
}

TEST(CrashLogBufferTest, KeepsTheNewestMessages)
{
    CrashLogBuffer buffer;
    const auto append = [&](int from, int to)
    {
        for (int i = from; i <= to; ++i)
            buffer.Append(std::to_string(i).c_str(), i, 0, 0);
    };
    // Returns the first time stamp and the number of messages, 0 and 0 when empty. On the way it
    // checks that the messages follow one another without a gap.
    const auto getFirstAndCount = [&]
    {
        const dynamic_array<CrashReportLogMessage> messages = buffer.GetMessages();
        for (size_t i = 1; i < messages.size(); ++i)
            EXPECT_EQ(messages[i].timeStamp, messages[i - 1].timeStamp + 1);
        return std::pair(messages.empty() ? 0 : messages[0].timeStamp, messages.size());
    };
    // No size has been set yet: eleven messages leave 2 to 11, so the buffer starts with room for
    // ten.
    append(1, 11);
    EXPECT_EQ(getFirstAndCount(), std::pair(2UL, 10UL));
    // Shrinking keeps the newest five, 7 to 11.
    buffer.Resize(5);
    EXPECT_EQ(getFirstAndCount(), std::pair(7UL, 5UL));
    buffer.Resize(50);
    EXPECT_EQ(getFirstAndCount(), std::pair(7UL, 5UL)) << "what was dropped does not come back";
    // The last 50 of 200 begin at 151.
    append(12, 200);
    EXPECT_EQ(getFirstAndCount(), std::pair(151UL, 50UL));
    buffer.Resize(0);
    append(201, 202);
    EXPECT_EQ(getFirstAndCount(), std::pair(0UL, 0UL));
}

#ifndef ENGINE_SANITIZER // which handles signals itself
/// A whole game without a window, played three times.
TEST(CrashReportsGameTest, TellsOfExceptionsAndOfTheRunBefore)
{
    Collector collector;
    GameBundle game(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib");
    GameData::StoredObject settings = GameData::DefaultQuarnConnectSettings();
    settings["CrashReportingSettings"]["m_EventUrl"] = collector.server.GetURL("");
    settings["CrashReportingSettings"]["m_Enabled"] = true;
    game.data.managers.push_back(settings);
    GameData::SerializedFile& scene = game.data.AddScene("Assets/Street.quarn").objects;
    AddScriptComponent(scene, AddGameObject(scene, "Stumbler"), game.data.AddScript("Stumbler", "Game"), {});
    // Matches the exception reports of this game. The log message and the metadata must be in them
    // too, which shows that both reach a report from a running script.
    const auto hasCounter = [](int counter)
    {
        return AllOf(HasSubstr("\"counter\":" + std::to_string(counter)), HasSubstr(": the doorstep\""),
                     HasSubstr("\"message\":\"a step"), HasSubstr("{\"key\":\"shoes\",\"value\":\"untied\"}"));
    };

    // The script's exception comes three times: the first is sent at once with counter 1, the
    // other two in one report when the game quits.
    ASSERT_EQ(game.Play("-batchmode -nographics -logfile -"), 7) << game.output;
    EXPECT_THAT(collector.TakeReports(), UnorderedElementsAre(hasCounter(1), hasCounter(2))) << game.output;

    // The game inherits this variable and ends with another exit code. Its repeats are lost, as
    // nothing flushes them, so just the first report arrives.
    setenv("TEST_FALL", "1", 1);
    EXPECT_NE(game.Play("-batchmode -nographics -logfile -"), 7) << game.output;
    unsetenv("TEST_FALL");
    EXPECT_THAT(collector.TakeReports(), UnorderedElementsAre(hasCounter(1)));

    // The third run sends the crash of the second along with its own two reports. The message and
    // the shoes in the crash report were written to the file by the dying process.
    ASSERT_EQ(game.Play("-batchmode -nographics -logfile -"), 7) << game.output;
    EXPECT_THAT(collector.TakeReports(),
                UnorderedElementsAre(AllOf(HasSubstr("\"native_crash\":{\"signal_name\":\"SIGABRT\""),
                                           HasSubstr("\"crashed\":true"), HasSubstr("\"message\":\"a step"),
                                           HasSubstr("{\"key\":\"shoes\",\"value\":\"untied\"}")),
                                     hasCounter(1), hasCounter(2)));
}
#endif
