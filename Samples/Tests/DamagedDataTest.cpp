/*
 * Plays the sample game with one data file missing, empty, cut in half or full of noise, and
 * checks the exit code and what the player said. Spoil makes the damage, Play runs a single game,
 * and the test starts all the games as tasks of their own before it reads the first answer. A
 * semaphore holds back those for which there is no core yet. Whoever hasn't said the expected
 * words is played once more with longer patience.
 */
#include "Samples/SampleGame.h"
#include "TestFolders.h"
#include "Tests/Support/GameBundle.h"

#include <filesystem>
#include <fstream>
#include <future>
#include <gmock/gmock.h>
#include <random>
#include <semaphore>
#include <thread>

namespace fs = std::filesystem;

enum Damage
{
    kMissing,
    kEmpty,
    kHalf,
    kNoise,
};

static std::string Spoil(std::string bytes, Damage damage)
{
    // Half of 7 bytes are 3; for an empty file the length is 0.
    if (damage != kNoise)
        return bytes.substr(0, damage == kHalf ? bytes.size() / 2 : 0);
    // The seed is fixed, so a failure can be repeated with the same noise. The length stays that
    // of the whole file.
    std::mt19937 random(5);
    for (char& byte : bytes)
        byte = char(random());
    return bytes;
}

/// Plays the game with one of its files damaged, and answers what the player said. Where the game cannot go on it ends
/// after `patience` seconds.
static std::string Play(const std::string& fileName, Damage damage, const std::string& patience)
{
    // Shared by all calls. hardware_concurrency may answer 0 when it doesn't know, and then no
    // game could ever start; hence at least 2.
    static std::counting_semaphore s_Cores(std::max(std::thread::hardware_concurrency(), 2U));
    s_Cores.acquire(); // a game has a minute, and data that fill memory
    GameBundle game(TEST_BUILD_FOLDER "/Sample.app/Contents/Frameworks/GameAssembly.dylib");
    fs::create_directory_symlink(TEST_BUILD_FOLDER "/Sample.app/Contents/PlugIns", game.contents + "/PlugIns");
    // The first call makes it while the others wait at this line. Each game gets a copy.
    static const GameData::DataFolder s_Whole = MakeSampleGame(); // takes a while
    game.data = s_Whole;
    const int exitCode = game.Play("-batchmode -nographics -logfile - -patience " + patience,
                                   [&](const fs::path& dataFolder)
                                   {
                                       const fs::path file = dataFolder / fileName;
                                       std::ifstream stream(file, std::ios::binary);
                                       // The bytes have to be read before the file is removed. A
                                       // missing file is simply not written again.
                                       const std::string bytes(std::istreambuf_iterator<char>(stream), {});
                                       fs::remove(file);
                                       if (damage != kMissing)
                                           std::ofstream(file, std::ios::binary) << Spoil(bytes, damage);
                                   });
    s_Cores.release();
    // 40 is what Watchman quits with when its patience is at an end. Codes other than these three
    // fail the test and show the output.
    constexpr int kNotStarted = 1, kPlayed = 21, kSentHome = 40;
    EXPECT_THAT(exitCode, testing::AnyOf(kNotStarted, kPlayed, kSentHome)) << game.output;
    return game.output;
}

/// The player ends or goes on, and says what is wrong.
TEST(DamagedData, IsToldAndSurvived)
{
    struct Case
    {
        const char* file;
        const char* whenMissing; ///< null: not tried, since the game would play on without scripts
        const char* whenDamaged;
    };
    const Case cases[] = {
        {"boot.config", "no boot config - using default values", ""},
        {"app.info", "", ""},
        {"RuntimeInitializeOnLoads.json", "Failed reading 'RuntimeInitializeOnLoads.json'", ""},
        {"ScriptingAssemblies.json", nullptr, "'ScriptingAssemblies.json' is damaged"},
        {"globalgamemanagers", "No GlobalGameManagers file was found at", "/globalgamemanagers'"},
        {"globalgamemanagers.assets", "/globalgamemanagers.assets'. File does not exist.",
         "/globalgamemanagers.assets'"},
        {"level0", "/level0'. File does not exist.", "/level0'"},
        {"level1", "/level1'. File does not exist.", "/level1'"},
        {"sharedassets0.assets", "/sharedassets0.assets'. File does not exist.", "/sharedassets0.assets'"},
    };
    // Nine files with four kinds of damage, less the one that is not tried, make 35 games.
    std::vector<std::future<std::string>> outputs;
    for (const Case& c : cases)
        for (const Damage damage : {kMissing, kEmpty, kHalf, kNoise})
            if (damage != kMissing || c.whenMissing)
                outputs.push_back(std::async(std::launch::async, &Play, c.file, damage, "0.7"));
    // The same loops with the same exception as above: the outputs have no names, and only the
    // order tells which case they belong to. A continue that is missing in one place would shift
    // all that follow.
    for (auto output = outputs.begin(); const Case& c : cases)
        for (const Damage damage : {kMissing, kEmpty, kHalf, kNoise})
        {
            if (damage == kMissing && !c.whenMissing)
                continue;
            const std::string expected = damage == kMissing ? c.whenMissing : c.whenDamaged;
            std::string actual = (output++)->get();
            // The second game runs in this thread, with 20 seconds instead of 0.7, and waits for a
            // free core like the others.
            if (actual.find(expected) == std::string::npos) // on a busy machine the game may not have come that far
                actual = Play(c.file, damage, "20");
            EXPECT_THAT(actual, testing::HasSubstr(expected)) << c.file << ", damage " << damage;
        }
}
