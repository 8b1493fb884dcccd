/*
 * Builds a small game with three walls, plays it with different renderers and checks the pictures
 * and the log that it leaves. The fixture's constructor writes the whole game, with a baked tile
 * set among the streaming assets that one wall's material refers to. The tests then change only
 * boot options or the bytes of that tile set before they call Play, so several runs share one
 * game. Without a display server the constructor stops early and the tests skip themselves.
 */
#include "GameData/Material.h"
#include "GameData/Mesh.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "GameData/TileSet.h"
#include "TestFolders.h"
#include "Tests/Support/DisplayServer.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/Picture.h"

#include <cmath>
#include <cstdlib>
#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::Not;

namespace
{
// The tile set and the material must use the same name, because a stack is found by it. Its first
// digits come back in the log text that the last run of TilesCome expects.
constexpr char kPictureName[] = "0123456789abcdef0123456789abcdef";

/// Fine white rings on a slope of colours.
GameData::TileStack PaintPicture()
{
    // The single layer starts empty and grows by four bytes for each texel, to 1024 * 1024 * 4
    // bytes in the end.
    GameData::TileStack stack = {.name = kPictureName, .width = 1024, .height = 1024, .layers = {""}};
    for (uint32_t y = 0; y < stack.height; ++y)
        for (uint32_t x = 0; x < stack.width; ++x)
        {
            // Rings repeat every 64 texels from the middle and are 16 wide: a distance of 70
            // leaves 6 and is white, 90 leaves 26 and shows the slope. The slope ends at 1023 / 5
            // = 204, so it fits into a byte.
            const float distance = std::hypot(float(x) - 512, float(y) - 512);
            if (std::fmod(distance, 64.0F) < 16)
                stack.layers[0] += {char(255), char(255), char(255), char(255)};
            else
                stack.layers[0] += {char(x / 5), 60, char(y / 5), char(255)};
        }
    return stack;
}

/// A rectangle that faces the camera.
GameData::StoredObject MakeWall(float left, float bottom, float right, float top)
{
    // The corners are added from left to right and then upwards, so 1 and 2 are the diagonal that
    // both triangles share. Another order of the loops below would need other indices.
    GameData::MeshDescription mesh{.name = "Wall", .subMeshes = {{0, 1, 2, 2, 1, 3}}};
    for (const float y : {0.0F, 1.0F})
        for (const float x : {0.0F, 1.0F})
            mesh.vertices.push_back({.position = {left + x * (right - left), bottom + y * (top - bottom), 0},
                                     .normal = {0, 0, -1},
                                     .texture = {x, y}});
    return GameData::Mesh(mesh);
}

struct TiledWallsGameTest : testing::Test
{
    TiledWallsGameTest()
    {
        if (!StartDisplayServer())
            return;
        game.data.assemblies.push_back({"QuarnEngine.VirtualTexturingModule.dll", 2});
        game.data.Manager("PlayerSettings")["virtualTexturingSupportEnabled"] = true;
        game.data.streamingAssets["walls.gts"] =
            GameData::TileSetFile({.stacks = {PaintPicture()}, .innerTileSize = 32, .border = 4});
        GameData::SerializedFile& scene = game.data.AddScene("Assets/Walls.quarn").objects;
        const auto addWall = [&](const char* name, const char* shader, GameData::StoredObject mesh)
        {
            GameData::StoredObject material = GameData::Material(
                {.name = name,
                 .shader = game.data.AddShader(GameData::ReadShaderFile(std::string(TEST_SHADERS "/") + shader)),
                 .colors = {{"_Feedback", {4, 0, 0, 0}}}});
            // This is the one material with a baked stack. The manager appends ".gts" to the
            // group's name, so "walls" leads to the walls.gts written above.
            if (std::string(name) == "Streamed")
            {
                GameData::Field& stack = material["m_BuildTextureStacks"].Append();
                stack["groupName"] = "walls";
                stack["itemName"] = kPictureName;
            }
            const GameData::GameObjectRef wall = AddGameObject(scene, name);
            AddComponent(scene, wall, GameData::MeshFilter(scene.Add(std::move(mesh))));
            AddComponent(scene, wall, GameData::MeshRenderer({scene.Add(std::move(material))}));
        };
        addWall("Streamed", "StreamedTiles.shader", MakeWall(-1.5F, -1, 0.5F, 1));
        addWall("Painted", "MadeTiles.shader", MakeWall(0.6F, 0.05F, 1.5F, 0.95F));
        addWall("Drawn", "MadeTiles.shader", MakeWall(0.6F, -0.95F, 1.5F, -0.05F));
        const GameData::GameObjectRef eye = AddGameObject(scene, "Eye", {.position = {0, 0, -3}});
        GameData::StoredObject camera = GameData::OrthographicCamera(1.2F);
        camera["m_HDR"] = false; // draws into the window itself
        AddBehaviour(scene, eye, std::move(camera));
        AddScriptComponent(scene, eye, game.data.AddScript("TiledWalls", "Game"), {});
        // The destructor takes this out again, so that it doesn't reach tests that run later in
        // the same process.
        setenv("HOST_GPU_DEVICES", "1", 1);
    }
    ~TiledWallsGameTest() override { unsetenv("HOST_GPU_DEVICES"); }

