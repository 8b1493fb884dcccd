#pragma once

#include "GameData/DataFolder.h"
#include "Tests/Support/TemporaryFolder.h"

#include <functional>

/// A finished game that a test starts as a process of its own, with a home folder of its own:
///
///     GameBundle game(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib");
///     game.data.Remove("PlayerSettings");
///     EXPECT_EQ(game.Play("-force-glcore"), 1);
///     EXPECT_THAT(game.output, HasSubstr("Failed to load"));
struct GameBundle
{
    /// Scripts: a library that engine_scripts() has built. The test's target depends on it, and on the Launcher.
    explicit GameBundle(const std::string& scriptLibrary);

    /// Writes the data as it is now, and lets `change` have the folder before the game starts. The answer is the exit
    /// code; what the game printed is in `output`.
    int Play(const std::string& arguments = "",
             const std::function<void(const std::filesystem::path& dataFolder)>& change = {});

    TemporaryFolder folder;
    std::string contents;      ///< the bundle's folder "Contents"
    GameData::DataFolder data; ///< of a player without a window
    std::string output;
};
