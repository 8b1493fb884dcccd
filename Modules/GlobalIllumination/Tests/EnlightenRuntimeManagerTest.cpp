/*
 * Tests real-time global illumination from end to end: a small scene is rendered and solved until
 * its light comes to rest, then pixels, solver values or the log are compared with what is
 * expected. The fixture builds the scene and its mapping, Load hands the stored data to the
 * manager, Settle runs frames, and GetLight reads the solver's result. Tests that look at light
 * call Load, then Settle, and Settle again after a change. The last two tests do without the
 * fixture and check the number of workers and the choice of terrain chunks.
 */
#include "Modules/GlobalIllumination/EnlightenRuntimeManager.h"

#include "GameData/EngineValues.h"
#include "GameData/Illumination.h"
#include "GameData/Lighting.h"
#include "GameData/ShaderSource.h"
#include "GameData/Texture.h"
#include "Modules/GlobalIllumination/Debug/GIDebugTexture.h"
#include "Modules/GlobalIllumination/HLRTManager.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Core/BootConfigData.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Lighting/LightProbes/LightProbes.h"
#include "Runtime/Lighting/LightProbes/LightProbesManager.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbe.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbes.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gmock/gmock.h>

using GameData::LitRectangle;

namespace
{
Vector3f ToVector(const std::array<float, 3>& values)
{
    return {values[0], values[1], values[2]};
}

/// The sun shines on a red wall, beside a white floor.
struct EnlightenRuntimeManagerTest : testing::Test, RenderingSystem, TestScripts
{
    // Order matters here: the lightmap settings must exist before the scene's mapping is appended
    // to them, and both rectangles must be added first, as Add fills the mapping.
    EnlightenRuntimeManagerTest() : RenderingSystem(160, 120), shader(AddEngineShader("../../Samples/Shaders/Lit"))
    {
        LightingSettings::PostInitializeClass();
        SetManagerPtrInContext(kLightmapSettings, MakeObject<LightmapSettings>());
        LightingSettings::GetDefault()->SetRealtimeGI(true);
        SetGlobalIlluminationInterface(&manager);
        // One atlas, 32 texels wide: the floor takes the 16 by 16 texels at (0, 0), the wall those
        // at (16, 0).
        mapping.m_SystemAtlases.push_back({32, {{1, 1}}, 0});
        floorRenderer = &Add(floor, {0, 0}, ColorRGBAf(1, 1, 1, 1));
        wallRenderer = &Add(wall, {16, 0}, ColorRGBAf(1, 0.1F, 0.05F, 1));
        GetLightmapSettings().GetEnlightenSceneMapping().AppendScene(1, mapping);
        for (const auto& [path, bytes] : GameData::Illumination({floor, wall}))
            files.Write(path, bytes);

        camera.SetFov(45);
        camera.SetBackgroundColor(ColorRGBAf(0.1F, 0.12F, 0.15F, 1));
        GetRenderSettings().SetAmbientSkyColor(ColorRGBAf(0.1F, 0.1F, 0.1F, 1));
        sun.SetType(kLightDirectional);
    }
    // The manager is a member and is destroyed after this body, so the global pointer to it is
    // cleared first.
    ~EnlightenRuntimeManagerTest() override { SetGlobalIlluminationInterface(nullptr); }

    static GameObject& AddObject(const char* component, const Vector3f& position, const Vector3f& angles)
    {
        GameObject& object = *CreateActiveGameObjectWithComponents("object", {"Transform", component});
        object.GetComponent<Transform>()->SetPositionAndRotation(position, EulerToQuaternion(angles));
        return object;
    }

