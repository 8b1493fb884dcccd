#include "Runtime/Camera/Blits/CubemapBlits.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbe.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbes.h"

#define PROBE "QuarnEngine.ReflectionProbe"

namespace
{
template <auto kField>
constexpr auto kRead = [](ReflectionProbe& self) { return self.*kField; };

template <auto kField, auto kSet>
void BindField(const char* name)
{
    BindProperty<kRead<kField>, kSet>(PROBE, name);
}
template <auto kField>
void BindPlainField(const char* name)
{
    using Value = std::remove_cvref_t<decltype(std::declval<ReflectionProbe>().*kField)>;
    using Argument = std::conditional_t<std::is_class_v<Value>, const Value&, Value>; // as calls get them
    BindField<kField, [](ReflectionProbe& self, Argument value) { self.*kField = value; }>(name);
}

void BindSettings()
{
    BindPlainField<&ReflectionProbe::m_Type>("type");
    BindPlainField<&ReflectionProbe::m_BoxSize>("size");
    BindPlainField<&ReflectionProbe::m_BoxOffset>("center");
    BindPlainField<&ReflectionProbe::m_NearClip>("nearClipPlane");
    BindPlainField<&ReflectionProbe::m_FarClip>("farClipPlane");
    BindPlainField<&ReflectionProbe::m_IntensityMultiplier>("intensity");
    BindPlainField<&ReflectionProbe::m_ShadowDistance>("shadowDistance");
    BindPlainField<&ReflectionProbe::m_HDR>("hdr");
    BindPlainField<&ReflectionProbe::m_RenderDynamicObjects>("renderDynamicObjects");
    BindPlainField<&ReflectionProbe::m_BoxProjection>("boxProjection");
    BindPlainField<&ReflectionProbe::m_ClearFlags>("clearFlags");
    BindPlainField<&ReflectionProbe::m_BackGroundColor>("backgroundColor");
    BindProperty<[](ReflectionProbe& self) { return self.m_CullingMask.m_Bits; },
                 [](ReflectionProbe& self, uint32_t layers) { self.m_CullingMask.m_Bits = layers; }>(PROBE,
                                                                                                     "cullingMask");
    BindField<&ReflectionProbe::m_BlendDistance, &ReflectionProbe::SetBlendDistance>("blendDistance");
    BindField<&ReflectionProbe::m_Resolution, &ReflectionProbe::SetResolution>("resolution");
    BindField<&ReflectionProbe::m_TimeSlicingMode, &ReflectionProbe::SetTimeSlicingMode>("timeSlicingMode");
    BindProperty<[](ReflectionProbe& self) { return int32_t(self.m_Importance); }, &ReflectionProbe::SetImportance>(
        PROBE, "importance");
    BindField<&ReflectionProbe::m_Mode, &ReflectionProbe::SetMode>("mode");
    BindField<&ReflectionProbe::m_RefreshMode, &ReflectionProbe::SetRefreshMode>("refreshMode");
    BindInternalCall<&ReflectionProbe::GetWorldBounds>(PROBE "::get_bounds_Injected");
    BindInternalCall<&ReflectionProbe::Reset>(PROBE "::Reset");
}

void BindTextures()
{
    BindProperty<&ReflectionProbe::GetBakedTexture, &ReflectionProbe::SetBakedTexture>(PROBE, "bakedTexture");
    BindProperty<&ReflectionProbe::GetCustomBakedTexture, &ReflectionProbe::SetCustomBakedTexture>(
        PROBE, "customBakedTexture");
    BindProperty<&ReflectionProbe::GetRealtimeTexture, &ReflectionProbe::SetRealtimeTexture>(PROBE, "realtimeTexture");
    BindInternalCall<&ReflectionProbe::GetTexture>(PROBE "::get_texture");
    BindInternalCall<&ReflectionProbe::GetTextureHDRDecodeValues>(PROBE "::get_textureHDRDecodeValues_Injected");
    BindInternalCall(PROBE "::get_defaultTexture", [] { return GetReflectionProbes().GetDefaultTexture(); });
    BindInternalCall(PROBE "::get_defaultTextureHDRDecodeValues_Injected",
                     [] { return GetReflectionProbes().GetDefaultDecodeValues(); });
}

void BindRendering()
{
    BindInternalCall(PROBE "::ScheduleRender", [](ReflectionProbe& self, int32_t timeSlicingMode, RenderTexture* target)
                     { return self.ScheduleRender(timeSlicingMode, target); });
    BindInternalCall<&ReflectionProbe::IsFinishedRendering>(PROBE "::IsFinishedRendering");
    BindInternalCall(PROBE "::BlendCubemap", [](Texture* first, Texture* second, float blend, RenderTexture* target)
                     { return BlendCubemap(first, second, blend, target); });
    BindInternalCall(PROBE "::UpdateCachedState", [] { GetReflectionProbes().RebuildProbeData(); });
    BindInternalCall(PROBE "::get_minBakedCubemapResolution", [] { return ReflectionProbe::kSmallestResolution; });
    BindInternalCall(PROBE "::get_maxBakedCubemapResolution", [] { return ReflectionProbe::kLargestResolution; });
}
} // namespace

static const CoreInternalCalls s_Calls(
    []
    {
        BindSettings();
        BindTextures();
        BindRendering();
    });
