#include "GameData/SceneComponents.h"
#include "TestFolders.h"
#include "Tests/Support/GameBundle.h"

#include <gtest/gtest.h>
#include <regex>

/// A whole game: a raft of tiles falls, lands, and falls on when somebody digs under it. Jobs change nothing.
TEST(RaftGameTest, FallsWhenTheGroundIsDugAway)
{
    GameBundle game(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib");
    const GameData::ObjectRef script = game.data.AddScript("RiverBed", "Game");
    GameData::SerializedFile& scene = game.data.AddScene("Assets/River.quarn").objects;
    AddScriptComponent(scene, AddGameObject(scene, "River"), script, {});
    for (const bool useJobs : {false, true})
    {
        game.data.Manager("Physics2DSettings")["m_JobOptions"]["useMultithreading"] = useJobs;
        ASSERT_EQ(game.Play(), 5) << game.output;
        std::string log;
        const std::regex line("raft [^\n]*\n");
        for (auto i = std::sregex_iterator(game.output.begin(), game.output.end(), line); i != std::sregex_iterator();
             ++i)
            log += i->str();
        EXPECT_EQ(log, "raft lands on floor\n"
                       "raft at 2.02\n"
                       "raft at 2.02\n"
                       "raft at 2.02\n"
                       "raft leaves floor\n"
                       "raft at -2.79\n")
            << game.output;
    }
}
