#include "Platform/macOS/Player/PlayerMain.h"

#include "GameData/AssetBundle.h"
#include "Host/Paths.h"
#include "TestFolders.h"
#include "Tests/Support/DisplayServer.h"
#include "Tests/Support/FakeDesktop.h"
#include "Tests/Support/GameBundle.h"

#include <deque>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>

using testing::HasSubstr;

namespace
{
struct PlayerMainTest : testing::Test, GameBundle
{
    PlayerMainTest() : GameBundle(TEST_BUILD_FOLDER "/PlayerTestScripts/GameAssembly.dylib") {}

    /// What the game wrote from its first script's Awake to its end.
    std::string FromAwake() const
    {
        const size_t begin = output.find("Awake");
        return begin == std::string::npos ? output : output.substr(begin, output.find("Memory Statistics:") - begin);
    }

    void Call(const char* method) { data.initializeOnLoadCalls.push_back({"Game.dll", "Game", "Startup", method, 3}); }

    /// For death tests: the player ends the process. `user` is called now and then.
    void PlayBefore(FakeDesktop& desktop, const std::function<void()>& user = [] {})
    {
        GameData::WriteDataFolder(contents + "/Resources/Data", data);
        setenv("HOME", folder.GetPath().c_str(), 1);
        Host::OverrideExecutablePath(contents + "/MacOS/Game");
        desktop.AddScreen({0, 0, 1440, 900});
        const auto timer = Host::RunLoop::GetMain().AddTimer(0.4, user); // a paused player looks around twice a second
        const char* arguments[] = {"Game", "-logfile", "-"};
        PlayerMain(3, arguments);
    }
};
} // namespace

TEST_F(PlayerMainTest, RunsAGameUntilItsScriptsAgreeToQuit)
{
    Call("Report");
    const GameData::ObjectRef script = data.AddScript("Witness", "Game");
    GameData::SerializedFile& scene = data.AddScene("Assets/Street.quarn").objects;
    AddScriptComponent(scene, AddGameObject(scene, "Witness"), script, {});

    data.packedData.emplace();
    EXPECT_EQ(Play(), 2) << output;
    EXPECT_THAT(output, HasSubstr("Initialize engine version: "));
    EXPECT_LT(output.find("before the first scene"), output.find("Awake"));
    EXPECT_EQ(FromAwake(), "Awake\n"
                           "OnApplicationPause 0\n"
                           "OnApplicationFocus 1\n"
                           "Start\n"
                           "Update 1\n"
                           "may not quit\n"
                           "OnApplicationQuit\n"
                           "Update 2\n"
                           "may quit\n"
                           "OnApplicationQuit\n"
                           "OnDisable\n"
                           "OnDestroy\n");
    EXPECT_THAT(output, HasSubstr("\nIn use: 0B, "))
        << "Something leaks, or a static container is not emptied by an InitializeCleanupRecord.";
}

TEST_F(PlayerMainTest, ServersSaveWhenTheirMachineEnds)
{
    GameData::SerializedFile& scene = data.AddScene("Assets/Street.quarn").objects;
    AddScriptComponent(scene, AddGameObject(scene, "Server"), data.AddScript("Server", "Game"), {});
    EXPECT_EQ(Play("2>&1 | true"), 0); // nobody reads what the first one says
    for (const int run : {1, 2})       // counted by OnDestroy
    {
        EXPECT_EQ(Play(), 0) << output;
        EXPECT_THAT(output, HasSubstr("saved after 3 frames of run " + std::to_string(run)));
        EXPECT_THAT(output, HasSubstr("archived in /")) << "a thread that OnDestroy waits for";
    }
}

