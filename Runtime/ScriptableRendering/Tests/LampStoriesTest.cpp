/*
 * Puts lamps and cubes through random changes, then holds the engine's own frame against pictures
 * drawn through a ScriptableRenderContext. The property tables turn small numbers into settings,
 * the two casts apply them, and FindDifference compares once a story is over. On the pipeline's
 * side, DrawShadows fills one wide depth texture and some global arrays; LookAsAPipeline adds
 * places, cones and colours under the same lamp indices and draws the cubes. The order counts:
 * culling, then shadows, then the camera's matrices and target.
 */
#include "GameData/Mesh.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Lighting/Shadows/ShadowMap.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/ScriptableRendering/ScriptableRenderContext.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderTags.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/StoryCast.h"

#include <numbers>

// Lamps and the things in their light change. A render pipeline of the game's own, which is told the lamps of each
// thing, shows what the engine does, which draws a thing once for each of its lamps.

namespace
{
// The number after a name is how many values its setter takes, counted from 0. For "layers" the
// mask is ~value: 0 leaves out nothing, 1 leaves out layer 0 and 2 leaves out layer 1, the two
// layers a thing can be on.
constexpr StoryProperty<Light> kLampProperties[] = {
    {"type", 4,
     [](Light& lamp, int value)
     {
         // Values 0 and 3 are both spots, but only 0 throws shadows. Suns go without them until
         // FindDifference turns them on to compare cascades.
         constexpr LightType kTypes[] = {kLightSpot, kLightPoint, kLightDirectional, kLightSpot};
         lamp.SetType(kTypes[value]);
         lamp.SetShadows(value == 0 ? kShadowHard : kShadowNone);
     }},
    {"cone", 3, [](Light& lamp, int value) { lamp.SetLimited(&LightState::m_SpotAngle, 60 + 25 * float(value)); }},
    {"place", 6,
     [](Light& lamp, int value) {
         lamp.GetTransform().SetLocalPosition({float(value % 3) * 1.5F - 1.5F, float(value / 3) * 1.2F - 0.4F, -1.2F});
     }},
    {"angle", 3,
     [](Light& lamp, int value) {
         lamp.GetTransform().SetLocalRotation(EulerToQuaternion({0.3F * float(value), 0.5F * float(value), 0}));
     }},
    {"colour", 3,
     [](Light& lamp, int value)
     {
         constexpr ColorRGBAf kColors[] = {{1, 1, 1, 1}, {1, 0.3F, 0, 1}, {0, 0.5F, 1, 1}};
         lamp.SetColor(kColors[value]);
     }},
    {"brightness", 3, [](Light& lamp, int value) { lamp.SetIntensity(0.4F + 0.3F * float(value)); }},
    {"range", 3, [](Light& lamp, int value) { lamp.SetRange(6 - 2 * float(value)); }},
    {"layers", 3,
     [](Light& lamp, int value)
     { lamp.Modify(Light::kTrack, [=](SharedLightData& data) { data.m_CullingMask.m_Bits = ~uint32_t(value); }); }},
    {"disabled", 2, [](Light& lamp, int value) { lamp.SetEnabled(value == 0); }},
    {"inactive", 2, [](Light& lamp, int value) { lamp.GetGameObject().SetActive(value == 0); }},
};

constexpr StoryProperty<MeshRenderer> kThingProperties[] = {
    {"place", 6,
     [](MeshRenderer& thing, int value)
     {
         const float depth = thing.GetTransform().GetLocalPosition().z; // each has its own
         const float aside = 0.1F * depth;                              // two sides in one plane would both be lit
         // Value 4 at depth 0.6 gives x = 0.06 and y = 0.96. Depths are 0.3 apart, so the sides of
         // equal cubes given the same value end up 0.03 apart.
         thing.GetTransform().SetLocalPosition({float(value % 3) - 1 + aside, float(value / 3) * 0.9F + aside, depth});
     }},
    {"size", 3,
     [](MeshRenderer& thing, int value)
     {
         constexpr Vector3f kSizes[] = {{0.8F, 0.8F, 0.8F}, {2, 0.4F, 0.4F}, {-0.5F, 1, 0.5F}};
         thing.GetTransform().SetLocalScale(kSizes[value]);
     }},
    {"layer", 2, [](MeshRenderer& thing, int value) { thing.GetGameObject().SetLayer(value); }},
    {"disabled", 2, [](MeshRenderer& thing, int value) { thing.SetEnabled(value == 0); }},
};

constexpr size_t kLampCount = 4;
// Serves both as the resolution set on each lamp and as the viewport of a spot's tile, so both
// sides draw a spot's shadow with equally many texels.
constexpr int32_t kShadowMapSize = 128;

struct LampStoriesTest : testing::Test, RenderingSystem
{
    LampStoriesTest() : RenderingSystem(96, 72)
    {
        GetQualitySettings().SetPixelLightCount(8);
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor(ColorRGBAf::kBlack);
        camera.SetFov(45);
        AddMeshObject(cube, material, {0, 0.5F, 2.2F}, {6, 4, 0.5F}); // a wall
        LookAsTheEngine();
        log.TakeText(); // there are no scripts
    }
    ~LampStoriesTest() override { GraphicsSettings::SetUseSRPBatching(false); }

