#include "GameData/ShaderSource.h"
#include "TestFolders.h"
#include "Tests/Support/DisplayServer.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/Picture.h"

#include <gtest/gtest.h>

/// Runs a whole game, drawn by one thread or by several. The colours on the screen are those that its script has set.
TEST(ToolkitGameTest, ShowsPanels)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    GameBundle game(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib");
    game.data.assemblies.push_back({"QuarnEngine.UIElementsModule.dll", 2});
    for (const char* shader : {"UIToolkit", "BlitCopy"})
        game.data.AddShader(ReadEngineShader(shader));
    GameData::SerializedFile& scene = game.data.AddScene("Assets/Panel.quarn").objects;
    AddScriptComponent(scene, AddGameObject(scene, "panel"), game.data.AddScript("PanelShow", "Game"), {});
    for (const auto& [threads, colorSpace] : {std::pair("force-gfx-direct", 0), std::pair("force-gfx-mt", 1)})
    {
        SCOPED_TRACE(threads);
        game.data.bootConfig = {{threads, ""}};
        game.data.Manager("PlayerSettings")["m_ActiveColorSpace"] = colorSpace;
        ASSERT_EQ(game.Play("-logfile - -screen-fullscreen 0 -screen-width 640 -screen-height 400 -force-glcore"), 8)
            << game.output;
        const Picture panel = Picture::Load(game.folder / "Panel.png");
        const auto getPixel = [&](size_t x, size_t y)
        {
            const uint8_t* const pixel = &panel.rows.at((y * panel.width + x) * 4);
            return std::array{pixel[0], pixel[1], pixel[2]};
        };
        constexpr std::array<uint8_t, 3> kBlue = {38, 77, 153}, kWhite = {255, 255, 255};
        EXPECT_EQ(getPixel(140, 200), kBlue);
        EXPECT_EQ(getPixel(86, 200), kWhite) << "the frame";
        EXPECT_NE(getPixel(83, 63), kWhite) << "the corner is round";
    }

    game.data.assemblies.pop_back();
    game.Play("-logfile - -screen-fullscreen 0 -screen-width 640 -screen-height 400 -force-glcore");
    EXPECT_NE(game.output.find("Unable to find method RepaintOverlayPanels in [QuarnEngine.UIElementsModule.dll]"),
              std::string::npos);
}
