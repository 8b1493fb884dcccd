/*
 * Checks that a headset shows the splash picture while the first scene loads, and that the game
 * begins even if the headset is loaded anew in the meantime. The fixture registers and starts a
 * headset and gives the player settings a picture of two texels. The tests then begin the splash
 * screen and play frames, reading from the log whether the first scene was asked for.
 */
#include "Modules/VR/Tests/FakeHeadset.h"
#include "Modules/VR/Tests/VRSystem.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Tests/Support/EngineShaders.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace
{
/// There are no scripts, which would have to choose the first scene: the log tells that they were asked.
constexpr char kFirstSceneBegins[] = "First scene is required to be loaded asynchronously";

struct VRSplashScreenTest : testing::Test, FakeHeadset, VRSystem
{
    VRSplashScreenTest() : VRSystem({"Headset"}, 256, 128)
    {
        // The destructor asks this manager to quit, so it must be there for the whole test.
        SetManagerPtrInContext(kInputManager, MakeObject<InputManager>());
        table.eyeTextures = {.supportedLayouts = kVRLayoutSeparate, .width = 128, .height = 128, .setCount = 1};
        table.gameViewRenderMode = kVRMirrorBothEyes;
        Register("Headset");
        StartPlayer();
        AddEngineShader("GUITexture");

        // Red on its left, green on its right
        Texture2D& image = *Texture2D::Create();
        image.InitTexture(2, 1, kTextureFormatRGBA32);
        const ColorRGBA32 colors[] = {{255, 0, 0, 255}, {0, 255, 0, 255}};
        image.SetAllPixels32(0, colors, 2);
        image.Apply();
        GetPlayerSettings().splashScreen.m_VirtualRealitySplashScreen = &image;
    }
    ~VRSplashScreenTest() override
    {
        // The order matters: the request needs the input manager, and the cleanup must come after
        // the request. The base class cleans up once more, but by then the manager is gone.
        GetInputManager().RequestQuit(0); // nothing more begins
        VRDeviceManager::Cleanup();
        SetManagerPtrInContext(kInputManager, nullptr);
    }
};
} // namespace

TEST_F(VRSplashScreenTest, ShowsItsPictureWhileTheFirstSceneLoads)
{
    GetPlayerSettings().splashScreen.m_ShowQuarnSplashScreen = false;
    ASSERT_TRUE(GetDevice().HandlesSplashScreen()); // there is a picture
    // Drops earlier messages, so that the empty log below tells that beginning the splash screen
    // doesn't yet ask for the scene. The first frame does.
    log.TakeText();
    GetDevice().BeginSplashScreen();
    EXPECT_EQ(log.GetText(), "");
    PlayFrame();
    EXPECT_THAT(log.TakeText(), HasSubstr(kFirstSceneBegins));
    PlayFrame();
    EXPECT_TRUE(window.Shows("Splash"));
}

TEST_F(VRSplashScreenTest, TheGameBeginsWhenTheDisplayGoesFirst)
{
    GetDevice().BeginSplashScreen();
    log.TakeText();
    // Replaces the device in the midst of its splash screen. The next frame still has to ask for
    // the first scene, or the game would never begin.
    VRDeviceManager::RequestLoad({"Headset"}, true, false);
    PlayFrame();
    EXPECT_THAT(log.TakeText(), HasSubstr(kFirstSceneBegins));
}
