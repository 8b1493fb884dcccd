#include "GameData/Lighting.h"
#include "GameData/Mesh.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Lighting/LightProbeProxyVolume.h"
#include "Runtime/Lighting/LightProbeProxyVolumeManager.h"
#include "Runtime/Lighting/LightProbes/LightProbes.h"
#include "Runtime/Lighting/LightProbes/LightProbesManager.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/Settings/QualitySettings.h"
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

// Walls with baked light, and others that find theirs in light probes or volumes of them. Everything about them
// changes, and so does the light. In the end all looks as if it had been made like that.

namespace
{
PPtr<Material> s_Materials[2]; // the second is instanced
PPtr<GameObject> s_Cloud;      // a volume of its own

constexpr StoryProperty<MeshRenderer> kWallProperties[] = {
    {"lightmap", 4,
     [](MeshRenderer& wall, int value)
     { wall.SetLightmapIndex(value - 1, kStaticLightmap); }}, // not all of them are always there
    {"place in its lightmap", 3,
     [](MeshRenderer& wall, int value)
     {
         wall.SetLightmapST(value ? Vector4f(0.5F, 0.5F, 0.5F * float(value - 1), 0.5F) : Vector4f(1, 1, 0, 0),
                            kStaticLightmap);
     }},
    {"material", 2, [](MeshRenderer& wall, int value) { wall.SetMaterial(s_Materials[value].GetInstanceID(), 0); }},
    {"place", 6,
     [](MeshRenderer& wall, int value)
     {
         const float depth = wall.GetTransform().GetLocalPosition().z; // each has its own
         wall.GetTransform().SetLocalPosition(
             {0.9F * float(value % 3) - 0.9F + 0.9F * depth, 0.8F * float(value / 3) + 0.1F * depth, depth});
     }},
    {"angle", 3,
     [](MeshRenderer& wall, int value) {
         wall.GetTransform().SetLocalRotation(EulerToQuaternion({0.3F * float(value), 0.5F * float(value), 0}));
     }},
    {"size", 4,
     [](MeshRenderer& wall, int value)
     {
         constexpr Vector3f kSizes[] = {{0.8F, 0.8F, 0.8F}, {1.5F, 0.5F, 0.6F}, {-0.8F, 1, 0.8F}, {0, 0, 0}};
         wall.GetTransform().SetLocalScale(kSizes[value]);
     }},
    {"light probes", 4,
     [](MeshRenderer& wall, int value)
     {
         constexpr uint32_t kUsages[] = {kLightProbesBlend, kLightProbesProxyVolume, kLightProbesOff,
                                         kLightProbesProxyVolume};
         wall.SetLightProbeUsage(kUsages[value]);
         wall.SetLightProbeVolumeOverride(value == 3 ? s_Cloud : PPtr<GameObject>());
     }},
    {"disabled", 2, [](MeshRenderer& wall, int value) { wall.SetEnabled(value == 0); }},
};

using Volume = LightProbeProxyVolume;
constexpr StoryProperty<Volume> kVolumeProperties[] = {
    {"resolution", 3,
     [](Volume& volume, int value)
     {
         volume.Set(&Volume::m_ResolutionMode, value ? 1 : 0);
         volume.Set(&Volume::m_ResolutionX, 1U << value);
         volume.Set(&Volume::m_ResolutionY, 2U);
     }},
    {"probes by the metre", 2,
     [](Volume& volume, int value) { volume.Set(&Volume::m_ResolutionProbesPerUnit, value ? 2.0F : 0.5F); }},
    {"kind of box", 3, [](Volume& volume, int value) { volume.Set(&Volume::m_BoundingBoxMode, value); }},
    {"box", 3,
     [](Volume& volume, int value)
     {
         volume.Set(&Volume::m_BoundingBoxSize, Vector3f::kOne * (1 + float(value)));
         volume.Set(&Volume::m_BoundingBoxOrigin, {0.3F * float(value), 0, 0});
     }},
    {"places of its probes", 2,
     [](Volume& volume, int value) { volume.Set(&Volume::m_ProbePositionMode, value); }},
    {"quality", 2, [](Volume& volume, int value) { volume.Set(&Volume::m_QualityMode, 1 - value); }},
    {"disabled", 2, [](Volume& volume, int value) { volume.SetEnabled(value == 0); }},
};

PPtr<LightProbes> s_LightProbes[2];
PPtr<Texture2D> s_Lightmaps[3];

/// Scenes come and go with their light probes.
template <int kIndex>
void SetLightProbes(Camera&, int isGone)
{
    static bool s_IsGone = true;
    if (std::exchange(s_IsGone, isGone != 0) == (isGone != 0))
        return;
    LightProbes& probes = *s_LightProbes[kIndex];
    if (isGone)
        GetCurrentLightProbes().RemoveLightProbes(ComputeLightProbesHash(probes));
    else
        GetCurrentLightProbes().AddLightProbes(probes);
    TetrahedralizeCurrentLightProbes(false);
}

constexpr StoryProperty<Camera> kSceneProperties[] = {
    {"lightmaps", 6,
     [](Camera&, int value)
     {
         dynamic_array<LightmapData> lightmaps;
         if (value < 3)
             lightmaps.push_back({.m_Lightmap = s_Lightmaps[value % 2]});
         if (value == 2)
             lightmaps.push_back({.m_Lightmap = s_Lightmaps[2]});
         if (value > 3)
             lightmaps.push_back({s_Lightmaps[0], s_Lightmaps[1], s_Lightmaps[value == 4 ? 2 : 0]});
         GetLightmapSettings().SetLightmaps(lightmaps);
     }},
    {"directions of baked light", 2, [](Camera&, int value) { GetLightmapSettings().SetLightmapsMode(value); }},
    {"plain shadow masks", 2, [](Camera&, int value) { GetQualitySettings().SetShadowmaskMode(1 - value); }},
    {"distance of shadows", 2, [](Camera&, int value) { GetQualitySettings().SetShadowDistance(value ? 5.5F : 20); }},
    {"light probes", 2, &SetLightProbes<0>},
    {"more light probes", 2, &SetLightProbes<1>},
    {"surroundings", 3,
     [](Camera&, int value) {
         GetRenderSettings().SetAmbientSkyColor({0.2F, 0.1F * float(value), 0.3F, 1});
     }},
    {"path", 2,
     [](Camera& camera, int value) { camera.SetRenderingPath(value ? kRenderPathDeferred : kRenderPathForward); }},
};
constexpr size_t kPath = FindProperty(kSceneProperties, "path"),
                 kPlainMasks = FindProperty(kSceneProperties, "plain shadow masks"),
                 kShadowDistance = FindProperty(kSceneProperties, "distance of shadows");

// --- Lights ---

constexpr int kSubtractive = 3, kWithShadowMask = 4;
constexpr StoryProperty<Light> kLightProperties[] = {
    {"baking", 6,
     [](Light& light, int value)
     {
         light.SetEnabled(value > 0);
         LightBakingOutput baking = {.lightmapBakeType = kLightMixed, .isBaked = value > 1};
         if (value == 5)
             baking.lightmapBakeType = kLightBaked;
         else if (value > 1)
             baking.mixedLightingMode = value - 2;
         if (value == kWithShadowMask)
         {
             baking.occlusionMaskChannel = 1;
             baking.probeOcclusionLightIndex = 0;
         }
         light.SetBakingOutput(baking);
     }},
    {"shadows", 3, [](Light& light, int value) { light.SetShadows(value); }},
    {"strength of shadows", 2, [](Light& light, int value) { light.SetShadowStrength(value ? 0.5F : 1); }},
    {"direction", 3,
     [](Light& light, int value) {
         light.GetTransform().SetLocalRotation(EulerToQuaternion({0.6F + 0.2F * float(value), 0.3F * float(value), 0}));
     }},
    {"kind", 3,
     [](Light& light, int value)
     {
         constexpr LightType kTypes[] = {kLightDirectional, kLightSpot, kLightPoint};
         light.SetType(kTypes[value]);
     }},
};

constexpr size_t kBaking = FindProperty(kLightProperties, "baking"),
                 kProbeUsage = FindProperty(kWallProperties, "light probes");

struct BakedLightStoriesTest : testing::Test, RenderingSystem
{
    BakedLightStoriesTest() : RenderingSystem(96, 72)
    {
        SetManagerPtrInContext(kLightmapSettings, MakeObject<LightmapSettings>());
        LightingSettings::PostInitializeClass();
        GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
        GetGraphicsSettings().m_ScreenSpaceShadows.m_Shader = &AddEngineShader("ScreenSpaceShadows");
        for (TierGraphicsSettings& tier : GetGraphicsSettings().m_TierSettings)
            tier.enableLPPV = true;
        GetRenderSettings().ApplyRenderSettings();
        GetQualitySettings().SetPixelLightCount(4);
        Shader& shader = AddShaderFile("Samples/Shaders/Lit.shader");
        for (PPtr<Material>& material : s_Materials)
            material = Material::CreateMaterial(shader, 0);
        s_Materials[1]->SetEnableInstancingVariants(true);
        for (size_t i = 0; i < std::size(s_Lightmaps); ++i)
            PaintLightmap(i, uint32_t(i));
        for (const int i : {0, 1})
        {
            const float x = i ? 0.5F : -2.5F;
            GameData::StoredObject stored =
                GameData::LightProbes({{x, -2, -2}, {x + 2, 3, -2}, {x, -2, 3}, {x, 3, 3}});
            GameData::Field& set = stored["m_Data"]["m_ProbeSets"].Append();
            set["m_Hash"]["bytes[0]"] = i + 1;
            set["m_Size"] = 4;
            for (const float light : {0.2F, 0.5F, 0.9F, 1.5F})
            {
                stored["m_BakedCoefficients"].Append()[i ? "sh[ 0]" : "sh[ 9]"] = light;
                GameData::Field& occlusion = stored["m_BakedLightOcclusion"].Append(); // of the lamps' shadow masks
                occlusion["m_ProbeOcclusionLightIndex"][0] = 0;
                occlusion["m_Occlusion"][0] = 0.4F * light;
                occlusion["m_OcclusionMaskChannel"][0] = 1;
            }
            LightProbes& probes = *MakeObject<LightProbes>();
            ReadStored(probes, stored);
            s_LightProbes[i] = &probes;
        }
        cloud = &Add<Volume>(MakeGameObject("Cloud", {0.2F, 0, 0}));
        s_Cloud = &cloud->GetGameObject();
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor(ColorRGBAf::kBlack);
        camera.SetFov(40);
        scene.members[0].owner = &camera;
        Look();
        log.TakeText(); // there are no scripts
    }
    ~BakedLightStoriesTest() override
    {
        SetLightProbes<0>(camera, true);
        SetLightProbes<1>(camera, true);
    }

