/*
 * Starts a small game again and again, each time with one of its files replaced by damaged bytes,
 * and checks that its process ends by exiting and not by a signal. MakeGame describes the sound
 * game, Play forks a child that runs it for some frames, and ReadDamaged or ReadDamagedNumbers
 * supplies the bytes. The parent itself runs no game, so each child starts without anything left
 * from an earlier one.
 */
#include "GameData/AssetBundle.h"
#include "GameData/SceneComponents.h"
#include "Host/PropertyList.h"
#include "Tests/Damage/DamagedNumbers.h"
#include "Tests/Damage/RunningGame.h"
#include "Tests/Damage/SceneKinds.h"
#include "Tests/Support/DamagedData.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace GameData;

// Games of which one file is damaged start, each as a process of its own. They run, or say why they can't.

namespace
{
// Each case costs a process and the start of a whole game.
constexpr int kUsualCases = 1;
// Relative to the game's data folder, out of which it leads. It isn't among the files of
// DataFolder, so the test makes its content itself.
constexpr char kPreferences[] = "../../../../Library/Preferences/Game.plist";

DataFolder MakeGame()
{
    DataFolder data;
    data.bootConfig = {{"force-gfx-direct", ""}, {"job-worker-count", "1"}, {"hdr-display-enabled", "0"}};
    data.initializeOnLoadCalls = {{"Game.dll", "Game", "Startup", "Report", 3}};
    AddWhatScenesNeed(data);
    Scene& street = data.AddScene("Assets/Street.quarn");
    GetSceneKinds()[0].fill(street.objects, AddGameObject(street.objects, "place"));
    AddBehaviour(street.objects, AddGameObject(street.objects, "eye"), Camera());
    return data;
}

/// In a process of its own, which has to end by itself.
void Play(const DataFolder& data, const std::string& file, const std::string& bytes)
{
    const pid_t process = fork();
    if (process == 0)
    {
        // A game that hangs is killed by SIGALRM after thirty seconds, which the parent then sees
        // as a death by signal.
        alarm(30);
        {
            RunningGame game(data, {{file, bytes}});
            RunningGame::RunFrames(5);
        }
        // Not exit, which would run the handlers and flush the buffers that the child inherited
        // from the test program.
        _exit(0);
    }
    int status = 0;
    waitpid(process, &status, 0);
    // Any exit code will do, since a game that says why it can't start may end with an error.
    EXPECT_TRUE(WIFEXITED(status)) << "signal " << WTERMSIG(status);
}

struct DamagedGamesTest : testing::TestWithParam<const char*>
{
};
} // namespace

TEST_P(DamagedGamesTest, EndThemselves)
{
    const DataFolder data = MakeGame();
    const std::map<std::string, std::string> files = data.Files();
    // The pointers can be compared, because the parameter is this very array.
    const std::string sound =
        GetParam() == kPreferences
            ? Host::EncodePropertyList({{"Volume", 0.5}, {"Screenmanager Resolution Width", int64_t(640)}})
            : files.at(GetParam());
    ReadDamaged(
        {sound},
        [&](std::span<const uint8_t> bytes) {
            Play(data, GetParam(), {bytes.begin(), bytes.end()});
        },
        kUsualCases);
}
INSTANTIATE_TEST_SUITE_P(, DamagedGamesTest,
                         testing::Values("boot.config", "globalgamemanagers", "globalgamemanagers.assets", "level0",
                                         "ScriptingAssemblies.json", "RuntimeInitializeOnLoads.json", kPreferences),
                         [](const auto& info)
                         {
                             // Test names may not contain dots or slashes, so
                             // "globalgamemanagers.assets" becomes "globalgamemanagersassets".
                             std::string name = std::filesystem::path(info.param).filename();
                             std::erase(name, '.');
                             return name;
                         });

TEST(DamagedGameSettingsTest, EndNothing)
{
    const DataFolder data = MakeGame();
    // The numbers are changed within this copy and its file is written anew for each case. All
    // other files come from the sound one.
    DataFolder damaged = data;
    ReadDamagedNumbers(
        damaged.managers, [&] { Play(data, "globalgamemanagers", damaged.Files().at("globalgamemanagers")); },
        kUsualCases);
}
