/*
 * Plays graphs made by scripts through the sound system and measures what comes out. The fixture
 * starts the module before it resets the sound system, and flushes the hooks before the module
 * goes. The scripts check their own side, and the log must hold just what each test expects.
 */
#include "Modules/Audio/Tests/AudioSystem.h"
#include "Modules/DSPGraph/AudioOutputHookManager.h"
#include "Modules/DSPGraph/DSPGraphModule.h"

namespace
{
struct AudibleGraphTest : testing::Test, AudioSystem
{
    AudibleGraphTest()
    {
        InitializeDSPGraphModule();
        manager.ResetSoundSystem(); // which tells the module what it mixes
        manager.GetRenderer().Start();
    }
    ~AudibleGraphTest() override
    {
        AudioOutputHookManager::Get().FlushAll();
        CleanupDSPGraphModule();
    }

    std::pair<float, float> Measure(float hertz) { return MeasureStereo(PlayFrames(10), hertz); }
};
} // namespace

TEST_F(AudibleGraphTest, ScriptsMakeSoundInAGraph)
{
    RunScript("Game.DSPGraphs", "PlayGraph");
    PlayFrames(1);
    EXPECT_NEAR(Measure(1000).first, 0.25F, 0.001F);
    RunScript("Game.DSPGraphs", "RetuneGraph");
    // Some sound is played and thrown away first, so that the change itself is not measured.
    PlayFrames(1);
    EXPECT_NEAR(Measure(500).second, 0.5F, 0.001F);
    // The old tone must be gone, not just joined by the new one.
    EXPECT_NEAR(Measure(1000).second, 0, 0.001F);

    RunScript("Game.DSPGraphs", "PlayStream");
    const std::vector<float> stream = PlayFrames(2);
    const auto heard = std::count_if(stream.begin(), stream.end(), [](float sample) { return sample != 0; });
    EXPECT_NEAR(double(heard), 96, 4); // it fades at both ends
    RunScript("Game.DSPGraphs", "StopGraph");
    PlayFrames(2);
    RunScript("Game.DSPGraphs", "CheckStopped");
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(AudibleGraphTest, ScriptsLearnWhatIsWrong)
{
    RunScript("Game.DSPGraphs", "CheckArguments");
    RunScript("Game.DSPGraphs", "CheckJobs");
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(AudibleGraphTest, AGameThatForgetsItsHookEnds)
{
    RunScript("Game.DSPGraphs", "PlayGraph");
    PlayFrames(2);
    manager.SetApplicationPause(true); // as it does at its end: no block comes any more
    // Has to end the hook without the mixer. The graph goes with its one node still in it, as the
    // log shows.
    AudioOutputHookManager::Get().FlushAll();
    EXPECT_EQ(log.TakeText(), "DSPGraph ignored 1 node events while clearing.\n"
                              "Destroyed 1 DSPNodes that were not cleaned up. Memory leak may result.\n");
}
