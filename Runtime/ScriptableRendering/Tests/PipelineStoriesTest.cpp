/*
 * Runs random stories over materials, meshes, a line, two cameras and the ambient light, and
 * compares the engine's picture with those of a pipeline that draws in several ways. Setters in
 * the property tables change the scene, and the casts remember the values, from which MakeAll can
 * build it again. AddCamera records one camera's drawing for a Way, with or without Orders.
 * FindDifference runs the comparisons in a fixed order, because some leave the scene changed until
 * the next MakeAll.
 */
#include "GameData/Mesh.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Lines/LineRenderer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshIntermediateRenderers.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/ScriptableRendering/ScriptableRenderContext.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderTags.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/StoryCast.h"

#include <array>

// A scene changes while the engine draws it, and a render pipeline of the game's own. They always show the same.

namespace
{
// --- Materials ---

constexpr StoryProperty<Material> kMaterialProperties[] = {
    {"colour", 3,
     [](Material& material, int value)
     {
         static const FastPropertyName s_Color("_Color");
         constexpr ColorRGBAf kColors[] = {{1, 1, 1, 0.6F}, {1, 0.3F, 0.2F, 0.5F}, {0.2F, 0.5F, 1, 0.8F}};
         material.SetColor(s_Color, kColors[value]);
     }},
    {"texture", 2,
     [](Material& material, int value)
     {
         static const FastPropertyName s_Texture("_MainTex");
         material.SetTexture(s_Texture, value ? GetBuiltinGreyTexture() : nullptr);
     }},
    {"glass", 2,
     [](Material& material, int value)
     {
         static const FastPropertyName s_DestBlend("_DestBlend"), s_ZWrite("_ZWrite");
         constexpr float kOneMinusAlpha = 10;
         material.SetFloat(s_DestBlend, value ? kOneMinusAlpha : 0);
         material.SetFloat(s_ZWrite, value ? 0 : 1);
         // Glass resets the queue to its base, and "queue" then adds 0 to 2 to the base it finds,
         // so "queue" has to be applied after "glass". With glass, value 2 gives 3002, and value 1
         // after that gives 3001, as the base is worked out anew.
         material.SetCustomRenderQueue(value ? 3000 : 2000);
     },
     true},
    {"queue", 3,
     [](Material& material, int value)
     { material.SetCustomRenderQueue((material.GetCustomRenderQueue() >= 3000 ? 3000 : 2000) + value); }},
    {"instancing", 2, [](Material& material, int value) { material.SetEnableInstancingVariants(value != 0); }},
};

constexpr size_t kMaterialCount = 3;
// Outside the fixture because the setters in kThingProperties capture nothing and so can't reach
// its members. PipelineStoriesTest::MakeAll fills it, and must do so before a thing is made or
// given a material.
PPtr<Material> s_Materials[kMaterialCount];

// --- Things ---

/// Empty without a value.
SharedObjectRef<ShaderPropertySheet> MakeBlock(int value)
{
    static const FastPropertyName s_Color("_Color");
    if (value == 0)
        return {};
    auto block = Adopt(NewWithLabel<ShaderPropertySheet>(kMemShader, kMemShader));
    block->SetVector(s_Color, value == 1 ? Vector4f(0, 1, 0, 0.7F) : Vector4f(1, 1, 0, 0.4F));
    // Has to come after the last value is set, since the hashes describe the contents.
    block->ComputeHashes();
    return block;
}

constexpr StoryProperty<MeshRenderer> kThingProperties[] = {
    {"material", kMaterialCount,
     [](MeshRenderer& thing, int value) { thing.SetMaterial(s_Materials[value].GetInstanceID(), 0); }},
    {"second material", kMaterialCount + 1,
     [](MeshRenderer& thing, int value)
     {
         // Value 0 means one material only; 1 to 3 stand for s_Materials[0] to [2]. The second
         // slot must exist before it can be filled, so the count is set first.
         thing.SetMaterialCount(value ? 2 : 1);
         if (value)
             thing.SetMaterial(s_Materials[value - 1].GetInstanceID(), 1);
     }},
    {"place", 6,
     [](MeshRenderer& thing, int value)
     {
         Transform& transform = thing.GetTransform();
         const float depth = transform.GetLocalPosition().z; // each has its own, so that no two faces lie in one plane
         // Value 4 at depth -0.63 gives x = 0.9 - 1 - 0.063 = -0.163 and y = 0.8 - 0.3 - 0.044 =
         // 0.456. The shares of depth keep sides and tops apart, too.
         transform.SetLocalPosition(
             {float(value % 3) * 0.9F - 1 + 0.1F * depth, float(value / 3) * 0.8F - 0.3F + 0.07F * depth, depth});
     }},
    {"angle", 3,
     [](MeshRenderer& thing, int value) {
         thing.GetTransform().SetLocalRotation(EulerToQuaternion({0.2F * float(value), 0.5F * float(value), 0}));
     }},
    {"size", 4,
     [](MeshRenderer& thing, int value)
     {
         // The third size mirrors the cube, which turns the winding of its triangles round.
         // Culling of faces has to allow for that in each way of drawing.
         constexpr Vector3f kSizes[] = {{1, 1, 1}, {2, 0.7F, 1}, {-1, 1, 1}, {0.5F, 1.5F, 0.6F}};
         thing.GetTransform().SetLocalScale(kSizes[value]);
     }},
    {"block", 3, [](MeshRenderer& thing, int value) { thing.SetPropertyBlock(MakeBlock(value).Get()); }},
    {"block of its material", 3,
     [](MeshRenderer& thing, int value) { thing.SetPropertyBlockForMaterial(0, MakeBlock(value).Get()); }},
    {"layer", 2, [](MeshRenderer& thing, int value) { thing.GetGameObject().SetLayer(value); }},
    {"order", 3, [](MeshRenderer& thing, int value) { thing.SetSortingOrder(int16_t(value - 1)); }},
    {"shadow", 4,
     [](MeshRenderer& thing, int value)
     {
         constexpr ShadowCastingMode kModes[] = {kShadowCastingOn, kShadowCastingOff, kShadowCastingTwoSided,
                                                 kShadowCastingShadowsOnly};
         thing.SetShadowCastingMode(kModes[value]);
     }},
    {"static shadow", 2, [](MeshRenderer& thing, int value) { thing.SetStaticShadowCaster(value != 0); }},
    {"disabled", 2, [](MeshRenderer& thing, int value) { thing.SetEnabled(value == 0); }},
    {"inactive", 2, [](MeshRenderer& thing, int value) { thing.GetGameObject().SetActive(value == 0); }},
};

// Where a thing's values hold the numbers for its two blocks. DrawThings reads them there to make
// the same block again.
constexpr size_t kBlock = FindProperty(kThingProperties, "block");
constexpr size_t kMaterialBlock = FindProperty(kThingProperties, "block of its material");

// --- Lines, which are made again for each view ---

constexpr StoryProperty<LineRenderer> kLineProperties[] = {
    {"points", 3,
     [](LineRenderer& line, int value)
     {
         constexpr Vector3f kPoints[] = {{-1.5F, 1, -0.6F}, {1.5F, -0.5F, -0.5F}, {1, 1.2F, 0.9F}, {-1, -0.6F, 1.1F}};
         line.SetPositionCount(2 + value);
         line.SetPositions({kPoints, size_t(2 + value)});
     }},
    {"width", 3,
     [](LineRenderer& line, int value)
     { line.SetParameter(&LineParameters::widthMultiplier, 0.1F + 0.2F * float(value)); }},
    {"order", 3, [](LineRenderer& line, int value) { line.SetSortingOrder(int16_t(value - 1)); }},
    {"disabled", 2, [](LineRenderer& line, int value) { line.SetEnabled(value == 0); }},
};

// --- The camera ---

constexpr StoryProperty<Camera> kCameraProperties[] = {
    {"place", 3,
     [](Camera& camera, int value) {
         // The eye stays at z = -5 and only rolls about its axis. With the near plane at 4.5 the
         // view begins at z = -0.5, behind the centre of the first thing at -0.63.
         camera.GetTransform().SetLocalPosition({float(value) - 1, 0.5F, -5});
     }},
    {"angle", 3,
     [](Camera& camera, int value) {
         camera.GetTransform().SetLocalRotation(EulerToQuaternion({0, 0, 0.3F * float(value)}));
     }},
    {"orthographic", 2, [](Camera& camera, int value) { camera.SetOrthographic(value != 0); }},
    {"lens", 2, [](Camera& camera, int value) { camera.SetFov(value ? 70 : 45); }},
    {"near plane", 2, [](Camera& camera, int value) { camera.SetNear(value ? 4.5F : 0.3F); }},
    {"rectangle", 3,
     [](Camera& camera, int value)
     {
         // In a window of 96 by 72 these are the whole, the left half of 48 by 72, and 48 by 36
         // pixels from (48, 18). FindDifference relies on value 0 being the whole window.
         constexpr Rectf kParts[] = {{0, 0, 1, 1}, {0, 0, 0.5F, 1}, {0.5F, 0.25F, 0.5F, 0.5F}};
         camera.SetNormalizedViewportRect(kParts[value]);
     }},
    {"layers", 3, [](Camera& camera, int value) { camera.SetCullingMask(~uint32_t(value)); }},
};

constexpr StoryProperty<Light> kSceneProperties[] = {
    {"surroundings", 2,
     [](Light&, int value) {
         // Changes the settings of the scene, not the light. The light is there only because a
         // cast needs an owner for its values.
         GetRenderSettings().SetAmbientSkyColor({value ? 0.5F : 0.1F, 0.1F, 0.2F, 1});
     }},
};

constexpr size_t kRectangle = FindProperty(kCameraProperties, "rectangle");

constexpr ColorRGBAf kBackground(0.2F, 0.2F, 0.4F, 1);

/// How a pipeline draws.
struct Way
{
    const char* name;
    bool inBatches = false;
    uint32_t flags = 0;    ///< RendererDrawingSettings::Flags
    bool usesPass = false; ///< which covers the whole window
    bool usesLists = false;
};
// Other code picks ways by position: CompareWithoutRenderers uses 1 and 3, the story itself 0 to
// 3, and the last check for things made anew uses 0. New ways belong at the end.
constexpr Way kWays[] = {{"one by one"},
                         {"in batches", true},
                         {"in dynamic batches", false, RendererDrawingSettings::kDynamicBatching},
                         {"as instances", false, RendererDrawingSettings::kInstancing},
                         {"in a render pass", true, RendererDrawingSettings::kInstancing, true},
                         {"as lists of a command buffer", true, 0, false, true}};

/// What a pipeline says of all things, in the place of what they have themselves.
struct Orders
{
    // 0 stands for no order, so Orders without any values changes no material, shader or state. It
    // still changes how AddCamera sorts.
    int32_t material = 0; ///< instance IDs
    int32_t shader = 0;
    const RenderStateBlock* states = nullptr; ///< for kShaderTagForwardBase
};

struct PipelineStoriesTest : testing::Test, RenderingSystem
{
    PipelineStoriesTest() : RenderingSystem(96, 72)
    {
        AddEngineShader("Clear"); // with which Metal clears a part
        for (Camera* const each : {&camera, &second})
        {
            each->SetClearFlags(kCameraClearSolidColor);
            each->SetBackgroundColor(kBackground);
        }
        // The second eye draws after the first and over it. It stays disabled except for one frame
        // in CompareTwoCameras, so that the engine's other pictures show the first camera alone.
        second.SetDepth(1);
        second.SetEnabled(false);
        // The cameras, the sun and the line live as long as the fixture, so their owners are set
        // once. Materials and things get new owners in each MakeAll.
        views.members[0].owner = &camera;
        views.members[1].owner = &second;
        scene.members[0].owner = &sun;
        auto& line = Add<LineRenderer>(MakeGameObject("Line", {0, 0, 0}));
        line.SetMaterialCount(1);
        line.SetMaterial(lineMaterial.GetInstanceID(), 0);
        lines.members[0].owner = &line;
        sun.SetType(kLightDirectional);
        sun.GetTransform().SetLocalRotation(EulerToQuaternion({0.9F, 0.6F, 0}));
        RenderFrame();
        log.TakeText(); // there are no scripts
    }
    ~PipelineStoriesTest() override { GraphicsSettings::SetUseSRPBatching(false); }

