/*
 * Tests scripted render pipelines from two sides. Some tests run a pipeline script, render whole
 * frames and compare the picture, a pixel, the log or a camera matrix. Others build a
 * ScriptableRenderContext themselves, cull with the parameters of the first onscreen camera,
 * record draws and submit them, then look at counters or cull results. The fixture gives each test
 * a camera, a sun, a cube mesh and a shader. The default pipeline, batching, the shadow mask mode
 * and the lightmap settings live outside the fixture, so a test that changes the pipeline,
 * batching or the lightmap settings sets them back at its end.
 */
#include "GameData/Lighting.h"
#include "GameData/Mesh.h"
#include "GameData/ShaderSource.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/Graphics/Lines/LineRenderer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/ProceduralIntermediateRenderers.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Lighting/Lightmaps/LightingSettings.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/ScriptableRendering/ScriptableRenderContext.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/ShaderTags.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gmock/gmock.h>
#include <vector>

namespace
{
// The text before the first pass is common to both passes, which is why the shadow pass can use
// quarn_ObjectToWorld without declaring it. The first pass maps shadow positions from -1..1 to
// 0..1 without dividing by w, so it suits a light whose projection keeps w at 1, such as the sun.
// A point counts as shadowed if the map holds a depth more than 0.02 nearer; that margin keeps
// surfaces from shadowing themselves. Its color is then scaled by 0.4.
constexpr char kShader[] = R"(#pragma shader Plain
#pragma property _Color color 1 1 1 1
layout(std140) uniform QuarnPerDraw
{
    mat4 quarn_ObjectToWorld, quarn_WorldToObject;
    vec4 quarn_LODFade, quarn_WorldTransformParams;
};
layout(std140) uniform QuarnPerMaterial
{
    vec4 _Color;
};
#pragma pass
#pragma tag LIGHTMODE TestPipeline
#pragma state srcBlend SrcAlpha destBlend OneMinusSrcAlpha
#pragma vertex
uniform mat4 quarn_MatrixVP, _WorldToShadow;
in vec3 in_POSITION0;
out vec3 shadow;
void main()
{
    vec4 place = quarn_ObjectToWorld * vec4(in_POSITION0, 1);
    gl_Position = quarn_MatrixVP * place;
    shadow = (_WorldToShadow * place).xyz * 0.5 + 0.5;
}
#pragma fragment
uniform sampler2D _ShadowMap;
in vec3 shadow;
out vec4 color;
void main() { color = vec4(_Color.rgb * (texture(_ShadowMap, shadow.xy).r < shadow.z - 0.02 ? 0.4 : 1), _Color.a); }
#pragma pass
#pragma tag LIGHTMODE SHADOWCASTER
#pragma vertex
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
void main() { gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1)); }
#pragma fragment
out vec4 color;
void main() { color = vec4(gl_FragCoord.z); }
)";

/// A camera looks down on cubes.
struct ScriptedPipelineTest : testing::Test, RenderingSystem, TestScripts
{
    // Base classes are built before members, so the rendering system is up by the time the shader
    // and the mesh are made.
    ScriptedPipelineTest()
        : RenderingSystem(160, 120), shader(AddShader(GameData::ReadShaderSource(kShader))), cube(*MakeObject<Mesh>())
    {
        // The stored fields have to be in place before the mesh awakes, as they would be on
        // loading from a file.
        ReadStored(cube, GameData::Mesh(GameData::CubeMesh()));
        cube.AwakeFromLoad(kAwakeFromFile);
        // Tilted down by 0.55 radians, the view drops about 4.9 units over the 8 to the origin, so
        // from a height of 5 the origin lies almost in the middle of the picture.
        Add("Camera", {0, 5, -8}, {0.55F, 0, 0}).GetComponent<Camera>()->SetFov(45);
        // Being in every test's scene, this sun also counts among the visible lights: lights that
        // a test adds come after index 0.
        Light& sun = *Add("Light", {}, {0.9F, 0.6F, 0}).GetComponent<Light>();
        sun.SetType(kLightDirectional);
        sun.SetShadows(kShadowHard);
    }

