/*
 * Renders a ground planted with firs and compares the pictures, either with stored ones by name or
 * with one another. A test wraps a material in a prefab and gives it to Plant, which fills the
 * ground's tree database with a grid of 256 trees; then it sets the camera or the terrain's
 * settings and renders a frame. The treeBillboardDistance decides which trees are drawn as meshes
 * and which as flat pictures, and 0 makes them all pictures.
 */
#include "Modules/Terrain/Tests/TerrainScene.h"

#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Graphics/LOD/LODGroup.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Tests/Support/FakeModules.h"

#include <cmath>

namespace
{
struct TreesTest : testing::Test, TerrainScene
{
    TreesTest() : TerrainScene(480, 300)
    {
        AddEngineShader("BillboardTree");
        const PPtr<TerrainLayer> grass = MakeLayer({0.4F, 0.6F, 0.2F, 1}, 8);
        data.GetSplatDatabase().SetTerrainLayers({&grass, 1});
        terrain.GetSettings().treeBillboardDistance = 50;
        Look({64, 22, -8}, {0.2F, 0, 0});
    }

    /// A cone on a trunk: the lower half of its texture is the trunk's.
    static Mesh& MakeFir()
    {
        constexpr int kSides = 8;
        std::vector<Vector3f> positions, normals;
        std::vector<Vector2f> coordinates;
        std::vector<uint16_t> indices;
        // Each side has three vertices of its own with one normal, so 8 sides make 24 vertices and
        // the faces meet at hard edges.
        const auto addCone = [&](float radius, float bottom, float top, float v)
        {
            for (int side = 0; side < kSides; ++side)
            {
                const auto getEdge = [&](int i)
                { return Vector3f(std::cos(float(i) * 0.7853982F), 0, std::sin(float(i) * 0.7853982F)); };
                const Vector3f left = getEdge(side), right = getEdge(side + 1), out = Normalize(left + right);
                for (const Vector3f& corner : {left * radius + Vector3f(0, bottom, 0), Vector3f(0, top, 0),
                                               right * radius + Vector3f(0, bottom, 0)})
                {
                    // Taken before the corner is added, so that it is the index of the new vertex.
                    indices.push_back(uint16_t(positions.size()));
                    positions.push_back(corner);
                    normals.push_back(Normalize(out + Vector3f(0, 0.4F, 0)));
                    coordinates.push_back({0.5F, v});
                }
            }
        };
        // A v of 0.25 falls in the lower of the texture's two rows, which is brown, and 0.75 in
        // the upper, green one. The crown begins at 1.5, so the trunk shows below it.
        addCone(0.5F, 0, 6, 0.25F);
        addCone(2, 1.5F, 8, 0.75F);
        Mesh& mesh = *Mesh::Create();
        mesh.SetVertices(positions.data(), positions.size());
        mesh.SetNormals(normals.data(), normals.size());
        mesh.SetUv(0, &coordinates[0].x, 2, coordinates.size());
        mesh.SetIndices(indices.data(), indices.size(), 0, kPrimitiveTriangles);
        return mesh;
    }
    static Material* MakeBark(Shader& shader)
    {
        auto* texture = Texture2D::Create();
        texture->InitTextureFromGraphicsFormat(1, 2, kFormatRGBA8_UNorm);
        const ColorRGBAf colors[] = {{0.4F, 0.25F, 0.1F, 1}, {0.1F, 0.45F, 0.2F, 1}};
        texture->SetPixels({0, 0, 1, 2}, 2, colors, 0);
        texture->SetFilterMode(kTexFilterPoint);
        texture->Apply();
        Material* const material = Material::CreateMaterial(shader, 0);
        material->SetTexture(FastPropertyName("_MainTex"), texture);
        return material;
    }
    GameObject& MakePrefab(Material* material)
    {
        GameObject& prefab =
            *CreateGameObjectWithComponents("fir", false, 0, {"Transform", "MeshFilter", "MeshRenderer"});
        prefab.GetComponent<MeshFilter>()->SetSharedMesh(&fir);
        auto& renderer = *prefab.GetComponent<MeshRenderer>();
        renderer.SetMaterialCount(1);
        renderer.SetMaterial(material->GetInstanceID(), 0);
        return prefab;
    }
    // Needs at least one prefab, since a tree's index is taken modulo their number. Prototypes are
    // set before the trees that refer to them, and both are replaced, so a test may plant again
    // after changing a prefab.
    void Plant(std::initializer_list<GameObject*> prefabs)
    {
        dynamic_array<TreePrototype> prototypes;
        for (GameObject* prefab : prefabs)
            prototypes.push_back({.prefab = prefab});
        TreeDatabase& trees = data.GetTreeDatabase();
        trees.SetPrototypes(prototypes);
        std::vector<TreeInstance> instances;
        for (int z = 0; z < 16; ++z)
            for (int x = 0; x < 16; ++x)
            {
                // Sizes run from 0.7 to 1.2 in an uneven pattern that is the same in each run: x 1
                // and z 1 give 10, thus 1.2.
                const float size = 0.7F + 0.05F * float((x * 7 + z * 3) % 11);
                // Positions are fractions of the ground, so a cell of 1/16 is 8 units wide. Odd
                // rows are shifted by 0.4 cells; the largest x is 15.7 / 16, still on the ground.
                // With two prefabs the index makes a chessboard.
                instances.push_back(
                    {.position = {(float(x) + 0.3F + 0.4F * float(z % 2)) / 16, 0, (float(z) + 0.5F) / 16},
                     .widthScale = size,
                     .heightScale = size,
                     .color = {255, 255, 255, 255},
                     .lightmapColor = {255, 255, 255, 255},
                     .index = (x + z) % int32_t(prefabs.size())});
            }
        trees.SetTreeInstances(instances, true);
    }