    void MakeAll()
    {
        // Things go before the materials they use. Before the first story there are no owners yet,
        // hence the checks for null.
        for (const auto& member : things.members)
            if (MeshRenderer* const thing = member.owner)
                DestroyObjectHighLevel(&thing->GetGameObject());
        for (const auto& member : materials.members)
            if (Material* const material = member.owner)
                DestroyObjectHighLevel(material);
        // Starts at the front again, so the new materials take the places of those just destroyed.
        // There are kMaterialCount of both, which keeps next inside the array.
        PPtr<Material>* next = s_Materials;
        materials.MakeAll(
            [&]() -> Material&
            {
                Material& material = *Material::CreateMaterial(shader, 0);
                *next++ = &material;
                return material;
            });
        // The five things get the depths -0.63, -0.26, 0.11, 0.48 and 0.85. "place" reads the
        // depth back and keeps it.
        float depth = -1;
        things.MakeAll(
            [&]() -> MeshRenderer& {
                return AddMeshObject(cube, *s_Materials[0], {0, 0, depth += 0.37F}, {1, 1, 1});
            });
        // These objects weren't made anew, so their remembered values are applied again. That also
        // undoes what a comparison has set on them past the cast, such as the line's order.
        lines.SetAll();
        views.SetAll();
        scene.SetAll();
    }

