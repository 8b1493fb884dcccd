#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Cubemap.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Environment/Skybox.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Shaders/Material.h"

#define RENDER_SETTINGS "QuarnEngine.RenderSettings"

namespace
{
/// Scripts see those of the active scene, as static properties.
template <auto kGet, auto kSet>
void Bind(const char* name)
{
    using Value = std::remove_cvref_t<decltype((GetRenderSettings().*kGet)())>;
    using Argument = std::conditional_t<std::is_class_v<Value>, const Value&, Value>; // as calls get them
    BindProperty<[] { return (GetRenderSettings().*kGet)(); },
                 [](Argument value) { (GetRenderSettings().*kSet)(value); }>(RENDER_SETTINGS, name);
}

void Reset()
{
    GetRenderSettings().Reset();
    GetRenderSettings().AwakeFromLoad(kAwakeDefault);
}

const CoreInternalCalls s_Calls(
    []
    {
        Bind<&RenderSettings::GetUseFog, &RenderSettings::SetUseFog>("fog");
        Bind<&RenderSettings::GetFogMode, &RenderSettings::SetFogMode>("fogMode");
        Bind<&RenderSettings::GetFogColor, &RenderSettings::SetFogColor>("fogColor");
        Bind<&RenderSettings::GetFogDensity, &RenderSettings::SetFogDensity>("fogDensity");
        Bind<&RenderSettings::GetLinearFogStart, &RenderSettings::SetLinearFogStart>("fogStartDistance");
        Bind<&RenderSettings::GetLinearFogEnd, &RenderSettings::SetLinearFogEnd>("fogEndDistance");

        Bind<&RenderSettings::GetAmbientMode, &RenderSettings::SetAmbientMode>("ambientMode");
        Bind<&RenderSettings::GetAmbientSkyColor, &RenderSettings::SetAmbientSkyColor>("ambientSkyColor");
        Bind<&RenderSettings::GetAmbientSkyColor, &RenderSettings::SetAmbientSkyColor>("ambientLight");
        Bind<&RenderSettings::GetAmbientEquatorColor, &RenderSettings::SetAmbientEquatorColor>("ambientEquatorColor");
        Bind<&RenderSettings::GetAmbientGroundColor, &RenderSettings::SetAmbientGroundColor>("ambientGroundColor");
        Bind<&RenderSettings::GetAmbientIntensity, &RenderSettings::SetAmbientIntensity>("ambientIntensity");
        Bind<&RenderSettings::GetFinalAmbientProbe, &RenderSettings::SetAmbientProbe>("ambientProbe");
        Bind<&RenderSettings::GetSubtractiveShadowColor, &RenderSettings::SetSubtractiveShadowColor>(
            "subtractiveShadowColor");
        BindProperty<[] { return GetRenderSettings().GetUseRadianceAmbientProbe(); },
                     [](bool use) { GetRenderSettings().SetUseRadianceAmbientProbe(use); }>(
            "QuarnEngine.Experimental.GlobalIllumination.RenderSettings", "useRadianceAmbientProbe");

        Bind<&RenderSettings::GetSkyboxMaterial, &RenderSettings::SetSkyboxMaterial>("skybox");
        BindProperty<[] { return GetRenderSettings().FindSun(RuntimeScene::kDefaultCullingMask); },
                     [](Light* sun) { GetRenderSettings().SetSun(sun); }>(RENDER_SETTINGS, "sun");

        BindProperty<[] { return GetRenderSettings().GetCustomReflection(); },
                     [](Texture* texture, ScriptingExceptionPtr* exception) {
                         GetRenderSettings().SetCustomReflection(texture, exception);
                     }>(RENDER_SETTINGS, "customReflectionTexture");
        BindProperty<[] { return GetRenderSettings().GetDefaultReflection(); }>(RENDER_SETTINGS, "defaultReflection");
        Bind<&RenderSettings::GetDefaultReflectionMode, &RenderSettings::SetDefaultReflectionMode>(
            "defaultReflectionMode");
        Bind<&RenderSettings::GetDefaultReflectionResolution, &RenderSettings::SetDefaultReflectionResolution>(
            "defaultReflectionResolution");
        Bind<&RenderSettings::GetReflectionBounces, &RenderSettings::SetReflectionBounces>("reflectionBounces");
        Bind<&RenderSettings::GetReflectionIntensity, &RenderSettings::SetReflectionIntensity>("reflectionIntensity");

        Bind<&RenderSettings::GetHaloStrength, &RenderSettings::SetHaloStrength>("haloStrength");
        Bind<&RenderSettings::GetFlareStrength, &RenderSettings::SetFlareStrength>("flareStrength");
        Bind<&RenderSettings::GetFlareFadeSpeed, &RenderSettings::SetFlareFadeSpeed>("flareFadeSpeed");

        BindInternalCall(RENDER_SETTINGS "::GetRenderSettings", [] { return &GetRenderSettings(); });
        BindInternalCall<&Reset>(RENDER_SETTINGS "::Reset");

        BindProperty<&Skybox::GetMaterial, &Skybox::SetMaterial>("QuarnEngine.Skybox", "material");
    });
} // namespace
