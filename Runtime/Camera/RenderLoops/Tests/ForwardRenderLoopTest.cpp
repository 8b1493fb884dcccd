#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/LightProbeContext.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Camera/UpdateAllRenderers.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Cubemap.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/MeshIntermediateRenderers.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Modules/TerrainModuleInterface.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"
#include "Runtime/Transform/Transform.h"
#include "TestFolders.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/FakeModules.h"
#include "Tests/Support/GameData/Mesh.h"
#include "Tests/Support/GameData/SceneComponents.h"
#include "Tests/Support/GameData/ShaderSource.h"
#include "Tests/Support/GameData/Texture.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ShowTexture.h"
#include "Tests/Support/StoredObjects.h"

#include <cmath>
#include <fstream>
#include <functional>

namespace
{
/// Diffuse light: the main light and what comes from everywhere, then every further light.
GameData::StoredObject MakeLitShader()
{
    const std::string vertex = R"(#ifdef VERTEX
#version 150
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0, in_NORMAL0;
out vec3 place, n;
void main()
{
    place = (quarn_ObjectToWorld * vec4(in_POSITION0, 1)).xyz;
    gl_Position = quarn_MatrixVP * vec4(place, 1);
    n = mat3(quarn_ObjectToWorld) * in_NORMAL0;
}
#endif
#ifdef FRAGMENT
#version 150
uniform vec4 _Color, _WorldSpaceLightPos0, _LightColor0, quarn_SHAr, quarn_SHAg, quarn_SHAb;
uniform mat4 quarn_WorldToLight;
in vec3 place, n;
out vec4 color;
)";
    const std::string base = vertex + R"(void main()
{
    vec3 around = vec3(quarn_SHAr.w, quarn_SHAg.w, quarn_SHAb.w);
    color = _Color * vec4(around + _LightColor0.rgb * max(dot(normalize(n), _WorldSpaceLightPos0.xyz), 0), 1);
}
#endif
)";
    const std::string add = vertex + R"(void main()
{
    vec3 toLight = _WorldSpaceLightPos0.xyz - place;
    float falloff = max(1 - length((quarn_WorldToLight * vec4(place, 1)).xyz), 0);
    color = vec4(_Color.rgb * _LightColor0.rgb * falloff * max(dot(normalize(n), normalize(toLight)), 0), 0);
}
#endif
)";
    return GameData::Shader(
        {.name = "Lit",
         .properties = {{.name = "_Color", .kind = GameData::ShaderProperty::Color, .value = {1, 1, 1, 1}}},
         .passes = {{.name = "Base",
                     .tags = {{"LIGHTMODE", "ForwardBase"}},
                     .state = {{"srcBlend", {5}}, {"destBlend", {10}}, {"destBlendAlpha", {10}}},
                     .variants = {{{}, base}}},
                    {.name = "Add",
                     .tags = {{"LIGHTMODE", "ForwardAdd"}},
                     .state = {{"srcBlend", {1}}, {"destBlend", {1}}, {"destBlendAlpha", {1}}, {"zWrite", {0}}},
                     .variants = {{{}, add}}}}});
}

struct ForwardRenderLoopTest : testing::Test, RenderingSystem
{
    /// A camera looks down on what the test adds.
    ForwardRenderLoopTest() : RenderingSystem(160, 120)
    {
        ReadStored(m_Cube, GameData::Mesh(GameData::CubeMesh()));
        m_Cube.AwakeFromLoad(kAwakeFromFile);
        GetRenderSettings().ApplyRenderSettings();
        GetRenderSettings().SetAmbientSkyColor(ColorRGBAf::kBlack);
        GetGraphicsSettings().m_ScreenSpaceShadows.m_Shader = &AddEngineShader("ScreenSpaceShadows");

        m_Camera.SetFov(40);
        m_Camera.SetClearFlags(kCameraClearSolidColor);
        m_Camera.SetBackgroundColor(ColorRGBAf::kBlack);
    }

    static Shader* MakeShader(const GameData::StoredObject& stored)
    {
        Shader& shader = *MakeObject<Shader>();
        ReadStored(shader, stored);
        shader.AwakeFromLoadThreaded();
        shader.AwakeFromLoad(kAwakeFromFile);
        return &shader;
    }
    /// Draws all that there is, and counts the calls.
    int64_t CountDraws()
    {
        const int64_t before = g_GfxDeviceStats.m_Counters.drawCalls;
        RenderFrame();
        return g_GfxDeviceStats.m_Counters.drawCalls - before;
    }
    template <class Component>
    static Component& Add(const Vector3f& position, const Vector3f& angles)
    {
        GameObject& object =
            *CreateActiveGameObjectWithComponents("object", {"Transform", Component::GetClassType().className});
        object.GetComponent<Transform>()->SetPositionAndRotation(position, EulerToQuaternion(angles));
        return *object.GetComponent<Component>();
    }
    MeshRenderer& AddCube(const Vector3f& position, float size, const Material& material)
    {
        MeshRenderer& renderer = Add<MeshRenderer>(position, {0, 0.5F, 0});
        renderer.GetGameObject().GetTransform()->SetLocalScale({size, size, size});
        AddComponentByName(renderer.GetGameObject(), "MeshFilter");
        renderer.GetGameObject().GetComponent<MeshFilter>()->SetSharedMesh(&m_Cube);
        renderer.SetMaterial(material.GetInstanceID(), 0);
        return renderer;
    }
    /// With what it takes to see motion.
    void RenderNextFrame()
    {
        GetRendererUpdateManager().AdvanceFrameCount();
        GetRenderManager().StorePreviousCameraMatrices();
        UpdateAllRenderers();
        g_PlayerLoopStepTable[size_t(PlayerLoopSystem::PostLateUpdate_UpdateAllSkinnedMeshes)]();
        RenderFrame();
        GetRendererScene().NotifyInvisible();
    }

    static Texture* GetMotionTexture()
    {
        return GetGlobalShaderProperties().sheet.GetTexture(FastPropertyName("_CameraMotionVectorsTexture"));
    }

