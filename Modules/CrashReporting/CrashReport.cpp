/*
 * Builds the JSON text of a report about an exception or a crash. Gather collects what reports can
 * share through a pointer; the rest is set on the report itself. ToJson writes both into one
 * object by way of the group functions below, while threads, frames, log messages and metadata
 * have Transfer methods for their own fields. Threads and frames are capped as they are added and
 * exception texts as they are taken in, so the writing applies no limits.
 */
#include "Modules/CrashReporting/CrashReport.h"

#include "Modules/Analytics/Identity/CloudUserId.h"
#include "Runtime/Core/BootConfigData.h"
#include "Runtime/Core/EngineVersion.h"
#include "Runtime/Core/GUID.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Player/ApplicationInfo.h"
#include "Runtime/Player/RuntimePlatform.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Serialize/JSONWrite.h"
#include "Runtime/System/SystemInfo.h"

namespace
{
// Goes under keys that are written although this code has no value for them, such as pdb_name.
const core::string kNone;

/// Writes a value that may be constant.
template <class T>
void Write(JSONWrite& writer, const char* name, const T& value)
{
    writer.Transfer(value, name);
}

void WriteBuild(JSONWrite& writer, const CrashReportGame& game)
{
    Write(writer, "app_build", game.buildNumber);
    Write(writer, "install_mode", kNone); // the system doesn't know who has installed the game
    Write(writer, "install_store", kNone);
    Write(writer, "name", game.device.appName);
    Write(writer, "version", game.version);
    Write(writer, "build_guid", game.buildGuid);
    Write(writer, "build_tags", game.buildTags);
}

void WriteMachine(JSONWrite& writer, const CrashReportGame& game, const CrashReportScreen& screen)
{
    constexpr int32_t kDesktop = 3;
    const DeviceInfo& device = game.device;
    Write(writer, "debug_device", false);
    Write(writer, "cpu", device.cpu);
    Write(writer, "cpu_count", device.cpuCount);
    Write(writer, "cpu_freq", device.cpuFrequency);
    Write(writer, "device_info_flags", device.flags);
    Write(writer, "rooted_or_jailbroken", false);
    Write(writer, "device_model", device.model);
    Write(writer, "device_ram", device.ram);
    Write(writer, "screen_size", device.screen);
    Write(writer, "screen_dpi", device.dpi);
    // Comes from the report's own screen, while size and density come from the shared device, so
    // it can differ between reports of one run.
    Write(writer, "refresh_rate", screen.refreshRate);
    Write(writer, "sensor_flags", device.sensors);
    Write(writer, "system_language", device.language);
    Write(writer, "device_type", kDesktop);
}

void WriteGraphics(JSONWrite& writer, const CrashReportGame& game)
{
    // Draws on two sources: the device info, and the gpu fields that Gather copies from
    // GraphicsCaps.
    const DeviceInfo& device = game.device;
    Write(writer, "device_vram", device.vram);
    Write(writer, "enabled_vr_devices", device.vrDevices);
    Write(writer, "gpu_api", device.gfxApi);
    Write(writer, "gpu_caps", device.gfxFlags);
    Write(writer, "gpu_copy_texture_support", game.gpuCopyTextureSupport);
    Write(writer, "gpu_device_id", game.gpuDeviceId);
    Write(writer, "gpu_vendor_id", game.gpuVendorId);
    Write(writer, "gpu_driver", game.gpuDriver);
    Write(writer, "gpu_max_cubemap_size", game.gpuMaxCubemapSize);
    Write(writer, "gpu_max_texture_size", game.gpuMaxTextureSize);
    Write(writer, "gfx", game.gpu);
    Write(writer, "gpu_render_texture_support", device.gfxRenderTargetFormats);
    Write(writer, "gpu_shader_caps", device.gfxShaderLevel);
    Write(writer, "gpu_supported_render_target_count", game.gpuRenderTargetCount);
    Write(writer, "gpu_texture_format_support", device.gfxTextureFormats);
    Write(writer, "gpu_vendor", game.gpuVendor);
    Write(writer, "gpu_version", device.gfxVersion);
}

void WritePlayer(JSONWrite& writer, const CrashReport& report, const CrashReportGame& game)
{
    // A string object, since a bare literal would make T in Write an array of characters.
    const core::string kBackend = "Trenox";
    Write(writer, "installation_id", report.installationId);
    Write(writer, "is_editor", false);
    Write(writer, "is_fullscreen", report.screen.isFullscreen);
    Write(writer, "is_wsar_remote", game.isHolographicRemote);
    Write(writer, "is_ar_app", false);
    Write(writer, "localprojectid", game.localProjectId);
    Write(writer, "os_family", GetOperatingSystemFamily());
    Write(writer, "os", game.operatingSystem);
    Write(writer, "platform", GetRuntimePlatformName());
    Write(writer, "platformid", GetRuntimePlatform());
    Write(writer, "appid", game.cloudProjectId);
    Write(writer, "screen_orientation", report.screen.orientation);
    Write(writer, "scripting_backend", kBackend);
    Write(writer, "sessionid", report.sessionId);
    Write(writer, "sdk_ver", core::string(kEngineVersion));
    Write(writer, "sdk_ver_full", GetEngineFullVersion());
    Write(writer, "vr_device_name", report.screen.vrDeviceName);
    Write(writer, "vr_device_model", report.screen.vrDeviceModel);
}
} // namespace

