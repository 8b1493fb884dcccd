#include "GameData/Mesh.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshIntermediateRenderers.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Lighting/Projectors/Projector.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/Detour.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/SeenFrame.h"
#include "Tests/Support/StoryCast.h"

// Lights change while they are seen, with the things that they shine on. In the end all looks as if it had been made
// like that.

namespace
{
template <auto kField>
void SetState(Light& light, std::remove_cvref_t<decltype(std::declval<LightState>().*kField)> value)
{
    light.Modify(Light::kNotify, [&](SharedLightData& data) { data.*kField = value; });
}
template <auto kField>
void SetShadowState(Light& light, std::remove_cvref_t<decltype(std::declval<ShadowSettings>().*kField)> value)
{
    light.Modify(Light::kNotify, [&](SharedLightData& data) { data.m_Shadows.*kField = value; });
}

Texture* GetCookie()
{
    static PPtr<Texture2D> s_Cookie;
    if (!s_Cookie)
    {
        Texture2D& cookie = *MakeObject<Texture2D>();
        cookie.InitTexture(4, 4, kTextureFormatRGBA32);
        memset(cookie.GetElementData(0, Texture::kToWrite).data, 0x80, 64);
        memset(cookie.GetElementData(0, Texture::kToWrite).data, 0xFF, 32);
        cookie.UploadToGfxDevice();
        s_Cookie = &cookie;
    }
    return s_Cookie;
}

constexpr StoryProperty<Light> kLightProperties[] = {
    {"type", 3,
     [](Light& light, int value)
     {
         constexpr LightType kTypes[] = {kLightPoint, kLightSpot, kLightDirectional};
         light.SetType(kTypes[value]);
         light.SetCookie(nullptr); // not all kinds take the same
     },
     true},
    {"cookie", 2,
     [](Light& light, int value)
     { light.SetCookie(value && light.GetData().m_Type != kLightPoint ? GetCookie() : nullptr); }},
    {"colour", 3,
     [](Light& light, int value) {
         light.SetColor({1, value == 1 ? 0.2F : 1.0F, value == 2 ? 0.0F : 1.0F, 1});
     }},
    {"intensity", 4,
     [](Light& light, int value)
     { light.SetIntensity(0.5F - 0.15F * float(value) + 0.01F * light.GetTransform().GetLocalPosition().z); }},
    {"range", 3, [](Light& light, int value) { light.SetRange(8 - 3 * float(value)); }},
    {"spot angle", 3,
     [](Light& light, int value) { light.SetLimited(&LightState::m_SpotAngle, 80 - 25 * float(value)); }},
    {"shadows", 3, [](Light& light, int value) { light.SetShadows(value); }},
    {"shadow's strength", 2, [](Light& light, int value) { light.SetShadowStrength(value ? 0.5F : 1); }},
    {"shadow's resolution", 3,
     [](Light& light, int value) { SetShadowState<&ShadowSettings::m_Resolution>(light, value - 1); }},
    {"shadow's bias", 2, [](Light& light, int value) { light.SetShadowBias(value ? 0.2F : 0.05F); }},
    {"shadow's normal bias", 2, [](Light& light, int value) { light.SetShadowNormalBias(value ? 2 : 0.4F); }},
    {"shadow's near plane", 2, [](Light& light, int value) { light.SetShadowNearPlane(value ? 1.5F : 0.2F); }},
    {"shadow's own size", 3,
     [](Light& light, int value)
     { SetShadowState<&ShadowSettings::m_CustomResolution>(light, value ? 100 * value : -1); }},
    {"size of the cookie", 2, [](Light& light, int value) { light.SetCookieSize(value ? 3 : 10); }},
    {"mode", 3, [](Light& light, int value) { SetState<&LightState::m_RenderMode>(light, value); }},
    {"layers", 3,
     [](Light& light, int value) { SetState<&LightState::m_CullingMask>(light, BitField{~uint32_t(value)}); }},
    {"temperature", 3,
     [](Light& light, int value)
     {
         light.Modify(Light::kRecompute, [&](SharedLightData& data) { data.m_UseColorTemperature = value != 0; });
         light.SetColorTemperature(value == 2 ? 2000 : 6570);
     }},
    {"place", 6,
     [](Light& light, int value)
     {
         light.GetTransform().SetLocalPosition(
             {float(value % 3) * 1.5F - 1, 2 + 0.5F * float(value / 3), light.GetTransform().GetLocalPosition().z});
     }},
    {"direction", 3,
     [](Light& light, int value) {
         light.GetTransform().SetLocalRotation(EulerToQuaternion({1.2F - 0.3F * float(value), 0.4F * float(value), 0}));
     }},
    {"halo", 2, [](Light& light, int value) { light.SetDrawHalo(value != 0); }},
    {"distance of shadows for a layer", 3,
     [](Light& light, int value)
     {
         float distances[32] = {};
         distances[1] = 6 - 2 * float(value);
         light.Modify(Light::kStoreOnly,
                      [&](SharedLightData& data)
                      {
                          data.layerShadowCullDistances.assign(std::begin(distances), std::end(distances));
                          if (value == 0)
                              data.layerShadowCullDistances.clear();
                      });
     }},
    {"shadows by sight", 2,
     [](Light& light, int value) { SetState<&LightState::m_UseViewFrustumForShadowCasterCull>(light, value == 0); }},
    {"own place of shadows", 2,
     [](Light& light, int value)
     {
         light.Modify(Light::kStoreOnly,
                      [&](SharedLightData& data)
                      {
                          data.m_Shadows.m_UseCullingMatrixOverride = value != 0;
                          data.m_Shadows.m_CullingMatrixOverride.SetOrtho(-1, 3, -2, 4, -9, 9);
                      });
     }},
    {"disabled", 2, [](Light& light, int value) { light.SetEnabled(value == 0); }},
    {"inactive", 2, [](Light& light, int value) { light.GetGameObject().SetActive(value == 0); }},
};
constexpr size_t kCookie = FindProperty(kLightProperties, "cookie");

constexpr StoryProperty<MeshRenderer> kThingProperties[] = {
    {"place", 4,
     [](MeshRenderer& thing, int value)
     {
         Transform& transform = thing.GetTransform(); // in depth they stay apart
         transform.SetLocalPosition(
             {float(value) * 0.7F - 1, 0.5F + 0.2F * float(value), transform.GetLocalPosition().z});
     }},
    {"angle", 3,
     [](MeshRenderer& thing, int value) {
         thing.GetTransform().SetLocalRotation(EulerToQuaternion({0, 0.5F * float(value), 0}));
     }},
    {"size", 3,
     [](MeshRenderer& thing, int value)
     { thing.GetTransform().SetLocalScale(Vector3f(1, value == 1 ? 2 : 1, value == 2 ? -1 : 1)); }},
    {"throwing shadows", 4,
     [](MeshRenderer& thing, int value)
     {
         constexpr ShadowCastingMode kModes[] = {kShadowCastingOn, kShadowCastingOff, kShadowCastingTwoSided,
                                                 kShadowCastingShadowsOnly};
         thing.SetShadowCastingMode(kModes[value]);
     }},
    {"receiving none", 2, [](MeshRenderer& thing, int value) { thing.SetReceivesShadows(value == 0); }},
    {"layer", 2, [](MeshRenderer& thing, int value) { thing.GetGameObject().SetLayer(value); }},
    {"disabled", 2, [](MeshRenderer& thing, int value) { thing.SetEnabled(value == 0); }},
};

constexpr StoryProperty<Projector> kProjectorProperties[] = {
    {"place", 4,
     [](Projector& projector, int value) {
         projector.GetTransform().SetLocalPosition({float(value) - 1.5F, 3, 0.5F * float(value)});
     }},
    {"direction", 3,
     [](Projector& projector, int value) {
         projector.GetTransform().SetLocalRotation(EulerToQuaternion({1.5F - 0.4F * float(value), 0.3F, 0}));
     }},
    {"lens", 2, [](Projector& projector, int value) { projector.Set(&Projector::m_FieldOfView, value ? 80.0F : 40); }},
    {"orthographic", 2, [](Projector& projector, int value) { projector.Set(&Projector::m_Orthographic, value != 0); }},
    {"end", 3,
     [](Projector& projector, int value) { projector.Set(&Projector::m_FarClipPlane, 8 - 3 * float(value)); }},
    {"layers", 3, [](Projector& projector, int value) { projector.SetIgnoreLayers(uint32_t(value)); }},
    {"colour", 3,
     [](Projector& projector, int value)
     {
         constexpr ColorRGBAf kColors[] = {{0, 0.3F, 0.6F, 1}, {0.5F, 0.2F, 0, 1}, {0.3F, 0.3F, 0.3F, 1}};
         projector.GetMaterial()->SetColor(FastPropertyName("_Color"), kColors[value]);
     }},
    {"disabled", 2, [](Projector& projector, int value) { projector.SetEnabled(value == 0); }},
};

/// The settings that hold for all.
constexpr StoryProperty<Camera> kSceneProperties[] = {
    {"lights for each pixel", 4, [](Camera&, int value) { GetQualitySettings().SetPixelLightCount(4 - value); }},
    {"shadows", 3, [](Camera&, int value) { GetQualitySettings().SetShadows(2 - value); }},
    {"shadow distance", 3, [](Camera&, int value) { GetQualitySettings().SetShadowDistance(20 - 7 * float(value)); }},
    {"cascades", 3, [](Camera&, int value) { GetQualitySettings().SetShadowCascades(1 << value); }},
    {"projection of shadows", 2, [](Camera&, int value) { GetQualitySettings().SetShadowProjection(value); }},
    {"size of shadows", 3, [](Camera&, int value) { GetQualitySettings().SetShadowResolution(value); }},
    {"begin of shadows", 2,
     [](Camera&, int value) { GetQualitySettings().SetShadowNearPlaneOffset(value ? 0.5F : 3); }},
    {"orthographic", 2,
     [](Camera& camera, int value)
     {
         camera.SetOrthographic(value != 0);
         camera.SetOrthographicSize(3);
     }},
    {"surroundings", 2,
     [](Camera&, int value) {
         GetRenderSettings().SetAmbientSkyColor({value ? 0.3F : 0.1F, 0.1F, 0.2F, 1});
     }},
    {"light from all sides", 3,
     [](Camera&, int value)
     {
         GetRenderSettings().SetAmbientMode(value ? kAmbientTrilight : kAmbientFlat);
         GetRenderSettings().SetAmbientEquatorColor({0.1F, 0.2F * float(value), 0, 1});
         GetRenderSettings().SetAmbientGroundColor({0, 0.1F, 0.2F * float(value), 1});
     }},
    {"its brightness", 3, [](Camera&, int value) { GetRenderSettings().SetAmbientIntensity(1 - 0.4F * float(value)); }},
    {"first cascade", 3,
     [](Camera&, int value)
     {
         GetQualitySettings().SetShadowCascade2Split(0.3F + 0.2F * float(value));
         GetQualitySettings().SetShadowCascade4Split({0.1F * float(value) + 0.05F, 0.3F, 0.5F});
     }},
    {"fog", 3,
     [](Camera&, int value)
     {
         GetRenderSettings().SetUseFog(value != 0);
         GetRenderSettings().SetFogMode(value + 1);
     }},
    {"halos", 2, [](Camera&, int value) { GetRenderSettings().SetHaloStrength(value ? 0.2F : 0.5F); }},
    {"camera", 3,
     [](Camera& camera, int value) {
         camera.GetTransform().SetLocalPosition({float(value) - 1, 2, -5});
     }},
    {"lens", 2, [](Camera& camera, int value) { camera.SetFov(value ? 70 : 50); }},
    {"deferred", 2,
     [](Camera& camera, int value) { camera.SetRenderingPath(value ? kRenderPathDeferred : kRenderPathForward); }},
};

struct LightStoriesTest : testing::Test, RenderingSystem
{
    LightStoriesTest() : RenderingSystem(96, 72)
    {
        GetGraphicsSettings().m_ScreenSpaceShadows.m_Shader = &AddEngineShader("ScreenSpaceShadows");
        GetGraphicsSettings().m_Deferred.m_Shader = &AddEngineShader("DeferredShading");
        GetGraphicsSettings().SetCustomShader(kLightHalo, &AddEngineShader("Halo"));
        GetRenderSettings().ApplyRenderSettings();
        GetRenderSettings().SetFogColor({0.5F, 0.6F, 0.7F, 1});
        GetRenderSettings().SetFogDensity(0.07F);
        GetRenderSettings().SetLinearFogStart(2);
        GetRenderSettings().SetLinearFogEnd(15);
        AddMeshObject(cube, material, {0, -10, 0}, {20, 20, 20}); // the ground
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor(ColorRGBAf::kBlack);
        camera.GetTransform().SetLocalRotation(EulerToQuaternion({0.3F, 0, 0}));
        scene.members[0].owner = &camera;
        AddDetour(detour, cube, material);
    }
    ~LightStoriesTest() override { detour.Release(); }
    static Camera& MakeCamera()
    {
        return *CreateActiveGameObjectWithComponents("Eye", {"Transform", "Camera"})->GetComponent<Camera>();
    }