    Material& AddCube(const Vector3f& position, const ColorRGBAf& color, int32_t queue = -1, float size = 1)
    {
        Material& material = *Material::CreateMaterial(*m_Shader, 0);
        material.SetColor(FastPropertyName("_Color"), color);
        material.SetCustomRenderQueue(queue);
        AddCube(position, size, material);
        return material;
    }
    static Light& AddLight(LightType type, const Vector3f& position, const ColorRGBAf& color)
    {
        Light& light = Add<Light>(position, {0.9F, 0.5F, 0});
        light.SetType(type);
        light.SetRange(3);
        light.SetColor(color);
        return light;
    }

    /// Of the whole picture.
    int GetLight()
    {
        int light = 0;
        for (int i = 0; i < window.width * window.height; ++i)
            light += window.GetPixel(i % window.width, i / window.width)[0];
        return light;
    }

    void ExpectShadowsOfEachLight()
    {
        const auto show = [&](LightType type, const Vector3f& position, const char* picture)
        {
            Light& light = AddLight(type, position, {1, 1, 1, 1});
            light.SetRange(8);
            light.SetSpotAngle(90);
            light.SetShadows(kShadowHard);
            RenderFrame();
            EXPECT_TRUE(window.Shows(picture));
            light.SetEnabled(false);
        };
        show(kLightDirectional, Vector3f::kZero, "ShadowsOfSun");
        show(kLightPoint, {-0.3F, 2, -1.5F}, "ShadowsOfLamp");
        show(kLightSpot, {-1.5F, 3, -2.5F}, "ShadowsOfSpotlight");
    }

    Camera& m_Camera = Add<Camera>({0, 1, -4}, {0.2F, 0, 0});
    Shader* m_Shader = MakeShader(MakeLitShader());
    Mesh& m_Cube = *MakeObject<Mesh>();
};

TEST_F(ForwardRenderLoopTest, LightsAddToEachOther)
{
    AddCube({-1, 0, 0}, {1, 1, 1, 1});
    AddCube({0.3F, 0, 1}, {1, 0.4F, 0.4F, 1});
    AddCube({0.8F, 0, -0.8F}, {0.2F, 0.5F, 1, 0.5F}, 3000); // glass, before the red one
    AddLight(kLightDirectional, Vector3f::kZero, {0.7F, 0.7F, 0.7F, 1});
    AddLight(kLightPoint, {-0.2F, 1, -1}, {0.9F, 0.8F, 0, 1});
    RenderFrame();
    EXPECT_TRUE(window.Shows("ThreeCubes"));

    // By way of a texture it looks the same.
    auto& texture = *CreateEngineObject<RenderTexture>();
    texture.SetWidth(window.width);
    texture.SetHeight(window.height);
    m_Camera.SetTargetTexture(&texture);
    window.Activate();
    window.device.Clear(kGfxClearAll, {1, 1, 1, 1}, 1, 0);
    RenderFrame();
    EXPECT_FALSE(window.Shows("ThreeCubes"));
    ShowTexture(texture);
    EXPECT_TRUE(window.Shows("ThreeCubes"));
}

/// Its right eye sees what the camera does, after the left one has seen it from the side.
struct Headset : FakeVRDevice
{
    bool IsDeviceActive() override { return true; }
    bool RendersStereo() override { return true; }
    bool CanRenderBothEyesInOnePass() override { return false; }
    Matrix4x4f GetEyeViewMatrix(const Camera& camera, StereoEye eye) override
    {
        Matrix4x4f aside;
        aside.SetTranslate({eye == kStereoEyeLeft ? 1.0F : 0.0F, 0, 0});
        return aside * camera.ComputeImplicitWorldToCameraMatrix();
    }
    Matrix4x4f GetEyeProjectionMatrix(const Camera& camera, StereoEye) override
    {
        return camera.CalculateProjectionMatrix(0.3F, 1000, 40, 4.0F / 3);
    }
    void GetStereoCullingMatrices(Camera& camera, Matrix4x4f& view, Matrix4x4f& projection, float&) override
    {
        view = camera.ComputeImplicitWorldToCameraMatrix();
        projection = GetEyeProjectionMatrix(camera, kStereoEyeRight);
    }
};

TEST_F(ForwardRenderLoopTest, ShadowsFallFarFromTheOrigin)
{
    m_Shader = MakeShader(GameData::Shader(GameData::ReadShaderFile(LIT_SHADER)));
    GetQualitySettings().SetShadows(2);
    GetQualitySettings().SetShadowDistance(20);
    AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
    for (const int32_t projection : {0, 1})
    {
        GetQualitySettings().SetShadowProjection(projection);
        int light[2];
        for (const bool isFar : {false, true})
        {
            const float x = isFar ? 500 : 0;
            AddCube({x, -10.5F, 0}, {1, 1, 1, 1}, -1, 20); // the ground
            AddCube({x, 1.5F, 0}, {1, 1, 1, 1});
            m_Camera.GetGameObject().GetTransform()->SetPosition({x, 1, -4});
            RenderFrame();
            light[isFar] = GetLight();
        }
        EXPECT_NEAR(light[true], light[false], light[false] / 200) << projection;
    }
}

TEST_F(ForwardRenderLoopTest, MirrorsShowShadows)
{
    m_Shader = MakeShader(GameData::Shader(GameData::ReadShaderFile(LIT_SHADER)));
    GetQualitySettings().SetShadows(2);
    GetQualitySettings().SetShadowDistance(20);
    AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
    AddCube({0, -10.5F, 0}, {1, 1, 1, 1}, -1, 20); // the ground
    AddCube({0, 1.5F, 0}, {1, 1, 1, 1});
    m_Camera.m_LayerCullDistances[0] = 50;
    for (const int32_t projection : {0, 1})
    {
        GetQualitySettings().SetShadowProjection(projection);
        RenderFrame();
        const int light = GetLight();
        // As scripts place the cameras of mirrors. This plane cuts nothing off.
        m_Camera.SetWorldToCameraMatrix(m_Camera.GetWorldToCameraMatrix());
        m_Camera.SetProjectionMatrix(m_Camera.CalculateObliqueMatrix({0.1F, 0.2F, -0.97F, -0.5F}));
        RenderFrame();
        EXPECT_NEAR(GetLight(), light, light / 200) << projection;
        m_Camera.ResetWorldToCameraMatrix();
        m_Camera.ResetProjectionMatrix();
    }
}

