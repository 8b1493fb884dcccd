#include "Tests/Support/DisplayServer.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/GameData/Material.h"
#include "Tests/Support/GameData/Mesh.h"
#include "Tests/Support/GameData/SceneComponents.h"
#include "Tests/Support/GameData/ShaderSource.h"
#include "Tests/Support/Picture.h"

#include <gmock/gmock.h>

/// A whole game, from the picture that it begins with to its end.
TEST(HeadsetGameTest, ShowsAGameToTwoEyes)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    GameBundle game(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib");
    game.data.bootConfig.erase("headless");
    game.data.assemblies.push_back({"QuarnEngine.VRModule.dll", 2});
    GameData::Field& devices = game.data.Manager("BuildSettings")["enabledVRDevices"];
    devices.Append() = "None";
    devices.Append() = "MockHMD";
    game.data.Manager("PlayerSettings")["m_ShowQuarnSplashScreen"] = true;
    for (const char* shader : {"BlitCopy", "GUITexture"})
        game.data.AddShader(ReadEngineShader(shader));
    const GameData::ObjectRef shader = game.data.AddShader(ReadEngineShader("UnlitColor"));

    GameData::SerializedFile& scene = game.data.AddScene("Assets/Hall.quarn").objects;
    AddScriptComponent(scene, AddGameObject(scene, "Visitor"), game.data.AddScript("HeadsetVisitor", "Game"), {});
    GameData::StoredObject camera = GameData::Camera();
    camera["m_ClearFlags"] = 2;
    AddBehaviour(scene, AddGameObject(scene, "Eyes"), std::move(camera));
    const GameData::GameObjectRef cube = AddGameObject(scene, "Cube", {.position = {0, 0, 2}});
    AddComponent(scene, cube, GameData::MeshFilter(scene.Add(GameData::Mesh(GameData::CubeMesh()))));
    AddComponent(scene, cube,
                 GameData::MeshRenderer({scene.Add(
                     GameData::Material({.name = "Red", .shader = shader, .colors = {{"_Color", {1, 0, 0, 1}}}}))}));

    const std::string window = "-logfile - -screen-fullscreen 0 -screen-width 640 -screen-height 360 -force-glcore";
    ASSERT_EQ(game.Play(window + " -vrmode MockHMD"), 9) << game.output;
    EXPECT_THAT(game.output, testing::HasSubstr("MockHMD is on\n"));
    EXPECT_THAT(game.output, testing::HasSubstr("\nfocused\n"));
    EXPECT_THAT(game.output, testing::HasSubstr("\nloaded MockHMD\n"));
    const Picture picture = Picture::Load(game.folder / "Eyes.png");
    const auto isRed = [&](size_t x) { return picture.rows.at((180 * picture.width + x) * 4) == 255; };
    EXPECT_TRUE(isRed(160) && !isRed(320) && isRed(480));
}