    void MakeAll()
    {
        lights.DestroyAll();
        things.DestroyAll();
        float place = -0.8F; // each has its own, and so its own brightness: of equal ones the order decides
        lights.MakeAll(
            [&]() -> Light&
            {
                Light& light =
                    *CreateActiveGameObjectWithComponents("Lamp", {"Transform", "Light"})->GetComponent<Light>();
                light.GetTransform().SetLocalPosition({0, 0, place -= 0.2F});
                return light;
            });
        projectors.DestroyAll();
        projectors.MakeAll(
            [&]() -> Projector&
            {
                auto& projector = Add<Projector>(MakeGameObject("Projector", {0, 0, 0}));
                projector.Set(&Projector::m_OrthographicSize, 1.0F);
                projector.SetMaterial(Material::CreateMaterial(slide, 0));
                return projector;
            });
        float depth = -1;
        things.MakeAll(
            [&]() -> MeshRenderer& {
                return AddMeshObject(cube, material, {0, 0, depth += 1.5F}, {1, 1, 1});
            });
        scene.SetAll();
    }
    void Change(ToldStory& story);
    Picture Look()
    {
        RenderFrame();
        return window.GetPicture();
    }
    std::string FindDifference();

    Mesh& cube = MakeMesh(GameData::CubeMesh());
    const Material& material = *Material::CreateMaterial(AddShaderFile("Samples/Shaders/Lit.shader"), 0);
    Shader& slide = AddShaderFile("Runtime/Lighting/Tests/Slide.shader");
    Camera& camera = MakeCamera();
    StoryCast<Light, std::size(kLightProperties)> lights{"light", kLightProperties, 9};
    StoryCast<MeshRenderer, std::size(kThingProperties)> things{"thing", kThingProperties, 4};
    StoryCast<Projector, std::size(kProjectorProperties)> projectors{"projector", kProjectorProperties, 2};
    StoryCast<Camera, std::size(kSceneProperties)> scene{"the scene", kSceneProperties, 1};
    RenderingCommandBuffer& detour = *NewWithLabel<RenderingCommandBuffer>(kMemRenderer, kMemRenderer);
};

std::string LightStoriesTest::FindDifference()
{
    const Picture seen = Look();
    const auto isSame = [&] { return seen.LooksLike(Look()); };
    if (!isSame())
        return "it looks different a frame later";

    // What nobody sees changes nothing.
    MeshRenderer& behind = AddMeshObject(cube, material, {0, 1, -300}, {1, 1, 1});
    Light& far = *CreateActiveGameObjectWithComponents("Far", {"Transform", "Light"})->GetComponent<Light>();
    far.GetTransform().SetPosition({0, 1, -300});
    far.SetIntensity(5);
    far.SetShadows(kShadowHard);
    const bool isSameWithOthers = isSame();
    DestroyObjectHighLevel(&far.GetGameObject());
    DestroyObjectHighLevel(&behind.GetGameObject());
    if (!isSameWithOthers)
        return "it looks different with a light and a thing far behind the camera";

    const auto changeBuffers = [&](const auto& change)
    {
        for (const auto& member : lights.members)
            member.owner->Modify(Light::kStoreOnly, [&](SharedLightData& data) { change(data.commandBuffers); });
    };
    changeBuffers(
        [&](CommandBufferEvents& events)
        {
            for (int32_t event = 0; event < kLightEventCount; ++event)
                events.AddCommandBuffer(event, detour);
        });
    const bool isSameWithDetours = isSame();
    changeBuffers([](CommandBufferEvents& events) { events.RemoveAllCommandBuffers(); });
    if (!isSameWithDetours)
        return "it looks different when command buffers draw elsewhere meanwhile";

    for (const auto& member : things.members) // as scripts draw them for a frame
    {
        MeshRenderer& thing = *member.owner;
        thing.SetForceRenderingOff(true);
        const RenderParams params = {.material = thing.GetMaterial(0),
                                     .layer = thing.GetLayer(),
                                     .reflectionProbeUsage = kReflectionProbesBlend,
                                     .shadowCastingMode = thing.GetRendererData().flags.shadowCastingMode,
                                     .receivesShadows = thing.GetRendererData().flags.receivesShadows != 0,
                                     .lightProbeUsage = kLightProbesBlend};
        if (thing.GetEnabled() && thing.GetGameObject().IsActive())
            AddIntermediateRenderer(new MeshIntermediateRenderer(params, cube, 0, thing.GetLocalToWorldMatrix()), 0);
    }
    const bool isSameDrawn = isSame();
    GetRendererScene().ClearIntermediateRenderers();
    for (const auto& member : things.members)
        member.owner->SetForceRenderingOff(false);
    if (!isSameDrawn)
        return "it looks different when it is drawn without renderers";

    std::vector<GameObject*> originals;
    for (const auto& member : things.members)
        originals.push_back(&member.owner->GetGameObject());
    for (const auto& member : lights.members)
        originals.push_back(&member.owner->GetGameObject());
    for (const auto& member : projectors.members)
        originals.push_back(&member.owner->GetGameObject());
    SwitchForAMoment(originals);
    if (!isSame())
        return "it looks different after it was off and on";
    if (!AskOfClones(originals, isSame))
        return "its clone looks different";

    MakeAll();
    return isSame() ? "" : "it looks different when built anew";
}

void LightStoriesTest::Change(ToldStory& story)
{
    if (const int who = story.Pick(12); who < 5)
        lights.Change(story);
    else if (who < 7)
        things.Change(story);
    else if (who < 9)
        scene.Change(story);
    else if (who < 11)
        projectors.Change(story);
    else if (story.Toss())
    {
        story.Tell("the cookie is destroyed");
        DestroyObjectHighLevel(GetCookie());
        for (auto& member : lights.members)
            member.values[kCookie] = 0;
    }
    else
        SeeFrame(
            story, [this] { Look(); }, [&] { Change(story); });
}
} // namespace

TEST_F(LightStoriesTest, LookAsIfMadeLikeThat)
{
    TellStories({.count = 30, .length = 20},
                [this](ToldStory& story)
                {
                    lights.ForgetValues();
                    things.ForgetValues();
                    projectors.ForgetValues();
                    scene.ForgetValues();
                    MakeAll();
                    while (story.NextStep())
                        Change(story);
                    const std::string difference = FindDifference();
                    log.TakeText(); // cookies that don't fit
                    return difference;
                });
}
