/*
 * Builds a game with one scene, one script and the Surroundings plug-in, plays it in a window, and
 * judges it from outside. The exit code and the log tell what the script has read from the glove
 * and the wall; a picture that the game leaves behind tells whether the wall was drawn. The
 * numbers in the expected lines come from the plug-in's source, so both must be changed together.
 */
#include "GameData/Material.h"
#include "GameData/PhysicsComponents.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "TestFolders.h"
#include "Tests/Support/DisplayServer.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/Picture.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>

using testing::HasSubstr;

/// A whole game with a plug-in: its scripts read a glove, and show and feel a wall.
TEST(XRGameTest, ScriptsExploreTheSurroundings)
{
    // Without a display server there can be no window, so the test is skipped and doesn't fail.
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    GameBundle game(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib");
    for (const char* module : {"Subsystems", "XR"})
        game.data.assemblies.push_back({std::string("QuarnEngine.") + module + "Module.dll", 2});
    std::filesystem::create_directories(game.contents + "/PlugIns");
    // The bundle's name has to match the libraryName in the manifest below.
    std::filesystem::create_symlink(SURROUNDINGS_PATH, game.contents + "/PlugIns/Surroundings.bundle");

    const GameData::ObjectRef shader = game.data.AddShader(GameData::ReadShaderSource(R"(
#pragma shader Test/Orange
#pragma pass
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
void main() { gl_Position = quarn_MatrixVP * quarn_ObjectToWorld * vec4(in_POSITION0, 1); }
#pragma fragment
out vec4 color;
void main() { color = vec4(1, 0.5, 0, 1); }
)"));
    const GameData::ObjectRef script = game.data.AddScript("Explorer", "Game");
    GameData::SerializedFile& scene = game.data.AddScene("Assets/Room.quarn").objects;
    const GameData::ObjectRef material = scene.Add(GameData::Material({.name = "Orange", .shader = shader}));
    const GameData::GameObjectRef room = AddGameObject(scene, "Room");
    // The filter starts without a mesh: the scene file itself holds no wall.
    AddComponent(scene, room, GameData::MeshFilter({}));
    AddComponent(scene, room, GameData::MeshRenderer({material}));
    AddComponent(scene, room, GameData::MeshCollider());
    AddScriptComponent(scene, room, script, {});
    GameData::StoredObject camera = GameData::Camera();
    camera["m_HDR"] = false; // draws into the window itself
    AddBehaviour(scene, AddGameObject(scene, "Eye"), std::move(camera));

    game.data.bootConfig = {{"force-gfx-direct", ""}}; // with a window
    const int exitCode = game.Play("-logfile - -screen-fullscreen 0 -screen-width 640 -screen-height 480 -force-glcore",
                                   [](const std::filesystem::path& data)
                                   {
                                       // The manifest ties the library to its subsystems. Its ids,
                                       // Gloves and Room, are those that the plug-in registers.
                                       std::filesystem::create_directories(data / "QuarnSubsystems/Surroundings");
                                       std::ofstream(data / "QuarnSubsystems/Surroundings/QuarnSubsystemsManifest.json")
                                           << R"({"name": "Surroundings", "version": "1", "libraryName": "Surroundings",
                                 "inputs": [{"id": "Gloves"}], "meshings": [{"id": "Room"}]})";
                                   });
    // Ends the test here if the game went wrong, before a picture is loaded that may not exist,
    // and prints the log.
    ASSERT_EQ(exitCode, 9) << game.output;
    // 1.25 is the glove's height in an update of type 0, and 1.5 the one in an update of type 1.
    for (const char* const line : {"Glove is on", "pressed at 1.250000, thumb at 0.125000, drawn at 1.500000",
                                   "a wall 5.000000", "Glove is off"})
        EXPECT_THAT(game.output, HasSubstr(line));
    const Picture picture = Picture::Load(game.folder / "Room.png");
    // Four bytes a pixel, red first. A place outside the picture throws and so fails the test.
    const auto getRed = [&](size_t x, size_t y) { return picture.rows.at((y * picture.width + x) * 4); };
    // The shader's red of 1 is stored as 255. In a picture 640 wide these are the columns 320, on
    // the wall, and 80, beside it. The second check catches a picture that is orange all over.
    EXPECT_EQ(getRed(picture.width / 2, picture.height / 2), 255);
    EXPECT_NE(getRed(picture.width / 8, picture.height / 2), 255);
}
