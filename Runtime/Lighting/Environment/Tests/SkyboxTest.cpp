/*
 * Draws and captures two small skies, and compares the results with named pictures or with one
 * another. MakeSky gives a shader with one pass that takes its colours from the direction, MakeBox
 * one with six passes, a colour for each side; MakeMaterial loads either and wraps it in a
 * material. One test draws them through a camera into the offscreen device, the others turn them
 * into ambient probes. The fixture sets up the shared textures, buffers, managers and vertex
 * formats first, and takes them down after the objects.
 */
#include "Runtime/Lighting/Environment/Skybox.h"
#include "GameData/Shader.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Cubemap.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/StaticVertexFormat.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Environment/SkyboxCapture.h"
#include "Runtime/Lighting/Environment/SkyboxGeometry.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/OffscreenDevice.h"
#include "Tests/Support/StoredObjects.h"

namespace
{
// Both skies share this vertex stage. It hands the mesh's texture coordinates on unchanged, all
// three of them, since MakeSky reads them as a direction.
const std::string kVertexShader = R"(#ifdef VERTEX
#version 150
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
in vec3 in_TEXCOORD0;
out vec3 texCoord;
void main()
{
    gl_Position = quarn_MatrixVP * quarn_ObjectToWorld * vec4(in_POSITION0, 1);
    texCoord = in_TEXCOORD0;
}
#endif
)";

/// Blue above, brown below, and a sun.
GameData::StoredObject MakeSky()
{
    // Halfway up, at y = 0.5, the colour is the mean of horizon and zenith, (0.5, 0.65, 0.95). The
    // sun replaces it where the direction is within about 8 degrees of the light's, as cos 8.1° is
    // 0.99.
    const std::string code = kVertexShader + R"(#ifdef FRAGMENT
#version 150
uniform vec4 _WorldSpaceLightPos0, _LightColor0;
in vec3 texCoord;
out vec4 color;
void main()
{
    vec3 direction = normalize(texCoord);
    color.rgb = direction.y > 0 ? mix(vec3(0.8, 0.9, 1), vec3(0.2, 0.4, 0.9), direction.y) : vec3(0.4, 0.3, 0.2);
    if (dot(direction, _WorldSpaceLightPos0.xyz) > 0.99)
        color.rgb = _LightColor0.rgb;
    color.a = 1;
}
#endif
)";
    return GameData::Shader({.name = "Sky", .passes = {{.state = {{"zWrite", {0}}}, .variants = {{{}, code}}}}});
}