CrashReport::CrashReport()
{
    // The ID is drawn once, on construction, so writing the same report again gives the same
    // client_report_id, and a copy of the report keeps it too.
    GUID id;
    CreateGUID(id);
    clientReportId = GUIDToString(id);
}

core::string CrashReport::ToJson() const
{
    // A report without a game still writes the same keys, with the defaults of a fresh
    // CrashReportGame. The object is made on the first call and never destroyed, so the reference
    // stays valid until the process ends.
    static const CrashReportGame& s_Unknown = *new CrashReportGame;
    const CrashReportGame& known = game ? *game : s_Unknown;
    JSONWrite writer;
    WriteBuild(writer, known);
    Write(writer, "client_report_id", clientReportId);
    Write(writer, "client_ts", clientTimeStamp);
    Write(writer, "userid", known.userId);
    WriteMachine(writer, known, screen);
    WriteGraphics(writer, known);
    WritePlayer(writer, *this, known);
    Write(writer, "counter", counter);
    // An absent exception or crash leaves out its key altogether, unlike a missing game, whose
    // keys stay.
    if (managedException)
        Write(writer, "managed_exception", *managedException);
    if (nativeCrash)
        Write(writer, "native_crash", *nativeCrash);
    Write(writer, "log_messages", log);
    Write(writer, "user_metadata", metadata);
    core::string text;
    writer.OutputToString(text, false);
    return text;
}

std::shared_ptr<const CrashReportGame> CrashReportGame::Gather()
{
    const BuildSettings* const build = GetBuildSettingsPtr();
    const PlayerSettings* const project = GetPlayerSettingsPtr();
    // There is no partial result when either of the settings is missing: the caller gets null,
    // which ToJson accepts as a game.
    if (!build || !project)
        return nullptr;
    // Filled while it is still writable; the return turns it into a pointer to const, so those who
    // share it can't change it through that.
    const auto game = std::make_shared<CrashReportGame>();
    const char* const guid = GetBootConfigValue("build-guid");
    game->buildNumber = GetBuildNumber();
    game->version = GetApplicationVersion();
    // The boot config may have no such entry, and a string must not be built from a null pointer.
    game->buildGuid = guid ? guid : "";
    game->buildTags = build->buildTags;
    game->userId = GetCloudUserId();
    game->localProjectId = GUIDToString(project->productGUID);
    game->cloudProjectId = project->cloudProjectId;
    game->isHolographicRemote = project->isWsaHolographicRemotingEnabled;
    game->operatingSystem = GetOperatingSystem();
    game->device = GatherDeviceInfo();

    // The caps speak of a renderer: its string becomes gpu and its ID gpuDeviceId.
    const GraphicsCaps& caps = GetGraphicsCaps();
    game->gpu = caps.m_RendererString;
    game->gpuVendor = caps.m_VendorString;
    game->gpuDriver = caps.m_DriverVersionString;
    game->gpuDeviceId = caps.m_RendererID;
    game->gpuVendorId = caps.m_VendorID;
    game->gpuCopyTextureSupport = caps.m_CopyTextureSupport;
    game->gpuMaxCubemapSize = caps.m_MaxCubeMapSize;
    game->gpuMaxTextureSize = caps.m_MaxTextureSize;
    game->gpuRenderTargetCount = caps.m_MaxRenderTargets;
    return game;
}

