/*
 * Tests batch renderer groups at three levels: numbers and registrations through direct calls,
 * pictures in a window with a scripted pipeline, and a whole game played with three threading
 * options. ShowInstances holds the picture test, which two fixtures run; its steps build on each
 * other, from making the scene to removing the group. The game test reads the pictures that the
 * game left in its folder and compares them within a run and between runs.
 */
#include "Runtime/Graphics/BatchRendererGroup/BatchRendererGroup.h"

#include "GameData/Material.h"
#include "GameData/Mesh.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"
#include "TestFolders.h"
#include "Tests/Support/DisplayServer.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredAssets.h"

#include <fstream>

namespace
{
struct BatchRendererGroupTest : testing::Test, RenderingSystem, TestScripts
{
    BatchRendererGroupTest() : RenderingSystem(160, 120) {}
    // The setting is global and would stay on for later tests; the destructor also runs when an
    // expectation fails halfway.
    ~BatchRendererGroupTest() { GraphicsSettings::SetUseSRPBatching(false); }

    void ShowInstances()
    {
        auto& camera = Add<Camera>(MakeGameObject("eye", {0, 0, -4}));
        camera.SetFov(45);
        camera.SetCullingMask(1);
        GameObject& sky = MakeGameObject("sun", {0, 0, 0});
        sky.GetTransform()->SetRotation(EulerToQuaternion({0.3F, 0.3F, 0}));
        Light& sun = Add<Light>(sky);
        sun.SetType(kLightDirectional);
        sun.SetShadows(kShadowHard);
        Material& material = *Material::CreateMaterial(AddShader(GameData::ReadShaderFile(INSTANCES_SHADER)), 0);
        GameData::SerializedFile file;
        // The mesh comes from a stored file so that it can be unloaded below and loaded again by
        // its instance ID.
        file.Add(GameData::Mesh(GameData::CubeMesh()));
        folder.Write("mesh", file.Bytes());
        GameObject& cube =
            AddMeshObject(*GetStoredAsset<Mesh>("mesh"), material, {0, 0, 0.8F}, {5, 5, 0.2F}).GetGameObject();
        cube.SetName("cube");

        GraphicsSettings::SetUseSRPBatching(true);
        RunScript("Game.TestPipeline", "Use");
        RenderFrame(); // and so the pipeline begins
        RunScript("Game.TestInstances", "Make");
        // -1 leaves the queue to the shader, 2100 is the material's own. The second round shows
        // that the record follows a change after registration.
        for (const int32_t queue : {-1, 2100})
        {
            SCOPED_TRACE(queue);
            material.SetCustomRenderQueue(queue); // the group takes up what has changed
            RenderFrame();
            EXPECT_TRUE(window.Shows("Instances"));
            // Slot 0 and number 1 are the first to be given out, so this relies on no other group
            // being alive.
            EXPECT_EQ(BatchRendererGroup::GetSlots()[0]->GetMaterialRecord(1)->renderQueue, queue);
            EXPECT_EQ(log.GetText(), "");
            BatchRendererGroup::FlushAll();
        }
        // The renderer has to go first, or it would still use the mesh when that is unloaded.
        DestroyObjectImmediate(&cube);
        UnloadAsset(GetStoredAsset("mesh")); // which only the group has now
        RenderFrame();
        // GetRegisteredMesh finds only loaded objects, so this holds because the mesh was loaded
        // again.
        EXPECT_TRUE(BatchRendererGroup::GetSlots()[0]->GetRegisteredMesh(1));
        GraphicsSettings::SetUseSRPBatching(false);
        RenderFrame();
        EXPECT_NE(log.TakeText().find("with SRP Batcher OFF"), std::string::npos);
        RunScript("Game.TestInstances", "Remove");
        EXPECT_FALSE(IsAnyBatchRendererGroupAlive());
        GetGraphicsSettings().SetDefaultRenderPipeline(nullptr);
    }
};
} // namespace

TEST_F(BatchRendererGroupTest, DrawsWhatScriptsSeeWithShadows)
{
    ShowInstances();
}

// OffscreenMetal comes first among the bases, so its constructor runs before that of
// RenderingSystem.
struct BatchRendererGroupMetalTest : OffscreenMetal, BatchRendererGroupTest
{
};

TEST_F(BatchRendererGroupMetalTest, DrawsWhatScriptsSeeWithShadows)
{
    ShowInstances();
}

