#include "GameData/Mesh.h"
#include "Modules/IMGUI/Tests/GUISystem.h"
#include "Modules/UI/Tests/CanvasScene.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/Modules/UIToolkitModuleInterface.h"
#include "Runtime/Player/PlayerLoop/FrameRendering.h"
#include "Runtime/Shaders/Material.h"
#include "Tests/Support/SceneObjects.h"

#include <gtest/gtest.h>

/// Scripts draw elements into a window, as the toolkit's renderer does.
struct ToolkitPanelTest : testing::Test, GUISystem
{
    ToolkitPanelTest() { AddEngineShader("UIToolkit"); }
};

TEST_F(ToolkitPanelTest, PanelsAndDrawingsAreSeen)
{
    for (const auto& [start, picture] : {std::pair("Start", "ToolkitPanel"), {"StartDrawing", "ToolkitDrawing"}})
    {
        RunScript("Game.ToolkitPanel", start);
        g_PlayerLoopStepTable[size_t(PlayerLoopSystem::PreLateUpdate_UIElementsUpdatePanels)]();
        window.device.Clear(kGfxClearColor, ColorRGBAf(0.35F, 0.45F, 0.4F, 1), 1, 0);
        window.device.SetViewport({160, 0, 160, 200}); // as a camera of a split screen leaves it
        RenderUIOverlays(0);
        EXPECT_TRUE(window.Shows(picture));
        RunScript("Game.ToolkitPanel", "Stop");
    }
}

TEST_F(ToolkitPanelTest, ElementsMayDrawAtOnce)
{
    RunScript("Game.ToolkitPanel", "ShowStylePainter");
    Repaint();
    EXPECT_TRUE(window.Shows("StylePainter"));
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(ToolkitPanelTest, NothingIsSeenOfBordersWithoutWidth)
{
    RunScript("Game.ToolkitPanel", "ShowTopBorder");
    Repaint();
    const OffscreenDevice::Pixel background = window.GetPixel(0, 0);
    EXPECT_NE(window.GetPixel(70, 177), background);
    for (int y = 75; y < 130; ++y)
        for (int x = 15; x < 125; ++x)
            EXPECT_EQ(window.GetPixel(x, y), background) << x << ", " << y;
}

TEST_F(ToolkitPanelTest, LiesBetweenCanvasesAndTheImmediateGUI)
{
    SetManagerPtrInContext(kTagManager, MakeObject<TagManager>());
    AddEngineShader("UIDefault");
    Canvas& canvas = CanvasScene::MakeCanvas("canvas");
    canvas.SetRenderMode(Canvas::kScreenSpaceOverlay);
    CanvasScene::MakeImage(canvas, {-110, -40}, {130, 90}, {0.9F, 0.2F, 0.2F, 1});
    RunScript("Game.ToolkitPanel", "Start");
    RunScript("Game.ToolkitPanel", "ShowStylePainter");
    for (int frame = 0; frame < 2; ++frame) // nobody leaves anything in the way of the next one
    {
        GetCanvasManager()->UpdateCanvasesForRendering(false);
        window.device.Clear(kGfxClearAll, ColorRGBAf(0.35F, 0.45F, 0.4F, 1), 1, 0);
        RenderUIOverlays(0);
        GetIMGUIModuleInterface()->RepaintDisplay(0);
        EXPECT_TRUE(window.Shows("ThreeInterfaces"));
    }
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(ToolkitPanelTest, ScriptsMeasureTextsAndLayOutElements)
{
    RunScript("Game.ToolkitPanel", "CheckTexts");
    RunScript("Game.ToolkitPanel", "CheckLayout");
}

TEST_F(ToolkitPanelTest, ScriptsDrawInCameras)
{
    CreateActiveGameObjectWithComponents("eye", {"Transform", "Camera"});
    const uint32_t count = GlobalCallbacks::Get().gfxResourcesReleased.GetCount();
    GetUIToolkitModuleInterface()->EmitGeometry(true, 0); // nobody wants to know
    RunScript("Game.ToolkitPanel", "WatchCameras");
    GetUIToolkitModuleInterface()->EmitGeometry(true, 1); // no camera shows there
    RenderFrame();
    EXPECT_EQ(log.TakeText(), "");
    GetUIToolkitModuleInterface()->EmitGeometry(true, 0);
    RenderFrame();
    CameraDataMap::ClearAllIntermediateRenderers();
    EXPECT_EQ(log.TakeText(), "1: 43\n2: 43\n4: 43\n");
    RunScript("Game.ToolkitPanel", "ForgetCameras");
    EXPECT_EQ(GlobalCallbacks::Get().gfxResourcesReleased.GetCount(), count);
}

TEST_F(ToolkitPanelTest, CamerasThatScriptsRenderSeePanelsBehindOtherThings)
{
    SetManagerPtrInContext(kTagManager, MakeObject<TagManager>());
    Material& red = *Material::CreateMaterial(AddEngineShader("UnlitColor"), 0);
    red.SetColor(FastPropertyName("_Color"), {1, 0, 0, 1});
    AddMeshObject(MakeMesh(GameData::CubeMesh()), red, {-0.5F, 0, 3}, {0.5F, 0.5F, 0.5F});
    RunScript("Game.ToolkitPanel", "HangUpBoard");
    RunScript("Game.ToolkitPanel", "LookAtBoard");
    EXPECT_EQ(window.GetPixel(190, 100), (OffscreenDevice::Pixel{0, 0, 255, 255}));
    EXPECT_EQ(window.GetPixel(131, 100), (OffscreenDevice::Pixel{255, 0, 0, 255}));
    RunScript("Game.ToolkitPanel", "ForgetCameras");
}
