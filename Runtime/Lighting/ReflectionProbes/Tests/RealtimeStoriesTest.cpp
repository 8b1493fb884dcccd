/*
 * Tells random stories of changes to a small scene of probes, things and a sky, and compares
 * pictures of three mirrors in it. Each table pairs a property's name and its number of values
 * with a function that applies one value, and a StoryCast picks from its table. At the end of a
 * story FindDifference waits until the probes have caught up, then looks again after waiting,
 * after switching the probes off and on, and after making everything anew. Each of these pictures
 * has to look like the first.
 */
#include "GameData/Mesh.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Environment/Skybox.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbe.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbes.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/SeenFrame.h"
#include "Tests/Support/StoryCast.h"

// Reflection probes take pictures of a room and its sky while all of them change. In the end the mirrors show what they
// would if everything had been made like that.

namespace
{
// --- Probes ---

constexpr StoryProperty<ReflectionProbe> kProbeProperties[] = {
    {"refreshing", 3, [](ReflectionProbe& probe, int value) { probe.SetTimeSlicingMode(value); }},
    {"resolution", 3, [](ReflectionProbe& probe, int value) { probe.SetResolution(16 << value); }},
    {"HDR", 2, [](ReflectionProbe& probe, int value) { probe.m_HDR = value != 0; }},
    {"place", 4,
     [](ReflectionProbe& probe, int value)
     {
         const float depth = probe.GetTransform().GetLocalPosition().z; // its own: among equals, the order would decide
         // The four values make a 2 by 2 grid across x and y: value 3 gives x = 0.5 and y = 0.7,
         // as value / 2 is an integer division.
         probe.GetTransform().SetLocalPosition({float(value % 2) - 0.5F, float(value / 2) * 0.7F, depth});
     }},
    {"size", 2, [](ReflectionProbe& probe, int value) { probe.m_BoxSize = Vector3f::kOne * (value ? 3 : 8); }},
    {"near plane", 2, [](ReflectionProbe& probe, int value) { probe.m_NearClip = value ? 2 : 0.3F; }},
    {"far plane", 2, [](ReflectionProbe& probe, int value) { probe.m_FarClip = value ? 2.5F : 100; }},
    {"layers", 2, [](ReflectionProbe& probe, int value) { probe.m_CullingMask.m_Bits = value ? ~2U : ~0U; }},
    {"clearing", 2, [](ReflectionProbe& probe, int value) { probe.m_ClearFlags = uint32_t(value) + 1; }},
    {"colour", 3,
     [](ReflectionProbe& probe, int value) {
         // Only red changes, through 0, 0.3 and 0.6.
         probe.m_BackGroundColor = {0.3F * float(value), 0.5F, 0, 1};
     }},
    {"brightness", 2, [](ReflectionProbe& probe, int value) { probe.m_IntensityMultiplier = value ? 0.5F : 1; }},
    {"disabled", 2, [](ReflectionProbe& probe, int value) { probe.SetEnabled(value == 0); }},
    {"mode", 2,
     [](ReflectionProbe& probe, int value)
     { probe.SetMode(value ? kReflectionProbeBaked : kReflectionProbeRealtime); }},
};

// --- The room ---

constexpr StoryProperty<MeshRenderer> kThingProperties[] = {
    {"colour", 3,
     [](MeshRenderer& thing, int value)
     {
         // The value is used as an index, so the property's count of 3 has to match the length of
         // this array. The same goes for the places and the ambient modes below.
         constexpr ColorRGBAf kColors[] = {{1, 0, 0, 1}, {0, 1, 0, 1}, {1, 1, 1, 1}};
         thing.FindMaterial(0)->SetColor(FastPropertyName("_Color"), kColors[value]);
     }},
    {"place", 4,
     [](MeshRenderer& thing, int value)
     {
         constexpr Vector3f kPlaces[] = {{-3, 0, 0}, {3, 0, -1}, {0, 2.5F, -2}, {0, 0, -3}};
         // MakeAll gives the things scales of 1.2, 1.4 and so on, which makes this 0.2, 0.4 and so
         // on. Two things at the same place are thus shifted apart: the one scaled by 1.4 lands at
         // (3, 0.4, -0.6) for value 1. Another way of scaling things would break this.
         const float index = thing.GetTransform().GetLocalScale().x - 1; // each has its own
         thing.GetTransform().SetLocalPosition(kPlaces[value] + Vector3f(0, index, index));
     }},
    {"layer", 2, [](MeshRenderer& thing, int value) { thing.GetGameObject().SetLayer(value); }},
    {"disabled", 2, [](MeshRenderer& thing, int value) { thing.SetEnabled(value == 0); }},
};

// --- The sky ---

PPtr<Material> s_Skies[2];

// Most of these change settings of the whole scene and ignore the camera. It is the owner because
// the camera's own sky has to be reached through it.
constexpr StoryProperty<Camera> kSkyProperties[] = {
    {"sky", 3,
     [](Camera&, int value)
     { GetRenderSettings().SetSkyboxMaterial(value < 2 ? static_cast<Material*>(s_Skies[value]) : nullptr); }},
    {"sky's colour", 3,
     [](Camera&, int value) {
         // Only the first sky is recoloured. The second keeps the colour it gets in the fixture's
         // constructor, so the two can be told apart.
         s_Skies[0]->SetColor(FastPropertyName("_Above"), {0.1F, 0.4F * float(value), 0.8F, 1});
     }},
    {"camera's own sky", 2,
     [](Camera& camera, int value)
     {
         // The component is dereferenced without a check, which relies on the constructor having
         // added a Skybox to the camera.
         auto& sky = *camera.GetGameObject().GetComponent<Skybox>();
         sky.SetMaterial(s_Skies[1]);
         sky.SetEnabled(value != 0);
     }},
    {"surroundings", 3,
     [](Camera&, int value)
     {
         constexpr int32_t kModes[] = {kAmbientSkybox, kAmbientTrilight, kAmbientFlat};
         GetRenderSettings().SetAmbientMode(kModes[value]);
     }},
    {"brightness of surroundings", 2,
     [](Camera&, int value) { GetRenderSettings().SetAmbientIntensity(value ? 0.5F : 1); }},
};

constexpr char kSky[] = "Runtime/Lighting/ReflectionProbes/Tests/Above.shader";

// The shaders, the cube and the camera are made by member initialisers, in the order of their
// declaration, so the constructor's body can already use them. The camera has to stay declared
// before the casts only by habit, but the shaders must come before anything that makes a material
// from them.
struct RealtimeStoriesTest : testing::Test, RenderingSystem
{
    RealtimeStoriesTest() : RenderingSystem(96, 72)
    {
        for (const char* each : {"CubeBlend", "CubeCopy", "CubeBlur"})
            AddEngineShader(each);
        GetQualitySettings().SetRealtimeReflectionProbes(true);
        // The skies are globals because the functions in the tables capture nothing and so can't
        // reach the fixture. Every new fixture fills them again.
        for (PPtr<Material>& sky : s_Skies)
            sky = Material::CreateMaterial(skyShader, 0);
        s_Skies[1]->SetColor(FastPropertyName("_Above"), {0.8F, 0.3F, 0.1F, 1});
        camera.SetFov(50);
        Add<Skybox>(camera.GetGameObject());
        // The scene's cast has a single member, whose owner is set here by hand. MakeAll never
        // destroys or replaces it and only applies its values again.
        sky.members[0].owner = &camera;
        for (const float x : {-1.2F, 0.0F, 1.2F})
        {
            // The mirrors belong to no cast, so they stay the same through every change and every
            // MakeAll. Their own colour is nearly black, which leaves the picture to what they
            // reflect.
            Material& material = *Material::CreateMaterial(shader, 0);
            material.SetColor(FastPropertyName("_Color"), {0.1F, 0.1F, 0.1F, 1});
            material.SetFloat(FastPropertyName("_Mirror"), 0.8F);
            MeshRenderer& mirror = AddMeshObject(cube, material, {x, 0, 0.5F}, {0.9F, 0.9F, 0.9F});
            mirror.GetTransform().SetLocalRotation(EulerToQuaternion({0.5F, 0.6F, 0}));
        }
        // One frame is drawn up front so that whatever it logs is dropped here and isn't counted
        // against the first story.
        Look();
        log.TakeText(); // there are no scripts
    }

