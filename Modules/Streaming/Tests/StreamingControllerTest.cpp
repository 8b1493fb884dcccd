/*
 * Checks which mipmap level is wanted for one texture while cameras and controllers are added,
 * moved and switched on and off. GetWantedLevel runs the streaming steps but lets no time pass;
 * PassSecond moves time and updates behaviours but streams nothing. Tests of the countdown
 * therefore need both.
 */
#include "Modules/Streaming/StreamingController.h"

#include "Modules/Streaming/StreamingManager.h"
#include "Runtime/Graphics/TextureStreaming/Tests/StreamedPicture.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/TimeManager.h"

namespace
{
struct StreamingControllerTest : testing::Test, StreamedPicture
{
    StreamingControllerTest()
    {
        // The constructor sets the loop step that GetWantedLevel calls from the table, and that
        // step finds the manager through the context, so both are needed.
        SetManagerPtrInContext(kStreamingManager, MakeObject<StreamingManager>());
        SwitchOn();
        Show(texture);
        // Each update of the time manager then counts as one second, whatever the real time, so
        // timeouts can be counted in calls.
        GetTimeManager().SetCaptureDeltaTime(1);
    }

    int GetWantedLevel()
    {
        for (int frame = 0; frame < 2; ++frame) // a job, and its result
        {
            g_PlayerLoopStepTable[size_t(PlayerLoopSystem::EarlyUpdate_UpdateStreamingManager)]();
            manager.Update();
        }
        return manager.GetCalculatedMipmapLevel(texture);
    }
    static void PassSecond()
    {
        GetTimeManager().Update(0);
        GetBehaviourManager().Update();
    }

    Texture2D& texture = LoadTexture();
    Camera& camera = *eye.GetComponent<Camera>();
};
} // namespace

TEST_F(StreamingControllerTest, ControllersSeeAsCamerasDo)
{
    EXPECT_EQ(GetWantedLevel(), 2);
    eye.GetTransform()->SetPosition({0, 0, -1});
    EXPECT_EQ(GetWantedLevel(), 0);
    StreamingController& ofCamera = Add<StreamingController>(eye);
    // A bias of 2 gives 1 and not 2, because it is added to a level that is below 0 before it is
    // limited. If the camera counted again without the bias, 0 would win.
    ofCamera.SetStreamingMipmapBias(2);
    EXPECT_EQ(GetWantedLevel(), 1) << "and the camera does not count once more";
    // The controller stays on, but its record does not count while its camera is off and nothing
    // preloads.
    camera.SetEnabled(false);
    EXPECT_EQ(GetWantedLevel(), 2);

    GameObject& place = MakeGameObject("place", {0, 0, 1});
    StreamingController& controller = Add<StreamingController>(place);
    EXPECT_EQ(GetWantedLevel(), 0) << "also where there is no camera";
    // Takes the controller off the manager's list. GetCameraRecord alone would not do, as it
    // returns true whenever there is no camera.
    controller.SetEnabled(false);
    EXPECT_EQ(GetWantedLevel(), 2);
}

TEST_F(StreamingControllerTest, CamerasPreloadWhatTheyWillSee)
{
    GameObject& next = MakeGameObject("next", {0, 0, -1});
    Camera& nextCamera = Add<Camera>(next);
    StreamingController& controller = Add<StreamingController>(next);
    controller.SetPreloading(0, false, nullptr);
    EXPECT_FALSE(controller.IsPreloading()) << "it is on already";

    nextCamera.SetEnabled(false);
    EXPECT_EQ(GetWantedLevel(), 2);
    // The seconds left go from 3 to 2 to 1 in the loop, with the camera off but counting. The
    // third second ends it and swaps the cameras.
    controller.SetPreloading(3, true, &camera);
    for (int second = 1; second <= 2; ++second)
    {
        PassSecond();
        EXPECT_TRUE(controller.IsPreloading());
        EXPECT_EQ(GetWantedLevel(), 0);
    }
    PassSecond();
    EXPECT_FALSE(controller.IsPreloading());
    EXPECT_TRUE(nextCamera.GetEnabled());
    EXPECT_FALSE(camera.GetEnabled());

    RunScript("Game.TextureCalls", "CheckStreaming");

    nextCamera.SetEnabled(false);
    // Switching on is asked for here, yet without a timeout the ten seconds must not bring it
    // about.
    controller.SetPreloading(0, true, nullptr);
    for (int second = 0; second < 10; ++second)
        PassSecond();
    EXPECT_TRUE(controller.IsPreloading()) << "for as long as it takes";
    controller.CancelPreloading();
    EXPECT_EQ(GetWantedLevel(), 2);
}