    // Angles are in radians. The object is returned instead of the component, so callers fetch the
    // component they named.
    static GameObject& Add(const char* component, const Vector3f& position, const Vector3f& angles)
    {
        GameObject& object = *CreateActiveGameObjectWithComponents("object", {"Transform", component});
        object.GetComponent<Transform>()->SetPositionAndRotation(position, EulerToQuaternion(angles));
        return object;
    }
    // Takes a ready material, so that several cubes can share one, which instancing needs. The
    // renderer is returned for tests that go on to change it.
    MeshRenderer& AddCube(const Vector3f& position, const Vector3f& size, const Material& material)
    {
        GameObject& object = Add("MeshRenderer", position, {});
        object.GetTransform()->SetLocalScale(size);
        AddComponentByName(object, "MeshFilter");
        object.GetComponent<MeshFilter>()->SetSharedMesh(&cube);
        MeshRenderer& renderer = *object.GetComponent<MeshRenderer>();
        renderer.SetMaterial(material.GetInstanceID(), 0);
        return renderer;
    }
    // Makes a new material on each call, so cubes added this way never share one, even in equal
    // colors. A queue of -1 asks for no queue of its own.
    MeshRenderer& AddCube(const Vector3f& position, const Vector3f& size, const ColorRGBAf& color, int32_t queue = -1)
    {
        Material& material = *Material::CreateMaterial(shader, 0);
        material.SetColor(FastPropertyName("_Color"), color);
        material.SetCustomRenderQueue(queue);
        return AddCube(position, size, material);
    }

    // The fixture only refers to these two objects and doesn't delete them itself.
    Shader& shader;
    Mesh& cube;
};
} // namespace

// One stored picture serves for all three ways of drawing, so a difference between plain draws,
// batches and a render pass makes the test fail.
TEST_F(ScriptedPipelineTest, DrawsWhatTheScriptWants)
{
    AddCube({0, -0.1F, 0}, {8, 0.2F, 8}, {0.9F, 0.9F, 0.8F, 1});
    AddCube({-1, 0.5F, 0}, {1, 1, 1}, {0.9F, 0.2F, 0.1F, 1});
    AddCube({1.2F, 1.5F, 0.5F}, {1, 1, 1}, {0.2F, 0.6F, 0.2F, 1});
    // This pane stands between the camera and the cubes and lets half of them through: over the
    // unshadowed red cube, blue becomes 1 * 0.5 + 0.1 * 0.5 = 0.55. Its later queue has it drawn
    // after the opaque cubes, as blending needs their colors to be there already.
    AddCube({0.5F, 0.6F, -2}, {1.5F, 1, 0.2F}, {0.2F, 0.3F, 1, 0.5F}, 3000);
    RunScript("Game.TestPipeline", "Use");
    RenderFrame();
    EXPECT_TRUE(window.Shows("ScriptedPipeline"));
    EXPECT_EQ(log.GetText(), "");

    // In batches it looks the same.
    GraphicsSettings::SetUseSRPBatching(true);
    RenderFrame();
    EXPECT_TRUE(window.Shows("ScriptedPipeline"));
    EXPECT_EQ(log.GetText(), "");
    // The setting is static and would otherwise carry over into later tests.
    GraphicsSettings::SetUseSRPBatching(false);

    // And in a render pass.
    RunScript("Game.TestPipeline", "UsePass");
    RenderFrame();
    EXPECT_TRUE(window.Shows("ScriptedPipeline"));
    EXPECT_EQ(log.GetText(), "");

    GetGraphicsSettings().SetDefaultRenderPipeline(nullptr);
}

