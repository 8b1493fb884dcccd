#include "Host/ScriptingRuntime/Lights.h"
#include "Host/ScriptingRuntime/Script.h"
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"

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

const auto s_LightCalls = Class<void>("Game.LightCalls")
                              .StaticMethod("CheckLights", &CheckLights)
                              .StaticMethod("CheckRenderSettings", &CheckRenderSettings);
} // namespace