    // Makes an object with a quad, a material and a place in the atlas, and enters it into the
    // mapping as one renderer and one system. The hashes come from the rectangle, so they match
    // those of the files that the constructor writes.
    MeshRenderer& Add(const LitRectangle& rectangle, const std::array<int32_t, 2>& place, const ColorRGBAf& color)
    {
        // The normal follows from the order of the two edges: swapping rows and columns would turn
        // the face round.
        const Vector3f corner = ToVector(rectangle.corner), rows = ToVector(rectangle.rows),
                       columns = ToVector(rectangle.columns), normal = NormalizeSafe(Cross(rows, columns));
        const Vector3f corners[] = {corner, corner + rows, corner + rows + columns, corner + columns};
        const Vector3f normals[] = {normal, normal, normal, normal};
        // In step with the corners: rows run along v and columns along u, so corner + rows gets
        // (0, 1).
        const float coordinates[] = {0, 0, 0, 1, 1, 1, 1, 0};
        const uint16_t quad[] = {0, 1, 2, 3};
        Mesh& mesh = *Mesh::Create();
        mesh.SetVertices(corners, 4);
        mesh.SetNormals(normals, 4);
        mesh.SetUv(2, coordinates, 2, 4);
        mesh.SetIndices(quad, 4, 0, kPrimitiveQuads);
        GameObject& object = AddObject("MeshRenderer", {}, {});
        AddComponentByName(object, "MeshFilter");
        object.GetComponent<MeshFilter>()->SetSharedMesh(PPtr<Mesh>(&mesh));
        auto& renderer = *object.GetComponent<MeshRenderer>();
        Material& material = *Material::CreateMaterial(shader, 0);
        material.SetColor(FastPropertyName("_Color"), color);
        renderer.SetMaterial(material.GetInstanceID(), 0);
        renderer.SetLightmapIndex(0, kDynamicLightmap);
        // Scale, then offset, as parts of the atlas: 16 of 32 texels make 0.5, and the wall's
        // place at 16 gives an offset of 0.5.
        renderer.SetLightmapST({0.5F, 0.5F, float(place[0]) / 32, float(place[1]) / 32}, kDynamicLightmap);

        // The renderer names its system by the position in m_Systems, so the number is read before
        // the push: 0 for the floor, 1 for the wall.
        const auto system = int32_t(mapping.m_Systems.size());
        mapping.m_Renderers.push_back(
            {PPtr<Object>(&renderer), {1, 1, 0, 0}, system, std::bit_cast<Hash128>(rectangle.SurfaceGuid())});
        // Each call pushes one renderer and one system, so both lists grow in step and one number
        // serves for both.
        mapping.m_Systems.push_back({uint32_t(system), 1, 0, place[0], place[1],
                                     std::bit_cast<Hash128>(rectangle.SystemGuid()),
                                     std::bit_cast<Hash128>(rectangle.DataHash())});
        return renderer;
    }

    // The data must be loaded before UpdateScene adds the systems. Without them it logs an error
    // for each system, as ScenesComeAndGo expects.
    void Load()
    {
        manager.BeginLoading();
        manager.LoadSceneData(1, files.GetPath().c_str(), GetLightmapSettings().GetEnlightenSceneMapping());
        manager.UpdateScene(1);
    }

    /// Returns after how many frames light has arrived.
    int Settle()
    {
        // At least one update runs before the manager is asked, so a change made just before has a
        // chance to be noticed. The limit keeps a test from hanging when the light never rests; a
        // result of 100 can mean just that.
        int frames = 0;
        do
        {
            RenderFrame();
            manager.Update();
            window.device.PresentFrame();
        } while (++frames < 100 && !manager.IsConverged());
        // The last update may have changed the lightmaps after the frame was drawn, so one more
        // frame shows the final light.
        RenderFrame();
        return frames;
    }

    /// The light at a point in the middle, coloured by the rectangle's own paint.
    Vector3f GetLight(const LitRectangle& rectangle)
    {
        // A rectangle of 16 by 16 texels has 8 by 8 such points: row 4, column 3 is point 4 * 8 +
        // 3 = 35.
        float color[3];
        manager.GetSolver()->GetLitPoint(std::bit_cast<Geo::GeoGuid>(rectangle.SystemGuid()), 4 * 8 + 3, color);
        return {color[0], color[1], color[2]};
    }

    // Floor and wall share the edge from (0, 0, 0) to (0, 0, 4), so light from the wall reaches
    // the floor at close range.
    const LitRectangle floor{"floor", {0, 0, 0}, {4, 0, 0}, {0, 0, 4}, 16, 16};
    const LitRectangle wall{"wall", {0, 0, 0}, {0, 0, 4}, {0, 3, 0}, 16, 16};
    Shader& shader;
    TemporaryFolder files;
    EnlightenSceneMapping mapping;
    EnlightenRuntimeManager manager;
    MeshRenderer *floorRenderer, *wallRenderer;
    // The turn by -pi/2 about y sends the light along -x, tilted down by 0.1 radians: nearly
    // straight at the wall, while it only skims the floor. A strong red on the white floor must
    // therefore come from the wall.
    Light& sun = *AddObject("Light", {}, {0.1F, -1.5707964F, 0}).GetComponent<Light>();
    Camera& camera = *AddObject("Camera", {5, 3.5F, -3}, {0.5F, -0.75F, 0}).GetComponent<Camera>();
};
} // namespace

