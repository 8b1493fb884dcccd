/*
 * Renders small scenes of stretched cubes and checks how light from lightmaps, shadow masks, light
 * probes and probe proxy volumes reaches them. The fixture sets up a camera, black ambient light
 * and empty lightmap settings; each test then adds its own light data and boxes. Rendering tests
 * call RenderFrame and compare the window with a named picture, an earlier frame or single pixels.
 * Probe sets have to be tetrahedralized after they are added, before light is interpolated between
 * them. The volume tests also update the volume list directly and look at the sample it produces.
 */
#include "GameData/Lighting.h"
#include "GameData/Mesh.h"
#include "GameData/Texture.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Graphics/Volumes/Texture3D.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Lighting/LightProbeProxyVolume.h"
#include "Runtime/Lighting/LightProbeProxyVolumeManager.h"
#include "Runtime/Lighting/LightProbes/LightProbes.h"
#include "Runtime/Lighting/LightProbes/LightProbesManager.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/StoredObjects.h"

#include <cmath>

namespace
{
struct BakedLightTest : testing::Test, RenderingSystem, TestScripts
{
    BakedLightTest() : RenderingSystem(160, 120)
    {
        SetManagerPtrInContext(kLightmapSettings, MakeObject<LightmapSettings>());
        // With no ambient light, brightness in the pictures comes from what each test sets up.
        GetRenderSettings().SetAmbientSkyColor(ColorRGBAf::kBlack);

        GameObject& eye = MakeGameObject("eye", {0, 3, -7});
        // The eye is 3 up and 7 back, and atan(3 / 7) is about 0.405, so a pitch of 0.4 radians
        // looks almost exactly at the origin.
        eye.GetTransform()->SetRotation(EulerToQuaternion({0.4F, 0, 0}));
        m_Camera = &Add<Camera>(eye);
        m_Camera->SetFov(45);
        m_Camera->SetClearFlags(kCameraClearSolidColor);
        // Grey rather than black, so that a surface without light still stands out from the
        // background.
        m_Camera->SetBackgroundColor({0.2F, 0.2F, 0.2F, 1});
    }

    MeshRenderer& AddBox(const Vector3f& position, const Vector3f& size)
    {
        return AddMeshObject(m_Cube, m_Material, position, size);
    }

    /// From red on the left to blue on the right, in a ring of light.
    static Texture2D* MakeLightmap()
    {
        constexpr int kSize = 64;
        std::string pixels;
        for (int y = 0; y < kSize; ++y)
            for (int x = 0; x < kSize; ++x)
            {
                // 31.5 is the middle of the texels 0 to 63, which centres the ring.
                const float distance = std::hypot(float(x) - 31.5F, float(y) - 31.5F);
                const float light = distance > 12 && distance < 26 ? 255 : 90;
                // Red falls and blue rises with x. In the row y = 0, outside the ring, light is
                // 90: x = 0 gives red 90, green 18, blue 0, and x = 63 gives red 1, green 18, blue
                // 88.
                pixels += char(light * float(kSize - x) / kSize);
                pixels += char(light * 0.2F);
                pixels += char(light * float(x) / kSize);
                pixels += char(255);
            }
        return &MakeTexture({.name = "light", .width = kSize, .height = kSize, .pixels = pixels});
    }

    /// A wall of them, all in one colour, and in the first light or not.
    static LightProbes& MakeProbes(float x, const char* color, bool isInShadow = false)
    {
        // One set is flat, at a single x. Two sets at different x enclose the space from y -1 to 4
        // and z -4 to 4, where the boxes of the tests stand.
        GameData::StoredObject stored = GameData::LightProbes({{x, -1, -4}, {x, 4, -4}, {x, -1, 4}, {x, 4, 4}});
        GameData::Field& set = stored["m_Data"]["m_ProbeSets"].Append();
        // Gives the sets of one test different hashes: -4 becomes 252, -1 becomes 255 and 4 stays
        // 4.
        set["m_Hash"]["bytes[0]"] = int(x) & 0xFF;
        set["m_Size"] = 4;
        for (int i = 0; i < 4; ++i)
        {
            // The color is the field name of one coefficient. With nine coefficients to a channel,
            // "sh[ 0]" is the constant term of red and "sh[18]" that of blue.
            stored["m_BakedCoefficients"].Append()[color] = 0.8F;
            GameData::Field& occlusion = stored["m_BakedLightOcclusion"].Append();
            // Light index 0 and channel 0 have to match the baking output of the sun in the shadow
            // test, or the occlusion would not apply to it.
            occlusion["m_ProbeOcclusionLightIndex"][size_t(0)] = 0;
            occlusion["m_OcclusionMaskChannel"][size_t(0)] = 0;
            occlusion["m_Occlusion"][size_t(0)] = isInShadow ? 0.0F : 1.0F;
        }
        LightProbes& probes = *MakeObject<LightProbes>();
        ReadStored(probes, stored);
        return probes;
    }