    static void PaintLightmap(size_t index, uint32_t color)
    {
        constexpr uint32_t kColors[] = {0xFF2040FF, 0xFF20FF40, 0xFFFF8020, 0xFFFFFFFF};
        if (!s_Lightmaps[index])
            s_Lightmaps[index] = MakeObject<Texture2D>();
        Texture2D* const lightmap = s_Lightmaps[index];
        lightmap->InitTexture(2, 2, kTextureFormatRGBA32);
        const uint32_t pixels[] = {kColors[color], 0xFF404040, 0xFF808080, kColors[color]};
        memcpy(lightmap->GetElementData(0, Texture::kToWrite).data, pixels, sizeof(pixels));
        lightmap->UploadToGfxDevice();
    }

    void MakeAll()
    {
        walls.DestroyAll();
        float depth = -1;
        walls.MakeAll([&]() -> MeshRenderer&
                      { return AddMeshObject(cube, *s_Materials[0], {0, 0, depth += 0.5F}, {1, 1, 1}); });
        for (size_t i = 0; i < volumes.members.size(); ++i)
            volumes.members[i].owner = i ? &Add<Volume>(walls.members[i].owner->GetGameObject()) : cloud;
        volumes.SetAll();
        lights.DestroyAll();
        float brightness = 0.2F; // of equal ones the order decides
        lights.MakeAll(
            [&]() -> Light&
            {
                Light& light = Add<Light>(MakeGameObject("Lamp", {0, 2, -3}));
                light.SetIntensity(brightness += 0.2F);
                light.Modify(Light::kNotify, [](SharedLightData& data) { data.m_RenderMode = 1; }); // for each pixel
                return light;
            });
        scene.SetAll();
    }
    void Change(ToldStory& story);
    Picture Look()
    {
        GetLightProbeProxyVolumeList().Update();
        RenderFrame();
        return window.GetPicture();
    }
    bool ArePathsAlike() const;
    std::string FindDifference();