TEST_F(ForwardRenderLoopTest, ThingsThrowShadows)
{
    m_Shader = MakeShader(GameData::Shader(GameData::ReadShaderFile(LIT_SHADER)));
    GetRenderSettings().SetAmbientSkyColor({0.15F, 0.15F, 0.2F, 1});
    GetQualitySettings().SetShadows(2);
    GetQualitySettings().SetShadowDistance(20);

    AddCube({0, -10.5F, 0}, {1, 1, 1, 1}, -1, 20); // the ground
    AddCube({-1, 0, 0}, {1, 0.5F, 0.4F, 1});
    AddCube({0.6F, 0.5F, 0.5F}, {0.5F, 0.8F, 0.5F, 1}); // floats
    ExpectShadowsOfEachLight();

    // All at once
    const auto add = [&](LightType type, const Vector3f& position, const ColorRGBAf& color)
    {
        Light& light = AddLight(type, position, color);
        light.SetRange(8);
        light.SetShadows(kShadowHard);
    };
    GetQualitySettings().SetPixelLightCount(4);
    add(kLightDirectional, Vector3f::kZero, {0.4F, 0.4F, 0.4F, 1});
    add(kLightPoint, {-0.3F, 2, -1.5F}, {1, 0.3F, 0.3F, 1});
    add(kLightPoint, {2, 1.5F, -1}, {0.3F, 0.3F, 1, 1});
    const auto countCasters = [this]
    {
        g_GfxDeviceStats.m_Counters.shadowCasters = 0;
        RenderFrame();
        return g_GfxDeviceStats.m_Counters.shadowCasters;
    };
    const int64_t casterCount = countCasters();
    EXPECT_TRUE(window.Shows("ShadowsOfAll"));
    {
        const Headset headset;
        EXPECT_EQ(countCasters(), casterCount) << "once for both eyes";
        EXPECT_TRUE(window.Shows("ShadowsOfAll"));
    }

    // Another way to the same picture
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    m_Camera.SetRenderingPath(kRenderPathDeferred);
    for (const bool hasHDR : {false, true})
    {
        SCOPED_TRACE(hasHDR);
        m_Camera.SetHDR(hasHDR);
        RenderFrame();
        EXPECT_TRUE(window.Shows("ShadowsOfAll"));
    }
}

TEST_F(ForwardRenderLoopTest, SoftShadowsHaveWiderEdges)
{
    m_Shader = MakeShader(GameData::Shader(GameData::ReadShaderFile(LIT_SHADER)));
    GetQualitySettings().SetShadows(2);
    GetQualitySettings().SetShadowDistance(20);
    AddCube({0, -10.5F, 0}, {1, 1, 1, 1}, -1, 20); // the ground
    AddCube({0, 1.5F, 0}, {0, 0, 0, 1});
    Light& sun = AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1});
    const auto countHalfShadows = [&](LightShadowType shadows)
    {
        sun.SetShadows(shadows);
        RenderFrame();
        int brightest = 0, count = 0;
        for (int i = 0; i < 160 * 60; ++i)
            brightest = std::max(brightest, int(window.GetPixel(i % 160, i / 160)[0]));
        for (int i = 0; i < 160 * 60; ++i)
            count += std::abs(window.GetPixel(i % 160, i / 160)[0] - brightest / 2) < brightest / 3;
        return count;
    };
    const int hard = countHalfShadows(kShadowHard);
    EXPECT_GT(hard, 0);
    EXPECT_GT(countHalfShadows(kShadowSoft), hard * 5 / 4);
}

/// Draws everything twice in one pass, in both halves of the window.
struct SideBySideHeadset : Headset
{
    bool CanRenderBothEyesInOnePass() override { return true; }
    StereoRenderingPath GetStereoRenderingPath() override { return kStereoSinglePass; }
    bool GetEyeViewport(StereoEye eye, SinglePassStereo mode, Rectf& part) override
    {
        part = Rectf((part.x + float(eye)) / 2, part.y, part.width / 2, part.height);
        return mode == kSinglePassStereoSideBySide;
    }
};

TEST_F(ForwardRenderLoopTest, BothEyesSeeShadowsInOnePass)
{
    m_Shader = MakeShader(GameData::Shader(GameData::ReadShaderFile(LIT_SHADER)));
    GetRenderSettings().SetAmbientSkyColor({0.15F, 0.15F, 0.2F, 1});
    AddCube({0, -10.5F, 0}, {1, 1, 1, 1}, -1, 20); // the ground
    AddCube({0, 0.5F, 0}, {1, 1, 1, 1});
    Light& light = AddLight(kLightPoint, {-0.3F, 3, -1.5F}, {1, 1, 1, 1});
    light.SetRange(8);
    light.SetIntensity(3);
    light.SetShadows(kShadowHard);
    const SideBySideHeadset headset;
    RenderFrame();
    EXPECT_TRUE(window.Shows("ShadowsInOnePass"));
}

/// Its patches look like the renderers.
struct FakeTerrain final : TerrainModuleInterface
{
    FakeTerrain() { SetTerrainModuleInterface(this); }
    ~FakeTerrain() { SetTerrainModuleInterface(nullptr); }

    TerrainCulling* CreateCulling(const SceneCullingParameters&) override
    {
        return reinterpret_cast<TerrainCulling*>(this);
    }
    void DestroyCulling(TerrainCulling*) override {}
    SceneNodeList GetTerrainNodes(TerrainCulling&) override { return {}; }
    void AddNodeLists(TerrainCulling&, dynamic_array<SceneNodeList>&) override {}
    void Cull(TerrainCulling&, const ShadowCullData*, IndexList&, dynamic_array<CustomCullingOutput*>&) override {}
    void AddShadowCasters(TerrainCulling&, const IndexSlice&, std::span<const Plane>, RenderNodeQueue& nodes) override
    {
        RenderNodeMemory memory(nodes);
        for (Renderer* patch : patches)
            nodes.AddRenderer(*patch, memory, LightProbeContext());
    }