    void ClearWindow(const ColorRGBAf& color)
    {
        window.Activate();
        GetGfxDevice()->Clear(kGfxClearAll, color, 1, 0);
    }
    Picture LookAsTheEngine()
    {
        // A camera with a smaller rectangle leaves the rest of the window alone, which would
        // otherwise still show the picture before.
        ClearWindow(ColorRGBAf::kBlack);
        RenderFrame();
        return window.GetPicture();
    }
    Picture LookAsAPipeline(const Way& way, const Orders* orders = nullptr);
    void AddCamera(ScriptableRenderContext& context, Camera& eye, const ScriptableCullResults* seen, const Way& way,
                   const Orders* orders) const;
    std::string CompareTwoCameras();
    Picture LookAtShadows(bool inBatches, uint32_t casters);
    void DrawThings(bool isInstanced, int32_t cameraID);
    std::string CompareWithoutRenderers();
    template <class Make>
    std::string CompareOrders(const char* what, Orders orders, const Make& makeMaterial);
    std::string CompareOrders();
    std::string FindDifference();

    Shader& shader = AddShaderFile("Runtime/ScriptableRendering/Tests/Seen.shader");
    Shader& plain = AddEngineShader("UnlitColor");
    Material& lineMaterial = *Material::CreateMaterial(AddEngineShader("SpritesDefault"), 0);
    Mesh& cube = MakeMesh(GameData::CubeMesh());
    Camera& camera = Add<Camera>(MakeGameObject("Eye", {0, 0, 0}));
    Camera& second = Add<Camera>(MakeGameObject("Second eye", {0, 0, 0})); ///< for CompareTwoCameras
    Light& sun = Add<Light>(MakeGameObject("Sun", {0, 0, 0}));
    StoryCast<Material, std::size(kMaterialProperties)> materials{"material", kMaterialProperties, kMaterialCount};
    StoryCast<MeshRenderer, std::size(kThingProperties)> things{"thing", kThingProperties, 5};
    StoryCast<LineRenderer, std::size(kLineProperties)> lines{"line", kLineProperties, 1};
    StoryCast<Camera, std::size(kCameraProperties)> views{"camera", kCameraProperties, 2};
    StoryCast<Light, std::size(kSceneProperties)> scene{"the scene", kSceneProperties, 1};
};

static const ScriptableCullResults* Cull(ScriptableRenderContext& context, Camera& eye)
{
    ScriptableCullingParameters parameters;
    EXPECT_TRUE(GetScriptableCullingParameters(eye, parameters));
    return context.Cull(parameters);
}

Picture PipelineStoriesTest::LookAsAPipeline(const Way& way, const Orders* orders)
{
    GraphicsSettings::SetUseSRPBatching(way.inBatches);
    dynamic_array<Camera*> cameras;
    ScriptableRenderContext context(cameras);
    const ScriptableCullResults* const seen = Cull(context, camera);
    ClearWindow(ColorRGBAf::kBlack);
    AddCamera(context, camera, seen, way, orders);
    context.Submit();
    return window.GetPicture();
}

/// First what is solid, then what lets light through, as most pipelines do.
void PipelineStoriesTest::AddCamera(ScriptableRenderContext& context, Camera& eye, const ScriptableCullResults* seen,
                                    const Way& way, const Orders* orders) const
{
    constexpr uint32_t kOpaque =
        kSortBySortingLayer | kSortByRenderQueue | kSortQuantizedFrontToBack | kSortByStateChanges | kSortByCanvasOrder;
    constexpr uint32_t kTransparent = kSortBySortingLayer | kSortByRenderQueue | kSortBackToFront | kSortByStateChanges;

    context.SetupCameraProperties(eye);
    const auto buffer = Adopt(NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer));
    if (way.usesPass)
    {
        // In a pass the clearing is done by the load actions, with the same colour and depth as
        // the command below. Its size is the whole window, whatever the camera's rectangle, so
        // callers use it only where that makes no difference.
        ScriptableRenderPass::Attachment color = {
            .loadAction = kGfxLoadClear, .format = kFormatRGBA8_UNorm, .clearColor = kBackground};
        ScriptableRenderPass::Attachment depth = {
            .loadAction = kGfxLoadClear, .format = kFormatD24_UNorm_S8_UInt, .clearDepth = 1};
        color.target.type = depth.target.type = kBuiltinRTCameraTarget;
        context.BeginRenderPass({window.width, window.height, 1, 1}, std::array{color, depth}, 1);
        SubPass subPass;
        subPass.colors.push_back(0);
        context.BeginSubPass(subPass);
    }
    else
        buffer->AddClearRenderTarget(kGfxClearAll, kBackground, 1, 0);

