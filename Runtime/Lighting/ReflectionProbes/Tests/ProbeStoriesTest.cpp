#include "GameData/Lighting.h"
#include "GameData/Mesh.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Cubemap.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/LightProbes/LightProbes.h"
#include "Runtime/Lighting/LightProbes/LightProbesManager.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbe.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbes.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/ScriptableRendering/ScriptableRenderContext.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/PipelinePictures.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/SeenFrame.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/StoryCast.h"

// Mirrors stand among reflection probes and light probes. All of them move and change, and so does what is around. In
// the end all looks as if it had been made like that.

namespace
{
/// In depth each has a place of its own, so that none hides behind another.
void SetPlace(Component& component, float x, float y)
{
    const float depth = component.GetTransform().GetLocalPosition().z;
    component.GetTransform().SetLocalPosition({x + 0.9F * depth, y + 0.1F * depth, depth});
}

constexpr size_t kCubeCount = 3;
PPtr<Cubemap> s_Cubes[kCubeCount];

/// Of two that count the same, the order of their coming decides: their boxes differ a little.
Vector3f GetBoxSize(ReflectionProbe& probe, float size)
{
    return Vector3f::kOne * (size + 0.3F * probe.GetTransform().GetLocalPosition().z);
}

constexpr StoryProperty<ReflectionProbe> kProbeProperties[] = {
    {"picture", kCubeCount + 1,
     [](ReflectionProbe& probe, int value)
     {
         probe.SetMode(kReflectionProbeCustom);
         probe.SetCustomBakedTexture(value < int(kCubeCount) ? PPtr<Texture>(s_Cubes[value].GetInstanceID())
                                                             : PPtr<Texture>());
     }},
    {"place", 6,
     [](ReflectionProbe& probe, int value) { SetPlace(probe, float(value % 3) * 1.1F - 1, float(value / 3) * 0.7F); }},
    {"size", 3,
     [](ReflectionProbe& probe, int value) { probe.m_BoxSize = GetBoxSize(probe, 3 - 0.8F * float(value)); }},
    {"offset", 2,
     [](ReflectionProbe& probe, int value) {
         probe.m_BoxOffset = {0, value ? 0.4F : 0.0F, 0};
     }},
    {"importance", 3, [](ReflectionProbe& probe, int value) { probe.SetImportance(value); }},
    {"blend distance", 3, [](ReflectionProbe& probe, int value) { probe.SetBlendDistance(0.6F * float(value)); }},
    {"brightness", 3, [](ReflectionProbe& probe, int value) { probe.m_IntensityMultiplier = 1 - 0.4F * float(value); }},
    {"box projection", 2, [](ReflectionProbe& probe, int value) { probe.m_BoxProjection = value != 0; }},
    {"disabled", 2, [](ReflectionProbe& probe, int value) { probe.SetEnabled(value == 0); }},
    {"inactive", 2, [](ReflectionProbe& probe, int value) { probe.GetGameObject().SetActive(value == 0); }},
};

PPtr<Transform> s_Anchors[2];

constexpr StoryProperty<MeshRenderer> kMirrorProperties[] = {
    {"anchor", int(std::size(s_Anchors)) + 1,
     [](MeshRenderer& mirror, int value) { mirror.SetProbeAnchor(value ? s_Anchors[value - 1].GetInstanceID() : 0); }},
    {"place", 6,
     [](MeshRenderer& mirror, int value)
     { SetPlace(mirror, float(value % 3) * 0.9F - 0.9F, float(value / 3) * 0.8F); }},
    {"angle", 3,
     [](MeshRenderer& mirror, int value) {
         mirror.GetTransform().SetLocalRotation(EulerToQuaternion({0.3F * float(value), 0.5F * float(value), 0}));
     }},
    {"reflections", 4,
     [](MeshRenderer& mirror, int value)
     {
         constexpr uint32_t kUsages[] = {kReflectionProbesBlend, kReflectionProbesBlendAndSkybox,
                                         kReflectionProbesSimple, kReflectionProbesOff};
         mirror.SetReflectionProbeUsage(kUsages[value]);
     }},
    {"light probes", 2,
     [](MeshRenderer& mirror, int value) { mirror.SetLightProbeUsage(value ? kLightProbesOff : kLightProbesBlend); }},
    {"disabled", 2, [](MeshRenderer& mirror, int value) { mirror.SetEnabled(value == 0); }},
};

PPtr<LightProbes> s_LightProbes[2];

/// Scenes come and go with their light probes.
template <int kIndex>
void SetLightProbes(Camera&, int value)
{
    static bool s_IsThere[2];
    if (std::exchange(s_IsThere[kIndex], value != 0) == (value != 0))
        return;
    LightProbes& probes = *s_LightProbes[kIndex];
    if (value)
        GetCurrentLightProbes().AddLightProbes(probes);
    else
        GetCurrentLightProbes().RemoveLightProbes(ComputeLightProbesHash(probes));
    TetrahedralizeCurrentLightProbes(false);
}

constexpr StoryProperty<Camera> kSceneProperties[] = {
    {"sky", kCubeCount + 1,
     [](Camera&, int value)
     {
         constexpr int32_t kCustom = 1;
         GetRenderSettings().SetDefaultReflectionMode(kCustom);
         Cubemap* const cube = value < int(kCubeCount) ? static_cast<Cubemap*>(s_Cubes[value]) : nullptr;
         ScriptingExceptionPtr exception = nullptr;
         GetRenderSettings().SetCustomReflection(cube, &exception);
     }},
    {"its reflections", 2, [](Camera&, int value) { GetRenderSettings().SetReflectionIntensity(value ? 0.4F : 1); }},
    {"surroundings", 3,
     [](Camera&, int value) {
         GetRenderSettings().SetAmbientSkyColor({0.2F, 0.1F * float(value), 0.3F, 1});
     }},
    {"light probes", 2, &SetLightProbes<0>},
    {"more light probes", 2, &SetLightProbes<1>},
};

struct ProbeStoriesTest : testing::Test, RenderingSystem
{
    ProbeStoriesTest() : RenderingSystem(96, 72)
    {
        constexpr uint32_t kColors[kCubeCount][2] = {
            {0xFF2040FF, 0xFF80A0FF}, {0xFF20FF40, 0xFFFFFFFF}, {0xFFFF8020, 0xFF000000}};
        for (size_t i = 0; i < kCubeCount; ++i)
        {
            Cubemap& cube = *MakeObject<Cubemap>();
            cube.InitTexture(2, 2, kFormatRGBA8_UNorm);
            for (int face = 0; face < Cubemap::kFaceCount; ++face)
            {
                const uint32_t a = kColors[i][face % 2], b = kColors[i][1], pixels[] = {a, b, b, a};
                cube.SetPixelData(pixels, 0, face, sizeof(uint32_t), std::size(pixels), 0);
            }
            cube.UploadToGfxDevice();
            s_Cubes[i] = &cube;
        }
        for (const int i : {0, 1})
        {
            const float x = i ? 0.5F : -2.5F;
            GameData::StoredObject stored = GameData::LightProbes({{x, -2, -2}, {x + 2, 3, -2}, {x, -2, 3}, {x, 3, 3}});
            GameData::Field& set = stored["m_Data"]["m_ProbeSets"].Append();
            set["m_Hash"]["bytes[0]"] = i + 1;
            set["m_Size"] = 4;
            for (const float light : {0.2F, 0.5F, 0.9F, 1.5F})
                stored["m_BakedCoefficients"].Append()[i ? "sh[ 0]" : "sh[ 9]"] = light;
            LightProbes& probes = *MakeObject<LightProbes>();
            ReadStored(probes, stored);
            s_LightProbes[i] = &probes;
        }
        material.SetFloat(FastPropertyName("_Mirror"), 0.7F);
        material.SetEnableInstancingVariants(true);
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor(ColorRGBAf::kBlack);
        camera.SetFov(40);
        scene.members[0].owner = &camera;
        for (const int i : {0, 1})
            s_Anchors[i] = MakeGameObject("Anchor", {float(i) - 0.7F, 0.3F, 0}).GetTransform();
        Look();
        log.TakeText(); // there are no scripts
    }
    ~ProbeStoriesTest() override
    {
        scene.ForgetValues();
        scene.SetAll();
    }