TEST_F(BatchRendererGroupTest, NumbersComeBackLate)
{
    BatchRendererGroup* const group = BatchRendererGroup::Create(nullptr, 0);
    // No pipeline is in use here, which the log mentions; the group is made nonetheless.
    EXPECT_EQ(log.TakeText(), "BatchRendererGroup requires the use of a ScriptableRenderPipeline.\n");
    const BRGBatch::Window window = {GfxBufferID(), 0, 256};
    for (uint32_t expected : {1, 2, 3})
        EXPECT_EQ(group->AddDrawCommandBatch({}, window), expected);
    // Removing 2 twice, and 99, which names nothing, must not upset the free numbers: one that was
    // freed twice could be handed out twice.
    group->RemoveDrawCommandBatch(1);
    group->RemoveDrawCommandBatch(2);
    group->RemoveDrawCommandBatch(2);
    group->RemoveDrawCommandBatch(99);
    EXPECT_TRUE(group->FindBatch(1)); // until the frame has ended
    BatchRendererGroup::FlushAll();
    EXPECT_FALSE(group->FindBatch(1));
    // One FlushAll after their removal, 1 and 2 are still held back, so a fresh 4 comes. After the
    // second, 1 is given out again.
    EXPECT_EQ(group->AddDrawCommandBatch({}, window), 4U);
    group->RemoveDrawCommandBatch(3);
    BatchRendererGroup::FlushAll();
    EXPECT_EQ(group->AddDrawCommandBatch({}, window), 1U);
    const BRGMetadata* const metadata = group->FindBatch(1)->metadata.Get();
    // A batch never changes, so a new buffer means a new batch object under the same number. That
    // is why FindBatch is called again, while the metadata is shared by both.
    group->SetDrawCommandBatchBuffer(1, GfxBufferID(7));
    EXPECT_EQ(group->FindBatch(1)->window.buffer, GfxBufferID(7));
    EXPECT_EQ(group->FindBatch(1)->metadata.Get(), metadata); // the device has it already

    // Three windows that are refused: an empty one, one that is a byte too large, and one whose
    // offset of 3 breaks the alignment.
    EXPECT_EQ(group->AddDrawCommandBatch({}, {GfxBufferID(), 0, 0}), 0U);
    EXPECT_EQ(group->AddDrawCommandBatch({}, {GfxBufferID(), 0, GetGraphicsCaps().m_MaxConstantBufferSize + 1}), 0U);
    EXPECT_EQ(group->AddDrawCommandBatch({}, {GfxBufferID(), 3, 16}), 0U);
    EXPECT_NE(log.TakeText().find("is not aligned"), std::string::npos);

    // Meshes are registered as often as somebody wants them.
    Mesh& cube = MakeMesh(GameData::CubeMesh());
    EXPECT_EQ(group->RegisterMesh(nullptr), 0U);
    EXPECT_EQ(group->RegisterMesh(&cube), 1U);
    // The count is 2 now, so the first UnregisterMesh leaves the mesh registered.
    EXPECT_EQ(group->RegisterMesh(&cube), 1U);
    group->UnregisterMesh(1);
    EXPECT_EQ(log.GetText(), "");
    const auto isKept = [&] { return AssetReferenceStorage::Get().GetCounts().contains(cube.GetInstanceID()); };
    EXPECT_TRUE(isKept()); // the script may know only the number
    group->UnregisterMesh(1);
    EXPECT_FALSE(isKept());
    // The asset reference has gone, but the number still works until FlushAll. Registering the
    // mesh in between gives it 2, not the old number.
    EXPECT_EQ(group->GetRegisteredMesh(1), &cube);
    EXPECT_EQ(group->RegisterMesh(&cube), 2U);
    BatchRendererGroup::FlushAll();
    EXPECT_EQ(group->GetRegisteredMesh(1), nullptr);
    group->UnregisterMesh(1);
    // 1 << 20 is 1048576, one above the largest number: the table complains first, then
    // Unregister. So two calls give three lines.
    group->UnregisterMesh(1 << 20);
    EXPECT_EQ(log.TakeText(), "Trying to unregister an invalid BRGMeshID\n"
                              "Resource ID out of range in GetResource: 1048576 (max is 1048575)\n"
                              "Trying to unregister an invalid BRGMeshID\n");
    // Type n is bit n - 1, so 1 and 3 make the mask 5, and 0 has no bit. A new group starts with
    // 3, which is types 1 and 2: the false for 2 shows that the old mask is replaced.
    const uint32_t types[] = {1, 3, 0};
    group->SetEnabledViewTypes(types);
    EXPECT_TRUE(group->IsEnabledFor(1) && !group->IsEnabledFor(2) && group->IsEnabledFor(3) && !group->IsEnabledFor(0));
    BatchRendererGroup::Destroy(group);
}