TEST_F(PlayerMainTest, GraphicsMayRunOnAThreadOfTheirOwn)
{
    const GameData::ObjectRef script = data.AddScript("Witness", "Game");
    GameData::SerializedFile& scene = data.AddScene("Assets/Street.quarn").objects;
    AddScriptComponent(scene, AddGameObject(scene, "Witness"), script, {});

    const auto playFromAwake = [&](const char* option, const char* value)
    {
        data.bootConfig = {{"headless", ""}, {option, value}};
        EXPECT_EQ(Play(), 2) << output;
        return FromAwake();
    };
    const std::string expected = playFromAwake("force-gfx-direct", "");
    EXPECT_THAT(expected, HasSubstr("Update 2"));
    EXPECT_EQ(playFromAwake("force-gfx-mt", ""), expected);
    EXPECT_THAT(output, HasSubstr("threaded=1; jobified=0"));
    EXPECT_EQ(playFromAwake("force-gfx-jobs", "legacy"), expected);
    EXPECT_THAT(output, HasSubstr("threaded=1; jobified=1"));
}

TEST_F(PlayerMainTest, GamesGoOnInAssetBundles)
{
    GameData::SerializedFile& scene = data.AddScene("Assets/Sea.quarn").objects;
    AddScriptComponent(scene, AddGameObject(scene, "Ship"), data.AddScript("Ship", "Game"), {});

    GameData::AssetBundle hold("hold");
    const GameData::ObjectRef script = hold.assets.Add(GameData::MonoScript("Cargo", "Game"));
    hold.AddAsset("assets/cargo.asset", AddScriptAsset(hold.assets, "Cargo", script, {GameData::Int("weight", 40)}),
                  {script});
    GameData::SceneBundle harbour("harbour");
    GameData::SerializedFile& quay = harbour.AddScene("Assets/Harbour.quarn").objects;
    AddScriptComponent(quay, AddGameObject(quay, "Pilot"), quay.Add(GameData::MonoScript("Pilot", "Game")), {});

    for (const GameData::BlockKind kind : {GameData::BlockKind::LZ4, GameData::BlockKind::StreamedLZMA})
    {
        for (auto [name, archive] : {std::pair("hold", hold.ToArchive()), std::pair("harbour", harbour.ToArchive())})
        {
            archive.blockKinds = {kind};
            data.streamingAssets[name] = archive.Bytes();
        }
        EXPECT_EQ(Play(), 3) << output;
        EXPECT_THAT(output, HasSubstr("cargo of 40\n"));
        EXPECT_THAT(output, HasSubstr("2 bundles in the harbour\n"));
    }
}

TEST_F(PlayerMainTest, BringsSimpleShapes)
{
    GameData::SerializedFile& scene = data.AddScene("Assets/Pottery.quarn").objects;
    AddScriptComponent(scene, AddGameObject(scene, "Potter"), data.AddScript("Potter", "Game"), {});
    EXPECT_EQ(Play(), 7) << output;
    EXPECT_THAT(output, HasSubstr("Sphere 1 1 1\n"
                                  "Capsule 1 2 1\n"
                                  "Cylinder 1 2 1\n"
                                  "Cube 1 1 1\n"
                                  "Plane 10 0 10\n"
                                  "Quad 1 1 0\n"));
}

TEST_F(PlayerMainTest, GoesOnWhereTheUserHasMovedIt)
{
    GameData::SerializedFile& scene = data.AddScene("Assets/Street.quarn").objects;
    AddScriptComponent(scene, AddGameObject(scene, "Mover"), data.AddScript("Mover", "Game"), {});
    GameData::SerializedFile& next = data.AddScene("Assets/Pottery.quarn").objects;
    AddScriptComponent(next, AddGameObject(next, "Potter"), data.AddScript("Potter", "Game"), {});
    EXPECT_EQ(Play(), 7) << output;

    std::filesystem::rename(folder / "Elsewhere.app", folder / "Game.app");
    data.packedData.emplace();
    EXPECT_EQ(Play(), 7) << output;
}