    std::vector<Renderer*> patches;
};

TEST_F(ForwardRenderLoopTest, TerrainsThrowShadows)
{
    m_Shader = MakeShader(GameData::Shader(GameData::ReadShaderFile(LIT_SHADER)));
    GetRenderSettings().SetAmbientSkyColor({0.15F, 0.15F, 0.2F, 1});
    GetQualitySettings().SetShadows(2);
    GetQualitySettings().SetShadowDistance(20);
    AddCube({0, -10.5F, 0}, {1, 1, 1, 1}, -1, 20); // the ground
    FakeTerrain terrain;
    for (const auto& [position, color] : {std::pair(Vector3f(-1, 0, 0), ColorRGBAf(1, 0.5F, 0.4F, 1)),
                                          std::pair(Vector3f(0.6F, 0.5F, 0.5F), ColorRGBAf(0.5F, 0.8F, 0.5F, 1))})
    {
        Material& material = *Material::CreateMaterial(*m_Shader, 0);
        material.SetColor(FastPropertyName("_Color"), color);
        terrain.patches.push_back(&AddCube(position, 1, material));
        terrain.patches.back()->SetShadowCastingMode(kShadowCastingOff);
    }
    ExpectShadowsOfEachLight();
}

TEST_F(ForwardRenderLoopTest, SpotlightsShineThroughTheScenesCookie)
{
    m_Shader = MakeShader(GameData::Shader(GameData::ReadShaderFile(LIT_SHADER)));
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    const std::string halves = {"\0\0\0\0\xFF\xFF\xFF\xFF", 8};
    auto& cookie = *MakeObject<Texture2D>();
    ReadStored(cookie,
               GameData::Texture2D({.name = "Halves", .width = 2, .height = 1, .pixels = halves, .filterMode = 0}));
    cookie.AwakeFromLoad(kAwakeFromFile);
    GameData::StoredObject settings = GameData::RenderSettings();
    settings["m_SpotCookie"] = GameData::ObjectRef{cookie.GetInstanceID()};
    ReadStored(GetRenderSettings(), settings);

    AddCube({0, 0, 0}, {1, 1, 1, 1}, -1, 2);
    Light& light = AddLight(kLightSpot, m_Camera.GetPosition(), {1, 1, 1, 1});
    light.SetRange(8);
    light.SetSpotAngle(60);
    light.GetGameObject().GetTransform()->SetRotation(m_Camera.GetGameObject().GetTransform()->GetRotation());
    for (const RenderingPath path : {kRenderPathForward, kRenderPathDeferred})
    {
        m_Camera.SetRenderingPath(path);
        RenderFrame();
        const auto getLight = [&](int x) { return int(window.GetPixel(x, 60)[0]); };
        EXPECT_GT(getLight(90), getLight(70) + 40) << path;
    }
}

/// Along the ground, where shaders read the smallest levels of the cookie beside the light.
TEST_F(ForwardRenderLoopTest, NothingShinesBesideASpotlight)
{
    std::ifstream resources(TEST_BUILD_FOLDER "/Resources/quarn default resources", std::ios::binary);
    folder.Write("builtin", std::string(std::istreambuf_iterator<char>(resources), {}));
    GetPersistentManager()->SetPathRemap("library/quarn default resources", "builtin");
    GetBuiltinResourceManager().RegisterResources();
    GetRenderSettings().Reset();
    GetRenderSettings().SetAmbientSkyColor(ColorRGBAf::kBlack);
    ASSERT_TRUE(GetRenderSettings().GetSpotCookie());

    m_Shader = MakeShader(GameData::Shader(GameData::ReadShaderFile(LIT_SHADER)));
    AddCube({0, -4.5F, 0}, {1, 1, 1, 1}, -1, 8);
    Light& light = AddLight(kLightSpot, {0, -0.2F, 0}, {1, 1, 1, 1});
    light.SetRange(8);
    light.SetSpotAngle(60);
    light.GetGameObject().GetTransform()->SetRotation(EulerToQuaternion({0, 1.5708F, 0})); // to the right
    RenderFrame();
    const auto findBrightest = [&](int from, int to)
    {
        int brightest = 0;
        for (int y = 0; y < 120; ++y)
            for (int x = from; x < to; ++x)
                brightest = std::max(brightest, int(window.GetPixel(x, y)[0]));
        return brightest;
    };
    EXPECT_GT(findBrightest(90, 160), 40);
    EXPECT_EQ(findBrightest(0, 84), 0) << "the lamp is in the middle, above the ground";

    // Nor do dark lines run around things, whichever way they are lit.
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    AddCube({2, 0, 0.5F}, {1, 1, 1, 1});
    std::vector<int> forward;
    int differentCount = 0;
    for (const RenderingPath path : {kRenderPathForward, kRenderPathDeferred})
    {
        m_Camera.SetRenderingPath(path);
        RenderFrame();
        for (int i = 0; i < 160 * 120; ++i)
        {
            const int light = window.GetPixel(i % 160, i / 160)[0];
            if (path == kRenderPathForward)
                forward.push_back(light);
            else
                differentCount += std::abs(light - forward[i]) > 20;
        }
    }
    EXPECT_EQ(differentCount, 0);
    GetBuiltinResourceManager().DestroyLoadedResources();
}

TEST_F(ForwardRenderLoopTest, SurroundingsLookTheSameInLinearColors)
{
    float size = 1; // of what hides the last one
    for (const auto& [space, expected] : {std::pair(kGammaColorSpace, 128), std::pair(kLinearColorSpace, 55)})
    {
        GetPlayerSettings().m_ActiveColorSpace = space;
        GetRenderSettings().SetAmbientSkyColor(ColorRGBAf(0.5F, 0.5F, 0.5F, 1));
        for (const bool isGround : {false, true})
        {
            m_Shader = isGround ? &AddEngineShader("TerrainBase")
                                : MakeShader(GameData::Shader(GameData::ReadShaderFile(LIT_SHADER)));
            AddCube({0, 0, 0}, {1, 1, 1, 1}, -1, size += 0.2F);
            RenderFrame();
            EXPECT_NEAR(window.GetPixel(80, 60)[0], expected, 2) << isGround;
        }
    }
}

