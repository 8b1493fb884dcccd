#include "GameData/ShaderSource.h"
#include "TestFolders.h"
#include "Tests/Support/DisplayServer.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/Picture.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

/// Runs a whole game on each device, drawn by one thread or by several.
TEST(CanvasGameTest, ShowsCanvases)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    GameBundle game(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib");
    for (const char* shader : {"UIDefault", "BlitCopy"})
        game.data.AddShader(ReadEngineShader(shader));
    GameData::SerializedFile& scene = game.data.AddScene("Assets/Wall.quarn").objects;
    AddScriptComponent(scene, AddGameObject(scene, "Billposter"), game.data.AddScript("Billposter", "Game"), {});

    setenv("HOST_GPU_DEVICES", "1", 1); // for Metal
    struct Way
    {
        const char* device;
        const char* threads;
        const char* value;
    };
    for (const Way& way :
         {Way{"-force-glcore", "force-gfx-direct", ""}, Way{"-force-glcore", "force-gfx-mt", ""},
          Way{"-force-glcore", "force-gfx-jobs", "legacy"}, Way{"-force-metal", "force-gfx-direct", ""},
          Way{"-force-metal", "force-gfx-jobs", "native"}})
    {
        SCOPED_TRACE(std::string(way.device) + " " + way.threads);
        game.data.bootConfig = {{way.threads, way.value}};
        ASSERT_EQ(game.Play("-logfile - -screen-fullscreen 0 -screen-width 640 -screen-height 480 " +
                            std::string(way.device)),
                  8)
            << game.output;
        const Picture bills = Picture::Load(game.folder / "Bills.png"),
                      one = Picture::Load(game.folder / "OneLess.png"),
                      narrow = Picture::Load(game.folder / "Narrow.png");
        const auto getPixel = [](const Picture& picture, size_t x, size_t y)
        {
            const uint8_t* const pixel = &picture.rows.at((y * picture.width + x) * 4);
            return std::array{pixel[0], pixel[1], pixel[2]};
        };
        constexpr std::array<uint8_t, 3> kOrange = {255, 160, 40}, kBlue = {0, 0, 255};
        EXPECT_EQ(getPixel(bills, 200, 330), kOrange);
        EXPECT_EQ(getPixel(bills, 290, 310), kOrange) << "the overlay is in front";
        EXPECT_EQ(getPixel(bills, 320, 310), kBlue);
        EXPECT_EQ(getPixel(one, 290, 310), kBlue);
        EXPECT_NE(getPixel(one, 200, 330), kOrange);
        ASSERT_EQ(narrow.width, 600) << "the first picture of this size";
        EXPECT_EQ(getPixel(narrow, 500, 100), (std::array<uint8_t, 3>{})) << "beside the camera's part";
    }
    unsetenv("HOST_GPU_DEVICES");
    EXPECT_THAT(game.output, testing::HasSubstr("Metal devices available: 1"));
}