    // Replaces lamps and things by new objects. FindDifference expects the same picture
    // afterwards, so the casts must give the new ones the values of the old; a new story calls
    // ForgetValues first.
    void MakeAll()
    {
        lamps.DestroyAll();
        things.DestroyAll();
        lamps.MakeAll(
            []() -> Light&
            {
                Light& lamp = Add<Light>(MakeGameObject("Lamp", {0, 0, 0}));
                constexpr int32_t kImportant = 1; // by pixel, however many there are
                lamp.Modify(Light::kRecompute,
                            [](SharedLightData& data)
                            {
                                data.m_RenderMode = kImportant;
                                data.m_Shadows.m_CustomResolution = kShadowMapSize;
                            });
                return lamp;
            });
        // Captured by reference, so it grows from call to call: the things stand at depths 0.3,
        // 0.6, 0.9 and 1.2, before the wall at 2.2.
        float depth = 0;
        things.MakeAll(
            [&]() -> MeshRenderer& {
                return AddMeshObject(cube, material, {0, 0, depth += 0.3F}, {1, 1, 1});
            });
    }
    Picture LookAsTheEngine()
    {
        RenderFrame();
        return window.GetPicture();
    }
    Picture LookAsAPipeline(bool inBatches, int32_t cascadeCount = 1);
    static void DrawShadows(ScriptableRenderContext& context, const ScriptableCullResults& seen, int32_t cascadeCount);
    std::string FindDifference();

    Mesh& cube = MakeMesh(GameData::CubeMesh());
    Material& material = *Material::CreateMaterial(AddShaderFile("Runtime/ScriptableRendering/Tests/Lamps.shader"), 0);
    Camera& camera = Add<Camera>(MakeGameObject("Eye", {0, 0.5F, -5}));
    StoryCast<Light, std::size(kLampProperties)> lamps{"lamp", kLampProperties, kLampCount};
    StoryCast<MeshRenderer, std::size(kThingProperties)> things{"thing", kThingProperties, 4};
};

static SharedObjectRef<RenderingCommandBuffer> MakeBuffer()
{
    return Adopt(NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer));
}