TEST_F(ForwardRenderLoopTest, LightsShineThroughTheirCookies)
{
    m_Shader = MakeShader(GameData::Shader(GameData::ReadShaderFile(LIT_SHADER)));
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    AddCube({0, 0, 0}, {1, 1, 1, 1}, -1, 2);
    for (const RenderingPath path : {kRenderPathForward, kRenderPathDeferred})
    {
        m_Camera.SetRenderingPath(path);
        for (const LightType type : {kLightPoint, kLightDirectional})
        {
            Light& light = AddLight(type, m_Camera.GetPosition(), {1, 1, 1, 1});
            light.SetRange(8);
            const auto getBrightness = [&](Texture* cookie)
            {
                light.SetCookie(cookie);
                RenderFrame();
                return int(window.GetPixel(80, 60)[0]);
            };
            const int whole = getBrightness(nullptr);
            EXPECT_GT(whole, 20) << path << type;
            if (type == kLightPoint)
            {
                EXPECT_EQ(getBrightness(GetBuiltinBlackCubeTexture()), 0) << path;
            }
            else
            {
                EXPECT_EQ(getBrightness(GetBuiltinBlackTexture()), 0) << path;
                EXPECT_NEAR(getBrightness(GetBuiltinWhiteTexture()), whole, 1) << path;
            }
            light.SetEnabled(false);
        }
    }
}

static Mesh& MakeCubeWithBone(float size)
{
    GameData::MeshDescription cube = GameData::CubeMesh();
    for (GameData::MeshVertex& vertex : cube.vertices)
        for (float& value : vertex.position)
            value *= size;
    Mesh& skin = *MakeObject<Mesh>();
    ReadStored(skin, GameData::Mesh(cube));
    skin.AwakeFromLoad(kAwakeFromFile);
    const std::vector<BoneWeights4> weights(skin.GetVertexCount(), {{1, 0, 0, 0}, {0, 0, 0, 0}});
    skin.SetBoneWeights4(weights.data(), weights.size());
    skin.SetBindposes(&Matrix4x4f::identity, 1);
    return skin;
}

TEST_F(ForwardRenderLoopTest, CamerasSeeWhatMoves)
{
    m_Shader = MakeShader(GameData::Shader(GameData::ReadShaderFile(LIT_SHADER)));
    GetGraphicsSettings().m_MotionVectors.m_Shader = &AddEngineShader("MotionVectors");
    m_Camera.SetDepthTextureMode(kDepthTextureDepth | kDepthTextureMotionVectors);
    Material& material = AddCube({-1, 0, 0}, {1, 1, 1, 1});
    const auto expectMotion = [&](Renderer& renderer, Transform& moving)
    {
        renderer.SetMotionVectorMode(kMotionVectorsObject);
        RenderNextFrame();
        RenderNextFrame();
        Transform& eye = *m_Camera.GetGameObject().GetTransform();
        eye.SetPosition(eye.GetPosition() + Vector3f(0.1F, 0, 0));
        moving.SetPosition(moving.GetPosition() + Vector3f(0, 0.4F, 0));
        RenderNextFrame();
        Texture* const motion = GetMotionTexture();
        ASSERT_TRUE(motion);
        ShowTexture(*motion, "sampler2D", "vec4(texture(_MainTex, uv).xy * 4 + 0.5, 0, 1)");
        EXPECT_TRUE(window.Shows("Motion"));
        eye.SetPosition(eye.GetPosition() - Vector3f(0.1F, 0, 0));
        renderer.SetEnabled(false);
    };
    MeshRenderer& cube = AddCube({0.6F, 0.5F, 0.5F}, 1, material);
    expectMotion(cube, *cube.GetGameObject().GetTransform());

    // A figure stands still, but for its bone.
    SkinnedMeshRenderer& figure = Add<SkinnedMeshRenderer>({0.6F, 0.5F, 0.5F}, {0, 0.5F, 0});
    Transform& bone = *CreateActiveGameObjectWithComponents("bone", {"Transform"})->GetTransform();
    bone.SetPositionAndRotation({0.6F, 0.5F, 0.5F}, EulerToQuaternion({0, 0.5F, 0}));
    figure.SetMesh(PPtr<Mesh>(&MakeCubeWithBone(1)));
    figure.SetBones({PPtr<Transform>(&bone)});
    figure.SetMaterial(material.GetInstanceID(), 0);
    expectMotion(figure, bone);

    // What it was before it got another mesh, or when it was last seen, is no motion.
    const auto seeMotion = [&]
    {
        RenderNextFrame();
        ShowTexture(*GetMotionTexture(), "sampler2D", "vec4(abs(texture(_MainTex, uv).xy) * 20, 0, 1)");
        int most = 0;
        for (int32_t y = 0; y < 120; y += 2)
            for (int32_t x = 0; x < 160; x += 2)
                most = std::max({most, int(window.GetPixel(x, y)[0]), int(window.GetPixel(x, y)[1])});
        return most;
    };
    figure.SetEnabled(true);
    RenderNextFrame();
    EXPECT_EQ(seeMotion(), 0);
    figure.SetMesh(PPtr<Mesh>(&MakeCubeWithBone(0.6F)));
    EXPECT_EQ(seeMotion(), 0) << "another mesh";
    m_Camera.SetCullingMask(0);
    RenderNextFrame();
    bone.SetPosition(bone.GetPosition() - Vector3f(0, 0.3F, 0));
    RenderNextFrame();
    m_Camera.SetCullingMask(~0U);
    EXPECT_EQ(seeMotion(), 0) << "seen again";
    bone.SetPosition(bone.GetPosition() + Vector3f(0, 0.3F, 0));
    EXPECT_GT(seeMotion(), 100);
}

