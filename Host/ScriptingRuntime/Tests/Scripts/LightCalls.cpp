#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Lights.h"
#include "ScriptClasses/Renderers.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/Textures.h"

#include <cmath>

using namespace QuarnEngine;

namespace
{
void CheckLights()
{
    Light* light = New<GameObject>("light")->AddComponent<Light>();
    Light* copy = Object::Instantiate(light);
    Expect(Light::GetLights(LightType::kPoint, 3)->Length() == 2);
    copy->SetType(LightType::kSpot);
    copy->SetCullingMask(1 << 3);
    Expect(light->GetType() == LightType::kPoint && (*Light::GetLights(LightType::kSpot, 3))[0] == copy);
    Expect(Light::GetLights(LightType::kSpot, 4)->Length() == 0);
    copy->SetEnabled(false);
    Expect(Light::GetLights(LightType::kSpot, 3)->Length() == 0);

    light->SetRange(std::nanf(""));
    Expect(light->GetRange() == 0);
    light->SetSpotAngle(500);
    Expect(light->GetSpotAngle() == 179);
    light->SetRange(10);
    light->SetType(LightType::kRectangle);
    Expect(std::abs(light->GetRange() - 10.7071F) < 0.001F);

    light->SetShadowStrength(1.5F);
    Expect(light->GetShadowStrength() == 1);
    light->SetShadows(LightShadows::kSoft);
    ExpectThrows<System::ArgumentException>([light] { light->SetShadows(LightShadows(3)); });
    Expect(light->GetShadows() == LightShadows::kSoft);

    using Floats = Array<float>;
    const auto setDistances = [light](Floats* distances)
    { CallEngine<"QuarnEngine.Light::set_layerShadowCullDistances">(light, distances); };
    Floats* distances = Floats::New(32);
    (*distances)[31] = 5;
    setDistances(distances);
    ExpectThrows<System::ArgumentException>([&] { setDistances(Floats::New(31)); });
    Expect((*CallEngine<"QuarnEngine.Light::get_layerShadowCullDistances", Floats*>(light))[31] == 5);
    setDistances(nullptr);
    Expect((*CallEngine<"QuarnEngine.Light::get_layerShadowCullDistances", Floats*>(light))[31] == 0);
    CallEngine<"QuarnEngine.Light::Reset">(light);
    Expect(light->GetType() == LightType::kPoint);
}

void CheckRenderSettings()
{
    RenderSettings::SetFog(true);
    RenderSettings::SetFogColor({0.1F, 0.2F, 0.3F, 1});
    Expect(RenderSettings::GetFog() && RenderSettings::GetFogColor().g == 0.2F);
    RenderSettings::SetAmbientLight({1, 0, 0, 1});
    Expect(RenderSettings::GetAmbientLight().r == 1 && !RenderSettings::GetSkybox() && !RenderSettings::GetSun());
    Light* sun = New<GameObject>("sun")->AddComponent<Light>();
    sun->SetType(LightType::kDirectional);
    Expect(RenderSettings::GetSun() == sun);
    CallEngine<"QuarnEngine.RenderSettings::Reset">();
    Expect(!RenderSettings::GetFog());
}

int32_t s_UpdateCount, s_RequestCount, s_CompletionCount;

void CheckBakedLight()
{
    LightProbes::lightProbesUpdated = [] { ++s_UpdateCount; };
    LightProbes::needsRetetrahedralization = [] { ++s_RequestCount; };
    LightProbes::tetrahedralizationCompleted = [] { ++s_CompletionCount; };

    // Without probes, things are lit by what is everywhere.
    RenderSettings::SetAmbientLight({1, 0, 0, 1});
    const float ambient = LightProbes::GetInterpolatedProbe({1, 2, 3}).coefficients[0];
    Expect(ambient > 0.9F);
    Array<Vector3>* positions = Array<Vector3>::New(2);
    Array<SphericalHarmonicsL2>* light = Array<SphericalHarmonicsL2>::New(2);
    Array<Vector4>* occlusion = Array<Vector4>::New(2);
    constexpr char kCalculate[] = "QuarnEngine.LightProbes::CalculateInterpolatedLightAndOcclusionProbes_Internal";
    CallEngine<kCalculate>(positions, 2, light, occlusion);
    Expect((*light)[1].coefficients[0] == ambient && (*occlusion)[1].w == 1);
    CallEngine<kCalculate>(positions, 9, light, (Array<Vector4>*)nullptr);

    // The scene's probes make up a cube, those that a script puts in their place are a single one.
    LightProbes* probes = LightmapSettings::GetLightProbes();
    Expect(probes->GetCount() == 0 && s_UpdateCount == 0);
    LightmapSettings::SetLightProbes(probes);
    LightProbes::Tetrahedralize();
    Expect(s_CompletionCount == 1 && s_RequestCount == 0);
    Expect(probes->GetCount() == 1 && probes->GetCellCount() == 0 && probes->GetPositions()->Length() == 1);
    Array<SphericalHarmonicsL2>* brighter = Array<SphericalHarmonicsL2>::New(3);
    (*brighter)[0].coefficients[9] = 5;
    probes->SetBakedProbes(brighter);
    Expect(s_UpdateCount == 1 && (*probes->GetBakedProbes())[0].coefficients[9] == 5);
    Expect(probes->GetBakedProbes()->Length() == 1);
    LightmapSettings::SetLightProbes(nullptr);
    Expect(!LightmapSettings::GetLightProbes() && probes->GetBakedProbes()->Length() == 3);

    LightmapData* lightmap = (*LightmapSettings::GetLightmaps())[0];
    Expect(lightmap->lightmapDir && !lightmap->lightmapColor);
    Array<LightmapData*>* lightmaps = Array<LightmapData*>::New(2);
    (*lightmaps)[1] = lightmap;
    ExpectThrows<System::NullReferenceException>([&] { LightmapSettings::SetLightmaps(lightmaps); });
    Expect(LightmapSettings::GetLightmaps()->Length() == 1);
    (*lightmaps)[0] = New<LightmapData>();
    LightmapSettings::SetLightmaps(lightmaps);
    Expect((*LightmapSettings::GetLightmaps())[1]->lightmapDir == lightmap->lightmapDir);
    LightmapSettings::SetLightmaps(nullptr);
    Expect(LightmapSettings::GetLightmaps()->Length() == 0);

    LightingSettings* settings = New<LightingSettings>("lighting");
    Expect(!settings->GetRealtimeGI());
    settings->SetRealtimeGI(true);
    Expect(settings->GetRealtimeGI());

    LightProbeProxyVolume* volume = New<GameObject>("volume")->AddComponent<LightProbeProxyVolume>();
    volume->SetGridResolution(-1, 2, 3);
    Expect(CallEngine<"QuarnEngine.LightProbeProxyVolume::get_gridResolutionX", int32_t>(volume) == -1);
    volume->Refresh();
    Expect(volume->GetBounds().extents.x == 0); // nobody has looked yet
}

void NumberProbes()
{
    LightProbes* probes = LightmapSettings::GetLightProbes();
    Array<SphericalHarmonicsL2>* light = probes->GetBakedProbes();
    for (uint32_t i = 0; i < light->Length(); ++i)
        (*light)[i].coefficients[0] = float(i + 1);
    probes->SetBakedProbes(light);
}

int32_t s_ProbeCount = 0;

void CheckReflectionProbes()
{
    ReflectionProbe::reflectionProbeChanged = [](ReflectionProbe*, bool isAdded) { s_ProbeCount += isAdded ? 1 : -1; };
    ReflectionProbe* probe = New<GameObject>("probe")->AddComponent<ReflectionProbe>();
    Expect(s_ProbeCount == 1 && !probe->GetTexture());
    probe->SetSize({-2, 4, 6});
    Expect(probe->GetBounds().extents.x == 1);
    probe->SetImportance(70000);
    Expect(probe->GetImportance() == 4464);

    MeshRenderer* renderer = New<GameObject>("ball")->AddComponent<MeshRenderer>();
    auto* closest = New<System::List<ReflectionProbeBlendInfo>>();
    renderer->GetClosestReflectionProbes(closest);
    Expect(closest->Count() == 1 && (*closest)[0].probe == probe && (*closest)[0].weight == 1);

    probe->SetMode(ReflectionProbeMode::kRealtime);
    const int32_t render = probe->RenderProbe();
    Expect(probe->RenderProbe() == render && !probe->IsFinishedRendering(render));
    probe->SetEnabled(false);
    Expect(s_ProbeCount == 0 && probe->RenderProbe() == render);
    ReflectionProbe::reflectionProbeChanged = nullptr;
}

void CheckDynamicGI()
{
    DynamicGI::SetIndirectScale(7.5F);
    Expect(DynamicGI::GetIndirectScale() == 1); // there is no asset that could keep it
    DynamicGI::SetUpdateThreshold(2);
    Expect(DynamicGI::GetUpdateThreshold() == 2);
    DynamicGI::SetMaterialUpdateTimeSlice(-3);
    Expect(DynamicGI::GetMaterialUpdateTimeSlice() == 0);

    DynamicGI::SetSynchronousMode(true);
    DynamicGI::SetAsyncMaterialUpdates(true);
    MeshRenderer* wall = New<GameObject>("wall")->AddComponent<MeshRenderer>();
    DynamicGI::SetEmissive(wall, {1, 0, 0, 1});
    DynamicGI::UpdateMaterials(wall);
    DynamicGI::UpdateMaterials(nullptr);
    DynamicGI::UpdateEnvironment();
    Expect(DynamicGI::GetScheduledMaterialUpdatesCount() == 0);
    ExpectThrows<System::ArgumentNullException>([] { DynamicGI::SetEnvironmentData(nullptr); });
}

void CheckRunningGI()
{
    CheckDynamicGI();
    Expect(DynamicGI::GetSynchronousMode() && DynamicGI::GetAsyncMaterialUpdates() && DynamicGI::IsConverged());
    ExpectThrows<System::ArgumentException>([] { DynamicGI::SetEnvironmentData(Array<float>::New(1535)); });
    DynamicGI::SetEnvironmentData(Array<float>::New(1536));
}

void CheckNoGI()
{
    CheckDynamicGI();
    Expect(!DynamicGI::GetSynchronousMode() && !DynamicGI::GetAsyncMaterialUpdates() && !DynamicGI::IsConverged());
    DynamicGI::SetEnvironmentData(Array<float>::New(1));
}

void CheckEffects()
{
    LensFlare* lensFlare = New<GameObject>("flare")->AddComponent<LensFlare>();
    Flare* flare = New<Flare>();
    lensFlare->SetFlare(flare);
    lensFlare->SetBrightness(3);
    Expect(lensFlare->GetFlare() == flare && lensFlare->GetBrightness() == 3);

    Projector* projector = New<GameObject>("projector")->AddComponent<Projector>();
    projector->SetFarClipPlane(0.01F);
    Expect(projector->GetFarClipPlane() > projector->GetNearClipPlane() && !projector->GetMaterial());

    OcclusionPortal* portal = New<GameObject>("door")->AddComponent<OcclusionPortal>();
    Expect(portal->IsOpen());
    portal->SetOpen(false);
    Expect(!portal->IsOpen());
}

const auto s_LightCalls = Class<void>("Game.LightCalls")
                              .StaticMethod("CheckBakedLight", &CheckBakedLight)
                              .StaticMethod("CheckEffects", &CheckEffects)
                              .StaticMethod("CheckLights", &CheckLights)
                              .StaticMethod("CheckNoGI", &CheckNoGI)
                              .StaticMethod("CheckReflectionProbes", &CheckReflectionProbes)
                              .StaticMethod("CheckRenderSettings", &CheckRenderSettings)
                              .StaticMethod("CheckRunningGI", &CheckRunningGI)
                              .StaticMethod("NumberProbes", &NumberProbes);
} // namespace
