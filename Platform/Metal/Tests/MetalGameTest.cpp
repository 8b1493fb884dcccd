#include "GameData/Material.h"
#include "GameData/Mesh.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "TestFolders.h"
#include "Tests/Support/DisplayServer.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/Picture.h"

#include <cstdlib>
#include <gmock/gmock.h>
#include <map>

namespace fs = std::filesystem;

static Picture TakePhoto(const GameBundle& game)
{
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(game.folder.GetPath()))
        if (entry.path().filename() == "Photo.png")
        {
            Picture photo = Picture::Load(entry.path());
            fs::remove(entry.path());
            return photo;
        }
    return {};
}

/// A cube with one bone, and a blend shape that lifts a side.
static GameData::StoredObject MakeFigure()
{
    const GameData::MeshDescription cube = GameData::CubeMesh();
    GameData::StoredObject mesh = GameData::Mesh(cube);
    GameData::Field& pose = mesh["m_BindPose"].Append();
    for (const char* diagonal : {"e00", "e11", "e22", "e33"})
        pose[diagonal] = 1;

    const uint32_t vertexCount = uint32_t(cube.vertices.size());
    std::vector<uint32_t> bones; // where those of each vertex start, then all of them with their weights
    for (uint32_t i = 0; i <= vertexCount; ++i)
        bones.push_back(vertexCount + 1 + i);
    bones.resize(bones.size() + vertexCount, 0xFFFF0000);
    mesh["m_VariableBoneCountWeights"]["m_Data"] = bones;

    GameData::Field& shapes = mesh["m_Shapes"];
    for (uint32_t i = 0; i < vertexCount; ++i)
    {
        if (cube.vertices[i].normal[2] >= 0)
            continue;
        GameData::Field& moved = shapes["vertices"].Append();
        moved["index"] = i;
        moved["vertex"]["y"] = 0.7F;
    }
    shapes["shapes"].Append()["vertexCount"] = 4;
    GameData::Field& channel = shapes["channels"].Append();
    channel["name"] = "Lift";
    channel["frameCount"] = 1;
    shapes["fullWeights"].Append() = 100;
    return mesh;
}

/// A whole game in a window, and the picture that it takes of itself. Whatever it is drawn with, and on which thread,
/// it looks the same. Only the first way has the processor move the figure.
TEST(MetalGameTest, TheWindowLooksAsWithOpenGL)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    GameBundle game(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib");
    const GameData::ObjectRef shader =
        game.data.AddShader(GameData::ReadShaderFile(SHADER_FOLDER "/UnlitColor.shader"));
    const GameData::ObjectRef script = game.data.AddScript("SelfPortrait", "Game");
    GameData::SerializedFile& scene = game.data.AddScene("Assets/Yard.quarn").objects;
    const GameData::ObjectRef cube = scene.Add(GameData::Mesh(GameData::CubeMesh()));
    const auto addBox = [&](const char* name, const GameData::Placement& placement, std::array<float, 4> color)
    {
        const GameData::ObjectRef material =
            scene.Add(GameData::Material({.name = name, .shader = shader, .colors = {{"_Color", color}}}));
        const GameData::GameObjectRef box = AddGameObject(scene, name, placement);
        AddComponent(scene, box, GameData::MeshFilter(cube));
        AddComponent(scene, box, GameData::MeshRenderer({material}));
    };
    addBox("Wall", {.position = {0, 0, 3}, .scale = {4, 2, 0.2F}}, {0.8F, 0.3F, 0.2F, 1});
    addBox("Cube", {.position = {-0.5F, -0.3F, 1}}, {0.4F, 0.8F, 1, 1});
    const GameData::GameObjectRef figure =
        AddGameObject(scene, "Figure", {.position = {1, 0.2F, 1}, .scale = {0.6F, 0.6F, 0.6F}});
    GameData::StoredObject skin = GameData::SkinnedMeshRenderer(
        scene.Add(MakeFigure()),
        {scene.Add(GameData::Material({.name = "Figure", .shader = shader, .colors = {{"_Color", {1, 1, 0.3F, 1}}}}))});
    skin["m_Bones"].Append() = figure.transform;
    skin["m_BlendShapeWeights"].Append() = 100;
    AddComponent(scene, figure, std::move(skin));
    game.data.Manager("PlayerSettings")["gpuSkinning"] = true;
    const GameData::GameObjectRef eye = AddGameObject(scene, "Eye", {.position = {0, 0, -3}});
    GameData::StoredObject camera = GameData::Camera();
    camera["m_HDR"] = false; // draws into the window itself
    AddBehaviour(scene, eye, std::move(camera));
    AddScriptComponent(scene, eye, script, {});

    setenv("HOST_GPU_DEVICES", "1", 1);
    struct Way
    {
        const char* renderer;
        std::map<std::string, std::string> bootConfig;
    };
    Picture expected;
    for (const Way& way : std::initializer_list<Way>{{"-force-glcore", {{"force-gfx-direct", ""}}},
                                                     {"-force-glcore -force-glcore43", {{"force-gfx-mt", ""}}},
                                                     {"-force-metal", {{"force-gfx-direct", ""}}},
                                                     {"-force-metal", {{"force-gfx-mt", ""}}},
                                                     {"-force-metal", {{"force-gfx-jobs", "native"}}}})
    {
        game.data.bootConfig = way.bootConfig;
        EXPECT_EQ(game.Play("-logfile - -screen-fullscreen 0 -screen-width 320 -screen-height 240 " +
                            std::string(way.renderer)),
                  6)
            << game.output;
        const Picture photo = TakePhoto(game);
        if (expected.rows.empty())
            expected = photo;
        EXPECT_TRUE(photo.LooksLike(expected)) << way.bootConfig.begin()->first;
    }
    unsetenv("HOST_GPU_DEVICES");
    EXPECT_EQ(expected.width, 320u);
    EXPECT_THAT(game.output, testing::HasSubstr("Metal devices available: 1"));
}
