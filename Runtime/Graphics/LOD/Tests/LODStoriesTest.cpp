#include "GameData/Mesh.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/Billboards/BillboardRenderer.h"
#include "Runtime/Graphics/LOD/LODGroupManager.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/ScriptableRendering/ScriptableRenderContext.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderTags.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/QuarterViews.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/SeenFrame.h"
#include "Tests/Support/StoryCast.h"

// Trees with levels of detail, the last of which are billboards, change while a camera looks, and so does the camera.
// In the end they look as if they had been made like that.

namespace
{
// --- Billboards ---

constexpr size_t kBillboardCount = 2;
PPtr<BillboardAsset> s_Billboards[kBillboardCount];

constexpr StoryProperty<BillboardAsset> kBillboardProperties[] = {
    {"width", 3, [](BillboardAsset& asset, int value) { asset.SetWidth(1 + 0.6F * float(value)); }},
    {"height", 2, [](BillboardAsset& asset, int value) { asset.SetHeight(value ? 1.2F : 2); }},
    {"bottom", 2, [](BillboardAsset& asset, int value) { asset.SetBottom(value ? -1 : -0.5F); }},
    {"outline", 3,
     [](BillboardAsset& asset, int value)
     {
         constexpr Vector2f kCorners[] = {{0, 0}, {0.5F, 1}, {1, 0}, {0.5F, 0.2F}};
         constexpr uint16_t kTriangles[] = {0, 1, 3, 3, 1, 2};
         asset.SetVertices({kCorners, value == 2 ? size_t(3) : 4});
         asset.SetIndices({kTriangles, value == 0 ? size_t(6) : 3});
     }},
    {"images", 2,
     [](BillboardAsset& asset, int value)
     {
         const std::vector<Vector4f> images(value ? 4 : 2, Vector4f(0, 0, 1, 1));
         asset.SetImageTexCoords(images);
     }},
};

// --- Trees ---

Renderer& GetPart(const LODGroup& tree, int index)
{
    return *tree.GetTransform().GetChild(index).GetGameObject().GetComponent<Renderer>();
}

/// Which of the parts belong to a level.
struct LevelPlan
{
    float height;
    float fadeWidth;
    std::vector<int> parts;
};
const std::vector<LevelPlan> kLevelPlans[] = {
    {{0.4F, 1, {0, 1}}, {0.2F, 0.8F, {2}}, {0.05F, 1, {3}}},
    {{0.4F, 0, {0, 1}}, {0.2F, 0, {2}}, {0.05F, 0, {3}}},
    {{0.5F, 0.5F, {0, 1}}, {0.15F, 0.5F, {1, 2}}},
    {{0.3F, 1, {3}}},
};
/// In place of the bounds of its parts, which come and go.
void SetSize(LODGroup& tree, int value)
{
    tree.SetSize(value == 1 ? 3.4F : 2);
    tree.SetLocalReferencePoint(value == 2 ? Vector3f(0, 2, 2) : Vector3f::kZero);
}
void SetLevels(LODGroup& tree, int value)
{
    dynamic_array<LOD> levels;
    for (const LevelPlan& plan : kLevelPlans[value])
    {
        LOD& level = levels.emplace_back();
        level.screenRelativeHeight = plan.height;
        level.fadeTransitionWidth = plan.fadeWidth;
        for (const int part : plan.parts)
            level.renderers.push_back(&GetPart(tree, part));
    }
    tree.SetLODs(std::move(levels));
    SetSize(tree, 0);
}

constexpr StoryProperty<LODGroup> kTreeProperties[] = {
    {"levels", std::size(kLevelPlans), &SetLevels, true},
    {"size", 3, &SetSize},
    {"fading", 3,
     [](LODGroup& tree, int value)
     {
         constexpr int32_t kModes[] = {kLODCrossFade, kLODNoFading, kLODSpeedTree};
         tree.SetFadeMode(kModes[value]);
     }},
    {"fading in time", 2, [](LODGroup& tree, int value) { tree.SetAnimateCrossFading(value != 0); }},
    {"flat end", 2, [](LODGroup& tree, int value) { tree.SetLastLODIsBillboard(value != 0); }},
    {"distance", 6,
     [](LODGroup& tree, int value)
     {
         constexpr float kDistances[] = {2, 0, 4, 6, 11, 40};
         Vector3f place = tree.GetTransform().GetLocalPosition();
         place.z = kDistances[value] + 0.1F * place.x; // each has its own, so that no two faces lie in one plane
         tree.GetTransform().SetLocalPosition(place);
     }},
    {"scale", 5,
     [](LODGroup& tree, int value)
     {
         constexpr Vector3f kScales[] = {{1, 1, 1}, {2, 2, 2}, {-1, 1, 1}, {0.4F, 0.8F, 0.6F}, {0, 0, 0}};
         tree.GetTransform().SetLocalScale(kScales[value]);
     }},
    {"angle", 3,
     [](LODGroup& tree, int value) {
         tree.GetTransform().SetLocalRotation(EulerToQuaternion({0, 1.1F * float(value), 0}));
     }},
    {"billboard", kBillboardCount + 1,
     [](LODGroup& tree, int value)
     {
         auto& renderer = static_cast<BillboardRenderer&>(GetPart(tree, 3));
         renderer.SetBillboard(value < int(kBillboardCount) ? s_Billboards[value] : PPtr<BillboardAsset>());
     }},
    {"a part's absence", 4,
     [](LODGroup& tree, int value)
     {
         for (const int part : {1, 2, 3})
             GetPart(tree, part).SetEnabled(part != value);
     }},
    {"absence", 3,
     [](LODGroup& tree, int value)
     {
         tree.SetEnabled(false); // it forgets a forced level
         tree.SetEnabled(value != 1);
         tree.GetGameObject().SetActive(value != 2);
     },
     true},
    {"forced level", 5,
     [](LODGroup& tree, int value)
     {
         if (tree.GetManagerIndex()) // or it would be refused
             tree.ForceLOD(value - 1);
     }},
};
constexpr size_t kAbsence = FindProperty(kTreeProperties, "absence");
constexpr size_t kForcedLevel = FindProperty(kTreeProperties, "forced level");

// --- The camera ---

constexpr StoryProperty<Camera> kCameraProperties[] = {
    {"angle of view", 3, [](Camera& camera, int value) { camera.SetFov(60 - 18 * float(value)); }},
    {"orthographic", 2, [](Camera& camera, int value) { camera.SetOrthographic(value != 0); }},
    {"size", 2, [](Camera& camera, int value) { camera.SetOrthographicSize(value ? 7 : 3); }},
    {"place", 3,
     [](Camera& camera, int value) {
         camera.GetTransform().SetLocalPosition({0.5F * float(value), 0.5F, -4 - float(value)});
     }},
    {"bias", 3, [](Camera&, int value) { GetQualitySettings().SetLODBias(value == 0   ? 1
                                                                         : value == 1 ? 2
                                                                                      : 0.5F); }},
    {"coarsest first level", 3, [](Camera&, int value) { GetQualitySettings().SetMaximumLODLevel(value); }},
    {"hard changes", 2, [](Camera&, int value) { GetQualitySettings().SetEnableLODCrossFade(value == 0); }},
};

constexpr ColorRGBAf kBackground(0, 0, 0.3F, 1);

struct LODStoriesTest : testing::Test, RenderingSystem
{
    LODStoriesTest() : RenderingSystem(96, 72)
    {
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor(kBackground);
        view.members[0].owner = &camera;
        constexpr ColorRGBAf kColors[] = {{0.2F, 1, 0.2F, 1}, {0.6F, 0.4F, 0.2F, 1}, {1, 1, 0, 1}};
        for (Material*& material : materials)
        {
            material = Material::CreateMaterial(AddShaderFile("Runtime/Graphics/LOD/Tests/Level.shader"), 0);
            material->SetColor(FastPropertyName("_Color"), kColors[&material - materials]);
            material->SetEnableInstancingVariants(&material == materials);
        }
        GetTimeManager().SetCaptureDeltaTime(0.2F);
        Look();
        log.TakeText(); // there are no scripts
    }

