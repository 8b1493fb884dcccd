#include "GameData/Texture.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Lines/TrailRenderer.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/MeshIntermediateRenderers.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/PipelinePictures.h"
#include "Tests/Support/QuarterViews.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/SeenFrame.h"
#include "Tests/Support/StoryCast.h"

#include <vector>

// Two trails take the same way. One changes its look meanwhile, is asked for this and that, and isn't always seen. In
// the end the other gets that look, too, and they are the same.

namespace
{
constexpr size_t kMaterialCount = 2;
PPtr<Material> s_Materials[kMaterialCount];

template <auto kMember, auto... kValues>
void SetParameter(TrailRenderer& trail, int value)
{
    constexpr std::remove_cvref_t<decltype(std::declval<LineParameters>().*kMember)> kAll[] = {kValues...};
    trail.SetParameter(kMember, kAll[value]);
}

constexpr StoryProperty<TrailRenderer> kLookProperties[] = {
    {"material", kMaterialCount,
     [](TrailRenderer& trail, int value) { trail.SetMaterial(s_Materials[value].GetInstanceID(), 0); }},
    {"widths", 4,
     [](TrailRenderer& trail, int value)
     {
         constexpr float kWidths[][2] = {{0.4F, 0.4F}, {1, 0}, {0.1F, 0.8F}, {0, 1.5F}};
         trail.ChangeParameters().SetStartWidth(kWidths[value][0]);
         trail.ChangeParameters().SetEndWidth(kWidths[value][1]);
     }},
    {"start's colour", 3,
     [](TrailRenderer& trail, int value) {
         trail.ChangeParameters().SetStartColor({1, 0.5F * float(value), 0, 1});
     }},
    {"end's colour", 2,
     [](TrailRenderer& trail, int value) {
         trail.ChangeParameters().SetEndColor({0, 0.5F, 1, value ? 0.2F : 1});
     }},
    {"corners", 3, &SetParameter<&LineParameters::numCornerVertices, 0, 1, 5>},
    {"caps", 3, &SetParameter<&LineParameters::numCapVertices, 0, 1, 4>},
    {"alignment", 2, &SetParameter<&LineParameters::alignment, kLineAlignView, kLineAlignTransformZ>},
    {"texture", 5,
     &SetParameter<&LineParameters::textureMode, kLineTextureStretch, kLineTextureTile,
                   kLineTextureDistributePerSegment, kLineTextureRepeatPerSegment, kLineTextureStatic>},
    {"texture's scale", 3,
     [](TrailRenderer& trail, int value)
     { trail.SetParameter(&LineParameters::textureScale, Vector2f(1 + float(value) / 2, 1 - float(value))); }},
    {"light", 2, &SetParameter<&LineParameters::generateLightingData, false, true>},
    {"order", 2, [](TrailRenderer& trail, int value) { trail.SetSortingOrder(int16_t(value)); }},
    {"layer", 2, [](TrailRenderer& trail, int value) { trail.GetGameObject().SetLayer(value); }},
};

// --- The way ---

/// What both trails do. It takes the values from 0 up to `count`.
struct Step
{
    const char* name;
    int count;
    void (*take)(TrailRenderer& trail, int value);
};
void MoveTo(TrailRenderer& trail, int value)
{
    trail.GetTransform().SetPosition({float(value % 5) - 2, float(value / 5 % 4) - 1.5F, float(value / 20)});
}
constexpr Step kSteps[] = {
    {"it moves", 40, &MoveTo},
    {"it moves", 40, &MoveTo},
    {"it turns", 3,
     [](TrailRenderer& trail, int value) {
         trail.GetTransform().SetRotation(EulerToQuaternion({0.4F * float(value), 0, 0}));
     }},
    {"its size", 3,
     [](TrailRenderer& trail, int value) { trail.GetTransform().SetLocalScale(Vector3f::kOne * float(value)); }},
    {"it emits", 2, [](TrailRenderer& trail, int value) { trail.SetEmitting(value == 0); }},
    {"how long it lasts", 3, [](TrailRenderer& trail, int value) { trail.SetTime(1 + float(value)); }},
    {"least distance", 3, [](TrailRenderer& trail, int value) { trail.SetMinVertexDistance(0.1F + float(value)); }},
    {"it is cleared", 1, [](TrailRenderer& trail, int) { trail.Clear(); }},
    {"points are added", 3,
     [](TrailRenderer& trail, int value)
     {
         constexpr Vector3f kPoints[] = {{1, 1, 0}, {-1, 1, 0}, {0, -1, 1}};
         trail.AddPositions({kPoints, size_t(value + 1)});
     }},
    {"its first points move", 2,
     [](TrailRenderer& trail, int value)
     {
         constexpr Vector3f kPoints[] = {{0, 1.5F, 0}, {0.5F, 1, 0}};
         trail.SetPositions({kPoints, size_t(value + 1)});
     }},
    {"the world's origin moves, and it with it", 3,
     [](TrailRenderer& trail, int value)
     {
         const Vector3f way(64 * float(value + 1), 0, 0);
         for (const Vector3f& there : {way, -way})
         {
             RenderingSystem::RenderFrame(); // it forgets what is too old
             std::vector<Vector3f> points(size_t(trail.GetPositionCount()));
             trail.GetPositions(points);
             for (Vector3f& point : points)
                 point += there;
             trail.SetPositions(points); // which brings it up to date, so they go first
             Transform& transform = trail.GetTransform();
             transform.SetPosition(transform.GetPosition() + there);
             if (points.empty())
                 trail.Clear(); // or it would begin where it was
         }
     }},
    {"it is off for a while", 20,
     [](TrailRenderer& trail, int value)
     {
         trail.SetEnabled(false);
         MoveTo(trail, value);
         trail.SetEnabled(true);
     }},
};

/// What changes nothing.
void (*const kQuestions[])(TrailRenderer& trail, Camera& camera) = {
    [](TrailRenderer& trail, Camera&) { trail.GetPositionCount(); },
    [](TrailRenderer& trail, Camera&) { trail.GetWorldAABB(); },
    [](TrailRenderer& trail, Camera& camera)
    {
        Mesh& mesh = *Mesh::Create();
        trail.BakeMesh(mesh, camera, true);
        DestroyObjectHighLevel(&mesh);
    },
    [](TrailRenderer& trail, Camera&)
    {
        std::vector<Vector3f> points(size_t(trail.GetPositionCount()));
        trail.GetPositions(points);
        trail.SetPositions(points);
    },
};

struct TrailStoriesTest : testing::Test, RenderingSystem
{
    TrailStoriesTest() : RenderingSystem(96, 72)
    {
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor({0, 0, 0.3F, 1});
        const char kStripes[] = "\xFF\xFF\xFF\xFF\x80\x80\x80\xFF\xFF\xFF\x00\xFF\x00\x00\x00\xFF";
        const std::string pixels(kStripes, std::size(kStripes) - 1);
        Texture2D& stripes = MakeTexture({.name = "Stripes", .width = 4, .height = 1, .pixels = pixels, .wrapMode = 0});
        for (PPtr<Material>& material : s_Materials)
            material = Material::CreateMaterial(AddEngineShader("SpritesDefault"), 0);
        s_Materials[1]->SetTexture(FastPropertyName("_MainTex"), &stripes);
        Look();
        log.TakeText(); // there are no scripts
    }