/// Each side has a colour, and is brighter to its right and upwards.
GameData::StoredObject MakeBox()
{
    // The order is that of the passes: front, back, right, left, up, down. Opposite sides have
    // complementary colours, so each channel is lit on exactly one side of a pair, which the probe
    // test relies on. The brightness goes from 0.5 at (0, 0) to 1 at (1, 1).
    std::vector<GameData::ShaderPass> passes;
    for (const char* color : {"1, 0, 0", "0, 1, 1", "0, 1, 0", "1, 0, 1", "0, 0, 1", "1, 1, 0"})
        passes.push_back({.state = {{"zWrite", {0}}, {"culling", {0}}},
                          .variants = {{{},
                                        kVertexShader + R"(#ifdef FRAGMENT
#version 150
in vec3 texCoord;
out vec4 color;
void main() { color = vec4(vec3()" + color +
                                            R"() * (0.5 + 0.25 * (texCoord.x + texCoord.y)), 1); }
#endif
)"}}});
    return GameData::Shader({.name = "Box", .passes = passes});
}

struct SkyboxTest : testing::Test, JobThreads, GameObjectSystem
{
    SkyboxTest()
    {
        // The offscreen device is a member, so it exists before this body runs and until after the
        // destructor's.
        InitializeBuiltinTextures();
        RenderBufferManager::Initialize();
        SetManagerPtrInContext(kGraphicsSettings, MakeObject<GraphicsSettings>());
        auto* const quality = MakeObject<QualitySettings>();
        quality->Reset();
        SetManagerPtrInContext(kQualitySettings, quality);
        auto* const settings = MakeObject<RenderSettings>();
        settings->Reset();
        SetManagerPtrInContext(kRenderSettings, settings);
        TypeRegistry::CallPostInitializeClass();
        ResolveStaticVertexFormats();
    }
    ~SkyboxTest() override
    {
        // Objects go first, while the meshes, formats and textures that they may use are still
        // there.
        DestroyAllObjects();
        ReleaseSkyboxMeshes();
        ClearStaticVertexFormats();
        Shader::ReleaseErrorRuntimeShader();
        ResetBuiltinTextures();
        RenderBufferManager::Shutdown();
    }

    static Material* MakeMaterial(const GameData::StoredObject& stored)
    {
        Shader& shader = *MakeObject<Shader>();
        // The shader must have gone through both steps of loading before a material is made from
        // it.
        ReadStored(shader, stored);
        shader.AwakeFromLoadThreaded();
        shader.AwakeFromLoad(kAwakeFromFile);
        return Material::CreateMaterial(shader, 0);
    }

    OffscreenDevice offscreen{160, 120};
};
} // namespace

TEST_F(SkyboxTest, LiesBehindEverythingThatACameraSees)
{
    Light& sun = *CreateActiveGameObjectWithComponents("sun", {"Transform", "Light"})->GetComponent<Light>();
    sun.SetType(kLightDirectional);
    sun.SetColor({1, 0.9F, 0.5F, 1});
    sun.GetTransform().SetRotation(EulerToQuaternion({0.4F, 3.4F, 0}));
    sun.EnsureTransformUpToDate();

    GameObject& object = *CreateActiveGameObjectWithComponents("camera", {"Transform", "Camera", "Skybox"});
    object.GetTransform()->SetPositionAndRotation({100, 50, -40}, EulerToQuaternion({-0.2F, 0, 0}));
    object.GetComponent<Skybox>()->SetMaterial(MakeMaterial(MakeSky()));
    Camera& camera = *object.GetComponent<Camera>();
    // Only the sky is drawn, not a whole frame, so the matrices are set here from the camera.
    // Black remains wherever the sky leaves a gap, and the picture would differ.
    const auto draw = [&]
    {
        offscreen.device.Clear(kGfxClearAll, ColorRGBAf::kBlack, 1, 0);
        offscreen.device.SetProjectionMatrix(camera.GetProjectionMatrix());
        offscreen.device.SetViewMatrix(camera.GetWorldToCameraMatrix());
        camera.RenderSkybox();
    };
    draw();
    EXPECT_TRUE(offscreen.Shows("Sky"));
    // An oblique projection tilts the clip planes. The sky must neither be cut by them nor look
    // any different, hence the same picture.
    camera.SetProjectionMatrix(camera.CalculateObliqueMatrix({0, 0.95F, -0.3F, -1})); // as mirrors have it
    draw();
    EXPECT_TRUE(offscreen.Shows("Sky"));
    // Sets the current view as a fixed matrix. The sky has to follow this matrix and not the
    // transform, which is then moved far away.
    camera.SetWorldToCameraMatrix(Matrix4x4f(camera.GetWorldToCameraMatrix()));
    object.GetTransform()->SetPosition({50000, 0, 0}); // the view stays where it is
    draw();
    EXPECT_TRUE(offscreen.Shows("Sky"));
    camera.ResetWorldToCameraMatrix();
    camera.ResetProjectionMatrix();

    // With the component disabled, the camera falls back to the material of the render settings,
    // here the one with six passes.
    object.GetComponent<Skybox>()->SetEnabled(false);
    GetRenderSettings().SetSkyboxMaterial(MakeMaterial(MakeBox()));
    object.GetTransform()->SetRotation(EulerToQuaternion({-0.4F, 0.6F, 0}));
    draw();
    EXPECT_TRUE(offscreen.Shows("SkyOfSixSides"));
}

TEST_F(SkyboxTest, LightsAgainWhenItComesBack)
{
    RenderSettings& settings = GetRenderSettings();
    Material* const sky = MakeMaterial(MakeSky());
    const auto getLight = [&](Material* material)
    {
        settings.SetSkyboxMaterial(material);
        settings.UpdateAmbientProbeFromSkybox();
        // Copies the coefficients, since the next call changes the probe that they come from.
        return std::to_array(settings.GetFinalAmbientProbe().sh);
    };
    const auto light = getLight(sky);
    // Taking the sky away must change the light, and the same material must then bring back
    // exactly the same numbers. A probe left over from the time without a sky would fail here.
    EXPECT_NE(getLight(nullptr), light);
    EXPECT_EQ(getLight(sky), light);
}

TEST_F(SkyboxTest, LightsFromWhereItIsBright)
{
    const Vector3f directions[] = {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};
    Material* const box = MakeMaterial(MakeBox());
    SphericalHarmonicsL2 probe;
    ASSERT_TRUE(ComputeSkyboxAmbientProbe(box, probe));
    Vector4f seen[6];
    probe.Evaluate(directions, 6, seen);
    // Right green, left magenta, above blue, below yellow, in front red, behind cyan.
    constexpr int kChannels[6][3] = {{0, 1, 0}, {1, 0, 1}, {0, 0, 1}, {1, 1, 0}, {1, 0, 0}, {0, 1, 1}};
    for (int i = 0; i < 6; ++i)
        for (int channel = 0; channel < 3; ++channel)
        {
            // Directions are listed in pairs, so flipping the lowest bit gives the other side: 2
            // is up, 3 is down. For i = 2 blue must be stronger above than below, red and green
            // must not.
            const int opposite = i ^ 1;
            EXPECT_EQ((&seen[i].x)[channel] > (&seen[opposite].x)[channel], kChannels[i][channel] == 1)
                << "side " << i << ", channel " << channel;
        }

    // Blue lies above wherever one looks, and the sides of a cube fit together.
    Cubemap& cubemap = *MakeObject<Cubemap>();
    // Floating point keeps the captured colours from being rounded to 8 bits before they are
    // compared.
    cubemap.InitTexture(16, 16, kFormatRGBA32_SFloat);
    SkyboxCubeTarget target = {cubemap};
    ASSERT_TRUE(ProcessSkybox(MakeMaterial(MakeSky()), target));
    SphericalHarmonicsL2 fromCube, direct;
    // All six faces add to the same probe, which is complete only after the last one.
    for (int face = 0; face < kCubeFaceCount; ++face)
    {
        ImageReference image;
        ASSERT_TRUE(cubemap.GetWritableImageReference(image, face, 0));
        AddCubeFace(image, CubeFace(face), target.isGamma, fromCube);
    }
    ASSERT_TRUE(ComputeSkyboxAmbientProbe(MakeMaterial(MakeSky()), direct));
    // Nine coefficients for each of three channels. The way through a cube map and the direct one
    // sample the sky differently, so they agree only roughly.
    for (int i = 0; i < 27; ++i)
        EXPECT_NEAR(fromCube.sh[i], direct.sh[i], 0.03F) << i;
    direct.Evaluate(directions, 6, seen);
    // Blue is 0.9 to 1 in the upper half and 0.2 in the lower. A probe blurs the border between
    // them, so less than the full ratio is asked for.
    EXPECT_GT(seen[2].z, 3 * seen[3].z);
}