    void MakeAll()
    {
        for (const auto& member : trees.members)
            if (LODGroup* const tree = member.owner)
                DestroyObjectHighLevel(&tree->GetGameObject());
        for (const auto& member : billboards.members)
            if (BillboardAsset* const billboard = member.owner)
                DestroyObjectHighLevel(billboard);
        PPtr<BillboardAsset>* next = s_Billboards;
        billboards.MakeAll(
            [&]() -> BillboardAsset&
            {
                BillboardAsset& asset = *MakeObject<BillboardAsset>();
                asset.Reset();
                asset.SetMaterial(flatMaterial);
                *next++ = &asset;
                return asset;
            });
        float x = -2.5F;
        trees.MakeAll([&]() -> LODGroup& { return MakeTree(x += 1.2F); });
        view.SetAll();
    }
    /// Leaves, a trunk, the two as one, and a picture of them.
    LODGroup& MakeTree(float x)
    {
        GameObject& tree = MakeGameObject("Tree", {x, 0, 0});
        MeshRenderer* const parts[] = {&AddMeshObject(cube, *materials[0], {0, 0.5F, 0}, {1, 1, 1}),
                                       &AddMeshObject(cube, *materials[1], {0, -0.5F, 0}, {0.4F, 1, 0.4F}),
                                       &AddMeshObject(cube, *materials[2], {0, 0, 0}, {0.8F, 2, 0.8F})};
        for (MeshRenderer* const part : parts)
            part->GetTransform().SetParent(tree.GetTransform(), Transform::kKeepLocalPose);
        GameObject& picture = MakeGameObject("Picture", {0, 0, 0});
        Add<BillboardRenderer>(picture);
        picture.GetTransform()->SetParent(tree.GetTransform(), Transform::kKeepLocalPose);
        return Add<LODGroup>(tree);
    }