    void ExpectThickFogToHideAll()
    {
        RenderSettings& settings = GetRenderSettings();
        settings.SetFogColor({1, 0, 1, 1}); // like the sky
        settings.SetFogMode(kFogLinear);
        settings.SetLinearFogStart(0);
        settings.SetLinearFogEnd(1);
        // The fog stays on afterwards, so callers take their other pictures first.
        settings.SetUseFog(true);
        RenderFrame();
        const std::vector<uint8_t> pixels = window.GetPicture().rows;
        size_t greenCount = 0; // the sky has none
        // Green is the second byte of each four; values up to 2 pass as rounding.
        for (size_t i = 1; i < pixels.size(); i += 4)
            greenCount += pixels[i] > 2;
        EXPECT_EQ(greenCount, 0U);
    }

    Shader& pictureShader = AddEngineShader("TreeSoftOcclusionRendertex");
    Shader& shader = AddEngineShader("TreeSoftOcclusion");
    Mesh& fir = MakeFir();
    // Members are initialised in this order and before the constructor's body: data must come
    // before terrain, which is made from it, and the body uses both.
    TerrainData& data =
        MakeGround(129, {128, 10, 128}, [](float x, float z) { return 0.5F + 0.4F * std::sin(x * 0.05F + z * 0.03F); });
    Terrain& terrain = AddTerrain(data);
};

TEST_F(TreesTest, MeshesNearbyAndPicturesFarAway)
{
    GetGraphicsSettings().m_ScreenSpaceShadows.m_Shader = &AddEngineShader("ScreenSpaceShadows");
    GetQualitySettings().SetShadows(2);
    GetQualitySettings().SetShadowDistance(100);
    sun.SetShadows(kShadowHard);
    Plant({&MakePrefab(MakeBark(shader))});
    RenderFrame();
    EXPECT_TRUE(window.Shows("Trees"));
    ExpectEffectsToKnowAll();
    terrain.GetSettings().treeBillboardDistance = 0;
    Look({64, 60, 20}, {1.1F, 0, 0});
    RenderFrame();
    EXPECT_TRUE(window.Shows("TreesFromAbove"));

    TreeDatabase& trees = data.GetTreeDatabase();
    const TreeInstance before = trees.m_TreeInstances[40];
    TreeInstance grown = before;
    grown.widthScale = grown.heightScale = 5;
    // At 5, where planted trees reach 1.2 at most, the tree must spoil the stored picture; put
    // back, it must give that picture again. So a single change has to reach the drawn pictures
    // both ways.
    for (const TreeInstance& tree : {grown, before})
    {
        EXPECT_EQ(trees.SetTreeInstance(40, tree), nullptr);
        RenderFrame();
        EXPECT_EQ(bool(window.Shows("TreesFromAbove")), tree.widthScale != 5);
    }
    ExpectThickFogToHideAll();
    EXPECT_EQ(log.TakeText(), "");
}

/// Where the camera looks down on a forest, the tops of trees come into sight at the lower border.
TEST_F(TreesTest, PicturesFarAwayAreSeenToTheirTops)
{
    Plant({&MakePrefab(MakeBark(shader))});
    Look({64, 45, 0}, {0.6F, 0, 0});
    const Matrix4x4f whole = camera.GetWorldToClipMatrix();
    for (const float below : {0.15F, 0.2F, 0.25F})
    {
        Matrix4x4f upperPart = Matrix4x4f::identity;
        // Adds -below * w to the clip y, which moves the view down and cuts off its lower border:
        // 0.15 of a range of 2 is 7.5 % of 300 rows, some 22 pixels.
        upperPart.Get(1, 3) = -below;
        // Without this the shifts would add up from round to round.
        camera.ResetProjectionMatrix();
        camera.SetProjectionMatrix(upperPart * camera.GetProjectionMatrix());
        // The round before left the whole view's matrix in place. The first picture must be culled
        // by its own, narrower view; the second is culled by the whole view, so a difference means
        // that a tree was dropped although its top is in sight.
        camera.ResetCullingMatrix();
        RenderFrame();
        const Picture seen = window.GetPicture();
        camera.SetCullingMatrix(whole);
        RenderFrame();
        EXPECT_EQ(seen.CountDifferences(window.GetPicture()), 0) << below;
    }
}

TEST_F(TreesTest, PicturesStandWhereTheTreesDo)
{
    Plant({&MakePrefab(MakeBark(shader))});
    camera.SetOrthographic(true); // as the pictures are taken
    camera.SetOrthographicSize(10);
    for (const float pitch : {0.3F, 0.6F, 0.9F, 1.2F, 1.5F})
    {
        // Keeps the camera 60 units from the point 64, 7, 64 and aimed at it: pitch 0.3 gives y
        // 24.7 and z 6.7.
        Look({64, 7 + 60 * std::sin(pitch), 64 - 60 * std::cos(pitch)}, {pitch, 0, 0});
        // No tree is 500 away, so this frame has meshes alone, and the one with 0 pictures alone.
        terrain.GetSettings().treeBillboardDistance = 500;
        RenderFrame();
        const Picture trees = window.GetPicture();
        terrain.GetSettings().treeBillboardDistance = 0;
        RenderFrame();
        constexpr size_t kEdges = 7000; // of 144,000 pixels
        EXPECT_LT(window.GetPicture().CountDifferences(trees), kEdges) << pitch;
    }
}

/// This also holds for trees that turn into pictures.
TEST_F(TreesTest, StandStillFromTheFirstPictureOn)
{
    Plant({&MakePrefab(MakeBark(shader))});
    terrain.GetSettings().treeBillboardDistance = 20;
    terrain.GetSettings().treeCrossFadeLength = 60;
    for (const float pitch : {0.2F, 1.1F})
    {
        Look({64, 30, 10}, {pitch, 0, 0});
        RenderFrame();
        const Picture first = window.GetPicture();
        // Nothing has changed since the first frame, so a tree that was finished only now would
        // show as a difference.
        RenderFrame();
        EXPECT_EQ(window.GetPicture().CountDifferences(first), 0U) << pitch;
    }
}

TEST_F(TreesTest, MirroredPrefabsLookLikeOthers)
{
    GameObject& tree = MakePrefab(MakeBark(shader));
    GameObject& withLevels = *CreateGameObjectWithComponents("tree", false, 0, {"Transform", "LODGroup"});
    GameObject& level = MakePrefab(Material::CreateMaterial(AddEngineShader("UnlitColor"), 0));
    level.GetTransform()->SetParent(withLevels.GetTransform());
    dynamic_array<LOD> lods(1);
    lods[0].screenRelativeHeight = 0.01F;
    lods[0].renderers.push_back(level.GetComponent<MeshRenderer>());
    auto& group = *withLevels.GetComponent<LODGroup>();
    group.SetSize(8);
    group.SetLODs(std::move(lods));
    Picture pictures[2];
    for (const int mirrored : {0, 1})
    {
        // A negative scale reverses the winding of the triangles, so the culled side must change
        // with it, or the trees would show their insides.
        for (GameObject* prefab : {&tree, &withLevels})
            prefab->GetTransform()->SetLocalScale({mirrored ? -1.0F : 1.0F, 1, 1}); // a fir is symmetric
        Plant({&tree, &withLevels});
        RenderFrame();
        pictures[mirrored] = window.GetPicture();
    }
    EXPECT_TRUE(pictures[0].LooksLike(pictures[1]));
}

TEST_F(TreesTest, LampsShineOnTreesNearby)
{
    Plant({&MakePrefab(MakeBark(shader))});
    terrain.GetSettings().drawHeightmap = false;
    sun.SetIntensity(0);
    RenderFrame();
    const Picture dark = window.GetPicture();
    // About 25 units from the camera, inside the 50 within which trees are meshes.
    Add<Light>({64, 12, 15}, Vector3f::kZero).SetRange(20);
    RenderFrame();
    EXPECT_GT(window.GetPicture().CountDifferences(dark), 1000U);
}

/// The camera doesn't move meanwhile.
TEST_F(TreesTest, PicturesFarAwaySeeTheSunSet)
{
    terrain.GetSettings().treeBillboardDistance = 0;
    Plant({&MakePrefab(MakeBark(shader))});
    RenderFrame();
    const Picture day = window.GetPicture();
    sun.SetIntensity(0.1F);
    GetRenderSettings().SetAmbientSkyColor({0.05F, 0.05F, 0.1F, 1});
    RenderFrame();
    const Picture dusk = window.GetPicture();
    EXPECT_FALSE(dusk.LooksLike(day));
    // The last turn is 0, the direction of the earlier pictures, so they can be compared. Had the
    // dusk picture kept trees lit for the day, this fresh view would differ from it.
    for (const float turn : {0.1F, 0.0F}) // a new look
    {
        Look({64, 22, -8}, {0.2F, turn, 0});
        RenderFrame();
    }
    EXPECT_TRUE(window.GetPicture().LooksLike(dusk));
}

TEST_F(TreesTest, AnyShaderHasPicturesFarAway)
{
    terrain.GetSettings().treeBillboardDistance = 0;
    for (const bool isMirrored : {false, true}) // as faces of reflection probes are drawn
    {
        GetGfxDevice()->SetUserBackfaceMode(isMirrored);
        Plant({&MakePrefab(MakeBark(shader))});
        RenderFrame();
        // The yardstick is drawn in the same mode, so that only the shader differs.
        const Picture usual = window.GetPicture();
        Plant({&MakePrefab(MakeBark(AddShaderFile("Samples/Shaders/Lit.shader")))});
        RenderFrame();
        EXPECT_TRUE(window.GetPicture().LooksLike(usual)) << isMirrored;
    }
    // The device is global, so the mode would otherwise carry over into later tests.
    GetGfxDevice()->SetUserBackfaceMode(false);
}

/// Pictures for both eyes: with light of their own, since the camera may turn without their being drawn again.
TEST_F(TreesTest, UprightPicturesForHeadMountedDisplays)
{
    struct : FakeVRDevice
    {
        bool IsDeviceActive() override { return isWorn; }
        bool isWorn = false;
    } device;
    for (const char* file : {"CameraFacingBillboardTree", "TreeAlbedoRendertex", "TreeNormalRendertex"})
        AddEngineShader(file);
    Plant({&MakePrefab(MakeBark(shader))});
    RenderFrame();
    device.isWorn = true;
    terrain.GetSettings().treeBillboardDistance = 40;
    terrain.GetSettings().treeCrossFadeLength = 20;
    // 3 radians are about 172 degrees: this frame looks almost backwards, and the turn back must
    // still give the stored picture.
    Look({64, 22, -8}, {0.2F, 3, 0});
    RenderFrame();
    Look({64, 22, -8}, {0.2F, 0, 0});
    RenderFrame();
    EXPECT_TRUE(window.Shows("UprightTrees"));
    ExpectThickFogToHideAll();
    EXPECT_EQ(log.TakeText(), "");
}

/// The near level is red, the far one blue.
TEST_F(TreesTest, LevelsOfDetail)
{
    Shader& plain = AddEngineShader("UnlitColor");
    GameObject& root = *CreateGameObjectWithComponents("tree", false, 0, {"Transform", "LODGroup"});
    dynamic_array<LOD> lods(2);
    for (const int level : {0, 1})
    {
        Material* const material = Material::CreateMaterial(plain, 0);
        material->SetColor(FastPropertyName("_Color"), level == 0 ? ColorRGBAf(1, 0, 0, 1) : ColorRGBAf(0, 0, 1, 1));
        GameObject& part = MakePrefab(material);
        part.GetTransform()->SetParent(root.GetTransform());
        // The near level serves down to a fifth of the screen's height, the far one from there to
        // a hundredth.
        lods[size_t(level)].screenRelativeHeight = level == 0 ? 0.2F : 0.01F;
        lods[size_t(level)].renderers.push_back(part.GetComponent<MeshRenderer>());
    }
    auto& group = *root.GetComponent<LODGroup>();
    group.SetSize(8);
    group.SetLODs(std::move(lods));
    Plant({&MakePrefab(MakeBark(shader)), &root});
    RenderFrame();
    EXPECT_TRUE(window.Shows("Levels"));

    // A change is seen with the next frame.
    data.GetTreeDatabase().RemoveTrees({0.5F, 0.5F}, 1, 0);
    // The removal has a radius of 1 in fractions of the ground, while the corners are 0.71 from
    // the middle. So the trees of prototype 0 are gone altogether, and this is one with levels.
    TreeInstance tree = data.GetTreeDatabase().m_TreeInstances[4];
    tree.heightScale *= 2;
    EXPECT_EQ(data.GetTreeDatabase().SetTreeInstance(4, tree), nullptr);
    RenderFrame();
    EXPECT_TRUE(window.Shows("LevelsAlone"));

    // Fetching the renderer set must itself apply the settings: no frame is rendered between the
    // two checks, yet the second one sees the override.
    const auto getMotionVectorMode = [&]
    {
        const TerrainRendererSet& set = *terrain.GetOrCreateRendererSet(camera.GetInstanceID());
        return set.trees->GetLODTreeNodes().nodes[0].renderer->GetRendererData().flags.motionVectorMode;
    };
    EXPECT_EQ(getMotionVectorMode(), uint32_t(kMotionVectorsObject)) << "as the prefab has it";
    terrain.GetSettings().treeMotionVectorModeOverride = kMotionVectorsCamera;
    EXPECT_EQ(getMotionVectorMode(), uint32_t(kMotionVectorsCamera));
    EXPECT_EQ(log.TakeText(), "");
}
} // namespace
