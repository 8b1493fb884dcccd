/*
 * Starts a game for each deed in Vandal.cpp, all side by side, and expects every one to end with
 * 20. That code comes from the Constable or from the deeds that quit themselves, so a crash or
 * another ending shows up as a different number.
 */
#include "TestFolders.h"
#include "Tests/Support/GameBundle.h"

#include <future>
#include <gmock/gmock.h>

using namespace GameData;

/// A street full of vandals.
static DataFolder MakeStreet()
{
    constexpr int kBeforeFirstScene = 3;
    DataFolder data;
    data.initializeOnLoadCalls = {{"Game.dll", "Game", "Constable", "Begin", kBeforeFirstScene}};
    const ObjectRef vandal = data.AddScript("Vandal", "Game");
    SerializedFile& street = data.AddScene("Assets/Street.quarn").objects;
    GameObjectRef last = AddGameObject(street, "Street");
    for (const char* name : {"Gog", "Magog"})
    {
        // Each is a child of the one before: Magog hangs on Gog and Gog on the street, so a deed
        // done to one reaches those below.
        last = AddGameObject(street, name, {.parent = last});
        AddScriptComponent(street, last, vandal, {});
    }
    return data;
}

/// The player survives scripts that misbehave whenever they are called, and ends when it is told to.
TEST(Vandalism, IsSurvived)
{
    const auto play = [](const std::string& deed)
    {
        GameBundle game(TEST_BUILD_FOLDER "/VandalScripts/GameAssembly.dylib");
        game.data = MakeStreet();
        EXPECT_EQ(game.Play("-batchmode -nographics -logfile - -deed " + deed), 20) << deed << game.output;
    };
    // Futures from std::async wait when they are destroyed, so the test doesn't end before the
    // last game has.
    std::vector<std::future<void>> games;
    for (const char* deed : {"throw", "follow-null", "destroy", "destroy-at-once", "destroy-itself", "switch", "copy",
                             "load", "load-for-ever", "load-more", "unload", "clean-up", "quit", "refuse-to-quit"})
        games.push_back(std::async(std::launch::async, play, deed));
}
