#include "GameData/AssetBundle.h"
#include "GameData/Text.h"
#include "Modules/WebRequest/Tests/WebRequestSystem.h"
#include "Runtime/Mono/Scripting.h"
#include "TestFolders.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/Picture.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/WebServer/Certificates.h"

#include <fstream>
#include <gmock/gmock.h>
#include <iterator>
#include <map>

using testing::HasSubstr;

namespace
{
struct WebRequestCallsTest : testing::Test, WebRequestSystem
{
    WebRequestCallsTest()
    {
        for (size_t i = 0; i < 3'000'000; ++i)
            bytes += char(i);
        setenv("TEST_SERVER", server.GetURL("").c_str(), 1);
    }
    void TearDown() override { WebRequestManager::Get().Shutdown(); } // the server waits for open connections

    void RunStory(const char* name)
    {
        RunScript("Game.WebRequests", name);
        for (bool goesOn = true; goesOn && !HasFailure();)
        {
            RunFrame();
            const ScriptingObjectPtr answer = RunScript("Game.WebRequests", "GoOn");
            goesOn = answer && GetScriptingObjectData<bool>(answer);
        }
    }

    std::string bytes;
    WebServer server{[this](const WebServer::Request& request)
                     {
                         if (request.path == "/echo")
                             return WebServer::Answer{.body = request.method + " " +
                                                              request.headers.at("content-type") + " " + request.body};
                         if (request.path == "/moved")
                             return WebServer::Answer{.status = 302, .headers = {{"Location", "missing"}}};
                         return request.path == "/missing" ? WebServer::Answer{.status = 404, .body = "nothing"}
                                                           : WebServer::Answer{.body = bytes};
                     }};
};
} // namespace

TEST_F(WebRequestCallsTest, ScriptsTakeBytesAsTheyCome)
{
    RunStory("ReadBytes");
}

TEST_F(WebRequestCallsTest, ScriptsWriteFiles)
{
    RunStory("WriteFile");
}

TEST_F(WebRequestCallsTest, ScriptsSendData)
{
    folder.Write("letter", "dear all");
    folder.Write("empty", "");
    RunStory("SendData");
}

TEST_F(WebRequestCallsTest, ScriptsTalkByCurl)
{
    RunStory("TalkByCurl");
}

TEST_F(WebRequestCallsTest, NothingStaysOfThem)
{
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "nothing is collected with the thread sanitizer";
#endif
    int64_t used[8];
    for (int64_t& size : used)
    {
        RunStory("SendMany");
        for (int i = 0; i < 3; ++i)
        {
            scripting_gc_collect(0); // runs finalizers, too
            RunFrame();
        }
        size = scripting_gc_get_used_size();
    }
    constexpr int64_t kTolerance = 20'000; // the collector counts pages
    EXPECT_LE(used[7], used[1] + kTolerance);
}

TEST_F(WebRequestCallsTest, ScriptsAskBeforeAndAfter)
{
    RunScript("Game.WebRequests", "AskBeforeAndAfter");
}

/// A whole game without a window. It trusts one of two servers.
TEST(WebRequestGameTest, DownloadsAssets)
{
    GameData::AssetBundle street("street");
    street.AddAsset("assets/rules.txt", street.assets.Add(GameData::TextAsset("Rules", "No running.")));
    GameBundle game(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib");
    const std::string file = game.folder / "picture.png";
    Picture{.width = 3, .height = 2, .rows = std::vector<uint8_t>(24, 255)}.Save(file);
    std::ifstream stream(file, std::ios::binary);
    const std::map<std::string, WebServer::Answer> answers = {
        {"/text", {.status = 302, .headers = {{"Location", "/text/new"}}}},
        {"/text/new", {.body = "good news"}},
        {"/my%20picture", {.body = {std::istreambuf_iterator<char>(stream), {}}}},
        {"/sound.wav", {.body = WriteWAV(MakeTone(440, 12000))}},
        {"/bundle", {.body = street.ToArchive().Bytes()}},
        {"/unwanted", {.body = street.ToArchive().Bytes()}},
        {"/nothing", {}},
        {"/slow", {}},
        {"/missing", {.status = 404, .body = "no such page"}},
    };
    std::atomic<int> bundleCount = 0;
    std::atomic<bool> hasQuit = false;
    const WebServer server(
        [&](const WebServer::Request& request)
        {
            bundleCount += request.path == "/bundle";
            if (request.path == "/sound.wav")
            {
                EXPECT_EQ(request.headers.at("accept-encoding"), "identity");
            }
            if (request.path == "/slow")
                hasQuit.wait(false);
            return answers.at(request.path);
        },
        kLocalhostCertificate, kLocalhostKey);
    const WebServer stranger([](const WebServer::Request&) { return WebServer::Answer{.body = "trust me"}; },
                             kStrangerCertificate, kStrangerKey);
    setenv("TEST_SERVER", server.GetURL("").c_str(), 1);
    setenv("TEST_STRANGER", stranger.GetURL("").c_str(), 1);
    const TemporaryFolder folder;
    setenv("SSL_CERT_FILE", folder.Write("authority.pem", kAuthorityCertificate).c_str(), 1);

    GameData::SerializedFile& scene = game.data.AddScene("Assets/Street.quarn").objects;
    AddScriptComponent(scene, AddGameObject(scene, "Courier"), game.data.AddScript("Courier", "Game"), {});
    const int exitCode = game.Play("-batchmode -nographics -logfile -");
    hasQuit = true;
    hasQuit.notify_all();
    ASSERT_EQ(exitCode, 7) << game.output;
    for (const char* const line :
         {"text: good news, text/plain", "stranger: SSL CA certificate error\n", "stranger: trust me\n",
          "picture: 3 x 2", "damaged: Failed to create texture from downloaded bytes", "sound: 0.25",
          "bundle by itself: No running.", "bundle when asked: No running.", "bundle from the cache: No running.",
          "unwanted bundles: 0", "no bundle: Data Processing Error, see Download Handler error; Failed to decompress",
          "no bundle: Received no data in response; Received no data", "no bundle: HTTP/1.1 404 Not Found; "})
        EXPECT_THAT(game.output, HasSubstr(line));
    EXPECT_EQ(bundleCount, 1) << "it is kept";
}