    // Replaces the probes and things by new ones and applies the sky's values again. A story
    // begins with it after the values are forgotten, while FindDifference calls it with the values
    // that the story has left, to get the same scene without its history.
    void MakeAll()
    {
        probes.DestroyAll();
        things.DestroyAll();
        float depth = 0;
        probes.MakeAll(
            [&]() -> ReflectionProbe&
            {
                // The depths start over in every MakeAll, 0.1 for the first probe and 0.2 for the
                // second, so a remade probe stands where its predecessor did.
                auto& probe = Add<ReflectionProbe>(MakeGameObject("Probe", {0, 0, depth += 0.1F}));
                probe.SetMode(kReflectionProbeRealtime);
                probe.SetRefreshMode(kRefreshEveryFrame);
                return probe;
            });
        float size = 1;
        things.MakeAll(
            [&]() -> MeshRenderer& {
                // The growing scale also serves as the thing's identity: its "place" property
                // derives an offset from it.
                return AddMeshObject(cube, *Material::CreateMaterial(shader, 0), {0, 0, 0},
                                     Vector3f::kOne * (size += 0.2F));
            });
        sky.SetAll();
    }
    Picture Look()
    {
        ShowNextFrame();
        RenderFrame();
        return window.GetPicture();
    }
    // Lets a frame pass for the probes without drawing the camera's picture. Time goes first, so
    // that the probes update within the new frame, whose number LookLater compares with.
    void ShowNextFrame()
    {
        GetTimeManager().Update(0);
        GetReflectionProbes().Update();
    }
    bool HaveRendered(int64_t since)
    {
        // Probes that are disabled or not realtime count as done, since waiting for a picture from
        // them could go on forever. Without probes the answer is true.
        return std::ranges::all_of(probes.members,
                                   [&](const auto& member)
                                   {
                                       const ReflectionProbe& probe = *member.owner;
                                       return !probe.GetEnabled() || probe.m_Mode != kReflectionProbeRealtime ||
                                              probe.IsFinishedRendering(int32_t(since));
                                   });
    }
    /// When each probe has taken a whole picture.
    Picture LookLater()
    {
        GetRenderSettings().UpdateAmbientProbeFromSkybox();
        for (const bool isBegun : {true, false}) // the first may have begun earlier
        {
            ShowNextFrame();
            // The frame to wait for is fixed once, when the loop starts, while ShowNextFrame moves
            // the count on. If the count is 10 in the first round, pictures since frame 10 are
            // awaited; if it is 16 in the second, those since frame 17. The second round thus asks
            // for a picture begun after the first had finished, which has seen all of the changes.
            for (const int64_t now = GetTimeManager().GetFrameCount() + !isBegun; !HaveRendered(now);)
                ShowNextFrame();
        }
        return Look();
    }
    void ChangeAnything(ToldStory& story)
    {
        // Two of the four outcomes go to the probes, one to the things and one to the scene.
        if (const int who = story.Pick(4); who < 2)
            probes.Change(story);
        else if (who == 2)
            things.Change(story);
        else
            sky.Change(story);
    }
    /// Into a texture of a script's own, which goes, perhaps before the picture is there.
    void RenderForAWhile(ToldStory& story)
    {
        // Everything is picked and told before the probe is asked whether it is enabled, so the
        // story's choices don't depend on its state.
        const size_t index = size_t(story.Pick(int(probes.members.size())));
        const int mode = story.Pick(3), frames = story.Pick(4);
        const bool isForced = story.Toss();
        story.Tell("probe %zu renders into another texture for %d frames, in mode %d%s", index, frames, mode,
                   isForced ? ", at once" : "");
        RenderTexture& texture = *MakeObject<RenderTexture>();
        RenderTextureDesc desc;
        desc.width = desc.height = 32;
        desc.dimension = kTexDimCube;
        desc.flags = kRTFlagMipMap;
        texture.SetRenderTextureDesc(desc);
        ReflectionProbe& probe = *probes.members[index].owner;
        // A disabled probe gets no request, but the frames still pass and the texture still goes.
        if (probe.GetEnabled())
            probe.ScheduleRender(mode, &texture, isForced);
        for (int i = 0; i < frames; ++i)
            Look();
        // With 0 frames this follows directly on the request, so the probe has to cope with a
        // target that vanishes before any frame is shown.
        DestroyObjectHighLevel(&texture);
    }
    std::string FindDifference();