TEST_F(PlayerMainTest, RunsAGameInAWindow)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    data.bootConfig.erase("headless");
    data.Manager("PlayerSettings")["m_ShowQuarnSplashScreen"] = true; // the game loads behind it
    data.Manager("QualitySettings") = GameData::DefaultQualitySettings({"Low", "Medium", "High"});
    const GameData::ObjectRef script = data.AddScript("WindowWitness", "Game");
    GameData::SerializedFile& scene = data.AddScene("Assets/Street.quarn").objects;
    AddScriptComponent(scene, AddGameObject(scene, "Witness"), script, {});
    EXPECT_EQ(Play("street://lantern/2 -logfile - -screen-quality medium -screen-fullscreen 0 -screen-width 800 "
                   "-screen-height 600"),
              5)
        << output;
    EXPECT_THAT(output, HasSubstr("street://lantern/2\n"
                                  "quality level 1\n"
                                  "800x600 mode 3\n"
                                  "320x200 mode 1\n"
                                  "640x400 mode 3\n"));
}

TEST_F(PlayerMainTest, PausesWhileTheUserIsElsewhere)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // a process of its own
    data.bootConfig.erase("headless");
    GameData::SerializedFile& scene = data.AddScene("Assets/Street.quarn").objects;
    const GameData::GameObjectRef witness = AddGameObject(scene, "Witness");

    using Changes = std::deque<std::optional<Host::WindowChange>>;
    const auto play = [this](Changes changes)
    {
        FakeDesktop desktop;
        const auto change = [&]
        {
            if (changes.empty())
                return;
            if (changes.front())
                desktop.window->onChange(*changes.front());
            else // the game's window is still under the mouse
                desktop.Send({.type = Host::kScrollWheel, .scrollingDelta = {0, 1}});
            changes.pop_front();
        };
        PlayBefore(desktop, change);
    };
    using enum Host::WindowChange;
    const struct
    {
        const char* script;
        Changes changes;
        const char* output;
    } kCases[] = {
        {"PauseWitness",
         {FocusLost, {}, {}, FocusWon, FocusLost, {}, CloseRequested},
         "\n1 frames in the pause\n1 frames before the end\n"},
        {"BackgroundWitness", {FocusLost, {}, CloseRequested}, "\nmany frames in the background\n"},
    };
    for (const auto& test : kCases)
    {
        AddScriptComponent(scene, witness, data.AddScript(test.script, "Game"), {});
        EXPECT_EXIT(play(test.changes), testing::ExitedWithCode(0), test.output);
    }
}

TEST_F(PlayerMainTest, TellsWhyItCannotStart)
{
    const auto expectFailure = [&](const char* arguments, const char* message)
    {
        EXPECT_EQ(Play(arguments), 1) << message;
        EXPECT_THAT(output, HasSubstr(message));
    };
    data.Remove("PlayerSettings");
    expectFailure("", "PlayerInitEngineNoGraphics settings: Failed to load PlayerSettings (internal index #0).");

    data.packedData.emplace(GameData::Archive{.version = 999});
    std::filesystem::remove(contents + "/Resources/Data/globalgamemanagers");
    expectFailure("", "No GlobalGameManagers file was found at ");

    const std::string scripts = contents + "/Frameworks/GameAssembly.dylib";
    std::string begin(20000, ' ');
    std::ifstream(scripts, std::ios::binary).read(begin.data(), std::streamsize(begin.size()));
    std::filesystem::remove(scripts);
    expectFailure("", "No such file or directory\nFailed to load trenox");
    std::ofstream(scripts, std::ios::binary) << begin; // a download broke off
    expectFailure("", "/GameAssembly.dylib': its end is missing\nFailed to load trenox");

    data.bootConfig = {};
    expectFailure("-nographics -logfile -", "Bad command line arguments: -nographics requires -batchmode\n");
}

TEST_F(PlayerMainTest, TellsWhoHasStartedItWithAClick)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // a process of its own
    data.bootConfig.erase("headless");
    data.Remove("PlayerSettings");
    const auto play = [this]
    {
        FakeDesktop desktop;
        PlayBefore(desktop);
    };
    EXPECT_EXIT(play(), testing::ExitedWithCode(1),
                "Message: Quarn Player cannot start\nFailed to initialize engine\n\nThe game may be damaged");
}
