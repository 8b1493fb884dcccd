#include "GameData/ShaderSource.h"
#include "GameData/Texture.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshIntermediateRenderers.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"
#include "Runtime/Transform/Transform.h"
#include "TestFolders.h"
#include "Tests/Support/CubeScene.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/ShowTexture.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>

namespace
{
/// Diffuse light: the main light and what comes from everywhere, then every further light. What lies behind shines
/// through.
GameData::StoredObject MakeGlassShader()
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

struct ForwardRenderLoopTest : testing::Test, CubeScene
{
    /// Gives its material something that no other has: then passes are applied for it alone.
    static void KeepApart(const MeshRenderer& cube)
    {
        Material& material = *cube.FindMaterial(0);
        material.SetFloat(FastPropertyName(core::Format("_Only%d", material.GetInstanceID()).c_str()), 1);
    }
};

TEST_F(ForwardRenderLoopTest, LightsAddToEachOther)
{
    m_Shader = &AddShader(MakeGlassShader());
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

TEST_F(ForwardRenderLoopTest, SurroundingsLookTheSameInLinearColors)
{
    float size = 1; // of what hides the last one
    for (const auto& [space, expected] : {std::pair(kGammaColorSpace, 128), std::pair(kLinearColorSpace, 55)})
    {
        GetPlayerSettings().m_ActiveColorSpace = space;
        GetRenderSettings().SetAmbientSkyColor(ColorRGBAf(0.5F, 0.5F, 0.5F, 1));
        for (const bool isGround : {false, true})
        {
            m_Shader = &AddShaderFile(isGround ? "Resources/Shaders/TerrainBase.shader" : "Samples/Shaders/Lit.shader");
            AddCube({0, 0, 0}, {1, 1, 1, 1}, -1, size += 0.2F);
            RenderFrame();
            EXPECT_NEAR(window.GetPixel(80, 60)[0], expected, 2) << isGround;
        }
    }
}

/// Small cubes of one material, in many colours.
struct CrowdTest : ForwardRenderLoopTest
{
    CrowdTest()
    {
        GetRenderSettings().SetAmbientSkyColor({0.15F, 0.15F, 0.2F, 1});
        GetQualitySettings().SetShadows(2);
        GetQualitySettings().SetShadowDistance(20);
        AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
        AddGround();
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
    }

    void SetRenderersEnabled(bool areEnabled)
    {
        for (MeshRenderer* renderer : crowd)
            renderer->SetEnabled(areEnabled);
    }

    /// As scripts do, who need no renderers for it. Those here tell where they were last drawn.
    void AddInstances()
    {
        std::vector<Matrix4x4f> places;
        for (const MeshRenderer* renderer : crowd)
            places.push_back(renderer->GetRendererData().worldMatrix);
        ShaderPropertySheet properties(kMemRenderer);
        properties.SetArray(FastPropertyName("_Color"), kShaderPropVector, colors.data(), uint32_t(colors.size()));
        RenderParams params;
        params.material = material.GetInstanceID();
        params.properties = &properties;
        AddIntermediateRenderer(InstancedMeshIntermediateRenderer::Create(params, m_Cube, 0, {.data = places.data()},
                                                                          uint32_t(places.size())),
                                0);
    }

    Material& material = AddCube({0, 1.2F, 2}, {1, 1, 1, 1}, -1, 0.3F);
    std::vector<MeshRenderer*> crowd;
    std::vector<Vector4f> colors;
};

TEST_F(CrowdTest, InstancesLookAsIfDrawnAlone)
{
    const int64_t drawsAlone = CountDraws();
    EXPECT_TRUE(window.Shows("Crowd"));
    material.SetEnableInstancingVariants(true);
    for (const GfxThreadingMode mode : {kGfxThreadingModeDirect, kGfxThreadingModeThreaded}) // then jobs help
    {
        SCOPED_TRACE(mode);
        g_GfxThreadingMode = mode;
        EXPECT_LT(CountDraws(), drawsAlone / 5);
        EXPECT_TRUE(window.Shows("Crowd"));
    }
    for (size_t i = 0; i < crowd.size(); ++i) // the same colours, by materials
    {
        Material& own = *Material::CreateMaterial(*m_Shader, 0);
        own.SetVector(FastPropertyName("_Color"), colors[i]);
        own.SetEnableInstancingVariants(true);
        crowd[i]->SetPropertyBlock(nullptr);
        crowd[i]->SetMaterial(own.GetInstanceID(), 0);
    }
    EXPECT_LT(CountDraws(), drawsAlone / 5);
    EXPECT_TRUE(window.Shows("Crowd"));
    SetRenderersEnabled(false);
    AddInstances();
    EXPECT_LT(CountDraws(), drawsAlone / 5);
    EXPECT_TRUE(window.Shows("Crowd"));
    g_GfxThreadingMode = kGfxThreadingModeDirect;
}

TEST_F(CrowdTest, LampsShineOnManyAtOnce)
{
    material.SetEnableInstancingVariants(true);
    GetQualitySettings().SetPixelLightCount(4);
    for (const float x : {-1.5F, 0.0F, 1.5F}) // cubes have another one next to them than their neighbours
        AddLight(kLightPoint, {x, 0.5F, 0}, {0.5F, 0.5F - 0.3F * x, 0.1F, 1});
    const int64_t draws = CountDraws();
    const Picture together = window.GetPicture();
    for (MeshRenderer* cube : crowd)
    {
        cube->SetMaterial(Material::CreateMaterial(*m_Shader, 0)->GetInstanceID(), 0);
        KeepApart(*cube);
    }
    EXPECT_LT(draws, CountDraws() / 10);
    EXPECT_TRUE(together.LooksLike(window.GetPicture()));
}

TEST_F(CrowdTest, LampsAndDeferredCamerasSeeInstancesOfScripts)
{
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    AddLight(kLightPoint, {-0.5F, 1, 0}, {0.9F, 0.4F, 0, 1});
    material.SetEnableInstancingVariants(true);
    for (const RenderingPath path : {kRenderPathForward, kRenderPathDeferred})
    {
        m_Camera.SetRenderingPath(path);
        SetRenderersEnabled(true);
        RenderFrame();
        const Picture alone = window.GetPicture();
        SetRenderersEnabled(false);
        AddInstances();
        RenderFrame();
        EXPECT_TRUE(alone.LooksLike(window.GetPicture())) << path;
    }
}

TEST_F(CrowdTest, EffectsKnowHowScriptedCrowdsAreTurned)
{
    GetGraphicsSettings().m_DepthNormals.m_Shader = &AddEngineShader("DepthNormals");
    m_Camera.SetDepthTextureMode(kDepthTextureDepthNormals);
    material.SetEnableInstancingVariants(true);
    const auto getNormals = [this]
    {
        RenderFrame();
        const FastPropertyName name("_CameraDepthNormalsTexture");
        ShowTexture(*GetGlobalShaderProperties().sheet.GetTexture(name), "sampler2D", "texture(_MainTex, uv)");
        return window.GetPicture();
    };
    const Picture alone = getNormals();
    SetRenderersEnabled(false);
    AddInstances();
    EXPECT_TRUE(alone.LooksLike(getNormals()));
}

TEST_F(ForwardRenderLoopTest, NeighboursAreDrawnTogetherWhereTheyLookAlike)
{
    m_Shader = &AddShader(MakeGlassShader());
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
            cube.GetTransform().SetLocalScale({-0.2F, 0.2F, 0.2F});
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
    {
        cube->SetMaterial(Material::CreateMaterial(*m_Shader, 0)->GetInstanceID(), 0);
        KeepApart(*cube);
    }
    EXPECT_LT(draws, CountDraws());
    EXPECT_TRUE(together.LooksLike(window.GetPicture()));
}

/// Whatever materials and renderers have of their own, it ends with them.
TEST_F(ForwardRenderLoopTest, NeighboursKeepWhatIsTheirOwn)
{
    constexpr int kCubes = 40;
    GetRenderSettings().SetAmbientSkyColor({0.15F, 0.15F, 0.2F, 1});
    GetQualitySettings().SetShadows(2);
    GetQualitySettings().SetShadowDistance(20);
    AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
    AddLight(kLightPoint, {0, 1, 0}, {0.9F, 0.4F, 0, 1});
    AddGround();
    Texture* const picture = &MakeTexture({.width = 2, .height = 1, .pixels = "\xFF\x80\x20\xFF\x20\x80\xFF\xFF"});
    std::mt19937 random(1);
    const auto pick = [&](uint32_t count) { return random() % count; };
    const auto pickColor = [&] { return Vector4f(float(pick(2)), float(pick(3)) / 2, 0.5F, 1); };
    std::vector<MeshRenderer*> crowd;
    for (int i = 0; i < kCubes; ++i)
        crowd.push_back(&AddCube({float(i % 8) * 0.4F - 1.4F, -0.3F, float(i / 8) * 0.5F - 1}, 0.25F,
                                 *Material::CreateMaterial(*m_Shader, 0)));
    int64_t drawsTogether = 0, drawsApart = 0;
    for (int round = 0; round < 20; ++round)
    {
        SCOPED_TRACE(round);
        for (MeshRenderer* cube : crowd)
        {
            Material& material = *Material::CreateMaterial(*m_Shader, 0);
            cube->SetMaterial(material.GetInstanceID(), 0);
            material.SetVector(FastPropertyName("_Color"), pickColor());
            material.SetTexture(FastPropertyName("_MainTex"), pick(3) ? nullptr : picture);
            material.SetTextureOffset(FastPropertyName("_MainTex"), {pick(2) * 0.5F, 0});
            material.SetFloat(FastPropertyName("_Cull"), pick(4) ? 2 : 1);
            material.SetEnableInstancingVariants(round % 4 > 1 && (round % 2 || pick(2)));
            ShaderPropertySheet properties(kMemRenderer);
            if (pick(3) == 0)
                properties.SetVector(FastPropertyName("_Color"), pickColor());
            if (pick(5) == 0)
                properties.SetVector(FastPropertyName("_EmissionColor"), pickColor());
            if (pick(5) == 0)
                properties.SetTexture(FastPropertyName("_MainTex"), pick(2) ? nullptr : picture);
            properties.ComputeHashes();
            cube->SetPropertyBlock(&properties);
        }
        drawsTogether += CountDraws();
        const Picture together = window.GetPicture();
        for (MeshRenderer* cube : crowd)
            KeepApart(*cube);
        drawsApart += CountDraws();
        EXPECT_TRUE(together.LooksLike(window.GetPicture()));
    }
    EXPECT_LT(drawsTogether, drawsApart);
}

TEST_F(ForwardRenderLoopTest, LampsDontShineThroughPanesInOnePlace)
{
    m_Shader = &AddShader(MakeGlassShader());
    AddLight(kLightPoint, {0, 1, -2}, {1, 1, 1, 1});
    AddCube(Vector3f::kZero, {0, 0, 1, 1}, 3000);
    RenderFrame();
    const OffscreenDevice::Pixel alone = window.GetPixel(80, 50);
    EXPECT_GT(alone[2], 30);
    AddCube(Vector3f::kZero, {1, 0, 0, 1}, 3000);
    RenderFrame();
    EXPECT_EQ(window.GetPixel(80, 50), (OffscreenDevice::Pixel{alone[2], 0, 0, 255}));
}

/// Of two in one place, one hides the other, and goes on doing so.
TEST_F(ForwardRenderLoopTest, MaterialsThatChangeKeepTheirPlace)
{
    m_Shader = &AddShader(MakeGlassShader());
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
    m_Shader = &AddShader(MakeGlassShader());
    AddGround();
    GetQualitySettings().SetPixelLightCount(1);
    AddLight(kLightPoint, {0, 0.5F, 0}, {0.8F, 0.8F, 0.8F, 1});
    RenderFrame();
    const OffscreenDevice::Pixel before = window.GetPixel(80, 40);
    EXPECT_GT(before[0], 50);
    AddLight(kLightPoint, {-6, 0.5F, 0}, {1, 1, 1, 1}).SetIntensity(4);
    RenderFrame();
    EXPECT_EQ(window.GetPixel(80, 40), before);
}

/// Those that get no pass of their own shine all the same, and none jumps when another one takes its place.
TEST_F(ForwardRenderLoopTest, MoreLampsShineThanHavePasses)
{
    AddGround();
    AddLight(kLightPoint, {-0.6F, 0.6F, 0}, {1, 0, 0, 1});
    AddLight(kLightPoint, {0, 0.6F, 0}, {0, 1, 0, 1});
    AddLight(kLightSpot, {-0.5F, 0.9F, -0.9F}, {0, 0, 1, 1}).SetSpotAngle(90);
    const auto look = [&](int32_t passes)
    {
        GetQualitySettings().SetPixelLightCount(passes);
        RenderFrame();
        return window.GetPixel(80, 40);
    };
    const OffscreenDevice::Pixel all = look(3);
    for (const int32_t passes : {0, 1, 2})
        for (const OffscreenDevice::Pixel some = look(passes); const int channel : {0, 1, 2})
            EXPECT_NEAR(some[size_t(channel)], all[size_t(channel)], 4) << passes << " passes, channel " << channel;
    EXPECT_GT(std::min({all[0], all[1], all[2]}), 10);
}

TEST_F(ForwardRenderLoopTest, FogHidesWhatIsFarAway)
{
    constexpr float kDepth = 10;
    m_Camera.GetTransform().SetPositionAndRotation({0, 0, -kDepth}, EulerToQuaternion({0, 0, 0}));
    m_Camera.SetOrthographicSize(4);
    Material& material = *Material::CreateMaterial(*m_Shader, 0);
    material.SetColor(FastPropertyName("_Color"), {0.3F, 0.3F, 0.3F, 1});
    AddCube({0, 0, 5}, 10, material).GetTransform().SetRotation(EulerToQuaternion({0, 0, 0}));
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
    material.SetShader(&AddEngineShader("UnlitColor"));
    const float clear = look(kFogDisabled);
    EXPECT_GT(clear, 50);
    EXPECT_NEAR(look(kFogLinear), clear * 0.5F, 3) << "whatever shines on it";
}

TEST_F(ForwardRenderLoopTest, GlassIsSortedForTheViewOfAScript)
{
    m_Shader = &AddShader(MakeGlassShader());
    GetRenderSettings().SetAmbientSkyColor(ColorRGBAf(1, 1, 1, 1));
    AddCube({0, 0, 0}, {1, 0, 0, 0.5F}, 3000);
    AddCube({0, 0, 2}, {0, 1, 0, 0.5F}, 3000);
    RenderFrame();
    const OffscreenDevice::Pixel pixel = window.GetPixel(80, 60);
    EXPECT_GT(pixel[0], pixel[1]);
    m_Camera.SetWorldToCameraMatrix(Matrix4x4f(m_Camera.GetWorldToCameraMatrix()));
    m_Camera.GetTransform().SetPosition({0, 0, 100}); // the view stays where it is
    RenderFrame();
    EXPECT_EQ(window.GetPixel(80, 60), pixel);
}

TEST_F(ForwardRenderLoopTest, FurtherMaterialsLieOverTheOthers)
{
    m_Shader = &AddShader(MakeGlassShader());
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

TEST_F(ForwardRenderLoopTest, ReplacementShadersThatTheCardCannotRunDrawNothing)
{
    m_Shader = &AddShader(MakeGlassShader());
    AddCube({0, 0, 0}, {1, 0, 0, 1});
    m_Camera.SetReplacementShader(CreateEngineObject<Shader>(), "");
    RenderFrame();
    EXPECT_EQ(window.GetPixel(80, 60)[0], window.GetPixel(0, 0)[0]);
}

TEST_F(ForwardRenderLoopTest, EveryPathShowsTheSameLamps)
{
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    GameData::ShaderDescription lit = GameData::ReadShaderFile(TEST_SOURCE_FOLDER "/Samples/Shaders/Lit.shader");
    Shader* const whole = &AddShader(lit);
    std::erase_if(lit.passes,
                  [](const GameData::ShaderPass& pass) { return pass.tags.at("LIGHTMODE") == "ShadowCaster"; });
    Material& material = *Material::CreateMaterial(*whole, 0);
    AddCube({0, 0, 0}, 1, material);
    AddLight(kLightPoint, {0, 1.5F, -2}, {1, 1, 1, 1}).SetRange(4);
    RenderTexture* target = nullptr;
    const auto expectSameLight = [&](const char* drawn)
    {
        int light[2];
        for (const bool isDeferred : {false, true})
        {
            m_Camera.SetRenderingPath(isDeferred ? kRenderPathDeferred : kRenderPathForward);
            RenderFrame();
            if (target)
            {
                window.Activate();
                ShowTexture(*target);
            }
            light[isDeferred] = window.GetPixel(80, 60)[0];
        }
        EXPECT_GT(light[false], 0) << drawn;
        EXPECT_NEAR(light[true], light[false], 2) << drawn;
    };
    expectSameLight("as usual");
    material.SetShader(&AddShader(lit));
    expectSameLight("without a pass for shadows");
    m_Camera.SetReplacementShader(whole, "");
    expectSameLight("by a replacement shader");
    m_Camera.SetReplacementShader(nullptr, "");
    Matrix4x4f projection;
    projection.SetOrtho(-2, 2, -1.5F, 1.5F, m_Camera.m_NearClip, m_Camera.m_FarClip);
    m_Camera.SetProjectionMatrix(projection);
    expectSameLight("straight ahead, as only the script's projection tells");
    m_Camera.ResetProjectionMatrix();
    material.SetShader(whole);
    target = CreateEngineObject<RenderTexture>();
    target->SetWidth(160);
    target->SetHeight(120);
    target->SetColorFormat(kFormatRGBA16_SFloat);
    target->SetDepthStencilFormat(kFormatD24_UNorm_S8_UInt);
    m_Camera.SetTargetTexture(target);
    m_Camera.SetHDR(false);
    expectSameLight("into a texture that could hold more than white");
}

TEST_F(ForwardRenderLoopTest, DestroyedTexturesLeaveTheDefault)
{
    Material& material = *Material::CreateMaterial(*m_Shader, 0);
    MeshRenderer& cube = AddCube({0, 0, 0}, 1, material);
    AddLight(kLightPoint, {0, 1.5F, -2}, {1, 1, 1, 1}).SetRange(4);
    const auto getPixel = [&]
    {
        RenderFrame();
        return window.GetPixel(80, 60);
    };
    const auto makeTexture = [](const char* pixel) {
        return &MakeTexture({.width = 1, .height = 1, .pixels = {pixel, 4}});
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
    AddEngineShader("CombineDepthNormals");
    GetGraphicsSettings().m_DepthNormals.m_Shader = &AddEngineShader("DepthNormals");
    Shader& onlooker = AddShader(GameData::ReadShaderSource(R"(#pragma shader Shown
#pragma tag QUEUE Transparent
#pragma pass
#pragma state zTest Always
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
void main() { gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1)); }
#pragma fragment
uniform sampler2D _CameraDepthNormalsTexture;
out vec4 color;
void main() { color = vec4(texelFetch(_CameraDepthNormalsTexture, ivec2(gl_FragCoord.xy), 0).rgb, 1); }
)"));
    GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
    m_Camera.SetRenderingPath(kRenderPathDeferred);
    m_Camera.SetDepthTextureMode(kDepthTextureDepthNormals);

    GameData::ShaderDescription lit = GameData::ReadShaderFile(TEST_SOURCE_FOLDER "/Samples/Shaders/Lit.shader");
    AddCube({0.2F, 0.2F, -1}, 0.5F, *Material::CreateMaterial(AddShader(lit), 0)); // in front
    std::erase_if(lit.passes, [](const GameData::ShaderPass& pass) { return pass.tags.at("LIGHTMODE") == "Deferred"; });
    lit.tags["RENDERTYPE"] = "Cutout";
    AddCube({0.5F, 0, 0}, 0.8F, *Material::CreateMaterial(AddShader(lit), 0));
    AddCube({0, 0, 8}, 20, *Material::CreateMaterial(onlooker, 0));
    RenderFrame();
    EXPECT_TRUE(window.Shows("NormalsOfAll"));
}
} // namespace