    int Play(const std::string& renderer)
    {
        return game.Play("-logfile - -screen-fullscreen 0 -screen-width 320 -screen-height 240 " + renderer);
    }

    GameBundle game{TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib"};
};
} // namespace

TEST_F(TiledWallsGameTest, TilesCome)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    const Picture expected = Picture::Load(TEST_PICTURES "/TiledWalls.png");
    // Work for the render thread has to give the same picture whether or not there is such a
    // thread.
    for (const char* threads : {"force-gfx-direct", "force-gfx-mt"})
    {
        game.data.bootConfig = {{threads, ""}};
        EXPECT_EQ(Play("-force-metal"), 8) << game.output;
        const Picture picture = Picture::Load(game.folder / "Sharp.png");
        EXPECT_TRUE(picture.LooksLike(expected)) << threads;
        // A comparison that accepts everything would pass the check above, but not this one.
        EXPECT_FALSE(picture.LooksLike(Picture::Load(game.folder / "Nothing.png")));
        EXPECT_THAT(game.output, Not(HasSubstr("Failed")));
    }

    // A part of the file is missing.
    std::string& file = game.data.streamingAssets["walls.gts"];
    // Half of the file still has a readable description, so the stack is found and the failure
    // comes when the tiles are loaded. With 20 bytes the description can't be read either, and the
    // material gets no stack.
    file.resize(file.size() / 2);
    EXPECT_EQ(Play("-force-metal"), 8) << game.output;
    EXPECT_THAT(game.output, HasSubstr("Failed to load tileset"));
    file.resize(20);
    EXPECT_EQ(Play("-force-metal"), 8) << game.output;
    EXPECT_THAT(game.output, HasSubstr("Could not load the baked VT stack walls,0123"));
}

/// The game goes on without tiles where they can't be streamed.
TEST_F(TiledWallsGameTest, OtherDevicesShowAColour)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    // The options that the bundle came with are put aside for the first run and put back for the
    // second, which passes no renderer.
    const std::map<std::string, std::string> headless = std::exchange(game.data.bootConfig, {});
    EXPECT_EQ(Play("-force-glcore"), 8) << game.output;
    const Picture picture = Picture::Load(game.folder / "Sharp.png");
    // Four bytes make a pixel, so in a picture of 320 by 240 this is byte (120 * 320 + 100) * 4 =
    // 154000, in the middle row.
    const uint8_t* const middle = &picture.rows.at((picture.height / 2 * picture.width + 100) * 4);
    EXPECT_EQ((std::array{middle[0], middle[1], middle[2]}), (std::array<uint8_t, 3>{128, 128, 128}));
    game.data.bootConfig = headless;
    EXPECT_EQ(game.Play("-logfile -"), 8) << game.output;
    EXPECT_THAT(game.output, HasSubstr("Failed to create tile set."));
}