    void MakeAll()
    {
        probes.DestroyAll();
        mirrors.DestroyAll();
        float depth = -1;
        probes.MakeAll(
            [&]() -> ReflectionProbe& {
                return Add<ReflectionProbe>(MakeGameObject("Probe", {0, 0, depth += 0.4F}));
            });
        depth = -1;
        mirrors.MakeAll(
            [&]() -> MeshRenderer& {
                return AddMeshObject(cube, material, {0, 0, depth += 0.5F}, {0.8F, 0.8F, 0.8F});
            });
        scene.SetAll();
    }
    void Change(ToldStory& story);
    Picture Look()
    {
        GetReflectionProbes().Update();
        RenderFrame();
        return window.GetPicture();
    }
    std::string FindDifference();

    Mesh& cube = MakeMesh(GameData::CubeMesh());
    Material& material = *Material::CreateMaterial(AddShaderFile("Samples/Shaders/Lit.shader"), 0);
    Camera& camera = Add<Camera>(MakeGameObject("Eye", {0, 0.4F, -5}));
    StoryCast<ReflectionProbe, std::size(kProbeProperties)> probes{"probe", kProbeProperties, 3};
    StoryCast<MeshRenderer, std::size(kMirrorProperties)> mirrors{"mirror", kMirrorProperties, 4};
    StoryCast<Camera, std::size(kSceneProperties)> scene{"the scene", kSceneProperties, 1};
};

std::string ProbeStoriesTest::FindDifference()
{
    const Picture seen = Look();
    const auto isSame = [&] { return seen.LooksLike(Look()); };
    if (!isSame())
        return "it looks different a frame later";
    constexpr uint32_t kPerObjectData = kPerObjectLightProbe | kPerObjectReflectionProbes;
    if (std::string fault = FindPipelineDifference(seen, window, kPerObjectData); !fault.empty())
        return fault;
    std::vector<GameObject*> originals;
    for (const auto& member : mirrors.members)
        originals.push_back(&member.owner->GetGameObject());
    for (const auto& member : probes.members)
        originals.push_back(&member.owner->GetGameObject());
    SwitchForAMoment(originals);
    if (!isSame())
        return "it looks different after it was off and on";
    if (!AskOfClones(originals, isSame))
        return "its clone looks different";
    MakeAll();
    return isSame() ? "" : "it looks different when made anew";
}

void ProbeStoriesTest::Change(ToldStory& story)
{
    if (const int who = story.Pick(10); who < 4)
        probes.Change(story);
    else if (who < 7)
        mirrors.Change(story);
    else if (who < 9)
        scene.Change(story);
    else if (story.Pick(4) == 0)
    {
        const int anchor = story.Pick(int(std::size(s_Anchors)));
        const float height = 0.4F * float(story.Pick(4));
        story.Tell("anchor %d stands at %g", anchor, height);
        SetPlace(*s_Anchors[anchor], float(anchor) - 0.7F, height);
    }
    else
        SeeFrame(
            story, [this] { Look(); }, [&] { Change(story); });
}
} // namespace

TEST_F(ProbeStoriesTest, LookAsIfMadeLikeThat)
{
    TellStories({.count = 40, .length = 20},
                [this](ToldStory& story)
                {
                    probes.ForgetValues();
                    mirrors.ForgetValues();
                    scene.ForgetValues();
                    MakeAll();
                    while (story.NextStep())
                        Change(story);
                    return FindDifference() + log.TakeText().c_str();
                });
}