/// Those of all lamps side by side in one texture.
void LampStoriesTest::DrawShadows(ScriptableRenderContext& context, const ScriptableCullResults& seen,
                                  int32_t cascadeCount)
{
    // One row of tiles, with kMaximumCascades for each lamp whether it needs them or not. Part p
    // of lamp i lies in tile i * kMaximumCascades + p, which begins at 512 times that number.
    constexpr int32_t kTileSize = 512, kTileCount = int32_t(kLampCount) * kMaximumCascades;
    static const FastPropertyName s_Map("_LampShadowMap"), s_Bias("_LampBias");
    const RenderTargetIdentifier map = {{kRenderTargetTemporary, int32_t(s_Map.index)}};
    RenderTextureDesc desc;
    desc.width = kTileSize * kTileCount;
    desc.height = kTileSize;
    desc.colorFormat = kFormatNone;
    desc.depthStencilFormat = GetShadowMapDepthFormat();
    desc.shadowSamplingMode = kShadowSamplingCompareDepths;
    const auto buffer = MakeBuffer();
    buffer->AddGetTemporaryRT(s_Map, desc, kTexFilterBilinear, false);
    buffer->AddSetRenderTarget(map, {}, {});
    buffer->AddClearRenderTarget(kGfxClearDepth, ColorRGBAf::kBlack, 1, 0);
    context.ExecuteCommandBuffer(*buffer, kGraphicsQueue);

    Vector4f shadows[8] = {}, spheres[32] = {};
    Matrix4x4f toMap[32] = {};
    Matrix4x4f toTile = Matrix4x4f::identity;
    // Takes clip space to texture space on each axis: -1 becomes -0.5 + 0.5 = 0, and 1 becomes 0.5
    // + 0.5 = 1.
    toTile.SetTRS({0.5F, 0.5F, 0.5F}, Quaternionf::kIdentity, {0.5F, 0.5F, 0.5F});
    for (int32_t i = 0; i < std::min(seen.GetTables().visibleLightCount, int32_t(kLampCount)); ++i)
    {
        AABB bounds;
        if (!seen.GetShadowCasterBounds(i, bounds))
            continue;
        const bool isSun = seen.GetTables().visibleLights[i].type == kLightDirectional;
        // A sun's cascade fills its tile, a spot only a corner of 128 by 128. The second number in
        // shadows passes that on: 1 for a sun, 128 / 512 = 0.25 for a spot.
        const int32_t size = isSun ? kTileSize : kShadowMapSize;
        for (int32_t part = 0; part < (isSun ? cascadeCount : 1); ++part)
        {
            ScriptableCullResults::ShadowMatrices matrices;
            const ScriptableCullResults::Cascade cascade = {
                .index = part, .count = cascadeCount, .ends = {0.2F, 0.3F, 0.4F}, .resolution = size};
            if (isSun ? !seen.GetDirectionalShadowMatrices(i, cascade, matrices)
                      : !seen.GetSpotShadowMatrices(i, matrices))
                continue;
            const int32_t tile = i * kMaximumCascades + part;
            const auto tileBuffer = MakeBuffer();
            tileBuffer->AddSetViewport({tile * kTileSize, 0, size, size});
            tileBuffer->AddSetViewProjectionMatrices(&matrices.view, &matrices.projection);
            if (!isSun)
                tileBuffer->AddSetGlobalDepthBias(1, 1); // as the engine's own
            // Turns 0.05 units along the sun's direction into clip depth. An orthographic
            // projection that is 20 units deep has 2 / 20 = 0.1 in this element, which makes the
            // bias 0.005. Spots write 0, or the value of a sun drawn before them would stay in
            // force.
            tileBuffer->AddSetGlobalFloat(s_Bias, isSun ? 0.05F * std::abs(matrices.projection.Get(2, 2)) : 0);
            context.ExecuteCommandBuffer(*tileBuffer, kGraphicsQueue);
            context.DrawShadows({.cullResults = &seen, .lightIndex = i, .split = matrices.split});
            // A reversed buffer holds 1 for near and 0 for far. Negating the depth row before
            // toTile is applied turns 0.5 + 0.5z into 0.5 - 0.5z, so a near point with z = -1 is
            // looked up as 1, like the depth in the map.
            if (GetGraphicsCaps().m_UsesReversedZBuffer)
                for (int column = 0; column < 4; ++column)
                    matrices.projection.Get(2, column) *= -1;
            toMap[tile] = toTile * matrices.projection * matrices.view;
            spheres[tile] = matrices.split.cullingSphere;
            // Squared, so that it can be compared with a squared distance without a root. A split
            // that keeps the default radius of -infinity gets +infinity here, and each point then
            // lies inside.
            spheres[tile].w *= spheres[tile].w;
            shadows[i] = Vector4f(float(part) + 1, float(size) / kTileSize, 0, 0);
        }
    }
    // The buffer is used a second time. Without this, its first commands would run again and clear
    // the shadows just drawn.
    buffer->Clear();
    buffer->AddSetGlobalDepthBias(0, 0);
    buffer->AddSetGlobalFloat(s_Bias, 0);
    buffer->AddSetGlobalTexture(s_Map, map, kRenderTextureDefault);
    buffer->AddSetGlobalVectorArray(FastPropertyName("_LampShadows"), shadows);
    buffer->AddSetGlobalVectorArray(FastPropertyName("_LampSpheres"), spheres);
    buffer->AddSetGlobalMatrixArray(FastPropertyName("_LampMatrices"), toMap);
    context.ExecuteCommandBuffer(*buffer, kGraphicsQueue);
}