    Mesh& cube = MakeMesh(GameData::CubeMesh());
    Camera& camera = Add<Camera>(MakeGameObject("Eye", {0, 0.4F, -5}));
    Volume* cloud;
    StoryCast<MeshRenderer, std::size(kWallProperties)> walls{"wall", kWallProperties, 4};
    StoryCast<Volume, std::size(kVolumeProperties)> volumes{"volume", kVolumeProperties, 3};
    StoryCast<Light, std::size(kLightProperties)> lights{"light", kLightProperties, 2};
    StoryCast<Camera, std::size(kSceneProperties)> scene{"the scene", kSceneProperties, 1};
};

bool BakedLightStoriesTest::ArePathsAlike() const
{
    if (scene.members[0].values[kShadowDistance] != 0)
        return false; // on one they fade by things, on the other by pixels
    const auto isAny = [](const auto& members, size_t property, std::initializer_list<int> values) {
        return std::ranges::any_of(members,
                                   [&](const auto& member) { return contains(values, member.values[property]); });
    };
    if (isAny(lights.members, kBaking, {kSubtractive}))
        return false; // with deferred shading, they don't light what has light probes
    // Without it, the baked shadows of probes dim the edges of others.
    return !isAny(lights.members, kBaking, {kWithShadowMask}) || scene.members[0].values[kPlainMasks] == 0;
}

std::string BakedLightStoriesTest::FindDifference()
{
    const Picture seen = Look();
    const auto isSame = [&] { return seen.LooksLike(Look()); };
    if (!isSame())
        return "it looks different a frame later";
    constexpr uint32_t kPerObjectData = kPerObjectLightProbe | kPerObjectProbeVolume | kPerObjectLightmaps;
    const bool isAnyLit =
        std::ranges::any_of(lights.members, [](const auto& member) { return member.values[kBaking] > 0; });
    GetGfxDevice()->GetBuiltinParams().SetVector(kShaderVecLightColor0, Vector4f(0, 0, 0, 0)); // the last story's
    if (scene.members[0].values[kPath] == 0 && !isAnyLit)
        if (std::string fault = FindPipelineDifference(seen, window, kPerObjectData); !fault.empty())
            return fault;
    if (ArePathsAlike())
    {
        const auto setPath = [&](bool isDeferred) { kSceneProperties[kPath].set(camera, isDeferred); };
        const bool isDeferred = scene.members[0].values[kPath] != 0;
        setPath(!isDeferred);
        const bool isSameOnOtherPath = isSame();
        setPath(isDeferred);
        if (!isSameOnOtherPath)
            return "it looks different on the other rendering path";
    }
    std::vector<GameObject*> originals;
    for (const auto& member : walls.members)
        originals.push_back(&member.owner->GetGameObject());
    for (const auto& member : lights.members)
        originals.push_back(&member.owner->GetGameObject());
    SwitchForAMoment(originals);
    if (!isSame())
        return "it looks different after it was off and on";
    if (!AskOfClones(originals, isSame))
        return "its clone looks different";
    MakeAll();
    return isSame() ? "" : "it looks different when made anew";
}

void BakedLightStoriesTest::Change(ToldStory& story)
{
    if (const int who = story.Pick(14); who < 5)
        walls.Change(story);
    else if (who > 11)
        lights.Change(story);
    else if (who < 7)
        volumes.Change(story);
    else if (who < 9)
        scene.Change(story);
    else if (who == 9)
    {
        const int lightmap = story.Pick(int(std::size(s_Lightmaps))), color = story.Pick(4);
        story.Tell("lightmap %d is painted anew: %d", lightmap, color);
        PaintLightmap(size_t(lightmap), uint32_t(color));
    }
    else
        SeeFrame(
            story, [this] { Look(); }, [&] { Change(story); });
}
} // namespace

