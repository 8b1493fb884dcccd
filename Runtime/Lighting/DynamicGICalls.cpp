#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/GlobalIlluminationInterface.h"

#define DYNAMIC_GI "QuarnEngine.DynamicGI"

namespace
{
// Without global illumination, calls for it do nothing, and answer 0 or false.

using GI = GlobalIlluminationInterface;

template <auto kGet>
auto Get()
{
    const GI* const illumination = GetGlobalIlluminationInterface();
    return illumination ? (illumination->*kGet)() : decltype((illumination->*kGet)())();
}
template <auto kSet>
void Set(bool value)
{
    if (GI* illumination = GetGlobalIlluminationInterface())
        (illumination->*kSet)(value);
}

void SetEmissive(const Renderer* renderer, const ColorRGBAf& color)
{
    if (GI* illumination = GetGlobalIlluminationInterface())
        illumination->SetEmissive(renderer, color);
}

void SetEnvironmentData(Required<std::span<const float>, "input"> input, ScriptingExceptionPtr* exception)
{
    GI* const illumination = GetGlobalIlluminationInterface();
    if (!illumination)
        return;
    const dynamic_array<float> texels(input.data(), input.data() + input.size(), kMemTempAlloc);
    const int32_t resolution = illumination->GetEnvironmentResolution();
    const int32_t count = resolution * resolution * 24;
    if (texels.size() != size_t(count))
        *exception = CreateArgumentException(
            "Array size is wrong. It must have %d elements. The resolution of each face is %dx%d texels.", count,
            resolution, resolution);
    else if (!illumination->SetEnvironmentData(texels))
        *exception = CreateArgumentException("Failed setting GI environment data: Memory allocation failure.");
}

void UpdateEnvironment()
{
    GetRenderSettings().UpdateAmbientProbeFromSkybox();
    if (GI* illumination = GetGlobalIlluminationInterface())
        illumination->UpdateEnvironment();
}

void UpdateMaterials(const Renderer* renderer)
{
    GI* const illumination = GetGlobalIlluminationInterface();
    if (renderer && illumination)
        illumination->UpdateMaterialsForRenderer(renderer->GetInstanceID());
}

// --- The scene's settings ---

void SetIndirectScale(float scale)
{
    if (LightingSettings* settings = GetLightmapSettings().GetLightingSettings())
        settings->SetIndirectOutputScale(scale);
    else
        LogError("Unable to set Indirect Scale. Please set up a new Lighting Settings asset in the Lighting Settings "
                 "Window. ");
}

void SetMaterialUpdateTimeSlice(int32_t milliseconds)
{
    if (milliseconds < 0)
        LogWarning("DynamicGI.materialUpdateTimeSlice needs to be non-negative, was set to %i, clamped to 0.",
                   milliseconds);
    GetLightmapSettings().GetGISettingsForWrite().materialUpdateTimeSlice = std::max(milliseconds, 0);
}

const CoreInternalCalls s_Calls(
    []
    {
        BindProperty<[] { return GetLightingSettings()->GetIndirectOutputScale(); }, &SetIndirectScale>(
            DYNAMIC_GI, "indirectScale");
        BindProperty<[] { return GetLightmapSettingsData()->gi.updateThreshold; }, [](float threshold)
                     { GetLightmapSettings().GetGISettingsForWrite().updateThreshold = threshold; }>(DYNAMIC_GI,
                                                                                                     "updateThreshold");
        BindProperty<[] { return GetLightmapSettingsData()->gi.materialUpdateTimeSlice; }, &SetMaterialUpdateTimeSlice>(
            DYNAMIC_GI, "materialUpdateTimeSlice");

        BindInternalCall<&SetEmissive>(DYNAMIC_GI "::SetEmissive_Injected");
        BindInternalCall<&SetEnvironmentData>(DYNAMIC_GI "::SetEnvironmentData");
        BindInternalCall<&UpdateEnvironment>(DYNAMIC_GI "::UpdateEnvironment");
        BindProperty<&Get<&GI::GetSynchronousMode>, &Set<&GI::SetSynchronousMode>>(DYNAMIC_GI, "synchronousMode");
        BindProperty<&Get<&GI::GetAsyncMaterialUpdates>, &Set<&GI::SetAsyncMaterialUpdates>>(DYNAMIC_GI,
                                                                                             "asyncMaterialUpdates");
        BindProperty<&Get<&GI::IsConverged>>(DYNAMIC_GI, "isConverged");
        BindProperty<[] { return int32_t(Get<&GI::GetScheduledMaterialUpdatesCount>()); }>(
            DYNAMIC_GI, "scheduledMaterialUpdatesCount");
        BindInternalCall<&UpdateMaterials>("QuarnEngine.RendererExtensions::UpdateGIMaterialsForRenderer");
    });
} // namespace