TEST_F(EnlightenRuntimeManagerTest, LightGoesFromTheWallToTheFloor)
{
    const ColorRGBAf glow(2, 0.2F, 0.1F, 1);
    manager.SetSynchronousMode(true);
    Load();
    // 20 is well below the 100 at which Settle gives up, so this also proves that the light came
    // to rest.
    EXPECT_LT(Settle(), 20);
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    Texture2D& baked = MakeTexture({.name = "baked", .width = 1, .height = 1, .pixels = "\x40\x40\x40\xFF"});
    GetLightmapSettings().SetLightmaps({{.m_Lightmap = &baked}});
    for (const RenderingPath path : {kRenderPathDeferred, kRenderPathForward})
    {
        camera.SetRenderingPath(path);
        RenderFrame();
        EXPECT_TRUE(window.Shows("RedWall")) << path;
        const int light = window.GetPixel(100, 60)[1];
        // Lightmap 0 is the grey texture of 0x40. The floor's paint is white and takes nothing
        // away, so 64 of 255 must come on top of the real-time light, give or take 1 for rounding.
        // The index of -1 afterwards takes the baked light away, so that the next rendering path
        // starts from the same state.
        floorRenderer->SetLightmapIndex(0, kStaticLightmap);
        RenderFrame();
        EXPECT_NEAR(window.GetPixel(100, 60)[1], light + 0x40, 1) << path << ": both lights add up";
        floorRenderer->SetLightmapIndex(-1, kStaticLightmap);
    }
    // True means that something changed. The same glow a second time changes nothing and must be
    // reported so.
    EXPECT_TRUE(manager.SetEmissive(wallRenderer, glow));
    EXPECT_FALSE(manager.SetEmissive(wallRenderer, glow)) << "it does so already";
    EXPECT_LT(Settle(), 20);
    EXPECT_TRUE(window.Shows("GlowingWall"));
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(EnlightenRuntimeManagerTest, LightFollowsWhatChanges)
{
    Load();
    Settle();
    const Vector3f red = GetLight(floor);
    // The wall's paint is ten times as strong in red as in green, so the light it sends to the
    // white floor must be clearly red.
    EXPECT_GT(red.x, 2 * red.y);

    // Paint, drawn now or later
    for (const bool isAsync : {false, true})
    {
        SCOPED_TRACE(isAsync);
        manager.SetAsyncMaterialUpdates(isAsync);
        // Each pass has a colour of its own. With the same one, the second pass would succeed on
        // the light that the first has left.
        const ColorRGBAf color = isAsync ? ColorRGBAf(0, 0, 1, 1) : ColorRGBAf(0, 1, 0, 1);
        wallRenderer->FindMaterial(0)->SetColor(FastPropertyName("_Color"), color);
        EXPECT_TRUE(manager.UpdateMaterialsForRenderer(wallRenderer->GetInstanceID()));
        // This must hold even while the paint is still waiting to be drawn. Otherwise Settle could
        // stop after one update, with the old light.
        EXPECT_FALSE(manager.IsConverged());
        Settle();
        const Vector3f light = GetLight(floor);
        EXPECT_GT(isAsync ? light.z : light.y, 2 * light.x);
    }
    // No renderer of the mapping is expected to have this id, so there is nothing to update.
    EXPECT_FALSE(manager.UpdateMaterialsForRenderer(1));
    for (const ColorRGBAf& color : {ColorRGBAf(1, 0, 0, 1), ColorRGBAf(0, 1, 0, 1)}) // while the first is on its way
    {
        wallRenderer->FindMaterial(0)->SetColor(FastPropertyName("_Color"), color);
        // Updates are still asynchronous from the last pass, and only one Update lies between the
        // two requests. The floor must end up green, so the second request may neither get lost
        // nor be overtaken by the first.
        manager.UpdateMaterialsForRenderer(wallRenderer->GetInstanceID());
        manager.Update();
    }
    Settle();
    EXPECT_GT(GetLight(floor).y, 2 * GetLight(floor).x);

    // What is all around: the script's own, until the scene's is wanted again
    const float before = GetLight(floor).x;
    // 24 floats are six cube faces of one texel with four channels, which is refused. The size
    // that is taken has 8 by 8 texels a face: 8 * 8 * 24 = 1536 floats.
    EXPECT_FALSE(manager.SetEnvironmentData(dynamic_array<float>(24, 1.0F)));
    EXPECT_TRUE(manager.SetEnvironmentData(dynamic_array<float>(8 * 8 * 24, 1.0F)));
    Settle();
    EXPECT_GT(GetLight(floor).x, before + 0.3F);
    manager.UpdateEnvironment();
    Settle();
    EXPECT_NEAR(GetLight(floor).x, before, 0.02F);

    // The scene's own sky, all paint at once, and how much comes back from it
    GetRenderSettings().SetAmbientSkyColor(ColorRGBAf(0.8F, 0.8F, 0.8F, 1));
    wallRenderer->FindMaterial(0)->SetColor(FastPropertyName("_Color"), ColorRGBAf(0, 1, 0, 1));
    manager.UpdateAllMaterials();
    Settle();
    const Vector3f green = GetLight(floor);
    EXPECT_GT(green.x, before + 0.1F);
    EXPECT_GT(green.y, green.z + 0.1F);
    // The manager isn't told of this: the frames in Settle must pick it up. The floor's green can
    // only come off the wall, so it falls when nothing bounces.
    LightingSettings::GetDefault()->SetBounceScale(0);
    Settle();
    EXPECT_LT(GetLight(floor).y, green.y - 0.1F);
    // The scale goes back to 1 because the last comparison below is with the light of that state.
    LightingSettings::GetDefault()->SetBounceScale(1);
    Settle();

    // Another number of threads, and lightmaps with directions
    GetGraphicsSettings().m_TierSettings[GetGraphicsCaps().m_ActiveTier].realtimeGICPUUsage = 100;
    // Nothing is called for these two settings either. The next Update must see them and put a new
    // solver in place, which starts from darkness.
    GetLightmapSettings().SetLightmapsMode(kLightmapsNonDirectional);
    manager.Update();
    EXPECT_EQ(GetLight(floor).x, 0) << "the new solver knows no paint yet";
    Settle();
    // The same light as before the change proves that sky, paint and sun have all reached the new
    // solver.
    EXPECT_NEAR(GetLight(floor).x, green.x, 0.02F);
    EXPECT_EQ(log.GetText(), "");
}

/// A light bounces as it shines on what it reaches directly.
TEST_F(EnlightenRuntimeManagerTest, LightsBounceAsTheyShine)
{
    // With a black sky, the sun is the only source, so the wall's light rises and falls in
    // proportion to it.
    GetRenderSettings().SetAmbientSkyColor(ColorRGBAf(0, 0, 0, 1));
    manager.SetAsyncMaterialUpdates(false);
    Load();
    Settle();
    // This stands for a finalColor.r of 1, so that later ratios can be compared with finalColor.r
    // directly.
    const float whole = GetLight(wall).x;
    sun.SetColorTemperature(15000);
    const struct
    {
        bool isLinear;
        float intensity;
        bool hasTemperature;
    } cases[] = {{false, 0.5F}, {true, 0.5F}, {true, 2, true}, {false, 2, true}};
    for (const auto& test : cases)
    {
        SCOPED_TRACE(&test - cases);
        sun.SetIntensity(test.intensity);
        sun.Modify(Light::kRecompute, [&](SharedLightData& data) { data.m_UseColorTemperature = test.hasTemperature; });
        Settle();
        // The second and the fourth case keep the light's own values from the case before and
        // change only the project's mode. The manager must notice that although nobody touches the
        // light after the first Settle.
        GetGraphicsSettings().SetLightsUseLinearIntensity(test.isLinear);
        Settle();
        EXPECT_NEAR(GetLight(wall).x / whole, sun.GetData().finalColor.r, 0.02F);
    }

    // The bounce of a fully baked light is in the lightmaps already, so the solver must leave the
    // light out, or it would count twice. As the sky is black, nearly nothing may remain.
    LightBakingOutput baked;
    baked.isBaked = true;
    baked.lightmapBakeType = kLightBaked;
    sun.SetBakingOutput(baked);
    Settle();
    EXPECT_LT(GetLight(wall).x, 0.001F) << "it is in the lightmaps";
}

/// The light of a torch never comes to rest.
TEST_F(EnlightenRuntimeManagerTest, ReflectionsDontWaitForLight)
{
    for (const char* const cubeShader : {"CubeBlend", "CubeCopy", "CubeBlur"})
        AddEngineShader(cubeShader);
    GetQualitySettings().SetRealtimeReflectionProbes(true);
    Load();
    auto& probe = *AddObject("ReflectionProbe", {2, 1, 2}, {}).GetComponent<ReflectionProbe>();
    probe.m_Resolution = 16;
    probe.SetMode(kReflectionProbeRealtime);
    probe.ScheduleRender(kNoTimeSlicing);
    std::vector<int> renders; // in which frames
    for (int frame = 0; frame < 100; ++frame)
    {
        GetTimeManager().Update(frame);
        // The intensity changes in every frame, so the solver has new work each time and
        // IsConverged stays false throughout.
        sun.SetIntensity(frame % 2 ? 1.0F : 0.5F);
        GetReflectionProbes().Update();
        RenderFrame();
        manager.Update();
        EXPECT_FALSE(manager.IsConverged());
        const RenderTexture* const texture = probe.GetRealtimeTexture();
        // The counter of the texture is compared with the number of renders noted so far, so each
        // update is noted once, with its frame.
        if (texture && texture->GetUpdateCount() > renders.size())
            renders.push_back(frame);
    }
    // The probe was scheduled once. It renders at once in frame 0 and again in frame 59, the
    // sixtieth, although the light has not come to rest by then; after that it stays quiet.
    EXPECT_THAT(renders, testing::ElementsAre(0, 59));
}

/// The hash of a sky doesn't say what is in its textures: scripts tell.
TEST_F(EnlightenRuntimeManagerTest, TheLastSkyCounts)
{
    const FastPropertyName color("_SkyColor");
    // The shader takes _SkyColor from the global properties, not from the material. The two skies
    // below therefore differ in nothing that the material itself holds.
    Material& sky = *Material::CreateMaterial(AddShader(GameData::ReadShaderSource(R"(#pragma shader Sky
#pragma state zWrite Off
#pragma pass
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
void main() { gl_Position = quarn_MatrixVP * quarn_ObjectToWorld * vec4(in_POSITION0, 1); }
#pragma fragment
uniform vec4 _SkyColor;
out vec4 color;
void main() { color = _SkyColor; }
)")),
                                              0);
    GetRenderSettings().SetAmbientMode(kAmbientSkybox);
    GetRenderSettings().SetSkyboxMaterial(&sky);
    // Only the sky may light the floor, so the colour found there tells which sky was used.
    sun.SetEnabled(false);
    Load();
    Settle();
    for (const Vector4f& shown : {Vector4f(1, 0, 0, 1), Vector4f(0, 0, 1, 1)})
    {
        GetGlobalShaderProperties().sheet.SetVector(color, shown);
        manager.UpdateEnvironment();
        manager.Update(); // the first is on its way when the second comes
    }
    Settle();
    // Blue came last, so it must win. Red left on the floor would show that the first sky was kept
    // or arrived late.
    EXPECT_GT(GetLight(floor).z, 0.3F);
    EXPECT_LT(GetLight(floor).x, 0.1F);
}

TEST_F(EnlightenRuntimeManagerTest, ScenesComeAndGo)
{
    // No data have been loaded yet, but the mapping names two systems: each must be reported, not
    // skipped in silence.
    manager.UpdateScene(0);
    const auto missing = [](const LitRectangle& rectangle)
    {
        return "Error adding Enlighten system data: " +
               std::string(Hash128ToString(std::bit_cast<Hash128>(rectangle.DataHash())).c_str()) +
               ". RadiosityData is missing.\n";
    };
    EXPECT_THAT(log.TakeText().c_str(),
                testing::AllOf(testing::HasSubstr(missing(floor)), testing::HasSubstr(missing(wall)),
                               testing::HasSubstr("GI output for inputsystem: ")));

    // Probes of the same scene get light, too.
    const GameData::LitProbes probes{"probes", {{1, 1, 2}, {3, 1, 2}}};
    // The first probe, at (0, 9, 0), is in the asset but not in the solver's set, so the two count
    // differently.
    GameData::StoredObject stored = GameData::LightProbes({{0, 9, 0}, {1, 1, 2}, {3, 1, 2}});
    for (int i = 0; i < 3; ++i)
        stored["m_BakedCoefficients"].Append();
    // Offset 1 and size 2 say that the set covers probes 1 and 2 of the asset. Probe 0 belongs to
    // no set, and its light must stay 0.
    GameData::Field& set = stored["m_Data"]["m_ProbeSets"].Append();
    set["m_Hash"] = GameData::Hash("m_Hash", probes.DataHash());
    set["m_Offset"] = 1;
    set["m_Size"] = 2;
    LightProbes& asset = *MakeObject<LightProbes>();
    ReadStored(asset, stored);
    LightProbesManager& current = GetCurrentLightProbes();
    current.AddLightProbes(asset);
    for (const auto& [path, bytes] : GameData::Illumination({floor, wall}, {probes}))
        files.Write(path, bytes);
    // The solver's probe set goes by this hash, which must be the one in the asset and in the
    // files just written. It has to be in the mapping before Load.
    GetLightmapSettings().GetEnlightenSceneMapping().m_Probesets.push_back(std::bit_cast<Hash128>(probes.DataHash()));
    Load();
    Settle();
    ASSERT_TRUE(current.GetRealtimeLight());
    const dynamic_array<SphericalHarmonicsL2>& light = current.GetRealtimeLight()->coefficients;
    ASSERT_EQ(light.size(), 3);
    EXPECT_EQ(light[0].sh[0], 0);
    EXPECT_GT(light[1].sh[0], light[2].sh[0]) << "the red wall is nearer";
    // Each colour has nine coefficients, so sh[0] is the constant term of red and sh[9] that of
    // green.
    EXPECT_GT(light[1].sh[0], 2 * light[1].sh[9]);
    EXPECT_EQ(GetLightmapSettingsData()->realtimeLightmaps.size(), 1U);

    // An empty mapping takes away what the scene had. After the next Update neither the probes nor
    // the renderers may be left with real-time light.
    manager.UpdateSceneData(0, EnlightenSceneMapping(), current.GetSharedData().data);
    manager.Update();
    EXPECT_EQ(current.GetRealtimeLight(), nullptr);
    EXPECT_TRUE(GetLightmapSettingsData()->realtimeLightmaps.empty());
    current.Clear();
    EXPECT_EQ(log.GetText(), "");

    // The atlas has no place for the wall.
    GetLightmapSettings().GetEnlightenSceneMapping().m_Probesets.clear();
    // At 16 texels, the atlas still holds the floor at (0, 0), but the wall's place begins at x =
    // 16, just outside. Only the wall may be reported.
    GetLightmapSettings().GetEnlightenSceneMapping().m_SystemAtlases[0].atlasSize = 16;
    Load();
    EXPECT_EQ(log.TakeText().c_str(),
              "Error adding Enlighten system " +
                  std::string(Hash128ToString(std::bit_cast<Hash128>(wall.DataHash())).c_str()) +
                  ": Failed to get the system texture pointer.\n");
    // The frames must go on with the floor alone after the wall has failed.
    Settle();
}

TEST_F(EnlightenRuntimeManagerTest, ScriptsSteerIt)
{
    // The checks themselves are in the script, which runs against this fixture's scene and
    // manager.
    manager.SetAsyncMaterialUpdates(false);
    RunScript("Game.LightCalls", "CheckRunningGI");
}

TEST_F(EnlightenRuntimeManagerTest, ShowsWhatItWorksWith)
{
    AddEngineShader("UnlitColor");
    AddEngineShader("GIDebugTextureUV");
    GIDebugVisualisation& visualisation = manager.GetDebugVisualisation();
    // The objects come from the mapping, so this works before anything is loaded. With two of
    // them, one step back from the first wraps round to the last, and one step on from there leads
    // to the first again.
    visualisation.SetCycleMode(true);
    EXPECT_EQ(visualisation.GetShownObject(), floorRenderer->GetInstanceID());
    visualisation.CycleSkipInstances(-1);
    EXPECT_EQ(visualisation.GetShownObject(), wallRenderer->GetInstanceID());
    visualisation.CycleSkipSystems(1);
    EXPECT_EQ(visualisation.GetShownObject(), floorRenderer->GetInstanceID());
    Load();
    Settle();
    const struct
    {
        GITextureType type;
        int width, height; // 0 for none
    } cases[] = {{kGITextureCharting, 0, 0},      {kGITextureAlbedo, 8, 8},           {kGITextureEmissive, 8, 8},
                 {kGITextureIrradiance, 16, 16},  {kGITextureDirectionality, 16, 16}, {kGITextureBaked, 0, 0},
                 {kGITextureInputWorkspace, 8, 9}};
    // The solver's outputs have the 16 by 16 texels of the system, while paint and glow have one
    // texel for 2 by 2 of these. A type that gives no texture counts as 0 by 0.
    for (const auto& test : cases)
    {
        Texture2D* const texture = CreateGIDebugTexture(manager, std::bit_cast<Hash128>(wall.SystemGuid()), test.type);
        EXPECT_EQ(texture ? texture->GetDataWidth() : 0, test.width) << test.type;
        EXPECT_EQ(texture ? texture->GetDataHeight() : 0, test.height) << test.type;
    }
    RenderFrame();
    EXPECT_TRUE(window.Shows("ShownLightmap"));
    EXPECT_EQ(log.GetText(), "");
}

TEST(EnlightenWorkerCountTest, TheProjectAndTheMachineDecide)
{
    // The usage is a percentage: 25 of 12 processors make 3. The result is at least 1 and, from
    // the usage, at most the number of processors. A boot value goes first and may exceed the
    // processors, but stops at 64; a negative one or one that is no number is ignored, which gives
    // 3 again.
    const struct
    {
        int32_t usage;
        const char* bootValue; // or null
        uint32_t expected;     // of 12 processors
    } cases[] = {{25, nullptr, 3}, {0, nullptr, 1}, {150, nullptr, 12}, {25, "100", 64},
                 {25, "0", 1},     {25, "-1", 3},   {25, "many", 3}};
    RenderingSystem system;
    for (const auto& test : cases)
    {
        SCOPED_TRACE(&test - cases);
        GetGraphicsSettings().m_TierSettings[GetGraphicsCaps().m_ActiveTier].realtimeGICPUUsage = test.usage;
        // Parsing nothing empties the configuration, so that the boot value of one case doesn't
        // reach the next. The same call at the end does this for other tests.
        BootConfig::GetGlobalData()->Parse(nullptr, 0, "");
        if (test.bootValue)
            BootConfig::GetGlobalData()->Set("enlighten-job-worker-count", test.bootValue);
        EXPECT_EQ(CalculateEnlightenWorkerCount(12), test.expected);
    }
    BootConfig::GetGlobalData()->Parse(nullptr, 0, "");
}

TEST(MaterialUpdatesTest, OnlyAPartOfATerrainIsDrawnAgain)
{
    const ObjectSystem objects;
    Object* const terrain = MakeObject<Mesh>();
    EnlightenSceneMapping mapping;
    for (uint32_t i = 0; i < 16; ++i)
    {
        mapping.m_Systems.push_back({i, 1, 0, 0, 0, {{i + 1, 0}}, {}});
        mapping.m_Renderers.push_back({PPtr<Object>(terrain), {}, int32_t(i)});
    }
    // The terrain begins at renderer 0 and has 4 by 4 chunks, so each chunk is 0.25 wide and high
    // in the terrain's coordinates.
    mapping.m_TerrainChunks.push_back({0, 4, 4});
    // The quarter from 0.5 to 1 covers 2 by 2 chunks. The strip from x = -1 to 4 is cut to the
    // terrain's four columns, and y from 0.1 to 0.2 stays in one row, which makes 4. An empty part
    // or one that is not a number covers nothing.
    const struct
    {
        Rectf part;
        size_t expected;
    } cases[] = {{{0.5F, 0.5F, 0.5F, 0.5F}, 4}, {{0, 0, 0, 0}, 0}, {{-1, 0.1F, 5, 0.1F}, 4}, {{NAN, 0, 1, 1}, 0}};
    for (const auto& test : cases)
    {
        SCOPED_TRACE(&test - cases);
        // Both are new for each case, so the counts don't add up.
        RadiosityDataManager data;
        MaterialUpdates updates(data);
        // True says that the terrain is in the mapping, even if no chunk is touched; an unknown id
        // gives false.
        EXPECT_TRUE(updates.ScheduleTerrain(terrain->GetInstanceID(), test.part, mapping));
        EXPECT_EQ(updates.GetScheduledCount(), test.expected);
        EXPECT_FALSE(updates.ScheduleTerrain(7, test.part, mapping));
    }
}