TEST_F(ForwardRenderLoopTest, DistantShadowsAreAsSharpAsNearOnes)
{
    m_Shader = MakeShader(GameData::Shader(GameData::ReadShaderFile(LIT_SHADER)));
    GetQualitySettings().SetShadows(2);
    GetQualitySettings().SetShadowDistance(60);
    GetQualitySettings().SetShadowCascades(4);

    AddCube({0, -50.5F, 20}, {1, 1, 1, 1}, -1, 100);
    for (const float z : {-1.5F, 2.0F, 8.0F, 18.0F, 32.0F})
        AddCube({-0.3F - z / 4, 2 + z / 12, z}, {1, 0.5F, 0.4F, 1});
    AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
    RenderFrame();
    EXPECT_TRUE(window.Shows("Cascades"));
}

TEST_F(ForwardRenderLoopTest, InstancesLookAsIfDrawnAlone)
{
    m_Shader = MakeShader(GameData::Shader(GameData::ReadShaderFile(LIT_SHADER)));
    GetRenderSettings().SetAmbientSkyColor({0.15F, 0.15F, 0.2F, 1});
    GetQualitySettings().SetShadows(2);
    GetQualitySettings().SetShadowDistance(20);
    AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
    AddCube({0, -10.5F, 0}, {1, 1, 1, 1}, -1, 20); // the ground
    Material& material = AddCube({0, 1.2F, 2}, {1, 1, 1, 1}, -1, 0.3F);
    std::vector<MeshRenderer*> crowd;
    std::vector<Vector4f> colors;
    for (int i = 0; i < 100; ++i)
    {
        const float x = float(i % 10), z = float(i / 10);
        const Vector3f place(x * 0.4F - 1.8F, 0.1F * std::sin(x + z) - 0.2F, z * 0.4F - 1);
        crowd.push_back(&AddCube(place, 0.2F, material));
        // Some have the material's, some all the same.
        colors.push_back(i % 7 == 0   ? Vector4f(1, 1, 1, 1)
                         : i % 7 == 1 ? Vector4f(1, 0.1F, 0, 1)
                                      : Vector4f(x / 9, 0.5F, z / 9, 1));
        if (i % 7 == 0)
            continue;
        ShaderPropertySheet properties(kMemRenderer);
        properties.SetVector(FastPropertyName("_Color"), colors.back());
        properties.ComputeHashes();
        crowd.back()->SetPropertyBlock(&properties);
    }
    const int64_t drawsAlone = CountDraws();
    EXPECT_TRUE(window.Shows("Crowd"));
    material.SetEnableInstancingVariants(true);
    for (const GfxThreadingMode mode : {kGfxThreadingModeDirect, kGfxThreadingModeThreaded}) // then jobs help
    {
        SCOPED_TRACE(mode);
        g_GfxThreadingMode = mode;
        EXPECT_LT(CountDraws(), drawsAlone / 10);
        EXPECT_TRUE(window.Shows("Crowd"));
    }

    // Scripts need no renderers for it.
    std::vector<Matrix4x4f> places;
    for (MeshRenderer* renderer : crowd)
    {
        places.push_back(renderer->GetRendererData().worldMatrix);
        renderer->SetEnabled(false);
    }
    ShaderPropertySheet properties(kMemRenderer);
    properties.SetArray(FastPropertyName("_Color"), kShaderPropVector, colors.data(), uint32_t(colors.size()));
    RenderParams params;
    params.material = material.GetInstanceID();
    params.properties = &properties;
    AddIntermediateRenderer(
        InstancedMeshIntermediateRenderer::Create(params, m_Cube, 0, {.data = places.data()}, uint32_t(places.size())),
        0);
    EXPECT_LT(CountDraws(), drawsAlone / 10);
    EXPECT_TRUE(window.Shows("Crowd"));
    g_GfxThreadingMode = kGfxThreadingModeDirect;
}

TEST_F(ForwardRenderLoopTest, NeighboursAreDrawnTogetherWhereTheyLookAlike)
{
    constexpr uint32_t kDarkLayer = 8;
    GetRenderSettings().SetAmbientSkyColor({0.15F, 0.15F, 0.2F, 1});
    AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1})
        .Modify(Light::kTrack, [](SharedLightData& light) { light.m_CullingMask.m_Bits = ~(1U << kDarkLayer); });
    ShaderPropertySheet red(kMemRenderer);
    red.SetVector(FastPropertyName("_Color"), {1, 0, 0, 1});
    red.ComputeHashes();
    const std::function<void(MeshRenderer&)> kChanges[] = {
        [&](MeshRenderer& cube) { cube.SetPropertyBlock(&red); },
        [&](MeshRenderer& cube) { cube.SetPropertyBlockForMaterial(0, &red); },
        [](MeshRenderer& cube) { cube.GetGameObject().SetLayer(kDarkLayer); },
        [](MeshRenderer& cube) {
            cube.GetGameObject().GetTransform()->SetLocalScale({-0.2F, 0.2F, 0.2F});
        }};
    Material& material = AddCube({0, 1.2F, 2}, {1, 1, 1, 1}, -1, 0.3F);
    std::vector<MeshRenderer*> row;
    for (int i = 0; i < 18; ++i) // from near to far, as they are drawn: two alike, and one that differs
    {
        row.push_back(&AddCube({float(i) * 0.2F - 1.7F, 0, float(i) * 0.1F}, 0.2F, material));
        if (i % 3 == 2)
            kChanges[i / 3 % std::size(kChanges)](*row.back());
    }
    const int64_t draws = CountDraws();
    const Picture together = window.GetPicture();
    for (MeshRenderer* cube : row)
        cube->SetMaterial(Material::CreateMaterial(*m_Shader, 0)->GetInstanceID(), 0);
    EXPECT_LT(draws, CountDraws());
    EXPECT_TRUE(together.LooksLike(window.GetPicture()));
}

/// Of two in one place, one hides the other, and goes on doing so.
TEST_F(ForwardRenderLoopTest, MaterialsThatChangeKeepTheirPlace)
{
    GetRenderSettings().SetAmbientSkyColor({1, 1, 1, 1});
    Material* const materials[] = {&AddCube(Vector3f::kZero, {1, 0, 0, 1}, 3000),
                                   &AddCube(Vector3f::kZero, {0, 1, 0, 1}, 3000)};
    RenderFrame();
    const OffscreenDevice::Pixel seen = window.GetPixel(80, 50);
    std::vector<const SharedMaterialData*> held; // as by frames that are still drawn
    for (int i = 0; i < 8; ++i)
    {
        Material& material = *materials[i % 2];
        held.push_back(material.AcquireSharedMaterialData());
        material.SetFloat(FastPropertyName("_Unseen"), float(i));
        material.SetColor(FastPropertyName("_Color"), i % 2 ? ColorRGBAf(0, 1, 0, 1) : ColorRGBAf(1, 0, 0, 1));
        RenderFrame();
        EXPECT_EQ(window.GetPixel(80, 50), seen) << i;
    }
    for (const SharedMaterialData* data : held)
        data->Release();
}

