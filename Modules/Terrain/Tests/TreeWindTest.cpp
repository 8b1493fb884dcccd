/*
 * Checks how wind reaches trees: first the SpeedTreeWind state alone, then trees in a scene with a
 * wind zone. There, Show stands for a camera that sees a tree and returns the renderer's shader
 * properties, and Pass moves the clock and the wind manager on by whole seconds. Clock and manager
 * are global, and wind builds up over time, so tests take turns: show a tree or ask for its wind,
 * then let time pass.
 */
#include "GameData/SceneComponents.h"
#include "GameData/Wind.h"
#include "Modules/Terrain/Tests/TerrainScene.h"
#include "Modules/Terrain/Trees/TreeFade.h"
#include "Modules/Terrain/Wind/SpeedTreeWindAsset.h"
#include "Modules/Terrain/Wind/Tree.h"
#include "Modules/Wind/WindZone.h"
#include "Modules/Wind/WindZoneRegistry.h"
#include "Runtime/Graphics/LOD/LODGroup.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/StoredObjects.h"

namespace
{
void ExpectNear(const Vector3f& a, const Vector3f& b)
{
    EXPECT_NEAR(Magnitude(a - b), 0, 1e-4F) << a.x << ' ' << a.y << ' ' << a.z;
}

TEST(SpeedTreeWindTest, ChangesTakeTheirTime)
{
    SpeedTreeWind wind;
    // Ten equal samples make the rate 2 at whatever strength, so the accumulated time can be
    // foretold while the strength is still growing.
    std::fill_n(wind.m_Parameters.oscillations[0].samples, 10, 2.0F);
    // The 7 sits in the last sample alone, so it shows in full only once the strength has reached
    // 1.
    wind.m_Parameters.globalDistance.samples[9] = 7;
    wind.Advance(10);
    wind.SetStrengthAndDirection({-1, 0, 0}, 1);
    const auto getVector = [&wind] { return wind.GetConstants().vectors[SpeedTreeWindConstants::kVector]; };
    // The other way in 2.5 s: it never turns sideways. At full strength in 5 s.
    wind.Advance(11);
    EXPECT_EQ(getVector().x, 1);
    wind.Advance(12.5);
    EXPECT_EQ(getVector().x, -1);
    EXPECT_NEAR(getVector().w, 0.5F, 1e-5F);
    EXPECT_TRUE(wind.IsTransitioning());
    // Moves the clock but not the wind: the 47.5 seconds since 12.5 must not count. Setting the
    // same target again must not restart the transition either, which still has 2.5 seconds to go.
    wind.SetLastAdvanceTime(60);                 // nobody has seen it meanwhile
    wind.SetStrengthAndDirection({-1, 0, 0}, 1); // nothing new
    wind.Advance(60);
    EXPECT_NEAR(getVector().w, 0.5F, 1e-5F);
    wind.Advance(62.5);
    EXPECT_FALSE(wind.IsTransitioning());
    // Points into the wind's own constants, so it also shows what later calls of Advance put
    // there.
    const Vector4f* const now = wind.GetConstants().vectors;
    EXPECT_NEAR(now[SpeedTreeWindConstants::kGlobal].x, 10, 1e-5F); // twice the time that has passed
    EXPECT_EQ(now[SpeedTreeWindConstants::kGlobal].y, 7);
    EXPECT_NEAR(wind.GetPreviousConstants().vectors[SpeedTreeWindConstants::kGlobal].x, 5, 1e-5F);
    // The added 355,000 seconds would bring the time at rate 2 to 710,010, where neighbouring
    // floats are 0.0625 apart and a step of 2 * 0.01 = 0.02 would be lost. It wraps around
    // instead, back to 10 and then to 10.02.
    wind.Advance(62.5 + 100 * 3550); // after days, shaders can still tell one frame from the next one
    wind.Advance(62.51 + 100 * 3550);
    EXPECT_NEAR(now[SpeedTreeWindConstants::kGlobal].x, 10.02F, 1e-4F);
}

struct TreeWindTest : testing::Test, TerrainScene
{
    TreeWindTest() : TerrainScene(32, 32)
    {
        // A global pointer: the destructor clears it, so that it doesn't outlast the test.
        SetWindModuleInterface(&WindZoneRegistry::Get());
        zone.Set(&WindZoneSettings::pulseMagnitude, 0.0F);
        asset.AwakeFromLoad(kAwakeDefault);
        // The one difference between the two materials: the other keeps the shader's default of 0.
        swaying->SetFloat(s_WindQuality, 1);
    }
    ~TreeWindTest() { SetWindModuleInterface(nullptr); }