// Panes of equal place, size and queue leave distance no say in their order, so only their age can
// decide. Earlier panes stay in the scene, and by the last frame eight lie on each other.
TEST_F(ScriptedPipelineTest, OfPanesInOnePlaceTheNewestLiesOnTop)
{
    RunScript("Game.TestPipeline", "Use");
    for (const bool isBatched : {false, true})
        for (int i = 0; i < 4; ++i)
        {
            GraphicsSettings::SetUseSRPBatching(isBatched);
            // The two bits of i choose red and green: 0 is black, 1 red, 2 green and 3 yellow.
            // Each pane thus differs from the one before it, also when batching starts again at
            // black after yellow. An alpha of 1 lets nothing shine through.
            AddCube({0, 0, 0}, {4, 4, 0.1F}, ColorRGBAf(i % 2 ? 1.0F : 0.0F, i / 2 ? 1.0F : 0.0F, 0, 1), 3000);
            RenderFrame();
            // The middle of a picture of 160 by 120. The limit of 50 leaves room for shadow: on a
            // scale up to 255, a full channel scaled by 0.4 is still 102.
            const OffscreenDevice::Pixel seen = window.GetPixel(80, 60);
            EXPECT_EQ(std::pair(seen[0] > 50, seen[1] > 50), std::pair(i % 2 != 0, i / 2 != 0)) << isBatched << i;
        }
    GraphicsSettings::SetUseSRPBatching(false);
    GetGraphicsSettings().SetDefaultRenderPipeline(nullptr);
}

/// A project's settings may name any script.
TEST_F(ScriptedPipelineTest, OtherScriptsDrawNothing)
{
    // The script is a real MonoBehaviour, so the cast below holds; it just isn't of the class that
    // the pipeline setting needs.
    GameObject& object = MakeGameObject("desk", {});
    Component* const script =
        object.AddComponentInternal(&MonoBehaviour::GetClassType(), FindGameClass("Game.Notebook"));
    GetGraphicsSettings().SetDefaultRenderPipeline(static_cast<MonoBehaviour*>(script));
    RenderFrame();
    // TakeText also empties the log, so the expected complaint doesn't linger there.
    EXPECT_THAT(log.TakeText(), testing::HasSubstr("Game.Notebook is no RenderPipelineAsset."));
    GetGraphicsSettings().SetDefaultRenderPipeline(nullptr);
}

/// For its motion blur, and for edges that it smooths by moving each picture by parts of a pixel.
TEST_F(ScriptedPipelineTest, LearnsWhatACameraSawInTheLastFrame)
{
    RunScript("Game.TestPipeline", "Use");
    Camera& camera = *Add("Camera", {}, {}).GetComponent<Camera>();
    // Kept as the projection without any shift, from which both the camera's settings and the
    // expected matrices are made.
    const Matrix4x4f still = camera.GetProjectionMatrix();
    Matrix4x4f last;
    for (int frame = 0; frame < 3; ++frame)
    {
        GetTimeManager().Update(frame);
        camera.GetTransform().SetPosition({float(frame), 0, 0});
        camera.SetNonJitteredProjectionMatrix(still);
        Matrix4x4f moved = still;
        // Changing this element moves the picture equally at every depth once x is divided by w.
        // In the first frame that is 0.01 in a range of -1 to 1, or 0.8 of a pixel at a width of
        // 160.
        moved.Get(0, 2) = 0.01F * float(frame + 1);
        camera.SetProjectionMatrix(moved);
        // The expected matrix starts from the unshifted projection, so the test fails if the shift
        // gets into what the camera remembers.
        Matrix4x4f projection = still;
        GetGfxDevice()->ConvertToDeviceProjection(projection);
        const Matrix4x4f present = projection * camera.GetWorldToCameraMatrix();
        RenderFrame();
        // The first frame has none before it and reports its own matrix. After that, frame 1 must
        // report the matrix of frame 0, and so on; the camera's move along x keeps these matrices
        // apart.
        EXPECT_EQ(camera.GetPreviousViewProjectionMatrix(), frame == 0 ? present : last) << frame;
        last = present;
    }
    GetGraphicsSettings().SetDefaultRenderPipeline(nullptr);
}