/// A whole game, with more objects than one drawing job takes.
TEST(BatchingGameTest, ThreadsAndJobsDrawTheSame)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    GameBundle game(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib");
    const GameData::ObjectRef shader = game.data.AddShader(GameData::ReadShaderFile(INSTANCES_SHADER));
    const GameData::ObjectRef scripts[] = {game.data.AddScript("Photographer", "Game"),
                                           game.data.AddScript("InstanceShow", "Game")};
    GameData::SerializedFile& scene = game.data.AddScene("Assets/Wall.quarn").objects;
    const GameData::GameObjectRef eye = AddGameObject(scene, "eye", {.position = {0, 0, -4}});
    GameData::StoredObject camera = GameData::Camera();
    camera["m_HDR"] = false;
    camera["field of view"] = 45;
    AddBehaviour(scene, eye, std::move(camera));
    for (const GameData::ObjectRef script : scripts)
        AddScriptComponent(scene, eye, script, {});
    GameData::StoredObject sun = GameData::Light();
    sun["m_Type"] = 1;
    sun["m_Shadows"]["m_Type"] = 1;
    AddBehaviour(scene, AddGameObject(scene, "sun", {.rotation = {0.15F, 0.15F, 0, 0.977F}}), std::move(sun));

    const GameData::ObjectRef mesh = scene.Add(GameData::Mesh(GameData::CubeMesh()));
    // The materials share a shader and differ in colour alone, so a stone drawn with another's
    // material data changes the picture.
    std::vector<GameData::ObjectRef> materials;
    for (const std::array<float, 4>& color : {std::array{1.0F, 1.0F, 1.0F, 1.0F}, {1, 0.3F, 0.1F, 1}, {0, 0.6F, 1, 1}})
        materials.push_back(
            scene.Add(GameData::Material({.name = "paint", .shader = shader, .colors = {{"_Color", color}}})));
    const auto addCube = [&](const char* name, const GameData::Placement& place, size_t material)
    {
        const GameData::GameObjectRef cube = AddGameObject(scene, name, place);
        AddComponent(scene, cube, GameData::MeshFilter(mesh));
        AddComponent(scene, cube, GameData::MeshRenderer({materials[material]}));
    };
    addCube("cube", {.position = {0, 0, 0.8F}, .scale = {5, 5, 0.2F}}, 0);
    // 600 stones in 30 columns and 20 rows, 0.12 apart: x goes from -1.74 to 1.74, y from -1.14 to
    // 1.14. One in seven is mirrored by a scale of -0.08, which turns the winding of its triangles
    // round. Neighbours in a row differ in material.
    for (int i = 0; i < 600; ++i)
        addCube("stone",
                {.position = {float(i % 30) * 0.12F - 1.74F, float(i / 30) * 0.12F - 1.14F, 0.5F},
                 .scale = {i % 7 == 0 ? -0.08F : 0.08F, 0.08F, 0.08F}},
                size_t(i % 3));

    std::string pictures[3], expected[3];
    for (const auto& [option, value] :
         {std::pair("force-gfx-direct", ""), std::pair("force-gfx-mt", ""), std::pair("force-gfx-jobs", "legacy")})
    {
        game.data.bootConfig = {{option, value}};
        ASSERT_EQ(game.Play("-logfile -"), 8) << game.output;
        const char* const names[] = {"Alone", "Batched", "Changed"};
        for (size_t i = 0; i < std::size(names); ++i)
        {
            std::ifstream file(game.folder / (std::string(names[i]) + ".png"), std::ios::binary);
            pictures[i].assign(std::istreambuf_iterator<char>(file), {});
        }
        // A file that can't be opened is read as an empty string, and two of those would be equal.
        EXPECT_FALSE(pictures[0].empty());
        // Comparing inside EXPECT_TRUE keeps a failure from printing whole PNG files. The third
        // picture has to differ, or a game that draws the same whatever happens would pass.
        EXPECT_TRUE(pictures[0] == pictures[1]) << option;
        EXPECT_FALSE(pictures[1] == pictures[2]) << option;
        // The first round sets the standard and is compared with itself; the later ones must match
        // it byte for byte.
        if (expected[0].empty())
            std::ranges::copy(pictures, expected);
        EXPECT_TRUE(std::ranges::equal(pictures, expected)) << option;
    }
}