    RendererDrawingSettings drawing = {.perObjectData = kPerObjectLightProbe, .flags = way.flags};
    drawing.passNames[0] = kShaderTagForwardBase;
    drawing.passNames[1] = kShaderTagSRPDefaultUnlit; // the lines'
    drawing.sorting.worldToCamera = eye.GetWorldToCameraMatrix();
    drawing.sorting.cameraPosition = eye.GetPosition();
    // An orthographic camera sorts by depth along its view, a perspective one by distance from its
    // position. With the wrong one, things that blend could be drawn in another order than the
    // engine's.
    drawing.sorting.distanceMetric =
        eye.m_Orthographic ? RendererSortSettings::kOrthographic : RendererSortSettings::kPerspective;
    if (orders)
    {
        drawing.overrideMaterial = orders->material;
        drawing.overrideShader = orders->shader;
    }
    // The two ranges meet without a gap or an overlap, so a thing's material falls into one of
    // them: 2000 to 2002 into the first, 3000 to 3002 into the second.
    const RendererFilterSettings opaque = {.lastQueue = kRenderQueueLastOpaque};
    const RendererFilterSettings transparent = {.firstQueue = kRenderQueueLastOpaque + 1};
    // With lists, the buffer also takes the draws and runs once at the end, the clear still first.
    // Otherwise it has to run here, before the context draws, or it would wipe out the things.
    if (!way.usesLists)
        context.ExecuteCommandBuffer(*buffer, kGraphicsQueue);
    for (const RendererFilterSettings* filter : {&opaque, &transparent})
    {
        drawing.sorting.criteria = filter == &opaque && !orders ? kOpaque : kTransparent; // what is ordered may blend
        RendererListDescription list = {seen, drawing, *filter};
        // The list only points to this value, so it has to live until the list has been handed
        // over below. The states apply to passes with this tag alone; the line is drawn by the
        // other pass name and keeps its own.
        const int32_t orderedTagValue = kShaderTagForwardBase;
        if (orders && orders->states)
        {
            list.stateTag = kShaderTagLightMode;
            list.isPassTag = true;
            list.stateTagValues = {&orderedTagValue, 1};
            list.stateBlocks = orders->states;
        }
        if (way.usesLists)
            buffer->AddDrawRendererList(context.CreateRendererList(list));
        else
            context.DrawRenderers(list);
    }
    if (way.usesLists)
        context.ExecuteCommandBuffer(*buffer, kGraphicsQueue);
    if (way.usesPass)
        context.EndRenderPass();
}

