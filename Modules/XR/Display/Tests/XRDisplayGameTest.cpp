/*
 * Builds a game bundle with the two-eyed headset plug-in, a splash picture and a scene with a red
 * cube, plays it once for each graphics device, and checks three pixels of two pictures found in
 * its folder. The bundle is put together once, before the first run; only the subsystem manifest
 * is written by a function given to Play. The game's own script is called before the first scene,
 * and without a display server the test is skipped.
 */
#include "GameData/Material.h"
#include "GameData/Mesh.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "GameData/Texture.h"
#include "TestFolders.h"
#include "Tests/Support/DisplayServer.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/Picture.h"

#include <fstream>
#include <gmock/gmock.h>

/// A whole game: its headset shows both eyes a brown picture until the first scene has its cube ready.
TEST(XRDisplayGameTest, HeadsetsShowAPictureUntilTheGameBegins)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    GameBundle game(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib");
    // The pictures can only be checked if the game really draws, so it must not start headless.
    game.data.bootConfig.erase("headless");
    for (const char* module : {"Subsystems", "XR"})
        game.data.assemblies.push_back({std::string("QuarnEngine.") + module + "Module.dll", 2});
    std::filesystem::create_directories(game.contents + "/PlugIns");
    std::filesystem::create_symlink(HEADSET_PATH, game.contents + "/PlugIns/TwoEyes.bundle");
    constexpr int kBeforeFirstScene = 3;
    game.data.initializeOnLoadCalls = {{"Game.dll", "Game", "HeadsetOwner", "Begin", kBeforeFirstScene}};
    game.data.AddScript("HeadsetOwner", "Game");
    for (const char* shader : {"BlitCopy", "BlitTexArraySlice", "BlitTexArraySliceToDepth", "GUITexture"})
        game.data.AddShader(ReadEngineShader(shader));
    // The length is given because the third byte is 0, which would otherwise end the string. Red
    // is 0x80 = 128, which getColors takes for 'b'.
    const GameData::ObjectRef image = game.data.managerAssets.Add(
        GameData::Texture2D({.name = "Brown", .width = 1, .height = 1, .pixels = {"\x80\x80\0\xFF", 4}}));
    game.data.Manager("PlayerSettings")["m_VirtualRealitySplashScreen"] =
        GameData::Reference("m_VirtualRealitySplashScreen", "Texture2D", {1, image.pathID});

    const GameData::ObjectRef shader = game.data.AddShader(ReadEngineShader("UnlitColor"));
    GameData::SerializedFile& scene = game.data.AddScene("Assets/Hall.quarn").objects;
    GameData::StoredObject camera = GameData::Camera();
    camera["m_ClearFlags"] = 2;
    AddBehaviour(scene, AddGameObject(scene, "Eyes"), std::move(camera));
    const GameData::GameObjectRef cube = AddGameObject(scene, "Cube", {.position = {0, 0, 2}});
    AddComponent(scene, cube, GameData::MeshFilter(scene.Add(GameData::Mesh(GameData::CubeMesh()))));
    AddComponent(scene, cube,
                 GameData::MeshRenderer({scene.Add(
                     GameData::Material({.name = "Red", .shader = shader, .colors = {{"_Color", {1, 0, 0, 1}}}}))}));

    const auto getColors = [&](const char* file)
    {
        const Picture picture = Picture::Load(game.folder / file);
        std::string colors;
        // Each eye fills 320 pixels of the window, so 160 and 480 are the middles of the eyes and
        // 320 is the border between them. Only red is measured: the picture's 128 gives 'b', the
        // cube's 255 gives 'r', and less than 100 gives '-'.
        for (const size_t x : {160, 320, 480})
        {
            const auto* const pixel = &picture.rows.at((160 * picture.width + x) * 4);
            colors += pixel[0] < 100 ? '-' : pixel[0] < 160 ? 'b' : 'r';
        }
        return colors;
    };
    const auto addHeadset = [](const std::filesystem::path& data)
    {
        std::filesystem::create_directories(data / "QuarnSubsystems/TwoEyes");
        std::ofstream(data / "QuarnSubsystems/TwoEyes/QuarnSubsystemsManifest.json")
            << R"({"name": "TwoEyes", "libraryName": "TwoEyes", "displays": [{"id": "headset"}]})";
    };
    for (const char* device : {"-force-glcore -force-gfx-mt", "-force-metal"})
    {
        SCOPED_TRACE(device);
        // Both devices are checked through the same file names, so a failed run ends the test
        // here, before pictures of the run before could be taken for its own.
        ASSERT_EQ(
            game.Play("-logfile - -screen-fullscreen 0 -screen-width 640 -screen-height 320 " + std::string(device),
                      addHeadset),
            9)
            << game.output;
        EXPECT_EQ(getColors("Splash.png"), "b-b");
        EXPECT_EQ(getColors("Scene.png"), "r-r");
    }
}
