/*
 * Puts together a game with one scene, plays it and judges it by its exit code and its log. The
 * scene holds a cube with a streamed texture and a camera that starts far away and has a script.
 * The texture's pixels lie in a file of their own, which is written just before the game starts.
 * The levels named in the log are strung together, one digit each, and compared with the expected
 * order.
 */
#include "GameData/Material.h"
#include "GameData/Mesh.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "GameData/Texture.h"
#include "TestFolders.h"
#include "Tests/Support/DisplayServer.h"
#include "Tests/Support/GameBundle.h"

#include <fstream>
#include <gtest/gtest.h>

/// A whole game: its camera goes to a wall and back, and the wall's texture gets and loses its large levels. The render
/// thread changes nothing.
TEST(StreamingGameTest, TexturesFollowTheCamera)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    // The bytes of all seven levels, from 64x64 down to 1x1, at four bytes a pixel: 4096 + 1024 +
    // 256 + 64 + 16 + 4 + 1 = 5461 pixels, so 21844 bytes. A change of the texture's width, height
    // or mipCount below needs a new number here.
    constexpr int kSize = 4 * 5461;
    GameBundle game(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib");
    GameData::StoredObject& quality = game.data.Manager("QualitySettings");
    quality["m_QualitySettings"][0]["streamingMipmapsActive"] = true;
    // The class ID has to be the one in StreamingManager's declaration, since the manager is
    // stored in the game's data under it.
    game.data.managers.push_back({.classID = 1403656975, .className = "StreamingManager", .pathID = 19});

    // Samples the middle of the texture for every pixel, so the mesh needs no texture coordinates.
    const GameData::ObjectRef shader = game.data.AddShader(GameData::ReadShaderSource(R"(
#pragma shader Test/Picture
#pragma property _MainTex texture white
#pragma pass
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
void main() { gl_Position = quarn_MatrixVP * quarn_ObjectToWorld * vec4(in_POSITION0, 1); }
#pragma fragment
uniform sampler2D _MainTex;
out vec4 color;
void main() { color = texture(_MainTex, vec2(0.5)); }
)"));
    const GameData::ObjectRef script = game.data.AddScript("StreetCamera", "Game");
    GameData::SerializedFile& scene = game.data.AddScene("Assets/Street.quarn").objects;
    GameData::StoredObject texture = GameData::Texture2D({.name = "Wall", .width = 64, .height = 64, .mipCount = 7});
    texture["m_CompleteImageSize"] = kSize;
    texture["m_StreamingMipmaps"] = true;
    // The length of the streamed data, which must agree with the file that the callback of Play
    // writes under the path below.
    texture["m_StreamData"]["size"] = kSize;
    texture["m_StreamData"]["path"] = "wall.resource";
    const GameData::ObjectRef material = scene.Add(GameData::Material(
        {.name = "Wall", .shader = shader, .textures = {{"_MainTex", {scene.Add(std::move(texture))}}}}));
    const GameData::GameObjectRef wall = AddGameObject(scene, "Wall");
    AddComponent(scene, wall, GameData::MeshFilter(scene.Add(GameData::Mesh(GameData::CubeMesh()))));
    AddComponent(scene, wall, GameData::MeshRenderer({material}));
    // A thousand units away from the wall, so the first level in the log is the small one, 2.
    const GameData::GameObjectRef eye = AddGameObject(scene, "Eye", {.position = {0, 0, -1000}});
    GameData::StoredObject camera = GameData::Camera();
    camera["m_HDR"] = false; // draws into the window itself
    AddBehaviour(scene, eye, std::move(camera));
    AddScriptComponent(scene, eye, script, {});

    // Plays the same game twice, without and with a render thread; both runs must give the same
    // log.
    for (const char* thread : {"force-gfx-direct", "force-gfx-mt"})
    {
        game.data.bootConfig = {{thread, ""}};
        const int exitCode = game.Play(
            "-logfile - -screen-fullscreen 0 -screen-width 64 -screen-height 64", [](const std::filesystem::path& data)
            { std::ofstream(data / "wall.resource", std::ios::binary) << std::string(kSize, 'w'); });
        ASSERT_EQ(exitCode, 6) << game.output;
        std::string log;
        // The searched text is 15 characters long, so at + 15 is the digit after it. Only one
        // digit is taken, which is enough for seven levels, 0 to 6. The ++at keeps the search from
        // finding the same place again.
        for (size_t at = 0; (at = game.output.find("wall has level ", at)) != std::string::npos; ++at)
            log += game.output[at + 15];
        // Far away, at the wall, and far away again: level 2, then 0, then 2.
        EXPECT_EQ(log, "202") << game.output;
    }
}