/// One above the other. Pipelines may cull for both before they draw.
std::string PipelineStoriesTest::CompareTwoCameras()
{
    second.SetEnabled(true);
    const Picture seen = LookAsTheEngine();
    second.SetEnabled(false);
    for (const Way& way : kWays)
        for (const bool isCulledBefore : {false, true})
        {
            // A pass clears the whole window, and with it the picture of the first camera.
            if (way.usesPass)
                continue;
            GraphicsSettings::SetUseSRPBatching(way.inBatches);
            dynamic_array<Camera*> cameras;
            ScriptableRenderContext context(cameras);
            const ScriptableCullResults* const first = Cull(context, camera);
            // Either both results exist before anything is drawn, or the second cull comes after
            // the first camera's draws were added. Culling again must not disturb the earlier
            // result in either case.
            const ScriptableCullResults* other = isCulledBefore ? Cull(context, second) : nullptr;
            ClearWindow(ColorRGBAf::kBlack);
            AddCamera(context, camera, first, way, nullptr);
            if (!isCulledBefore)
                other = Cull(context, second);
            AddCamera(context, second, other, way, nullptr);
            context.Submit();
            if (!seen.LooksLike(window.GetPicture()))
                return std::string("a pipeline with two cameras that draws ") + way.name + " shows something else" +
                       (isCulledBefore ? ", when it culls for both before" : "");
        }
    return "";
}