TEST_F(ForwardRenderLoopTest, LampsOutOfViewTakeNobodysPlace)
{
    AddCube({0, -10.5F, 0}, {1, 1, 1, 1}, -1, 20); // the ground
    GetQualitySettings().SetPixelLightCount(1);
    AddLight(kLightPoint, {0, 0.5F, 0}, {0.8F, 0.8F, 0.8F, 1});
    RenderFrame();
    const OffscreenDevice::Pixel before = window.GetPixel(80, 40);
    EXPECT_GT(before[0], 50);
    AddLight(kLightPoint, {-6, 0.5F, 0}, {1, 1, 1, 1}).SetIntensity(4);
    RenderFrame();
    EXPECT_EQ(window.GetPixel(80, 40), before);
}

TEST_F(ForwardRenderLoopTest, FogHidesWhatIsFarAway)
{
    constexpr float kDepth = 10;
    m_Camera.GetGameObject().GetTransform()->SetPositionAndRotation({0, 0, -kDepth}, EulerToQuaternion({0, 0, 0}));
    m_Camera.SetOrthographicSize(4);
    Material& material =
        *Material::CreateMaterial(*MakeShader(GameData::Shader(GameData::ReadShaderFile(LIT_SHADER))), 0);
    material.SetColor(FastPropertyName("_Color"), {0.3F, 0.3F, 0.3F, 1});
    AddCube({0, 0, 5}, 10, material).GetGameObject().GetTransform()->SetRotation(EulerToQuaternion({0, 0, 0}));
    AddLight(kLightPoint, {0, 0, -4}, {1, 1, 1, 1}).SetRange(20);
    RenderSettings& settings = GetRenderSettings();
    settings.SetAmbientSkyColor(ColorRGBAf(1, 1, 1, 1));
    settings.SetFogColor(ColorRGBAf(0, 0, 0, 1));
    settings.SetFogDensity(0.05F);
    settings.SetLinearFogStart(5);
    settings.SetLinearFogEnd(15);
    const auto look = [&](int32_t mode)
    {
        settings.SetUseFog(mode != kFogDisabled);
        settings.SetFogMode(mode);
        RenderFrame();
        return float(window.GetPixel(80, 60)[0]);
    };
    for (const bool isOrthographic : {false, true})
    {
        m_Camera.SetOrthographic(isOrthographic);
        const float clear = look(kFogDisabled);
        EXPECT_GT(clear, 90) << "there is a lamp, too";
        EXPECT_NEAR(look(kFogLinear), clear * 0.5F, 3) << isOrthographic;
        EXPECT_NEAR(look(kFogExp), clear * std::exp(-0.05F * kDepth), 3) << isOrthographic;
        EXPECT_NEAR(look(kFogExp2), clear * std::exp(-0.0025F * kDepth * kDepth), 3) << isOrthographic;
    }
}

TEST_F(ForwardRenderLoopTest, FurtherMaterialsLieOverTheOthers)
{
    GetRenderSettings().SetAmbientSkyColor(ColorRGBAf(1, 1, 1, 1));
    Material& red = AddCube({0, 0, 0}, {1, 0, 0, 1});
    Material& green = AddCube({40, 0, 0}, {0, 1, 0, 1});
    for (const bool isRedAbove : {false, true}) // in memory, one of them comes first
    {
        MeshRenderer& renderer = AddCube({0, 0, 0}, 1.5F, isRedAbove ? green : red);
        renderer.SetMaterialCount(2);
        renderer.SetMaterial((isRedAbove ? red : green).GetInstanceID(), 1);
        for (Shader* const replacement : {static_cast<Shader*>(nullptr), m_Shader})
        {
            m_Camera.SetReplacementShader(replacement, "");
            RenderFrame();
            const OffscreenDevice::Pixel pixel = window.GetPixel(80, 60);
            EXPECT_EQ(pixel[0] > pixel[1], isRedAbove) << (replacement ? "with a replacement" : "");
        }
        renderer.SetEnabled(false);
    }
}

TEST_F(ForwardRenderLoopTest, UnlitThingsReceiveNoShadows)
{
    m_Shader = MakeShader(GameData::Shader(GameData::ReadShaderFile(LIT_SHADER)));
    GetQualitySettings().SetShadows(2);
    GetQualitySettings().SetShadowDistance(40);
    AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
    AddCube({0, 1, 1}, 1, *Material::CreateMaterial(*m_Shader, 0)).SetReceivesShadows(false);
    Material& unlit = *Material::CreateMaterial(AddEngineShader("SpritesDefault"), 0);
    unlit.SetCustomRenderQueue(2000);
    MeshRenderer& ground = AddCube({0, -10.5F, 0}, 20, unlit);
    const int64_t draws = CountDraws();
    ground.SetReceivesShadows(false);
    EXPECT_EQ(CountDraws(), draws);
}

TEST_F(ForwardRenderLoopTest, MaterialsSwitchTheirShadowsOff)
{
    m_Shader = MakeShader(GameData::Shader(GameData::ReadShaderFile(LIT_SHADER)));
    GetQualitySettings().SetShadows(2);
    GetQualitySettings().SetShadowDistance(20);
    AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
    AddCube({0, -10.5F, 0}, {1, 1, 1, 1}, -1, 20); // the ground
    Material& material = *Material::CreateMaterial(*m_Shader, 0);
    MeshRenderer& cube = AddCube({0, 1.5F, 0}, 1, material);
    const auto sumLight = [&]
    {
        RenderFrame();
        int sum = 0;
        for (int i = 0; i < 160 * 120; ++i)
            sum += window.GetPixel(i % 160, i / 160)[0];
        return sum;
    };
    const int withShadow = sumLight();
    cube.SetShadowCastingMode(kShadowCastingOff);
    const int withoutShadow = sumLight();
    EXPECT_GT(withoutShadow, withShadow);
    cube.SetShadowCastingMode(kShadowCastingOn);
    material.SetShaderPassEnabled(kShaderTagShadowCaster, false);
    EXPECT_EQ(sumLight(), withoutShadow);
}

