#include "Modules/IMGUI/GUIState.h"
#include "Modules/IMGUI/GUIWindowState.h"
#include "Modules/IMGUI/Tests/GUISystem.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/Screens/DisplayList.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/FakeDesktop.h"

#include <gtest/gtest.h>

namespace
{
struct GUITest : testing::Test, GUISystem
{
};
} // namespace

TEST_F(GUITest, ControlsAreSeenAndClicked)
{
    RunScript("Game.GUITests", "ShowMenu");
    Click({80, 50});
    EXPECT_EQ(log.TakeText(), "Play\n");
    for (const Vector2f place : {Vector2f(80, 115), Vector2f(155, 25), Vector2f(5, 5)})
        Click(place); // disabled, outside of its group, beside everything
    EXPECT_EQ(log.TakeText(), "");
    Click({165, 25});
    EXPECT_EQ(log.TakeText(), "cut\n");

    Click({30, 80}); // opens a window
    Repaint();
    Click({210, 100});
    EXPECT_EQ(log.TakeText(), "Softer\n");
    Send(InputEvent::kMouseDown, {180, 65});
    Send(InputEvent::kMouseDrag, {170, 95});
    Send(InputEvent::kMouseUp, {170, 95});
    Click({210, 100});
    EXPECT_EQ(log.TakeText(), "") << "the window has moved";
    Send(InputEvent::kMouseDown, {80, 50}); // held
    Repaint();
    EXPECT_TRUE(window.Shows("Menu"));
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(GUITest, BoxesAreNeverPressed)
{
    RunScript("Game.GUITests", "ShowNotice");
    for (const Vector2f mouse : {Vector2f(40, 40), Vector2f(200, 100)})
    {
        Send(InputEvent::kMouseMove, mouse);
        Repaint();
        EXPECT_EQ(window.GetPixel(30, 170)[0], 0) << mouse.x;
        EXPECT_EQ(window.GetPixel(30, 170)[1], 255) << mouse.x;
    }
}

TEST_F(GUITest, SlidersFollowTheMouse)
{
    RunScript("Game.GUITests", "ShowLoudness");
    Send(InputEvent::kMouseDown, {70, 18}); // takes the thumb, 4 beside its middle
    Send(InputEvent::kMouseDrag, {90, 60});
    Send(InputEvent::kMouseDrag, {300, 0});
    Send(InputEvent::kMouseUp, {300, 0});
    Send(InputEvent::kMouseMove, {60, 20});
    EXPECT_EQ(log.TakeText(), "7\n10\n");
    Click({36, 20}); // beside the thumb
    EXPECT_EQ(log.TakeText(), "2\n");
}

TEST_F(GUITest, WindowsAreModalAsLongAsScriptsSaySo)
{
    GUIState& state = GetGUIState();
    const GUIContent title;
    for (const bool isModal : {false, true, false, true})
    {
        GUIWindowState::DoWindow(state, {.id = 1, .rect = {10, 10, 50, 50}, .title = title, .isModal = isModal});
        EXPECT_EQ(state.windows->HasModalWindow(), isModal);
    }
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(GUITest, ImagesOfStylesStayWhenUnusedAssetsGo)
{
    RunScript("Game.GUITests", "ShowSignBoard");
    Transform& sign = *CreateActiveGameObjectWithComponents("sign", {"Transform"})->GetTransform();
    sign.SetParent(FindGameObject("GUI").GetTransform(), Transform::kKeepLocalPose);
    sign.SetLocalPosition({100, 50, 0});
    sign.SetLocalScale({100, 100, 1});
    for (const char* when : {"before", "after"})
    {
        Repaint();
        EXPECT_EQ(window.GetPixel(150, 100)[1], 255) << when;
        UnloadUnusedAssets();
    }
}

TEST_F(GUITest, ScriptsMayGoAndFail)
{
    RunScript("Game.GUITests", "ShowMenu");
    RunScript("Game.GUITests", "ShowFugitive");
    Click({80, 50});
    EXPECT_EQ(log.TakeText(), "Play\n") << "the mouse is where it was";
    Send(InputEvent::kKeyDown, {0, 0}, 'x');
    EXPECT_NE(log.TakeText().find("InvalidOperationException: stumbled"), std::string::npos);
    RunScript("Game.GUITests", "ShowTrapdoor");
    Click({80, 50});
    EXPECT_EQ(log.TakeText(), "gone\nPlay\n");
}

TEST_F(GUITest, WhoGoesWhileHeldLetsTheMouseGo)
{
    RunScript("Game.GUITests", "ShowMenu");
    Send(InputEvent::kMouseDown, {80, 50});
    EXPECT_NE(GUIGlobalState::Get().hotControl, 0);
    DestroyObjectHighLevel(&FindGameObject("GUI"));
    Send(InputEvent::kMouseUp, {80, 50});
    EXPECT_EQ(GUIGlobalState::Get().hotControl, 0);
}

TEST_F(GUITest, TabGoesFromControlToControl)
{
    RunScript("Game.GUITests", "ShowMenu");
    const GUIState& state = GetGUIState();
    std::vector<int32_t> controls;
    for (int i = 0; i < 4; ++i)
    {
        Send(InputEvent::kKeyDown, {0, 0}, '\t');
        controls.push_back(state.keyboardControl);
    }
    EXPECT_NE(controls[0], controls[1]);
    EXPECT_EQ(controls[3], controls[0]) << "the disabled one is left out";
}

TEST_F(GUITest, AClickMayGiveTheKeyboardToWhatComesAfterIt)
{
    RunScript("Game.GUITests", "ShowLetter");
    Click({50, 20});
    EXPECT_EQ(log.TakeText(), "subject\n");
}

TEST_F(GUITest, ScriptsHearTheClicksOnTheirDisplay)
{
    RunScript("Game.GUITests", "ShowSideMenu");
    Click({80, 50});
    EXPECT_EQ(log.TakeText(), "");
    Click({80, 50}, 1);
    EXPECT_EQ(log.TakeText(), "Play\n");
}

TEST_F(GUITest, DisplaysHaveSizesOfTheirOwn)
{
    FakeDesktop desktop;
    desktop.AddScreen({0, 0, 320, 200});
    desktop.AddScreen({320, 0, 160, 100});
    UpdateDisplayList();
    RunScript("Game.GUITests", "ShowSideMenu");
    Repaint();
    const auto background = window.GetPixel(80, 50);
    GetIMGUIModuleInterface()->RepaintDisplay(1); // into the lower left quarter, as nobody has changed the target
    EXPECT_EQ(window.GetPixel(80, 150), background);
    EXPECT_NE(window.GetPixel(80, 50), background);
    desktop.screens.clear();
    UpdateDisplayList();
}

TEST_F(GUITest, TextFieldsKeepTheKeysWithSeveralDisplays)
{
    InputManager& input = GetInputManager();
    input.SetTextFieldInput(true); // as a field on the main display does
    GetIMGUIModuleInterface()->RepaintDisplay(1);
    EXPECT_TRUE(input.GetTextFieldInput());
    GetIMGUIModuleInterface()->RepaintDisplay(0);
    EXPECT_FALSE(input.GetTextFieldInput()) << "nobody has said so again";
}