// Cuts the end off long texts: of a message of 3000 characters the first 1024 stay. The type is
// kept whole, and nativeThread has no frames until someone adds them.
CrashReportException::CrashReportException(core::string_ref type, core::string_ref message, core::string_ref stackTrace)
    : type(type), message(message.substr(0, kMaxMessageSize)), stackTrace(stackTrace.substr(0, kMaxStackTraceSize))
{
}

void CrashReportException::Transfer(JSONWrite& writer)
{
    Write(writer, "type", type);
    Write(writer, "message", message);
    Write(writer, "stack_trace", stackTrace);
    Write(writer, "native_thread_info", nativeThread);
}

// Takes the thread by value, so its frames have to be added before; later changes to the caller's
// thread don't reach the report. The 1025th thread is refused and the list stays as it is. The
// test is for equality and relies on threads growing one at a time.
bool CrashReportNativeCrash::AddThread(CrashReportThread thread)
{
    if (threads.size() == kMaxThreadCount)
        return false;
    threads.push_back(std::move(thread));
    return true;
}

void CrashReportNativeCrash::Transfer(JSONWrite& writer)
{
    Write(writer, "signal_name", signalName);
    Write(writer, "signal_code", signalCode);
    Write(writer, "signal_address", signalAddress);
    Write(writer, "signal_pc", signalPC);
    Write(writer, "threads", threads);
}

bool CrashReportThread::AddFrame(CrashReportFrame frame)
{
    // A full thread keeps the 2048 frames that were added first, and the next one is refused.
    if (frames.size() == kMaxFrameCount)
        return false;
    frames.push_back(std::move(frame));
    return true;
}

void CrashReportThread::Transfer(JSONWrite& writer)
{
    Write(writer, "number", number);
    Write(writer, "name", kNone);
    Write(writer, "crashed", hasCrashed);
    Write(writer, "frames", frames);
}

void CrashReportFrame::Transfer(JSONWrite& writer)
{
    Write(writer, "image_uuid", imageUUID);
    Write(writer, "image_name", imageName);
    Write(writer, "image_base_address", imageBase);
    Write(writer, "pdb_name", kNone);
    Write(writer, "is_user_image", isUserImage);
    // Both addresses are written as they were set; relativePC is not worked out from imageBase
    // here.
    Write(writer, "absolute_pc", absolutePC);
    Write(writer, "relative_pc", relativePC);
    Write(writer, "managed", isManaged);
    Write(writer, "managed_frame_desc", managedDescription);
}

void CrashReportLogMessage::Transfer(JSONWrite& writer)
{
    Write(writer, "message", text);
    Write(writer, "ts", timeStamp);
    Write(writer, "frame", frameCount);
    Write(writer, "type", type);
}

void CrashReportMetadataEntry::Transfer(JSONWrite& writer)
{
    // The key is written as a value and not as the name of a JSON field, so two entries with the
    // same key both survive.
    Write(writer, "key", key);
    Write(writer, "value", value);
}
