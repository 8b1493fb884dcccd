#include "Modules/Analytics/Identity/DeviceInfoEvent.h"

#include "Modules/Analytics/Identity/DeviceInfo.h"
#include "Runtime/Core/EngineVersion.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Player/ApplicationInfo.h"
#include "Runtime/System/SystemInfo.h"

#include <xxhash.h>

namespace
{
template <class T>
bool Update(T& field, const T& value)
{
    if (field == value)
        return false;
    field = value;
    return true;
}

void WriteLimits(JSONWrite& writer)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    writer.Transfer(caps.m_MaxTextureSize, "max_texture_size");
    writer.Transfer(caps.m_CopyTextureSupport, "copy_texture_support");
    writer.Transfer(caps.m_MaxCubeMapSize, "max_cubemap_size");
    writer.Transfer(caps.m_MaxRenderTargets, "render_target_count");
    writer.Transfer(caps.m_MaxVSyncCount, "max_vsync_interval");
    writer.Transfer(caps.m_MaxAnisoLevel, "max_aniso_level");
    writer.Transfer(caps.m_MaxTextureUnits, "max_texture_binds");
    writer.Transfer(caps.m_MaxConstantBufferSize, "max_constant_buffer_size");
    writer.Transfer(caps.m_MaxTexture3DSize, "max_texture_3d_size");
    writer.Transfer(caps.m_MaxRenderTextureSize, "max_render_texture_size");
    writer.Transfer(caps.m_MaxTextureArraySlices, "max_texture_array_slices");
    writer.Transfer(caps.m_MaxRandomWriteTargets, "max_random_writes");
    constexpr const char* kStages[] = {"vertex", "fragment", "domain", "hull", "geometry", "compute"};
    for (size_t stage = 0; stage < std::size(kStages); ++stage)
        writer.Transfer(caps.m_MaxComputeBufferInputs[stage],
                        core::Format("max_compute_buffer_inputs_%s", kStages[stage]).c_str());
    writer.Transfer(caps.m_MaxComputeWorkGroupSize, "max_compute_work_group_size");
    writer.Transfer(caps.m_MaxComputeWorkGroupSizeX, "max_compute_work_group_size_x");
    writer.Transfer(caps.m_MaxComputeWorkGroupSizeY, "max_compute_work_group_size_y");
    writer.Transfer(caps.m_MaxComputeWorkGroupSizeZ, "max_compute_work_group_size_z");
    writer.Transfer(caps.m_ComputeSubGroupSize, "compute_sub_group_size");
    writer.Transfer(caps.m_MaxComputeSharedMemory, "max_compute_shared_memory_size");
}
} // namespace

DeviceInfoEvent::DeviceInfoEvent(bool isPlayerOptedOut)
    : EventRecord("deviceInfo", kEventSavesContainer)
    , osVersion(GetOperatingSystem())
    , appVersion(GetApplicationVersion())
    , engineVersion(kEngineVersion)
    , vrDeviceName(GetActiveVRDeviceName())
    , vrDeviceModel(GetActiveVRDeviceModel())
    , m_IsPlayerOptedOut(isPlayerOptedOut)
{
    const core::string all =
        core::Format("%s%s%s%d%d%s%s", osVersion.c_str(), appVersion.c_str(), engineVersion.c_str(), isIntegrityBroken,
                     isDebugBuild, vrDeviceName.c_str(), vrDeviceModel.c_str());
    constexpr uint32_t kSeed = 0x8F37154B;
    hash = XXH32(all.data(), all.size(), kSeed);
}

uint32_t UpdateDeviceInfoSnapshot(DeviceInfoSnapshot& snapshot, const DeviceInfoEvent& event, uint32_t previousHash,
                                  bool tracksAppVersion)
{
    bool hasChanged = Update(snapshot.osVersion, event.osVersion);
    hasChanged |= Update(snapshot.appVersion, event.appVersion) && tracksAppVersion;
    hasChanged |= Update(snapshot.engineVersion, event.engineVersion);
    hasChanged |= Update(snapshot.isIntegrityBroken, event.isIntegrityBroken);
    hasChanged |= Update(snapshot.isDebugBuild, event.isDebugBuild);
    return hasChanged ? event.hash : previousHash;
}

void DeviceInfoEvent::WriteFields(JSONWrite& writer) const
{
    const core::string kNone; // the system doesn't know who has installed the game
    const core::string kAnonymous = "Anonymous";
    const DeviceInfo info = GatherDeviceInfo();
    const GraphicsCaps& caps = GetGraphicsCaps();

    EventRecord::WriteFields(writer);
    writer.Transfer(osVersion, "os_ver");
    writer.Transfer(appVersion, "app_ver");
    writer.Transfer(isIntegrityBroken, "rooted_jailbroken");
    writer.Transfer(isDebugBuild, "debug_build");
    if (!vrDeviceName.empty())
        writer.Transfer(vrDeviceName, "vr_device_name");
    if (!vrDeviceModel.empty())
        writer.Transfer(vrDeviceModel, "vr_device_model");
    if (!info.vrDevices.empty())
        writer.Transfer(info.vrDevices, "vr_devices");
    writer.Transfer(hash, "device_info_hash");
    writer.Transfer(info.model, "model");
    writer.Transfer(m_IsPlayerOptedOut ? kAnonymous : info.deviceName, "device_name");
    writer.Transfer(info.cpu, "cpu");
    writer.Transfer(info.cpuCount, "cpu_count");
    writer.Transfer(info.cpuFrequency, "cpu_freq");
    writer.Transfer(info.ram, "ram");
    writer.Transfer(info.vram, "vram");
    writer.Transfer(info.screen, "screen");
    writer.Transfer(info.appResolution, "app_resolution");
    writer.Transfer(info.dpi, "dpi");
    writer.Transfer(info.language, "lang");
    writer.Transfer(info.sensors, "sensors");
    writer.Transfer(info.flags, "flags");
    writer.Transfer(info.appName, "app_name");
    writer.Transfer(kNone, "app_install_mode");
    writer.Transfer(kNone, "app_install_store");
    writer.Transfer(info.buildVersion, "app_build_ver");
    writer.Transfer(caps.m_RendererID, "gfx_device_id");
    writer.Transfer(caps.m_VendorID, "gfx_device_vendor_id");
    writer.Transfer(caps.m_RendererString, "gfx_name");
    writer.Transfer(caps.m_VendorString, "gfx_vendor");
    writer.Transfer(info.gfxVersion, "gfx_ver");
    writer.Transfer(caps.m_DriverVersionString, "gfx_driver");
    writer.Transfer(info.gfxShaderLevel, "gfx_shader");
    writer.Transfer(info.gfxApi, "gfx_api");
    writer.Transfer(info.gfxTextureFormats, "gfx_tex");
    writer.Transfer(info.gfxRenderTargetFormats, "gfx_rt");
    writer.Transfer(info.gfxFlags, "gfx_flags");
    WriteLimits(writer);
    writer.Transfer(info.gfxFlags2, "gfx_flags2");
    writer.Transfer(info.gfxTextureFlags, "gfx_tex_caps");
    writer.Transfer(info.gfxBugFlags, "gfx_bug_flags");
    for (const HardwareReportField& detail : info.gfxDetails)
        writer.Transfer(detail.value, detail.name.c_str());
}
