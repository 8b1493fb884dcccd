/*
 * Builds a small game with a coloured cube in front of a camera, plays it in a window with and
 * without the mock headset, and judges it by its result, its output and single pixels of the
 * pictures in its folder. The constructor prepares the data, tests adjust settings before a play,
 * and pictures are read after it.
 */
#include "GameData/Material.h"
#include "GameData/Mesh.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "TestFolders.h"
#include "Tests/Support/DisplayServer.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/Picture.h"

#include <gmock/gmock.h>

namespace
{
struct HeadsetGameTest : testing::Test, GameBundle
{
    HeadsetGameTest() : GameBundle(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib")
    {
        using namespace GameData;
        data.bootConfig.erase("headless");
        data.assemblies.push_back({"QuarnEngine.VRModule.dll", 2});
        // "None" comes first, so that a play without -vrmode gives the ordinary picture to compare
        // with. -vrmode MockHMD puts the headset ahead of it.
        Field& devices = data.Manager("BuildSettings")["enabledVRDevices"];
        devices.Append() = "None";
        devices.Append() = "MockHMD";
        for (const char* shader : {"BlitCopy", "GUITexture"})
            data.AddShader(ReadEngineShader(shader));
        const ObjectRef shader = data.AddShader(ReadEngineShader("UnlitColor"));

        SerializedFile& scene = data.AddScene("Assets/Hall.quarn").objects;
        AddScriptComponent(scene, AddGameObject(scene, "Visitor"), data.AddScript("HeadsetVisitor", "Game"), {});
        StoredObject camera = GameData::Camera();
        camera["m_ClearFlags"] = 2;
        AddBehaviour(scene, AddGameObject(scene, "Eyes"), std::move(camera));
        const GameObjectRef cube = AddGameObject(scene, "Cube", {.position = {0, 0, 2}});
        AddComponent(scene, cube, MeshFilter(scene.Add(Mesh(CubeMesh()))));
        AddComponent(scene, cube,
                     MeshRenderer({scene.Add(GameData::Material(
                         {.name = "Red", .shader = shader, .colors = {{"_Color", {1, 0.5F, 0, 1}}}}))}));
    }

    int PlayInWindow(const std::string& options)
    {
        // The pixel positions in the tests count on this window size.
        return Play("-logfile - -screen-fullscreen 0 -screen-width 640 -screen-height 360 " + options);
    }
    std::array<int, 3> GetPixel(const char* picture, size_t x)
    {
        const Picture pixels = Picture::Load(folder / picture);
        // Row 180 is the middle of 360, with four bytes to a pixel. In a picture 640 wide, x = 320
        // starts at byte (180 * 640 + 320) * 4 = 462080. The fourth byte is not returned.
        const uint8_t* const pixel = &pixels.rows.at((180 * pixels.width + x) * 4);
        return {pixel[0], pixel[1], pixel[2]};
    }
};
} // namespace

TEST_F(HeadsetGameTest, ASplashScreenComesFirst)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    data.Manager("PlayerSettings")["m_ShowQuarnSplashScreen"] = true;
    ASSERT_EQ(PlayInWindow("-force-glcore -vrmode MockHMD"), 9) << output;
    EXPECT_THAT(output, testing::HasSubstr("MockHMD is on\n"));
    EXPECT_THAT(output, testing::HasSubstr("\nfocused\n"));
    EXPECT_THAT(output, testing::HasSubstr("\nloaded MockHMD\n"));
}

TEST_F(HeadsetGameTest, EachEyeHasAHalfOfTheWindow)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    const std::pair<const char*, int> ways[] = {
        {"-force-glcore", 0}, {"-force-glcore -force-gfx-mt", 1}, {"-force-metal", 1}};
    setenv("HOST_GPU_DEVICES", "1", 1); // for Metal
    for (const auto& [options, colorSpace] : ways)
    {
        SCOPED_TRACE(options);
        data.Manager("PlayerSettings")["m_ActiveColorSpace"] = colorSpace;
        ASSERT_EQ(PlayInWindow(options), 9) << output;
        // Taken before the second play, because the same file name is read again after it. Alone,
        // the cube is in the middle at 320. With two eyes the halves are 0 to 319 and 320 to 639,
        // so it is expected at 160 and 480, and 320 is now an edge that shows the wall.
        const std::array<int, 3> cube = GetPixel("Eyes.png", 320), wall = GetPixel("Eyes.png", 10);
        ASSERT_EQ(PlayInWindow(std::string(options) + " -vrmode MockHMD"), 9) << output;
        EXPECT_EQ(GetPixel("Eyes.png", 160), cube);
        EXPECT_EQ(GetPixel("Eyes.png", 320), wall);
        EXPECT_EQ(GetPixel("Eyes.png", 480), cube);
        EXPECT_EQ(GetPixel("HalfAsSharp.png", 160), cube);
        EXPECT_EQ(GetPixel("Nothing.png", 160), (std::array{0, 0, 0}));
    }
    unsetenv("HOST_GPU_DEVICES");
}