    Camera* m_Camera;
    // The order of these members matters: the material is made from the shader, so the shader has
    // to be declared first.
    Shader& m_Shader = AddShaderFile("Samples/Shaders/Lit.shader");
    Material& m_Material = *Material::CreateMaterial(m_Shader, 0);
    Mesh& m_Cube = MakeMesh(GameData::CubeMesh());
};
} // namespace

TEST_F(BakedLightTest, LiesOnTheGroundAndOnWhatMovesAboveIt)
{
    // Entry 0 is left empty and the ground uses entry 1, so the picture is right only if the
    // renderer's index is followed.
    GetLightmapSettings().SetLightmaps({LightmapData(), {.m_Lightmap = MakeLightmap()}});
    MeshRenderer& ground = AddBox({0, -0.5F, 0}, {8, 1, 8});
    ground.SetLightmapIndex(1, kStaticLightmap);
    GetCurrentLightProbes().AddLightProbes(MakeProbes(-4, "sh[ 0]"));
    GetCurrentLightProbes().AddLightProbes(MakeProbes(4, "sh[18]"));
    // Done once both sets are in, so that the tetrahedra span the gap between the two walls.
    TetrahedralizeCurrentLightProbes(false);
    // These boxes have no lightmap and take their light from the probes. Between the walls at -4
    // and 4 they lie at about 19%, 50% and 81% of the way from red to blue.
    for (const float x : {-2.5F, 0.0F, 2.5F})
        AddBox({x, 1, 0}, Vector3f::kOne);
    // Both ways of drawing have to give the same picture.
    for (const bool isInstanced : {false, true})
    {
        SCOPED_TRACE(isInstanced);
        m_Material.SetEnableInstancingVariants(isInstanced);
        RenderFrame();
        EXPECT_TRUE(window.Shows("RedAndBlue"));
    }
}

TEST_F(BakedLightTest, LightmapsThatWereUnloadedAreLoadedAgain)
{
    GetLightmapSettings().SetLightmaps({{.m_Lightmap = GetStoredTexture(folder)}});
    AddBox({0, -0.5F, 0}, {8, 1, 8}).SetLightmapIndex(0, kStaticLightmap);
    RenderFrame();
    const Picture seen = window.GetPicture();
    // The settings still refer to the texture after this, so the next frame has to load it from
    // the folder again to match the first picture.
    UnloadAsset(GetStoredTexture(folder));
    RenderFrame();
    EXPECT_EQ(seen.CountDifferences(window.GetPicture()), 0u);
}

TEST_F(BakedLightTest, ShadowsLieOnTheGroundAndOnWhatMovesAboveIt)
{
    // Needed by the second pass of the loop below, which renders with the deferred path.
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    Light& sun = Add<Light>(MakeGameObject("sun", {0, 9, 0}));
    sun.GetTransform().SetRotation(EulerToQuaternion({1, 0, 0}));
    sun.SetType(kLightDirectional);
    sun.SetBakingOutput({.probeOcclusionLightIndex = 0,
                         .occlusionMaskChannel = 0,
                         .lightmapBakeType = kLightMixed,
                         .mixedLightingMode = kMixedShadowMask,
                         .isBaked = true});
    // The cube's sides have the whole picture: its upper one is dark on the left.
    Texture2D& mask =
        MakeTexture({.name = "mask", .width = 2, .height = 1, .pixels = {"\0\0\0\0\xFF\0\0\0", 8}, .filterMode = 0});
    // The mask's left texel is 0 and its right one has 255 in the first channel, the one the sun
    // uses. The black lightmap adds no light of its own, so the ground shows the sun alone.
    GetLightmapSettings().SetLightmaps({{.m_Lightmap = GetBuiltinBlackTexture(), .m_ShadowMask = &mask}});
    AddBox({0, -0.5F, 0}, {8, 1, 8}).SetLightmapIndex(0, kStaticLightmap);
    GetCurrentLightProbes().AddLightProbes(MakeProbes(-4, "sh[ 0]", true));
    // The box at x = -2 stands between two walls in shadow and is fully dark. The one at x = 2
    // lies between -1 and 4, at 3 / 5 of the way into the light.
    GetCurrentLightProbes().AddLightProbes(MakeProbes(-1, "sh[ 0]", true));
    GetCurrentLightProbes().AddLightProbes(MakeProbes(4, "sh[ 0]"));
    TetrahedralizeCurrentLightProbes(false);
    for (const float x : {-2.0F, 2.0F})
        AddBox({x, 1, 0}, Vector3f::kOne);
    for (const RenderingPath path : {kRenderPathForward, kRenderPathDeferred})
    {
        m_Camera->SetRenderingPath(path);
        RenderFrame();
        EXPECT_TRUE(window.Shows("ShadowMask"));
    }
    const int inLight = window.GetPixel(120, 20)[1];
    GetLightmapSettings().SetLightmaps({{.m_Lightmap = GetBuiltinBlackTexture()}}); // of a scene without masks
    RenderFrame();
    // The pixels at x = 40 and x = 120 mirror each other in a picture 160 wide. Without a mask the
    // left one, dark before, has to be as bright as the right one was.
    EXPECT_EQ(window.GetPixel(40, 20)[1], inLight);
    // Rules out that the two pixels agree merely because both are dark.
    EXPECT_GT(inLight, 100);
}