    TrailRenderer& MakeTrail()
    {
        auto& trail = Add<TrailRenderer>(MakeGameObject("Trail", {0, 0, 0}));
        trail.SetMaterialCount(1);
        return trail;
    }
    void MakeAll()
    {
        for (TrailRenderer* const trail : {static_cast<TrailRenderer*>(changed.members[0].owner), quiet})
            if (trail)
                DestroyObjectHighLevel(&trail->GetGameObject());
        changed.MakeAll([&]() -> TrailRenderer& { return MakeTrail(); });
        quiet = &MakeTrail();
        Look(); // a trail begins where it was when it was first asked for anything
    }

    Picture Look()
    {
        RenderFrame();
        return window.GetPicture();
    }
    static void Wait(float seconds)
    {
        GetTimeManager().SetCaptureDeltaTime(seconds);
        GetTimeManager().Update(0);
    }
    std::string FindDifference();

    Camera& camera = Add<Camera>(MakeGameObject("Eye", {0, 0, -6}));
    StoryCast<TrailRenderer, std::size(kLookProperties)> changed{"the trail", kLookProperties, 1};
    TrailRenderer* quiet = nullptr;
};

std::string TrailStoriesTest::FindDifference()
{
    TrailRenderer& trail = *changed.members[0].owner;
    for (size_t i = 0; i < std::size(kLookProperties); ++i)
        kLookProperties[i].set(*quiet, changed.members[0].values[i]);
    const auto getPoints = [](TrailRenderer& of)
    {
        std::vector<Vector3f> points(size_t(of.GetPositionCount()));
        of.GetPositions(points);
        return points;
    };
    if (getPoints(trail) != getPoints(*quiet))
        return "it has other points";
    AABB bounds = trail.GetWorldAABB();
    const AABB expected = quiet->GetWorldAABB();
    bounds.m_Extent += Vector3f::kOne * 0.001F;                       // rounded
    if (Max(bounds.GetMax(), expected.GetMax()) != bounds.GetMax() || // points that are gone may still be in it
        Min(bounds.GetMin(), expected.GetMin()) != bounds.GetMin())
        return "its bounds don't hold all of it";
    quiet->GetGameObject().SetActive(false);
    const Picture seen = Look();
    quiet->GetGameObject().SetActive(true);
    trail.GetGameObject().SetActive(false);
    if (!seen.LooksLike(Look()))
        return "it looks different";
    if (std::string fault = FindWhatVanishes(camera, seen, [&] { return Look(); }); !fault.empty())
        return fault;
    if (std::string fault = FindPipelineDifference(seen, window); !fault.empty())
        return fault;

    if (quiet->GetParameters().textureMode == kLineTextureStatic) // a mesh has it from the front on
        return "";
    Mesh& mesh = *Mesh::Create();
    quiet->BakeMesh(mesh, camera, true);
    quiet->GetGameObject().SetActive(false);
    const RenderParams params = {.material = quiet->GetMaterial(0)};
    AddIntermediateRenderer(new MeshIntermediateRenderer(params, mesh, 0, Matrix4x4f::identity), 0);
    const bool isSameAsMesh = seen.LooksLike(Look());
    GetRendererScene().ClearIntermediateRenderers();
    DestroyObjectHighLevel(&mesh);
    return isSameAsMesh ? "" : "the mesh that is made of it looks different";
}
} // namespace

TEST_F(TrailStoriesTest, LookAsIfTheyHadAlwaysBeenLikeThat)
{
    TellStories(
        {.count = 100, .length = 30},
        [this](ToldStory& story)
        {
            changed.ForgetValues();
            MakeAll();
            while (story.NextStep())
                if (const int who = story.Pick(10); who < 4)
                {
                    const Step& step = story.Pick(kSteps);
                    const int value = story.Pick(step.count);
                    const int tenths = 1 + story.Pick(5);
                    story.Tell("%s: %d, and %d tenths of a second pass", step.name, value, tenths);
                    for (TrailRenderer* const trail : {static_cast<TrailRenderer*>(changed.members[0].owner), quiet})
                        step.take(*trail, value);
                    Look();
                    Wait(0.1F * float(tenths));
                }
                else if (who < 7)
                    changed.Change(story);
                else if (who == 7)
                    SeeFrame(
                        story, [this] { Look(); }, [&] { changed.Change(story); });
                else
                {
                    const int question = story.Pick(int(std::size(kQuestions)));
                    story.Tell("question %d", question);
                    kQuestions[question](*changed.members[0].owner, camera);
                }
            return FindDifference() + log.TakeText().c_str();
        });
}
