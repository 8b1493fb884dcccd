/*
 * Connects the names that scripts call for head-mounted display settings, device data and
 * statistics with native functions. Most bindings go through IfInstalled, which turns a member
 * function of an interface into a free function that looks the interface up at call time and gives
 * a default result when there is none. Functions are written by hand where that default or the
 * signature doesn't fit: calls to the device loader, a description filled through a reference, a
 * zoom factor that defaults to 1, and a statistic that arrives as raw bits. BindXRSettings runs
 * the three groups of bindings.
 */
#include "Modules/XR/Device/XRSettingsCalls.h"

#include "Modules/XR/Device/XRDeviceLoaderInterface.h"
#include "Modules/XR/XRStats.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/VRDeviceInterface.h"

#include <bit>

// The prefixes end in "::" and join the literal behind them at compile time: SETTINGS
// "get_enabled" is "QuarnEngine.XR.XRSettings::get_enabled". The joined text has to match the
// script side exactly.
#define SETTINGS "QuarnEngine.XR.XRSettings::"
#define DEVICE "QuarnEngine.XR.XRDevice::"
#define STATS "QuarnEngine.XR.XRStats::"

namespace
{
/// Calls an operation of what is installed. Without it, the result is nothing, 0 or an empty text.
template <auto kGetInterface, auto kOperation>
struct IfInstalled;
// Takes the type of the member pointer apart to learn the interface, result and arguments, so a
// binding names only the operation. It matches non-const member functions; a const one would find
// just the undefined primary template and fail to compile.
template <auto kGetInterface, class Interface, class Result, class... Arguments,
          Result (Interface::*kOperation)(Arguments...)>
struct IfInstalled<kGetInterface, kOperation>
{
    // A static function without an object, so its address can be bound like that of any free
    // function. The parameter types are those of the operation.
    static Result Call(Arguments... arguments)
    {
        // The interface is looked up on each call and not at binding time, so a binding made
        // before a device is installed works as soon as there is one, and stops reaching it once
        // the getter returns null.
        if (auto* const installed = kGetInterface())
            return (installed->*kOperation)(arguments...);
        // Also valid when Result is void, which lets one template serve setters and getters.
        // Numbers come out as 0, bools as false and pointers as null.
        return Result();
    }
};

// These three differ only in the getter they ask. They are constant function addresses, which is
// why they can be template arguments of BindInternalCall.
template <auto kOperation>
constexpr auto kSetting = &IfInstalled<&GetXRSettingsInterface, kOperation>::Call;
template <auto kOperation>
constexpr auto kInfo = &IfInstalled<&GetXRDeviceInfoInterface, kOperation>::Call;
template <auto kOperation>
constexpr auto kDevice = &IfInstalled<&GetVRDeviceInterface, kOperation>::Call;

using Settings = XRSettingsInterface;

// The loader of XR displays takes precedence over that of the VR module. With neither set, the
// names are dropped without a message.
void LoadDeviceByName(const dynamic_array<core::string>& names)
{
    if (XRDeviceLoaderInterface* const loader = GetXRDeviceLoaderInterface())
        loader->LoadDeviceByName(names);
}

// Goes to the loader, while get_enabled asks the settings interface. Without a loader the call has
// no effect.
void SetEnabled(bool isEnabled)
{
    if (XRDeviceLoaderInterface* const loader = GetXRDeviceLoaderInterface())
        loader->SetEnabled(isEnabled);
}

// Fills the caller's description in place instead of returning one as IfInstalled would. Without
// settings, desc keeps what the caller had in it.
void GetEyeTextureDesc(RenderTextureDesc& desc)
{
    if (Settings* const settings = GetXRSettingsInterface())
        desc = settings->GetEyeTextureDesc();
}

// Gives an empty array when there is no loader, so callers can loop over the result without a
// check.
dynamic_array<core::string> GetSupportedDevices()
{
    XRDeviceLoaderInterface* const loader = GetXRDeviceLoaderInterface();
    return loader ? loader->GetSupportedDevices() : dynamic_array<core::string>();
}

void BindSettings()
{
    BindInternalCall<kSetting<&Settings::GetEnabled>>(SETTINGS "get_enabled");
    BindInternalCall<&SetEnabled>(SETTINGS "set_enabled");
    BindInternalCall<kSetting<&Settings::GetGameViewRenderMode>>(SETTINGS "get_gameViewRenderMode");
    // The lambda drops the result of the operation, so the bound setter returns nothing.
    BindInternalCall(SETTINGS "set_gameViewRenderMode",
                     [](int32_t mode) { kSetting<&Settings::SetGameViewRenderMode>(mode); });
    BindInternalCall<kSetting<&Settings::IsDeviceActive>>(SETTINGS "get_isDeviceActive");
    BindInternalCall<kSetting<&Settings::GetShowDeviceView>>(SETTINGS "get_showDeviceView");
    BindInternalCall<kSetting<&Settings::SetShowDeviceView>>(SETTINGS "set_showDeviceView");
    BindInternalCall<kSetting<&Settings::GetEyeTextureResolutionScale>>(SETTINGS "get_eyeTextureResolutionScale");
    BindInternalCall<kSetting<&Settings::SetEyeTextureResolutionScale>>(SETTINGS "set_eyeTextureResolutionScale");
    BindInternalCall<kSetting<&Settings::GetEyeTextureWidth>>(SETTINGS "get_eyeTextureWidth");
    BindInternalCall<kSetting<&Settings::GetEyeTextureHeight>>(SETTINGS "get_eyeTextureHeight");
    BindInternalCall<&GetEyeTextureDesc>(SETTINGS "get_eyeTextureDesc_Injected");
    BindInternalCall<kSetting<&Settings::GetDeviceEyeTextureDimension>>(SETTINGS "get_deviceEyeTextureDimension");
    BindInternalCall<kSetting<&Settings::GetRenderViewportScale>>(SETTINGS "get_renderViewportScaleInternal");
    BindInternalCall<kSetting<&Settings::SetRenderViewportScale>>(SETTINGS "set_renderViewportScaleInternal");
    BindInternalCall<kSetting<&Settings::GetOcclusionMaskScale>>(SETTINGS "get_occlusionMaskScale");
    BindInternalCall<kSetting<&Settings::SetOcclusionMaskScale>>(SETTINGS "set_occlusionMaskScale");
    BindInternalCall<kSetting<&Settings::GetUseOcclusionMesh>>(SETTINGS "get_useOcclusionMesh");
    BindInternalCall<kSetting<&Settings::SetUseOcclusionMesh>>(SETTINGS "set_useOcclusionMesh");
    BindInternalCall<kSetting<&Settings::GetLoadedDeviceName>>(SETTINGS "get_loadedDeviceName");
    BindInternalCall<&LoadDeviceByName>(SETTINGS "LoadDeviceByName");
    BindInternalCall<&GetSupportedDevices>(SETTINGS "get_supportedDevices");
    BindInternalCall<kSetting<&Settings::GetStereoRenderingMode>>(SETTINGS "get_stereoRenderingMode");
}

// Written by hand because the neutral zoom factor is 1, while IfInstalled would answer 0 without
// settings.
float GetFovZoomFactor()
{
    Settings* const settings = GetXRSettingsInterface();
    return settings ? settings->GetFovZoomFactor() : 1;
}

// The device class draws on three interfaces: the refresh rate comes from the device info, the
// tracking calls from the VR device and the rest from the settings. Each has its own getter, so
// one may be there while another is not.
void BindDevice()
{
    BindInternalCall<kInfo<&XRDeviceInfoInterface::GetRefreshRate>>(DEVICE "get_refreshRate");
    BindInternalCall<kSetting<&Settings::GetNativePtr>>(DEVICE "GetNativePtr");
    BindInternalCall<kDevice<&VRDeviceInterface::GetTrackingSpaceType>>(DEVICE "GetTrackingSpaceType");
    BindInternalCall<kDevice<&VRDeviceInterface::SetTrackingSpaceType>>(DEVICE "SetTrackingSpaceType");
    // The lambda takes the camera as Required with its parameter name, then hands it on as the
    // plain Camera* that the operation expects.
    BindInternalCall(DEVICE "DisableAutoXRCameraTracking", [](Required<Camera*, "camera"> camera, bool isDisabled)
                     { kDevice<&VRDeviceInterface::DisableAutoCameraTracking>(camera, isDisabled); });
    BindInternalCall<kSetting<&Settings::UpdateEyeTextureMSAASetting>>(DEVICE "UpdateEyeTextureMSAASetting");
    BindInternalCall<&GetFovZoomFactor>(DEVICE "get_fovZoomFactor");
    BindInternalCall<kSetting<&Settings::SetFovZoomFactor>>(DEVICE "set_fovZoomFactor");
}

// The statistic arrives as 32 raw bits that hold a float, so they are reinterpreted and not
// converted: 0x3F800000 becomes 1.0, not 1065353216.
bool TryGetStat(uint64_t subsystem, const core::string& tag, float& value)
{
    // Left without a value on purpose of the check below: bits is read only after TryGetStat has
    // returned true. On false, value keeps what the caller put there.
    uint32_t bits;
    const bool isThere = XRStats::Get().TryGetStat(subsystem, tag, &bits);
    if (isThere)
        value = std::bit_cast<float>(bits);
    return isThere;
}

void BindStats()
{
    BindInternalCall<kSetting<&Settings::TryGetGPUTimeLastFrame>>(STATS "TryGetGPUTimeLastFrame");
    BindInternalCall<kSetting<&Settings::TryGetDroppedFrameCount>>(STATS "TryGetDroppedFrameCount");
    BindInternalCall<kSetting<&Settings::TryGetFramePresentCount>>(STATS "TryGetFramePresentCount");
    // Written out in full because this call belongs to the class in the Provider namespace, which
    // the STATS prefix doesn't name.
    BindInternalCall<&TryGetStat>("QuarnEngine.XR.Provider.XRStats::TryGetStat_Internal");
}
} // namespace

void BindXRSettings()
{
    BindSettings();
    BindDevice();
    BindStats();
}