/// What the sun sees of those that throw shadows: the nearer, the darker.
Picture PipelineStoriesTest::LookAtShadows(bool inBatches, uint32_t casters)
{
    GraphicsSettings::SetUseSRPBatching(inBatches);
    // Shadows are on only while culling, so that the sun counts as a light with shadows in this
    // result but the other pictures stay without them.
    sun.SetShadows(kShadowHard);
    dynamic_array<Camera*> cameras;
    ScriptableRenderContext context(cameras);
    ScriptableCullingParameters parameters;
    EXPECT_TRUE(GetScriptableCullingParameters(camera, parameters));
    parameters.shadowDistance = 20;
    const ScriptableCullResults* const seen = context.Cull(parameters);
    sun.SetShadows(kShadowNone);

    // White stands for nothing there. If no thing throws a shadow, the block below is skipped and
    // the picture stays white, which still compares well.
    ClearWindow({1, 1, 1, 1});
    AABB bounds;
    ScriptableCullResults::ShadowMatrices matrices;
    const ScriptableCullResults::Cascade whole = {.index = 0, .count = 1, .ends = {}, .resolution = 64};
    if (seen->GetShadowCasterBounds(0, bounds) && seen->GetDirectionalShadowMatrices(0, whole, matrices))
    {
        auto* const look = NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer);
        look->AddSetViewProjectionMatrices(&matrices.view, &matrices.projection);
        context.ExecuteCommandBuffer(*look, kGraphicsQueue);
        look->Release();
        context.DrawShadows({.cullResults = seen, .split = matrices.split, .casterFilter = casters});
        context.Submit();
    }
    return window.GetPicture();
}

/// As scripts draw them for a frame, in place of the renderers.
void PipelineStoriesTest::DrawThings(bool isInstanced, int32_t cameraID)
{
    for (const auto& member : things.members)
    {
        MeshRenderer& thing = *member.owner;
        thing.SetForceRenderingOff(true);
        if (!thing.GetEnabled() || !thing.GetGameObject().IsActive())
            continue;
        // The block of the material wins over that of the whole thing, which counts only if the
        // first is 0. With 1 for the material and 2 for the thing, the cube is green.
        const int block = member.values[member.values[kMaterialBlock] ? kMaterialBlock : kBlock];
        const SharedObjectRef<ShaderPropertySheet> properties = MakeBlock(block);
        const RenderParams params = {.material = thing.GetMaterial(0),
                                     .layer = thing.GetLayer(),
                                     .camera = cameraID,
                                     .properties = properties.Get(),
                                     .shadowCastingMode = thing.GetRendererData().flags.shadowCastingMode,
                                     .lightProbeUsage = kLightProbesBlend};
        const Matrix4x4f matrix = thing.GetLocalToWorldMatrix();
        const bool hasInstances = PPtr<Material>(params.material)->GetEnableInstancingVariants();
        IntermediateRenderer* drawn = nullptr;
        // One instance is enough to take the instanced path. Things with a block, or whose
        // material has no instancing, are drawn as single meshes even when instances are asked
        // for.
        if (isInstanced && hasInstances && block == 0)
            drawn = InstancedMeshIntermediateRenderer::Create(params, cube, 0, {.data = &matrix}, 1);
        else
            drawn = new MeshIntermediateRenderer(params, cube, 0, matrix);
        AddIntermediateRenderer(drawn, cameraID);
    }
}