    Shader& shader = AddShaderFile("Samples/Shaders/Lit.shader");
    Shader& skyShader = AddShaderFile(kSky);
    Mesh& cube = MakeMesh(GameData::CubeMesh());
    Camera& camera = Add<Camera>(MakeGameObject("Eye", {0, 0.4F, -5}));
    StoryCast<ReflectionProbe, std::size(kProbeProperties)> probes{"probe", kProbeProperties, 2};
    StoryCast<MeshRenderer, std::size(kThingProperties)> things{"thing", kThingProperties, 3};
    StoryCast<Camera, std::size(kSkyProperties)> sky{"the scene", kSkyProperties, 1};
};

// Gives an empty text if nothing differs, otherwise the first check that failed. The order
// matters: MakeAll comes last because it wipes out the history that the earlier checks look at.
std::string RealtimeStoriesTest::FindDifference()
{
    const Picture seen = LookLater();
    // Each call takes a new picture and holds it against the first one, not against the one
    // before, so small changes can't add up unnoticed.
    const auto isSame = [&] { return seen.LooksLike(LookLater()); };
    if (!isSame())
        return "it looks different later";
    for (const auto& member : probes.members)
    {
        const bool isEnabled = member.owner->GetEnabled();
        // Switched to the opposite and back, so an enabled probe goes off and on, a disabled one
        // on and off, and both end as they were.
        member.owner->SetEnabled(!isEnabled);
        member.owner->SetEnabled(isEnabled);
    }
    if (!isSame())
        return "it looks different after it was off and on";
    MakeAll();
    return isSame() ? "" : "it looks different when made anew";
}
} // namespace

TEST_F(RealtimeStoriesTest, MirrorsShowWhatIsAround)
{
    TellStories({.count = 5, .length = 20},
                [this](ToldStory& story)
                {
                    // The values have to go before MakeAll, or the new story would begin with
                    // those of the last one.
                    probes.ForgetValues();
                    things.ForgetValues();
                    sky.ForgetValues();
                    MakeAll();
                    // Of ten outcomes, eight change something between frames, one renders into a
                    // passing texture, and one hands a change over together with a frame.
                    while (story.NextStep())
                        if (const int who = story.Pick(10); who < 8)
                            ChangeAnything(story);
                        else if (who == 8)
                            RenderForAWhile(story);
                        else
                        {
                            SeeFrame(
                                story, [this] { Look(); }, [&] { ChangeAnything(story); });
                            log.TakeText(); // what comes on while a probe is drawn has to wait, which is told
                        }
                    return FindDifference() + log.TakeText().c_str();
                });
}
