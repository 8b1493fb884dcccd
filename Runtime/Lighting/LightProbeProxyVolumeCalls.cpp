/*
 * Binds the calls and properties by which scripts read and change a light probe volume. Settings
 * are written through LightProbeProxyVolume::Set, so an equal value changes nothing, while another
 * one marks the volume as dirty.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Lighting/LightProbeProxyVolume.h"

#define VOLUME "QuarnEngine.LightProbeProxyVolume"

// The member pointer is a template argument, so the two lambdas capture nothing and can be
// template arguments themselves. A Vector3f is handed over by const reference, an int32_t or float
// by value.
template <auto kSetting>
static void BindSetting(const char* name)
{
    using Value = std::remove_cvref_t<decltype(std::declval<LightProbeProxyVolumeSettings>().*kSetting)>;
    using Argument = std::conditional_t<std::is_class_v<Value>, const Value&, Value>; // as calls get them
    BindProperty<[](LightProbeProxyVolume& self) { return self.*kSetting; },
                 [](LightProbeProxyVolume& self, Argument value) { self.Set(kSetting, value); }>(VOLUME, name);
}

static const CoreInternalCalls s_Calls(
    []
    {
        using Settings = LightProbeProxyVolumeSettings;
        BindInternalCall<&LightProbeProxyVolume::IsFeatureSupported>(VOLUME "::get_isFeatureSupported");
        BindInternalCall<&LightProbeProxyVolume::GetWorldBounds>(VOLUME "::get_boundsGlobal_Injected");
        // Unlike OnChange, this sets the flag whatever the refresh mode is, and false takes back a
        // mark that is still pending.
        BindInternalCall<&LightProbeProxyVolume::SetDirty>(VOLUME "::SetDirtyFlag");
        BindSetting<&Settings::m_BoundingBoxSize>("sizeCustom");
        BindSetting<&Settings::m_BoundingBoxOrigin>("originCustom");
        BindSetting<&Settings::m_ResolutionProbesPerUnit>("probeDensity");
        BindSetting<&Settings::m_ResolutionX>("gridResolutionX");
        BindSetting<&Settings::m_ResolutionY>("gridResolutionY");
        BindSetting<&Settings::m_ResolutionZ>("gridResolutionZ");
        BindSetting<&Settings::m_BoundingBoxMode>("boundingBoxMode");
        BindSetting<&Settings::m_ResolutionMode>("resolutionMode");
        BindSetting<&Settings::m_ProbePositionMode>("probePositionMode");
        BindSetting<&Settings::m_RefreshMode>("refreshMode");
        BindSetting<&Settings::m_QualityMode>("qualityMode");
        BindSetting<&Settings::m_DataFormat>("dataFormat");
    });
