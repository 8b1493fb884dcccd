#include "Modules/IMGUI/GUIManager.h"
#include "Runtime/Input/GUIEventManager.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopHooks.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

namespace
{
struct GUITest : testing::Test, RenderingSystem, TestScripts
{
    GUITest() : RenderingSystem(320, 200)
    {
        ModuleCallbacks::Get().RegisterAllModulesOnce();
        ModuleCallbacks::Get().initialize.Invoke();
        for (const char* shader : {"GUITextureClip", "GUITextureClipText", "GUITextureBlit", "GUIRoundedRect"})
            AddEngineShader(shader);
        GetPersistentManager()->SetPathRemap("library/quarn default resources",
                                             TEST_BUILD_FOLDER "/Resources/quarn default resources");
        GetBuiltinResourceManager().RegisterResources();
        SetManagerPtrInContext(kInputManager, MakeObject<InputManager>());
        window.StandForWindow();
    }
    ~GUITest()
    {
        DestroyGameObjects();
        SetManagerPtrInContext(kInputManager, nullptr);
        ModuleCallbacks::Get().cleanup.Invoke();
        GetBuiltinResourceManager().DestroyLoadedResources();
    }

    void Send(InputEvent::Type type, const Vector2f& place, uint16_t character = 0)
    {
        InputEvent event;
        event.type = type;
        event.mousePosition = place;
        event.character = character;
        GetGUIEventManager().QueueEvent(event);
        g_PlayerLoopStepTable[size_t(PlayerLoopSystem::PreUpdate_IMGUISendQueuedEvents)]();
        GetGUIEventManager().Clear();
    }
    void Click(const Vector2f& place)
    {
        Send(InputEvent::kMouseDown, place);
        Send(InputEvent::kMouseUp, place);
    }
    void Repaint()
    {
        window.device.Clear(kGfxClearColor, ColorRGBAf(0.35F, 0.45F, 0.4F, 1), 1, 0);
        g_PlayerLoopHooks.renderImmediateGUI(0);
    }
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