    void Change(ToldStory& story);
    /// A frame later than the last.
    Picture Look()
    {
        GetTimeManager().Update(0);
        RenderFrame();
        return window.GetPicture();
    }
    Picture LookAsAPipeline(uint32_t flags);
    std::string FindDifference();

    Mesh& cube = MakeMesh(GameData::CubeMesh());
    Material* materials[3];
    Material* flatMaterial = Material::CreateMaterial(AddShaderFile("Runtime/Graphics/LOD/Tests/Billboard.shader"), 0);
    Camera& camera = Add<Camera>(MakeGameObject("Eye", {0, 0, 0}));
    StoryCast<BillboardAsset, std::size(kBillboardProperties)> billboards{"billboard", kBillboardProperties,
                                                                          kBillboardCount};
    StoryCast<LODGroup, std::size(kTreeProperties)> trees{"tree", kTreeProperties, 4};
    StoryCast<Camera, std::size(kCameraProperties)> view{"the camera", kCameraProperties, 1};
};

/// What a render pipeline of the game's own draws.
Picture LODStoriesTest::LookAsAPipeline(uint32_t flags)
{
    dynamic_array<Camera*> cameras;
    ScriptableRenderContext context(cameras);
    ScriptableCullingParameters parameters;
    EXPECT_TRUE(GetScriptableCullingParameters(camera, parameters));
    const ScriptableCullResults* const seen = context.Cull(parameters);
    window.Activate();
    GetGfxDevice()->Clear(kGfxClearAll, kBackground, 1, 0);
    context.SetupCameraProperties(camera);
    RendererDrawingSettings drawing = {.flags = flags};
    drawing.passNames[0] = kShaderTagSRPDefaultUnlit;
    drawing.sorting.worldToCamera = camera.GetWorldToCameraMatrix();
    drawing.sorting.cameraPosition = camera.GetPosition();
    context.DrawRenderers({seen, drawing, {}});
    context.Submit();
    return window.GetPicture();
}

std::string LODStoriesTest::FindDifference()
{
    const auto settle = [&]
    {
        for (int i = 0; i < 4; ++i) // a level fades for half a second
            Look();
        return Look();
    };
    const Picture seen = settle();
    const auto isSame = [&] { return seen.LooksLike(settle()); };
    if (!isSame())
        return "it looks different later";
    if (std::string fault = FindWhatVanishes(*view.members[0].owner, seen, settle); !fault.empty())
        return fault;
    GetBuildSettings().enableDynamicBatching = false;
    const bool isSameAlone = isSame();
    GetBuildSettings().enableDynamicBatching = true;
    if (!isSameAlone)
        return "it looks different without batches";
    for (const uint32_t flags : {0U, uint32_t(RendererDrawingSettings::kInstancing)})
        if (!seen.LooksLike(LookAsAPipeline(flags)))
            return "a render pipeline shows something else, with flags " + std::to_string(flags);

    std::vector<Object*> clones;
    for (const auto& member : trees.members)
    {
        clones.push_back(CloneObject(member.owner->GetGameObject()));
        if (auto* const clone = static_cast<GameObject*>(clones.back())->GetComponent<LODGroup>();
            clone->GetManagerIndex())
            clone->ForceLOD(member.values[kForcedLevel] - 1); // which isn't stored
    }
    for (const auto& member : trees.members)
        member.owner->GetGameObject().SetActive(false);
    const bool isSameCloned = isSame();
    for (Object* const clone : clones)
        DestroyObjectHighLevel(clone);
    if (!isSameCloned)
        return "its clone looks different";

    for (const auto& member : trees.members)
        for (size_t i = 0; i < std::size(kTreeProperties); ++i)
            if (member.values[i] != 0 || i == kAbsence || i == kForcedLevel)
                kTreeProperties[i].set(*member.owner, member.values[i]);
    if (!isSame())
        return "it looks different after it was off and on";
    MakeAll();
    return isSame() ? "" : "it looks different when made anew";
}

void LODStoriesTest::Change(ToldStory& story)
{
    if (const int who = story.Pick(10); who < 6)
        trees.Change(story);
    else if (who < 7)
        billboards.Change(story);
    else if (who < 8)
        view.Change(story);
    else
        SeeFrame(
            story, [this] { Look(); }, [&] { Change(story); });
}
} // namespace

TEST_F(LODStoriesTest, LookAsIfMadeLikeThat)
{
    TellStories({.count = 25, .length = 20},
                [this](ToldStory& story)
                {
                    billboards.ForgetValues();
                    trees.ForgetValues();
                    view.ForgetValues();
                    MakeAll();
                    while (story.NextStep())
                        Change(story);
                    return FindDifference() + log.TakeText().c_str();
                });
}