TEST_F(BakedLightTest, FillsVolumesForWhatIsLarge)
{
    // Every tier is changed, so it does not matter which one is in use.
    for (TierGraphicsSettings& tier : GetGraphicsSettings().m_TierSettings)
        tier.enableLPPV = true;
    GetCurrentLightProbes().AddLightProbes(MakeProbes(-4, "sh[ 0]"));
    GetCurrentLightProbes().AddLightProbes(MakeProbes(4, "sh[18]"));
    TetrahedralizeCurrentLightProbes(false);
    MeshRenderer& wall = AddBox(Vector3f::kZero, {7, 2, 1});
    wall.GetTransform().SetRotation(EulerToQuaternion({0, 0.3F, 0}));
    wall.SetLightProbeUsage(kLightProbesProxyVolume);
    auto& volume = Add<LightProbeProxyVolume>(wall.GetGameObject());
    const auto getWidth = [&]
    {
        GetLightProbeProxyVolumeList().Update();
        // The texture is four times as wide as the volume has probes along x, so texelSize is 1 /
        // (4 * width): a value of 1 / 8 gives 2.
        return std::lround(0.25F / volume.GetSample().texelSize);
    };
    EXPECT_EQ(getWidth(), 2);
    volume.Set(&LightProbeProxyVolume::m_ResolutionProbesPerUnit, 0.4F); // 2.8 in all
    EXPECT_EQ(getWidth(), 4);
    volume.Set(&LightProbeProxyVolume::m_ResolutionMode, int32_t(LightProbeProxyVolume::kCustomResolution));
    volume.Set(&LightProbeProxyVolume::m_ResolutionX, 100U);
    // The 100 probes asked for are held to 32.
    EXPECT_EQ(getWidth(), 32);
    RenderFrame();
    EXPECT_TRUE(window.Shows("Volume"));

    // The other data format and the custom box must not change the picture, so the same reference
    // serves again.
    volume.Set(&LightProbeProxyVolume::m_DataFormat, int32_t(LightProbeProxyVolume::kHalfFloatData));
    volume.Set(&LightProbeProxyVolume::m_BoundingBoxMode, int32_t(LightProbeProxyVolume::kCustomBox));
    EXPECT_EQ(getWidth(), 32);
    // The box is measured in the wall's own space, so the wall's scale of (7, 2, 1) does not
    // appear in it.
    EXPECT_LT(Magnitude(volume.m_BoundingBoxSize - Vector3f::kOne), 1e-5F); // of the cube
    RenderFrame();
    EXPECT_TRUE(window.Shows("Volume"));
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(BakedLightTest, FillsVolumesAnewWhenTheirLightHasChanged)
{
    for (TierGraphicsSettings& tier : GetGraphicsSettings().m_TierSettings)
        tier.enableLPPV = true;
    GetCurrentLightProbes().AddLightProbes(MakeProbes(-4, "sh[ 0]"));
    MeshRenderer& wall = AddBox(Vector3f::kZero, {7, 2, 1});
    wall.SetLightProbeUsage(kLightProbesProxyVolume);
    auto& volume = Add<LightProbeProxyVolume>(wall.GetGameObject());
    TextureID last = {};
    // Tells a refill by a change of texture ID. std::exchange stores the new ID as it compares, so
    // each call reports changes since the call before; this is why every expected refill below is
    // followed by a check that nothing more happens.
    const auto isFilledAnew = [&]
    {
        GetLightProbeProxyVolumeList().Update();
        const TextureID light = volume.GetSample().light;
        return !(std::exchange(last, light) == light);
    };
    EXPECT_TRUE(isFilledAnew());
    EXPECT_FALSE(isFilledAnew());
    // A half turn about y. The probes' places in the world still change sides, so comparing the
    // world box alone would miss it.
    wall.GetTransform().SetRotation({0, 1, 0, 0}); // its box in the world stays
    EXPECT_TRUE(isFilledAnew());
    EXPECT_FALSE(isFilledAnew());
    GetRenderSettings().SetAmbientSkyColor(ColorRGBAf::kWhite); // the sun rises
    EXPECT_TRUE(isFilledAnew());
    EXPECT_FALSE(isFilledAnew());
    // The probes change while the volume is off, and it has to notice that once it is on again.
    volume.SetEnabled(false);
    GetCurrentLightProbes().AddLightProbes(MakeProbes(4, "sh[18]"));
    TetrahedralizeCurrentLightProbes(false);
    volume.SetEnabled(true);
    EXPECT_TRUE(isFilledAnew());
    EXPECT_FALSE(isFilledAnew());

    // A game that saves memory drops the pixels of all textures.
    for (Texture3D* texture : FindAllObjectsInOrder<Texture3D>())
        texture->Apply(false, true);
    // Turning the wall back calls for another refill, which has to work although Apply(false,
    // true) has left the textures without readable pixels.
    wall.GetTransform().SetRotation({0, 0, 0, 1});
    EXPECT_TRUE(isFilledAnew());
}