    static Renderer& AddTree(SpeedTreeWindAsset* asset, Material* material)
    {
        GameObject& object = *CreateActiveGameObjectWithComponents("tree", {"Transform", "MeshRenderer", "Tree"});
        object.GetComponent<Tree>()->SetSpeedTreeWindAsset(asset);
        auto& renderer = *object.GetComponent<MeshRenderer>();
        renderer.SetMaterialCount(1);
        renderer.SetMaterial(material->GetInstanceID(), 0);
        return renderer;
    }
    /// Tells the renderer that a camera sees it, and returns its properties.
    static const ShaderPropertySheet* Show(Renderer& renderer)
    {
        // The message makes the Tree component write its wind into the renderer's properties. The
        // result can be null, as for a tree with an asset but the still material.
        renderer.SendMessage(kOnBecameVisible, {});
        return renderer.GetCustomProperties();
    }
    static void Pass(int seconds)
    {
        // A fixed step of one second per update keeps the tests independent of real time.
        GetTimeManager().SetCaptureDeltaTime(1);
        for (int i = 0; i < seconds; ++i)
        {
            GetTimeManager().Update(0);
            SpeedTreeWindManager::Get().Update(float(GetTimeManager().GetCurTime()));
        }
    }

    static inline FastPropertyName s_WindQuality{"_WindQuality"};
    static inline FastPropertyName s_Global{"_ST_WindGlobal"};
    WindZone& zone = Add<WindZone>(Vector3f::kZero, Vector3f::kZero);
    SpeedTreeWindAsset& asset = *CreateEngineObject<SpeedTreeWindAsset>();
    Shader& shader = AddShader(GameData::ReadShaderSource("#pragma shader Leaves\n"
                                                          "#pragma property _WindQuality float 0\n"
                                                          "#pragma pass\n"
                                                          "#pragma vertex\nvoid main() { gl_Position = vec4(0); }\n"
                                                          "#pragma fragment\nout vec4 color;\n"
                                                          "void main() { color = vec4(1); }\n"));
    Material* still = Material::CreateMaterial(shader, 0);
    Material* swaying = Material::CreateMaterial(shader, 0);
};

TEST_F(TreeWindTest, IsStoredAsFilesHaveIt)
{
    ExpectStoredAs(*MakeObject<Tree>(), GameData::AsComponent(GameData::Tree()));
    ExpectStoredAs(*MakeObject<SpeedTreeWindAsset>(), GameData::SpeedTreeWindAsset());
}

TEST_F(TreeWindTest, TreesWithoutAssetHearOfTheForce)
{
    Renderer& tree = AddTree(nullptr, still);
    // A quarter turn about y. The unrotated zone blows along z, which is -x for a tree turned like
    // this.
    tree.GetTransform().SetRotation(EulerToQuaternion({0, 1.5707964F, 0}));
    const Vector4f wind = Show(tree)->FindProperty(FastPropertyName("_Wind"), kShaderPropVector).GetVector();
    ExpectNear({wind.x, wind.y, wind.z}, {-1, 0, 0}); // as the tree stands
    EXPECT_EQ(wind.w, 1);
}

TEST_F(TreeWindTest, TheLevelsOfATreeMoveAsOne)
{
    std::fill_n(asset.m_Wind.m_Parameters.oscillations[0].samples, 10, 1.0F);
    Renderer &near = AddTree(&asset, swaying), &picture = AddTree(&asset, swaying);
    auto& group = *CreateActiveGameObjectWithComponents("levels", {"Transform", "LODGroup"})->GetComponent<LODGroup>();
    dynamic_array<LOD> lods(2);
    lods[0] = {.screenRelativeHeight = 0.5F};
    lods[0].renderers.push_back(&near);
    lods[1] = {.screenRelativeHeight = 0.1F};
    lods[1].renderers.push_back(&picture);
    group.SetLODs(std::move(lods));
    group.SetLastLODIsBillboard(true);
    // Object motion vectors need the previous wind as well, hence the history expected of the
    // picture alone.
    picture.SetMotionVectorMode(kMotionVectorsObject); // unlike the other
    near.SetMotionVectorMode(kMotionVectorsCamera);

    // The near level is seen after one second, the picture not before the end. Both must still
    // report the same accumulated time, though the picture is new to the wind.
    Pass(1);
    Show(near);
    Pass(3);
    for (Renderer* each : {&near, &picture})
    {
        const ShaderPropertySheet* const properties = Show(*each);
        EXPECT_TRUE(IsWindEnabled(properties));
        EXPECT_TRUE(HasWindProperties(*properties, {.isBillboard = each == &picture, .hasHistory = each == &picture}));
        EXPECT_EQ(properties->FindProperty(s_Global, kShaderPropVector).GetVector().x, 1);
    }
    near.SetPropertyBlock(nullptr);
    EXPECT_TRUE(IsWindEnabled(Show(picture)));
    near.SetMaterial(still->GetInstanceID(), 0);
    EXPECT_EQ(Show(near), nullptr);
}

TEST_F(TreeWindTest, NoWindIsTooStrong)
{
    Renderer& tree = AddTree(&asset, swaying);
    // The square of 1e30 is beyond the range of a float. An infinity or NaN left in the wind's
    // state would still be there after ten seconds at strength 1.
    for (const float strength : {1e30F, 1.0F})
    {
        zone.Set(&WindZoneSettings::main, strength);
        for (int i = 0; i < 10; ++i, Pass(1))
            Show(tree);
    }
    EXPECT_NEAR(asset.m_Wind.GetForce().z, 1, 1e-4F);
}

TEST_F(TreeWindTest, StormsLayTreesDownAtMost)
{
    zone.Set(&WindZoneSettings::turbulence, 0.0F);
    // The heights are cosines of the bend, 7 degrees for each unit of strength: 1 gives cos 7 =
    // 0.9925 and 5 gives cos 35 = 0.8192. Strength 20 would come to 140 degrees but stops at 90,
    // where the trunk lies flat and the height is 0.
    for (const auto& [strength, height] : {std::pair(1.0F, 0.9925F), {5.0F, 0.8192F}, {20.0F, 0.0F}})
    {
        zone.Set(&WindZoneSettings::main, strength);
        Vector4f wind;
        EXPECT_NEAR(ComputeTreeBendMatrix(1, 0, Vector3f::kZero, wind).Get(1, 1), height, 1e-3F) << strength;
    }
}

TEST_F(TreeWindTest, WindThatOnlyOneTreeFeelsEndsWithIt)
{
    zone.Set(&WindZoneSettings::mode, kSphericalWind);
    SpeedTreeWindManager& manager = SpeedTreeWindManager::Get();
    SpeedTreeLocalWind* local = nullptr;
    EXPECT_EQ(manager.GetLocalWind({{50, 0, 0}, {1, 1, 1}}, local, asset.m_Wind), nullptr); // too far away
    const AABB tree({5, 0, 0}, {1, 1, 1});
    const SpeedTreeWind* wind = manager.GetLocalWind(tree, local, asset.m_Wind);
    for (int i = 0; i < 10; ++i, Pass(1))
        EXPECT_EQ(manager.GetLocalWind(tree, local, asset.m_Wind), wind);
    // The zone stands at the origin and the tree at x 5, so the wind blows away from the zone
    // along x.
    EXPECT_GT(wind->GetForce().x, 0.9F);
    zone.SetEnabled(false);
    // The calls go on without the zone and give the wind ten seconds to die down; then both the
    // result and local must be null.
    for (int i = 0; i < 10; ++i, Pass(1))
        wind = manager.GetLocalWind(tree, local, asset.m_Wind);
    EXPECT_EQ(wind, nullptr);
    EXPECT_EQ(local, nullptr);
}
} // namespace
