/*
 * Runs managed test scripts against a real camera system, which the fixture inherits. One test
 * renders two cameras between a script's "Listen" and "CheckEvents"; the other follows the result
 * of ticking the realtime probes as a script sets and removes its reflection system.
 */
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/Rendering/RuntimeReflectionSystemHook.h"
#include "Runtime/Camera/Tests/CameraSystem.h"
#include "Runtime/Core/GlobalCallbacks.h"

struct RenderingEventsTest : testing::Test, CameraSystem
{
};

TEST_F(RenderingEventsTest, ScriptsHearOfAllCameras)
{
    Add("A");
    Add("B");
    RunScript("Game.RenderingEvents", "Listen");
    GetRenderManager().RenderCameras(0);
    RunScript("Game.RenderingEvents", "CheckEvents");
}

TEST_F(RenderingEventsTest, ScriptsBringReflectionsUpToDate)
{
    using namespace RuntimeReflectionSystemHook;
    EXPECT_FALSE(TickRealtimeProbes());
    GlobalCallbacks::Get().firstSceneStarting.Invoke();
    EXPECT_FALSE(TickRealtimeProbes()); // the engine's own has nothing to do
    RunScript("Game.RenderingEvents", "SetSystem");
    EXPECT_FALSE(TickRealtimeProbes());
    EXPECT_TRUE(TickRealtimeProbes());
    // Drops earlier log text, so the search below can only match what the third tick writes.
    log.TakeText();
    EXPECT_FALSE(TickRealtimeProbes());
    EXPECT_NE(log.TakeText().find("The third time is too much."), std::string::npos);
    RunScript("Game.RenderingEvents", "RemoveSystem");
    EXPECT_FALSE(TickRealtimeProbes());
}