std::string PipelineStoriesTest::CompareWithoutRenderers()
{
    // Set on the objects directly, so the casts still remember the old values and the MakeAll in
    // FindDifference brings them back. The picture to compare with must be taken after this and
    // before DrawThings turns the renderers off.
    for (const auto& member : things.members) // what such draws don't have
    {
        member.owner->SetSortingOrder(0);
        member.owner->SetMaterialCount(1);
    }
    lines.members[0].owner->SetSortingOrder(0);
    const Picture seen = LookAsTheEngine();
    for (const bool isInstanced : {false, true})
        for (const int32_t cameraID : {0, camera.GetInstanceID()})
            for (const bool isPipeline : {false, true})
            {
                DrawThings(isInstanced, cameraID);
                const Picture drawn = isPipeline ? LookAsAPipeline(kWays[isInstanced ? 3 : 1]) : LookAsTheEngine();
                // The draws were added for this picture alone. Left in the scene, they would show
                // up again in the next round on top of its own.
                GetRendererScene().ClearIntermediateRenderers();
                if (!seen.LooksLike(drawn))
                    return std::string(isPipeline ? "a pipeline shows something else" : "it looks different") +
                           " without renderers" + (isInstanced ? ", as instances" : "") +
                           (cameraID ? ", for a camera" : "");
            }
    return "";
}

/// Beside things whose own materials are as ordered.
template <class Make>
std::string PipelineStoriesTest::CompareOrders(const char* what, Orders orders, const Make& makeMaterial)
{
    std::vector<Picture> ordered;
    // The ordered pictures come first, while the things still have their own materials.
    for (const Way& way : kWays)
        ordered.push_back(LookAsAPipeline(way, &orders));
    dynamic_array<Material*> made;
    const auto obey = [&](Renderer& renderer)
    {
        for (int32_t i = 0; i < renderer.GetMaterialCount(); ++i)
        {
            Material& own = *renderer.FindMaterial(i);
            made.push_back(&makeMaterial(own));
            renderer.SetMaterial(made.back()->GetInstanceID(), i);
        }
    };
    for (const auto& member : things.members)
        obey(*member.owner);
    // Ordered states reach only the passes tagged kShaderTagForwardBase, not the line, so its
    // material is left alone then. This has to be asked before orders is emptied.
    if (!orders.states)
        obey(*lines.members[0].owner);
    std::string difference;
    // Emptied but still passed on: AddCamera sorts back to front whenever it gets orders, even
    // empty ones. Both pictures are thus drawn in the same order, and a difference can only come
    // from the materials.
    orders = {};
    // There is no early return, as the scene has to be put right below. If several ways differ,
    // the last one is named.
    for (size_t i = 0; i < std::size(kWays); ++i)
        if (!LookAsAPipeline(kWays[i], &orders).LooksLike(ordered[i]))
            difference = std::string(what) + ", drawn " + kWays[i].name + ", looks different than on the things";
    // The line's material isn't one of its properties, so MakeAll wouldn't restore it. The copies
    // are destroyed last, when neither the line nor a thing uses them.
    lines.members[0].owner->SetMaterial(lineMaterial.GetInstanceID(), 0);
    MakeAll();
    for (Material* const material : made)
        DestroyObjectHighLevel(material);
    return difference;
}

std::string PipelineStoriesTest::CompareOrders()
{
    static const FastPropertyName s_DestBlend("_DestBlend"), s_ZWrite("_ZWrite"), s_ZTest("_ZTest"),
        s_Culling("_Culling");
    // Good only until the first CompareOrders below returns, since that calls MakeAll, which
    // destroys this material and makes another. The later comparisons must not use it.
    Material& paint = *s_Materials[1];
    std::string difference = CompareOrders("a material for all", {.material = paint.GetInstanceID()},
                                           [&](const Material& own) -> Material&
                                           {
                                               Material& copy = *Material::CreateMaterialCopy(paint, 0);
                                               // An ordered material changes the look of a thing
                                               // but not its place in the queues, so the copy takes
                                               // the queue of the material it replaces.
                                               copy.SetCustomRenderQueue(own.GetActualRenderQueue());
                                               return copy;
                                           });
    if (difference.empty())
        difference = CompareOrders("a shader for all", {.shader = plain.GetInstanceID()},
                                   [&](const Material& own) -> Material&
                                   {
                                       // An ordered shader still reads the values of the thing's
                                       // own material, so the copy starts from that and not from
                                       // paint.
                                       Material& copy = *Material::CreateMaterialCopy(own, 0);
                                       copy.SetShader(&plain);
                                       copy.SetCustomRenderQueue(own.GetCustomRenderQueue());
                                       return copy;
                                   });
    RenderStateBlock states = {.stencilRef = 0, .mask = 0};
    for (GfxBlendTarget& target : states.blend.targets)
        target.destination = target.destinationAlpha = kBlendOne;
    states.depth = {.depthWrite = false, .depthFunc = kFuncAlways};
    states.raster.cullMode = kCullFront;
    // states holds all three groups from the start, but the mask lets one through at a time. The
    // copies get the same change through the material's own properties, such as _Culling for the
    // raster state.
    for (const uint32_t mask : {RenderStateOverride::kBlend, RenderStateOverride::kDepth, RenderStateOverride::kRaster})
    {
        if (!difference.empty())
            break;
        states.mask = mask;
        difference = CompareOrders("a state for all", {.states = &states},
                                   [&](const Material& own) -> Material&
                                   {
                                       Material& copy = *Material::CreateMaterialCopy(own, 0);
                                       if (mask == RenderStateOverride::kBlend)
                                           copy.SetFloat(s_DestBlend, kBlendOne);
                                       else if (mask == RenderStateOverride::kRaster)
                                           copy.SetFloat(s_Culling, kCullFront);
                                       else
                                       {
                                           copy.SetFloat(s_ZWrite, 0);
                                           copy.SetFloat(s_ZTest, kFuncAlways);
                                       }
                                       return copy;
                                   });
    }
    return difference;
}