TEST_F(BakedLightStoriesTest, LookAsIfMadeLikeThat)
{
    TellStories({.count = 40, .length = 30},
                [this](ToldStory& story)
                {
                    walls.ForgetValues();
                    volumes.ForgetValues();
                    lights.ForgetValues();
                    scene.ForgetValues();
                    MakeAll();
                    while (story.NextStep())
                        Change(story);
                    return FindDifference() + log.TakeText().c_str();
                });
}

TEST_F(BakedLightStoriesTest, BakedShadowsOfALampBeginWhereTheDrawnOnesEnd)
{
    auto& lamp = lights.members[0].values;
    lamp[kBaking] = kWithShadowMask;
    lamp[FindProperty(kLightProperties, "shadows")] = kShadowSoft;
    lamp[FindProperty(kLightProperties, "kind")] = 1;
    scene.members[0].values[FindProperty(kSceneProperties, "lightmaps")] = 4;
    for (auto& wall : walls.members)
        wall.values[FindProperty(kWallProperties, "lightmap")] = 1;
    MakeAll();
    EXPECT_EQ(FindDifference(), "");
}

TEST_F(BakedLightStoriesTest, WhatMovesIsInBakedShadowsOfALampThatDrawsNone)
{
    lights.members[0].values[kBaking] = kWithShadowMask;
    for (const int probeUsage : {0, 1}) // the second has a volume of them
        for (const int kind : {0, 1})   // the sun, and a lamp
        {
            SCOPED_TRACE(std::to_string(probeUsage) + ' ' + std::to_string(kind));
            lights.members[0].values[FindProperty(kLightProperties, "kind")] = kind;
            for (auto& wall : walls.members)
                wall.values[kProbeUsage] = probeUsage;
            MakeAll();
            EXPECT_EQ(FindDifference(), "");
        }
}