TEST_F(ForwardRenderLoopTest, EveryPathShowsTheSameLamps)
{
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    GameData::ShaderDescription lit = GameData::ReadShaderFile(LIT_SHADER);
    Shader* const whole = MakeShader(GameData::Shader(lit));
    std::erase_if(lit.passes,
                  [](const GameData::ShaderPass& pass) { return pass.tags.at("LIGHTMODE") == "ShadowCaster"; });
    Material& material = *Material::CreateMaterial(*whole, 0);
    AddCube({0, 0, 0}, 1, material);
    AddLight(kLightPoint, {0, 1.5F, -2}, {1, 1, 1, 1}).SetRange(4);
    const auto expectSameLight = [&](const char* drawn)
    {
        int light[2];
        for (const bool isDeferred : {false, true})
        {
            m_Camera.SetRenderingPath(isDeferred ? kRenderPathDeferred : kRenderPathForward);
            RenderFrame();
            light[isDeferred] = window.GetPixel(80, 60)[0];
        }
        EXPECT_GT(light[false], 0) << drawn;
        EXPECT_NEAR(light[true], light[false], 2) << drawn;
    };
    expectSameLight("as usual");
    material.SetShader(MakeShader(GameData::Shader(lit)));
    expectSameLight("without a pass for shadows");
    m_Camera.SetReplacementShader(whole, "");
    expectSameLight("by a replacement shader");
}

TEST_F(ForwardRenderLoopTest, DestroyedTexturesLeaveTheDefault)
{
    Material& material =
        *Material::CreateMaterial(*MakeShader(GameData::Shader(GameData::ReadShaderFile(LIT_SHADER))), 0);
    MeshRenderer& cube = AddCube({0, 0, 0}, 1, material);
    AddLight(kLightPoint, {0, 1.5F, -2}, {1, 1, 1, 1}).SetRange(4);
    const auto getPixel = [&]
    {
        RenderFrame();
        return window.GetPixel(80, 60);
    };
    const auto makeTexture = [](const char* pixel)
    {
        auto& texture = *MakeObject<Texture2D>();
        ReadStored(texture, GameData::Texture2D({.width = 1, .height = 1, .pixels = {pixel, 4}}));
        texture.AwakeFromLoadThreaded();
        texture.AwakeFromLoad(kAwakeFromFile);
        return &texture;
    };
    const OffscreenDevice::Pixel white = getPixel();
    const FastPropertyName name("_MainTex");
    ShaderPropertySheet block(kMemTempAlloc);
    const struct
    {
        const char* owner;
        std::function<void(const Texture2D*)> show;
    } cases[] = {
        {"the material", [&](const Texture2D* texture) { material.SetTexture(name, texture); }},
        {"the renderer", [&](const Texture2D*) { cube.SetPropertyBlock(&block); }},
        {"the renderer, for one material", [&](const Texture2D*) { cube.SetPropertyBlockForMaterial(0, &block); }}};
    for (const auto& [owner, show] : cases)
    {
        SCOPED_TRACE(owner);
        Texture2D* const red = makeTexture("\xFF\0\0\xFF");
        block.SetTexture(name, red);
        block.ComputeHashes();
        show(red);
        EXPECT_NE(getPixel(), white);
        DestroyObjectHighLevel(red);
        makeTexture("\0\xFF\0\xFF"); // takes its place
        EXPECT_EQ(getPixel(), white);
        show(nullptr); // a script may still have the block, and give it again
        EXPECT_EQ(getPixel(), white);
    }
}

TEST_F(ForwardRenderLoopTest, DeferredCamerasKnowNormalsOfAllThings)
{
    // Instead of normals, who has drawn them: the G-buffer red, the others green.
    const std::string flat = R"(
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
void main() { gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1)); }
#pragma fragment
uniform sampler2D _CameraDepthNormalsTexture;
out vec4 color;
void main() { color = )";
    const auto make = [&](const std::string& head, const std::string& color)
    { return &AddShader(GameData::ReadShaderSource(head + flat + color + "; }\n")); };
    make("#pragma shader Hidden/Internal-CombineDepthNormals\n#pragma pass\n#pragma state zTest 8 zWrite 0 culling 0",
         "vec4(1, 0, 0, 1)");
    GetGraphicsSettings().m_DepthNormals.m_Shader =
        make("#pragma shader Normals\n#pragma tag RENDERTYPE Opaque\n#pragma pass", "vec4(0, 1, 0, 1)");
    Shader* const onlooker =
        make("#pragma shader Shown\n#pragma tag QUEUE Transparent\n#pragma pass\n#pragma state zTest 8",
             "texelFetch(_CameraDepthNormalsTexture, ivec2(gl_FragCoord.xy), 0)");
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    m_Camera.SetRenderingPath(kRenderPathDeferred);
    m_Camera.SetDepthTextureMode(kDepthTextureDepthNormals);

    GameData::ShaderDescription lit = GameData::ReadShaderFile(LIT_SHADER);
    AddCube({0.2F, 0.2F, -1}, 0.5F, *Material::CreateMaterial(*MakeShader(GameData::Shader(lit)), 0)); // in front
    std::erase_if(lit.passes, [](const GameData::ShaderPass& pass) { return pass.tags.at("LIGHTMODE") == "Deferred"; });
    AddCube({0.5F, 0, 0}, 0.8F, *Material::CreateMaterial(*MakeShader(GameData::Shader(lit)), 0));
    AddCube({0, 0, 8}, 20, *Material::CreateMaterial(*onlooker, 0));
    RenderFrame();
    EXPECT_TRUE(window.Shows("NormalsOfAll"));
}
} // namespace