Picture LampStoriesTest::LookAsAPipeline(bool inBatches, int32_t cascadeCount)
{
    GraphicsSettings::SetUseSRPBatching(inBatches);
    dynamic_array<Camera*> cameras;
    ScriptableRenderContext context(cameras);
    ScriptableCullingParameters parameters;
    EXPECT_TRUE(GetScriptableCullingParameters(camera, parameters));
    parameters.shadowDistance = 9; // up to the wall
    const ScriptableCullResults* const seen = context.Cull(parameters);
    DrawShadows(context, *seen, cascadeCount);
    // Has to follow DrawShadows, which leaves the view and projection of its last tile behind.
    context.SetupCameraProperties(camera);

    const auto buffer = MakeBuffer();
    buffer->AddSetRenderTarget({{kBuiltinRTCameraTarget}}, {}, {});
    buffer->AddClearRenderTarget(kGfxClearAll, ColorRGBAf::kBlack, 1, 0);
    constexpr float kHalfToRadians = std::numbers::pi_v<float> / 360;
    Vector4f places[8] = {}, colors[8] = {}, cones[8] = {};
    const auto& tables = seen->GetTables();
    const int32_t count = tables.visibleLightCount + tables.offscreenLightCount;
    for (int32_t i = 0; i < count; ++i)
    {
        // Visible lamps come first, so index i means the same lamp here as in DrawShadows, which
        // goes through the visible ones alone.
        const auto& light = tables.visibleLights[i]; // the others lie behind them
        const bool isSun = light.type == kLightDirectional;
        // The fourth number tells a direction towards the light, 0, from a position, 1.
        places[i] = isSun ? Vector4f(-light.localToWorld.GetAxis(2), 0) : Vector4f(light.localToWorld.GetPosition(), 1);
        colors[i] = PPtr<Light>(light.lightID)->GetData().shaderColor; // the table's is linear
        colors[i].w = light.range;
        const bool isSpot = light.type == kLightSpot;
        // The angle is the whole cone in degrees, so pi / 360 gives half of it in radians: 60
        // becomes 0.524, with a cosine of 0.866. No cosine is below -2, so lamps that aren't spots
        // have no edge.
        cones[i] = Vector4f(light.localToWorld.GetAxis(2), isSpot ? std::cos(light.spotAngle * kHalfToRadians) : -2);
    }
    buffer->AddSetGlobalVectorArray(FastPropertyName("_Lamps"), places);
    buffer->AddSetGlobalVectorArray(FastPropertyName("_LampCones"), cones);
    buffer->AddSetGlobalVectorArray(FastPropertyName("_LampColors"), colors);
    context.ExecuteCommandBuffer(*buffer, kGraphicsQueue);

    // The lamps' culling masks aren't in the arrays above, so they can take effect only through
    // the indices that the engine hands to each thing.
    RendererDrawingSettings drawing = {.perObjectData = kPerObjectLightData | kPerObjectLightIndices};
    drawing.passNames[0] = GetShaderTagID("Lamps");
    drawing.sorting.worldToCamera = camera.GetWorldToCameraMatrix();
    drawing.sorting.cameraPosition = camera.GetPosition();
    context.DrawRenderers({seen, drawing, {}});
    context.Submit();
    return window.GetPicture();
}

std::string LampStoriesTest::FindDifference()
{
    const Picture seen = LookAsTheEngine();
    if (!seen.LooksLike(LookAsAPipeline(false)))
        return "a pipeline shows something else";
    if (!seen.LooksLike(LookAsAPipeline(true)))
        return "a pipeline shows something else in batches";
    MakeAll();
    if (!seen.LooksLike(LookAsTheEngine()))
        return "it looks different when made anew";

    // Suns now throw shadows they didn't have when seen was taken, so the pipeline's own picture
    // with one cascade takes its place. The change isn't undone, as the next story makes new
    // lamps.
    for (const auto& member : lamps.members)
        if (Light& lamp = *member.owner; lamp.GetData().m_Type == kLightDirectional)
            lamp.SetShadows(kShadowHard);
    const Picture shaded = LookAsAPipeline(false);
    // The window has 96 * 72 = 6912 pixels, so this allows for less than one percent of them.
    constexpr size_t kEdges = 50; // each cascade has its own texels
    for (const int32_t count : {2, 3, 4})
        if (shaded.CountDifferences(LookAsAPipeline(count == 3, count)) > kEdges)
            return "suns throw other shadows with " + std::to_string(count) + " cascades";
    return "";
}
} // namespace

TEST_F(LampStoriesTest, PipelinesShowTheirLight)
{
    TellStories({.count = 60, .length = 25},
                [this](ToldStory& story)
                {
                    lamps.ForgetValues();
                    things.ForgetValues();
                    MakeAll();
                    // Of ten picks, 0 to 4 change a lamp, 5 to 7 a thing, and 8 and 9 draw a
                    // frame, so that later changes meet whatever the engine keeps from it.
                    while (story.NextStep())
                        if (const int who = story.Pick(10); who < 5)
                            lamps.Change(story);
                        else if (who < 8)
                            things.Change(story);
                        else
                        {
                            story.Tell("a frame is seen");
                            LookAsTheEngine();
                        }
                    return FindDifference() + log.TakeText().c_str();
                });
}

// Shaders that throw shadows in both read it from the device.
TEST_F(LampStoriesTest, PipelinesDontInheritTheBiasOfTheEnginesShadows)
{
    AddMeshObject(cube, material, {0, 0, 0}, {1, 1, 1});
    Light& lamp = Add<Light>(MakeGameObject("Lamp", {0, 0, -2}));
    lamp.SetType(kLightPoint);
    lamp.SetShadows(kShadowHard);
    // The lamp throws hard shadows on the cube and the wall, so this frame uses a bias. What
    // counts is the value left on the device once the frame is over.
    LookAsTheEngine();
    EXPECT_EQ(GetGfxDevice()->GetBuiltinParams().vectors[kShaderVecLightShadowBias], Vector4f(0, 0, 0, 0));
}
