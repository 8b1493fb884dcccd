#include "Runtime/Export/CreateForScript.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/LightProbes/LightProbes.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Lighting/Lightmaps/SceneLightingRegistry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"

#define LIGHTING_SETTINGS "QuarnEngine.LightingSettings"
#define LIGHTMAP_SETTINGS "QuarnEngine.LightmapSettings"

namespace
{
// Lighting settings

template <void (LightingSettings::*kSet)(bool)>
void SetUnlessLocked(LightingSettings& self, bool value, ScriptingExceptionPtr* exception)
{
    constexpr uint32_t kNotEditable = 8;
    if (self.GetHideFlags() & kNotEditable)
        *exception = CreateQuarnException(LIGHTING_SETTINGS " has set HideFlags.NotEditable and can not be modified. ");
    else
        (self.*kSet)(value);
}

// --- Lightmaps ---

/// The scripts' own form of a LightmapData.
struct ScriptingLightmapData
{
    ScriptingObjectPtr color;
    ScriptingObjectPtr directional;
    ScriptingObjectPtr shadowMask;
};

ScriptingArrayPtr GetLightmaps()
{
    const ScriptingClassPtr dataClass = GetCoreScriptingClasses().LightmapData;
    const dynamic_array<LightmapData>& lightmaps = GetLightmapSettings().GetLightmaps();
    const ScriptingArrayPtr array = scripting_array_new(dataClass, lightmaps.size());
    for (size_t i = 0; i < lightmaps.size(); ++i)
    {
        const ScriptingObjectPtr object = scripting_object_new(dataClass);
        SetScriptingArrayElement(array, uint32_t(i), object);
        auto& data = GetScriptingObjectData<ScriptingLightmapData>(object);
        const auto store = [](ScriptingObjectPtr& field, Texture2D* texture)
        { StoreScriptingReference(&field, GetOrCreateScriptingWrapper(texture)); };
        store(data.color, lightmaps[i].m_Lightmap);
        store(data.directional, lightmaps[i].m_DirLightmap);
        store(data.shadowMask, lightmaps[i].m_ShadowMask);
    }
    return array;
}

void SetLightmaps(ScriptingArrayPtr array, ScriptingExceptionPtr* exception)
{
    const auto get = [](ScriptingObjectPtr texture)
    { return PPtr<Texture2D>(texture ? GetInstanceIDFromScriptingWrapper(texture) : 0); };
    dynamic_array<LightmapData> lightmaps;
    for (uint32_t i = 0; i < GetScriptingArrayLength(array); ++i)
    {
        const ScriptingObjectPtr object = GetScriptingArrayElement(array, i);
        if (!object)
        {
            *exception = CreateNullReferenceExceptionFormat("Element %d is null", i);
            return;
        }
        const auto& data = GetScriptingObjectData<ScriptingLightmapData>(object);
        lightmaps.push_back({get(data.color), get(data.directional), get(data.shadowMask)});
    }
    GetLightmapSettings().SetLightmaps(lightmaps);
}

void Reset()
{
    GetLightmapSettings().Reset();
    GetLightmapSettings().AwakeFromLoad(kAwakeDefault);
}

const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall(LIGHTING_SETTINGS "::Internal_Create",
                         [](ScriptingObjectPtr wrapper) { CreateForScript<LightingSettings>(wrapper, ""); });
        BindProperty<&LightingSettings::GetBakedGI, &SetUnlessLocked<&LightingSettings::SetBakedGI>>(LIGHTING_SETTINGS,
                                                                                                     "bakedGI");
        BindProperty<&LightingSettings::GetRealtimeGI, &SetUnlessLocked<&LightingSettings::SetRealtimeGI>>(
            LIGHTING_SETTINGS, "realtimeGI");
        BindProperty<&LightingSettings::GetRealtimeEnvironmentLighting,
                     &SetUnlessLocked<&LightingSettings::SetRealtimeEnvironmentLighting>>(
            LIGHTING_SETTINGS, "realtimeEnvironmentLighting");

        BindProperty<&GetLightmaps, &SetLightmaps>(LIGHTMAP_SETTINGS, "lightmaps");
        BindProperty<[] { return GetLightmapSettings().GetLightmapsMode(); },
                     [](int32_t mode, ScriptingExceptionPtr* exception) {
                         GetLightmapSettings().SetLightmapsModeChecked(mode, exception);
                     }>(LIGHTMAP_SETTINGS, "lightmapsMode");
        BindProperty<&GetLightmapSettingsLightProbes, &SceneLightingRegistry::SetLightProbes>(LIGHTMAP_SETTINGS,
                                                                                              "lightProbes");
        BindInternalCall<&Reset>(LIGHTMAP_SETTINGS "::Reset");
    });
} // namespace