// A line has no stored mesh: its strip is made for the camera that looks at it. Red in the middle
// therefore shows that this geometry was ready when the script's draw ran.
TEST_F(ScriptedPipelineTest, DrawsWhatJobsMakeForTheView)
{
    auto& line = *Add("LineRenderer", {}, {}).GetComponent<LineRenderer>();
    line.SetPositionCount(2);
    line.SetPositions(std::vector<Vector3f>{{-2, 0, 0}, {2, 0, 0}}); // through the middle of the picture
    Material& material = *Material::CreateMaterial(shader, 0);
    material.SetColor(FastPropertyName("_Color"), ColorRGBAf(1, 0, 0, 1));
    // The slot has to exist before a material can go into slot 0.
    line.SetMaterialCount(1);
    line.SetMaterial(material.GetInstanceID(), 0);
    RunScript("Game.TestPipeline", "Use");
    RenderFrame();
    EXPECT_GT(window.GetPixel(80, 60)[0], 0); // red, before a blue sky
    GetGraphicsSettings().SetDefaultRenderPipeline(nullptr);
}

// Checks that a context can be used again from inside its own Submit. The plugin event calls back
// while commands are being carried out, and the callback records a draw and submits the same
// context.
TEST_F(ScriptedPipelineTest, ScriptsRecordWhileTheContextSubmits)
{
    AddCube({0, 0, 0}, {1, 1, 1}, {1, 0, 0, 1});
    // The callback is a plain function pointer and can't capture, so it reaches the test's locals
    // through statics. They are set anew on each run, and the pointers are good only while this
    // test runs.
    static int s_Calls;
    static ScriptableRenderContext* s_Context;
    static RendererListDescription* s_List;
    s_Calls = 0;
    dynamic_array<Camera*> cameras;
    ScriptableRenderContext context(cameras);
    ScriptableCullingParameters parameters;
    ASSERT_TRUE(GetScriptableCullingParameters(*PPtr<Camera>(GetRenderManager().GetOnscreenCameras()[0]), parameters));
    RendererDrawingSettings drawing = {};
    drawing.passNames[0] = GetShaderTagID("TestPipeline");
    const RendererFilterSettings filter;
    RendererListDescription list = {context.Cull(parameters), drawing, filter};
    s_Context = &context;
    s_List = &list;

    auto* const buffer = NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer);
    buffer->AddIssuePluginEvent(
        [](int)
        {
            ++s_Calls;
            s_Context->DrawRenderers(*s_List);
            s_Context->Submit(); // by a script that doesn't know
        },
        0);
    // The event goes in ahead of a draw, so that work is still waiting in the context when the
    // callback adds its own.
    context.ExecuteCommandBuffer(*buffer, kGraphicsQueue);
    context.DrawRenderers(list);
    context.Submit();
    // A second Submit deals with whatever the callback left recorded. The count of 1 below shows
    // that neither this nor the nested Submit plays the event again.
    context.Submit();
    buffer->Release();
    EXPECT_EQ(s_Calls, 1);
    EXPECT_EQ(log.GetText(), "");
}