std::string PipelineStoriesTest::FindDifference()
{
    const Picture seen = LookAsTheEngine();
    // Only the first camera matters here, as the second is disabled for these pictures.
    const bool isWholeWindow = views.members[0].values[kRectangle] == 0;
    for (const Way& way : kWays)
        if ((isWholeWindow || !way.usesPass) && !seen.LooksLike(LookAsAPipeline(way)))
            return std::string("a pipeline that draws ") + way.name + " shows something else";
    Picture shadows[3]; // by casters
    for (uint32_t casters = 0; casters < std::size(shadows); ++casters)
    {
        shadows[casters] = LookAtShadows(false, casters);
        if (!shadows[casters].LooksLike(LookAtShadows(true, casters)))
            return "batches throw other shadows, of casters " + std::to_string(casters);
    }
    if (const std::string difference = CompareTwoCameras(); !difference.empty())
        return difference;
    if (const std::string difference = CompareWithoutRenderers(); !difference.empty())
        return difference;
    // Brings back the renderers, second materials and sorting orders that CompareWithoutRenderers
    // took away. The pictures from the start of this function are valid again after it, so the new
    // objects are compared with those.
    MakeAll();
    if (!shadows[0].LooksLike(LookAtShadows(true, 0)))
        return "it throws other shadows when made anew";
    // CompareOrders comes last and only if the scene looks right again, so its messages aren't
    // about objects that were badly remade.
    return seen.LooksLike(LookAsAPipeline(kWays[0])) ? CompareOrders() : "it looks different when made anew";
}
} // namespace

TEST_F(PipelineStoriesTest, ShowWhatTheEngineShows)
{
    TellStories({.count = 40, .length = 25},
                [this](ToldStory& story)
                {
                    // The cameras, the line and the sun come from the story before. Their values
                    // must be forgotten before MakeAll applies them.
                    materials.ForgetValues();
                    things.ForgetValues();
                    lines.ForgetValues();
                    views.ForgetValues();
                    scene.ForgetValues();
                    MakeAll();
                    // Of fifteen picks, 6 change a thing, 3 a material, 1 the line, 2 a camera and
                    // 1 the surroundings. The last 2 draw a frame, by engine or pipeline, so later
                    // changes meet what either has kept.
                    while (story.NextStep())
                        if (const int who = story.Pick(15); who < 6)
                            things.Change(story);
                        else if (who < 9)
                            materials.Change(story);
                        else if (who < 10)
                            lines.Change(story);
                        else if (who < 12)
                            views.Change(story);
                        else if (who < 13)
                            scene.Change(story);
                        else if (story.Toss())
                        {
                            story.Tell("the engine draws a frame");
                            LookAsTheEngine();
                        }
                        else
                        {
                            story.Tell("a pipeline draws a frame");
                            // Picks among the first four ways; the render pass and the lists of a
                            // command buffer are left to FindDifference.
                            LookAsAPipeline(kWays[story.Pick(4)]);
                        }
                    // Called in a statement of its own, because the operands of + have no fixed
                    // order. The log taken afterwards then also holds what the comparisons wrote.
                    const std::string difference = FindDifference();
                    return difference + log.TakeText().c_str();
                });
}