// Draws the same cubes with and without the instancing flag and counts the draw calls.
TEST_F(ScriptedPipelineTest, ScriptsMayDoWithoutInstances)
{
    // TO_WORLD hides where the matrix comes from: an array indexed by instance, or a single
    // uniform. The array size of 2 applies only if the engine defines none. Batches of 2 would
    // take 3 draws for 5 cubes, so the single draw expected below also needs a larger size from
    // the engine.
    Shader& crowd = AddShader(GameData::ReadShaderSource(R"(#pragma shader Crowd
#pragma pass
#pragma tag LIGHTMODE Crowd
#pragma keywords _ INSTANCING_ON
#pragma vertex
uniform mat4 quarn_MatrixVP;
#ifdef INSTANCING_ON
#ifndef QUARN_RUNTIME_INSTANCING_ARRAY_SIZE
#define QUARN_RUNTIME_INSTANCING_ARRAY_SIZE 2
#endif
struct Instance { mat4 quarn_ObjectToWorldArray; };
layout(std140) uniform QuarnInstancing_PerDraw0 { Instance instances[QUARN_RUNTIME_INSTANCING_ARRAY_SIZE]; };
uniform int quarn_BaseInstanceID;
#define TO_WORLD instances[gl_InstanceID + quarn_BaseInstanceID].quarn_ObjectToWorldArray
#else
uniform mat4 quarn_ObjectToWorld;
#define TO_WORLD quarn_ObjectToWorld
#endif
in vec3 in_POSITION0;
void main() { gl_Position = quarn_MatrixVP * (TO_WORLD * vec4(in_POSITION0, 1)); }
#pragma fragment
out vec4 color;
void main() { color = vec4(1); }
)"));
    constexpr int kCount = 5;
    // All the cubes share this one material, as draws with different materials couldn't become
    // one.
    Material& material = *Material::CreateMaterial(crowd, 0);
    material.SetEnableInstancingVariants(true);
    for (int i = 0; i < kCount; ++i)
        AddCube({float(i) - 2, 0, 0}, {0.5F, 0.5F, 0.5F}, material);
    dynamic_array<Camera*> cameras;
    ScriptableRenderContext context(cameras);
    ScriptableCullingParameters parameters;
    ASSERT_TRUE(GetScriptableCullingParameters(*PPtr<Camera>(GetRenderManager().GetOnscreenCameras()[0]), parameters));
    RendererDrawingSettings drawing = {};
    drawing.passNames[0] = GetShaderTagID("Crowd");
    // The counter keeps growing, so only its difference tells about this draw. Submit belongs
    // inside the measured part, because DrawRenderers merely records.
    const auto countDraws = [&](uint32_t flags)
    {
        drawing.flags = flags;
        const int64_t before = g_GfxDeviceStats.m_Counters.drawCalls;
        context.DrawRenderers({context.Cull(parameters), drawing, {}});
        context.Submit();
        return g_GfxDeviceStats.m_Counters.drawCalls - before;
    };
    EXPECT_EQ(countDraws(RendererDrawingSettings::kInstancing), 1);
    EXPECT_EQ(countDraws(0), kCount);
}

// Destroys a camera and a shadow caster between culling and drawing. What culling gathered must
// last as long as the context, and no longer.
TEST_F(ScriptedPipelineTest, WhatACameraSawStaysThoughAScriptDestroysIt)
{
    Camera& camera = *PPtr<Camera>(GetRenderManager().GetOnscreenCameras()[0]);
    // Copied now, since the lookups below come after the camera is destroyed.
    const int32_t cameraID = camera.GetInstanceID();
    AddIntermediateRenderer(new ProceduralIntermediateRenderer({}, {}), cameraID);
    auto& beam = *Add("LineRenderer", {}, {}).GetComponent<LineRenderer>();
    beam.SetMaterial(Material::CreateMaterial(shader, 0)->GetInstanceID(), 0);
    dynamic_array<Camera*> cameras;
    {
        // The context lives only in this block, for its end is what lets the camera's intermediate
        // renderers go.
        ScriptableRenderContext context(cameras);
        ScriptableCullingParameters parameters;
        ASSERT_TRUE(GetScriptableCullingParameters(camera, parameters));
        parameters.shadowDistance = 20;
        const ScriptableCullResults* const seen = context.Cull(parameters);
        ASSERT_TRUE(seen);
        DestroyObjectHighLevel(&camera.GetGameObject());
        DestroyObjectImmediate(&beam.GetGameObject()); // its shadow isn't drawn yet
        context.DrawShadows({.cullResults = seen});
        context.Submit();
        const IntermediateRenderers* const draws = CameraDataMap::FindIntermediateRenderers(cameraID);
        ASSERT_TRUE(draws);
        EXPECT_EQ(draws->GetCount(), 1u);
    }
    EXPECT_EQ(CameraDataMap::FindIntermediateRenderers(cameraID), nullptr);
}

// Follows the lights through cull results: their count, shadow bounds, matrices for each type, and
// renumbering by scripts.
TEST_F(ScriptedPipelineTest, CullResultsTellOfLights)
{
    AddCube({0, 0, 0}, {1, 1, 1}, {1, 0, 0, 1});
    for (const LightType type : {kLightSpot, kLightPoint})
    {
        // A quarter turn about x points the spot straight down at the cube, 2 units below and well
        // within the range of 5.
        Light& lamp = *Add("Light", {0, 2, 0}, {1.57F, 0, 0}).GetComponent<Light>();
        lamp.SetType(type);
        lamp.SetRange(5);
        lamp.SetShadows(kShadowHard);
    }
    dynamic_array<Camera*> cameras;
    ScriptableRenderContext context(cameras);
    ScriptableCullingParameters parameters;
    ASSERT_TRUE(GetScriptableCullingParameters(*PPtr<Camera>(GetRenderManager().GetOnscreenCameras()[0]), parameters));
    parameters.shadowDistance = 20;
    ScriptableCullResults* const results = context.Cull(parameters);
    ASSERT_TRUE(results);
    ASSERT_EQ(results->GetTables().visibleLightCount, 3);
    enum
    {
        // These follow the order in which culling lists the visible lights: the sun, then the
        // spot, then the point light.
        kSun,
        kSpot,
        kLamp
    };

    AABB casters;
    EXPECT_TRUE(results->GetShadowCasterBounds(kSpot, casters));
    // With three lights the valid indices are 0 to 2, so 3 is the first one out of range. It gives
    // false and a log entry.
    EXPECT_FALSE(results->GetShadowCasterBounds(3, casters));
    EXPECT_EQ(log.TakeText(), "Out of range light index\n");

    // The cube lies in the middle of what each light sees.
    ScriptableCullResults::ShadowMatrices matrices;
    // Compares with w instead of dividing by it. This also rejects a w of zero or less, which
    // would put the cube beside or behind the light. It reads matrices, so the call that fills
    // them has to come first, as the order around && ensures.
    const auto isInMiddle = [&]
    {
        const Vector4f place = matrices.split.cullingMatrix.MultiplyVector4(Vector4f(0, 0, 0, 1));
        return std::abs(place.x) < 0.01F * place.w && std::abs(place.y) < 0.01F * place.w &&
               std::abs(place.z) < place.w;
    };
    // The cube map face that looks down, where the cube lies as seen from the lamp. Faces count
    // from 0 to 5, so 6 is refused below.
    constexpr int kDown = 3;
    EXPECT_TRUE(results->GetSpotShadowMatrices(kSpot, matrices) && isInMiddle());
    EXPECT_FALSE(results->GetSpotShadowMatrices(kLamp, matrices));
    EXPECT_TRUE(results->GetPointShadowMatrices(kLamp, kDown, 0, matrices) && isInMiddle());
    EXPECT_FALSE(results->GetPointShadowMatrices(kLamp, 6, 0, matrices));
    EXPECT_TRUE(results->GetDirectionalShadowMatrices(kSun, {0, 2, {0.3F, 0, 0}, 256, 0}, matrices));
    EXPECT_FALSE(results->GetDirectionalShadowMatrices(kSun, {0, 5, {}, 256, 0}, matrices));

    // Scripts choose how the parts of a shadow map enclose what is seen.
    const auto getRadius = [&](float nearPlaneOffset, int32_t iterations)
    {
        ScriptableCullingParameters changed = parameters;
        changed.shadowNearPlaneOffset = nearPlaneOffset;
        changed.usesConservativeSphere = iterations != 0;
        changed.sphereIterations = iterations;
        EXPECT_TRUE(context.Cull(changed)->GetDirectionalShadowMatrices(kSun, {0, 2, {0.3F, 0, 0}, 256, 0}, matrices));
        return matrices.split.cullingSphere.w;
    };
    // More iterations find a tighter sphere, so 64 must give a smaller radius than 1.
    EXPECT_LT(getRadius(0, 64), getRadius(0, 1));
    EXPECT_GT(getRadius(2, 0), getRadius(0, 0));

    // Scripts may give lights other numbers, and leave some out.
    const int32_t before = results->GetLightIndexCount();
    ASSERT_GE(before, 2);
    // The position is a light's present index and the value its new one, with -1 to leave it out.
    // In withoutSpot the sun stays 0, the spot goes and the point light moves from 2 to 1.
    const int32_t withoutSpot[] = {0, -1, 1}, none[] = {-1, -1, -1};
    results->SetLightIndexMap(withoutSpot);
    // The spot reaches just the one cube, so leaving it out removes exactly one entry.
    EXPECT_EQ(results->GetLightIndexCount(), before - 1);
    results->SetLightIndexMap(none);
    EXPECT_EQ(results->GetLightIndexCount(), 0);
    EXPECT_TRUE(results->GetScene().lightsOfNodes.Get(0).empty());
    // Without a buffer to fill, the call must report a size of 0 bytes in the log.
    results->FillIndices(nullptr);
    EXPECT_NE(log.TakeText().find("Size was: 0 bytes"), std::string::npos);

    parameters.cullingPlaneCount = 11;
    EXPECT_FALSE(context.Cull(parameters));
    EXPECT_EQ(log.TakeText(), "Culling parameters has no valid culling planes\n");
}

// A mixed light whose shadows are baked into a mask needn't draw static casters again, unless the
// mask serves only for what is far away.
TEST_F(ScriptedPipelineTest, ShadowsInMasksAreNotDrawnAgain)
{
    GameData::StoredObject stored = GameData::LightmapSettings();
    // The settings refer to each other by instance ID, so the LightingSettings object has to exist
    // before the stored data is read.
    stored["m_LightingSettings"] = GameData::ObjectRef{MakeObject<LightingSettings>()->GetInstanceID()};
    LightmapSettings& settings = *MakeObject<LightmapSettings>();
    ReadStored(settings, stored);
    SetManagerPtrInContext(kLightmapSettings, &settings);
    // A static lightmap index marks the cube as baked, so its shadow is already in the mask.
    AddCube({0, 0, 0}, {1, 1, 1}, {1, 0, 0, 1}).SetLightmapIndex(0, kStaticLightmap);
    Light& lamp = *Add("Light", {0, 2, 0}, {1.57F, 0, 0}).GetComponent<Light>();
    lamp.SetType(kLightSpot);
    lamp.SetShadows(kShadowHard);
    lamp.SetBakingOutput(
        {.probeOcclusionLightIndex = 0, .occlusionMaskChannel = 0, .lightmapBakeType = kLightMixed, .isBaked = true});
    dynamic_array<Camera*> cameras;
    ScriptableRenderContext context(cameras);
    ScriptableCullingParameters parameters;
    ASSERT_TRUE(GetScriptableCullingParameters(*PPtr<Camera>(GetRenderManager().GetOnscreenCameras()[0]), parameters));
    for (const bool isOnlyFarAway : {false, true})
    {
        GetQualitySettings().SetShadowmaskMode(isOnlyFarAway);
        constexpr int32_t kLamp = 1; // after the sun
        AABB casters;
        // With masks at all distances the lamp has no casters left and the result is false. With
        // masks only far away, the cube still casts a shadow nearby and the result is true.
        EXPECT_EQ(context.Cull(parameters)->GetShadowCasterBounds(kLamp, casters), isOnlyFarAway);
    }
    SetManagerPtrInContext(kLightmapSettings, nullptr);
}
