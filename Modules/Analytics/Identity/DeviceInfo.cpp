#include "Modules/Analytics/Identity/DeviceInfo.h"

#include "Platform/Metal/MetalCaps.h"
#include "Platform/Metal/MetalHardwareReport.h"
#include "Platform/OpenGL/GLHardwareReport.h"
#include "Platform/OpenGL/GraphicsCapsGLES.h"
#include "Runtime/Camera/MotionVectors.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/GPUInstancing.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Player/ApplicationInfo.h"
#include "Runtime/Player/RuntimePlatform.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Screens/DisplayList.h"
#include "Runtime/System/SystemInfo.h"
#include "Runtime/System/SystemLanguage.h"

namespace
{
// Bits that say the same of all machines
constexpr bool kAlways = true, kUnused = false;

uint32_t GetSensorFlags()
{
    constexpr bool kNone = false; // of what only telephones have
    return PackReportBits({kNone, SupportsAccelerometer(), SupportsLocationService(), kNone, kNone, SupportsVibration(),
                           kNone, SupportsAudio()});
}

uint32_t GetAppFlags()
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    uint32_t flags = PackReportBits({
        kUnused,
        kUnused,
        kUnused,
        kUnused,
        kUnused,
        kUnused,
        kAlways,
        kAlways,
        bool(__builtin_cpu_supports("sse4.1")),
        bool(__builtin_cpu_supports("sse4.2")),
        bool(__builtin_cpu_supports("avx")),
        kUnused,
        bool(__builtin_cpu_supports("sse3")),
        bool(__builtin_cpu_supports("ssse3")),
        bool(__builtin_cpu_supports("avx2")),
        bool(__builtin_cpu_supports("avx512f")),
        bool(__builtin_cpu_supports("f16c")),
        bool(__builtin_cpu_supports("fma")),
    });
    flags |= PackReportBits({caps.m_HasGPUSkinning, caps.m_HasNativeGraphicsJobs}) << 24;
    return flags | PackReportBits({kAlways, kAlways}) << 30;
}

uint32_t GetTextureFormatFlags()
{
    const auto isSampled = [](GraphicsFormat format)
    { return GetGraphicsCaps().IsFormatSupported(format, kUsageSample); };
    return PackReportBits({
        kAlways,
        isSampled(kFormatBC3_UNorm),
        isSampled(kFormatRGB_PVRTC_4BPP_UNorm),
        isSampled(kFormatETC_UNorm),
        kAlways,
        isSampled(kFormatRGBA_ETC2_UNorm),
        isSampled(kFormatASTC8X8_UNorm),
        isSampled(kFormatRGBA32_SFloat),
        isSampled(kFormatRGBA16_SFloat),
        isSampled(kFormatR32_SFloat),
    });
}

uint32_t GetRenderTargetFlags()
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const auto isDrawnInto = [&](GraphicsFormat format) { return caps.IsFormatSupported(format, kUsageRender); };
    return PackReportBits({
        kAlways,
        isDrawnInto(caps.GetDefaultGraphicsFormat(kDefaultFormatDepthStencil)),
        isDrawnInto(caps.GetDefaultGraphicsFormat(kDefaultFormatShadow)),
        isDrawnInto(kFormatRGBA16_SFloat),
        isDrawnInto(kFormatRGBA32_SFloat),
        isDrawnInto(kFormatRGB10A2_UNorm),
        isDrawnInto(kFormatR32_SFloat),
        isDrawnInto(kFormatRG16_SFloat),
        caps.m_Has3DRenderTextures,
    });
}

uint32_t GetGfxFlags()
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const BuildSettings* const settings = GetBuildSettingsPtr();
    return PackReportBits({
        kAlways,
        caps.m_NPOTSupport == kNPOTFull,
        caps.m_HasMultiSampledRenderTextures,
        IsGPUInstancingEnabled(),
        kAlways,
        caps.m_HasMipStreaming,
        caps.m_SparseTextureSupport != 0,
        caps.m_HasSeparatedRenderTargetsBlend,
        caps.m_HasBlendMinMax,
        caps.m_HasAnisoFiltering,
        caps.m_HasDepthTextures,
        kAlways,
        caps.m_HasDepthCubeMaps,
        caps.m_Has3DTextures,
        kAlways,
        g_GfxThreadingMode == kGfxThreadingModeThreaded,
        caps.m_HasGPUFence,
        caps.m_HasAsyncGPUReadback,
        kAlways,
        SupportsMotionVectors(),
        caps.m_UsesReversedZBuffer,
        !caps.m_UVStartsAtBottom,
        settings && settings->hasShadows && caps.m_HasShadows && caps.m_HasRawShadowDepthSampling,
    });
}

uint32_t GetGfxFlags2()
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    return PackReportBits({
        caps.m_Has32BitIndexBuffer,
        caps.m_HasHardwareQuadTopology,
        caps.m_IsTileBasedGPU,
        caps.m_HasHiddenSurfaceRemoval,
        caps.m_HasDynamicUniformArrayIndexingInFragmentShaders,
        caps.m_HasAsyncCompute,
        caps.m_HasGpuRecorder,
        caps.m_HasGPUTimestamps,
        caps.m_HasConservativeRaster,
        caps.m_HasIndirectArgumentsBuffer,
        kUnused,
        caps.m_HasSetConstantBuffer,
        caps.m_HasBatchedDraws,
        caps.m_HasRayTracing,
        caps.m_HasDynamicResolution,
        caps.m_HasDeferred,
        caps.m_HasAdvancedBlend,
        caps.m_HasCoherentAdvancedBlend,
        caps.m_HasStereoBackBuffers,
        caps.m_HasWideColor,
        caps.m_HasComputeMeshBuffers,
        caps.m_HasGPUBlendShapes,
        caps.m_UsesLoadStoreActions,
        caps.m_HasNativeRenderPass,
        caps.m_HasMemorylessTargets,
        caps.m_HasMemorylessMSAA,
        caps.m_HasScissoredClear,
    });
}

uint32_t GetTextureFlags()
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    return PackReportBits({
        caps.m_HasMipMaxLevel,
        caps.m_HasMirrorOnce,
        caps.m_Has3DTextures,
        caps.m_HasCompressed3DTextures,
        caps.m_Has3DRenderTextures,
        caps.m_HasUploadSurface,
        caps.m_HasRenderTargetArrayIndexFromVertexShader,
        caps.m_HasUninitializedTextureCreation,
        caps.m_HasMultiSampleAutoResolve,
        caps.m_HasMultiSampled2DArrayTextures,
        caps.m_HasMultiSampledTextures,
        caps.m_HasMultiSampledMultiview,
        caps.m_SupportsLinearRendering,
        caps.m_HasDepthStencilTextures,
        caps.m_HasRenderTextureShadowSampling,
        caps.m_HasRawShadowDepthSampling,
        caps.m_HasStoreAndResolveAction,
        caps.m_HasMultiSampleResolveDepth,
        caps.m_HasMultiSampleResolveStencil,
        caps.HasShaderCapabilities(kShaderCapsCubeArray),
    });
}

/// The version of the graphics device, without the driver's version and the character before that.
core::string GetGfxVersion()
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    core::string version = caps.m_FixedVersionString;
    const core::string& driver = caps.m_DriverVersionString;
    const size_t found = driver.empty() ? core::string::npos : version.find(driver);
    if (found != core::string::npos && found >= 2)
        version.erase(found - 1, driver.size() + 1);
    return version;
}

core::string FormatSize(int32_t width, int32_t height)
{
    return core::Format("%i x %i", width, height);
}

void GatherGraphics(DeviceInfo& info)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    info.vram = uint32_t(caps.m_VideoMemoryMB);
    info.gfxVersion = GetGfxVersion();
    info.gfxShaderLevel = GetShaderLevelFromCaps(caps.m_ShaderCaps);
    info.gfxTextureFormats = GetTextureFormatFlags();
    info.gfxRenderTargetFormats = GetRenderTargetFlags();
    info.gfxFlags = GetGfxFlags();
    info.gfxFlags2 = GetGfxFlags2();
    info.gfxTextureFlags = GetTextureFlags();
    info.gfxBugFlags =
        PackReportBits({caps.m_LosesFloatSamples, caps.m_ClearsByDrawing, caps.m_DisablesSRGBWriteInBlits});

    if (!IsGfxDevice())
        return;
    const GfxDeviceType renderer = GetGfxDeviceRendererType();
    info.gfxApi = renderer;
    if (renderer == kGfxDeviceMetal)
        AppendMetalReportFields(GetMetalCaps(), info.gfxDetails);
    else if (renderer == kGfxDeviceOpenGLCore || renderer == kGfxDeviceOpenGLES3 || renderer == kGfxDeviceOpenGLES2)
        AppendGLReportFields(GetGLCaps(), info.gfxDetails);
}
} // namespace

DeviceInfo GatherDeviceInfo()
{
    DeviceInfo info;
    info.model = GetDeviceModel();
    info.deviceName = GetDeviceName();
    info.cpu = GetProcessorType();
    info.cpuCount = GetProcessorCount();
    info.cpuFrequency = GetProcessorFrequencyMHz();
    info.ram = uint32_t(GetPhysicalMemoryMB());
    if (const DisplayRecord* const display = GetDisplayInfo(GetMainDisplayIndex()))
        info.screen = FormatSize(display->systemWidth, display->systemHeight);
    if (const ScreenManager* const screen = GetScreenManagerPtr())
    {
        info.appResolution = FormatSize(screen->GetWidth(), screen->GetHeight());
        info.dpi = uint32_t(screen->GetDPI());
    }
    info.language = SystemLanguageCode(GetSystemLanguage());
    info.sensors = GetSensorFlags();
    info.flags = GetAppFlags();

    info.appName = GetAnalyticsAppName();
    if (const BuildSettings* const settings = GetBuildSettingsPtr())
    {
        info.buildVersion = settings->m_Version;
        info.vrDevices = settings->enabledVRDevices;
    }
    GatherGraphics(info);
    return info;
}

core::string GetAnalyticsAppName()
{
    core::string name = GetBundleIdentifier();
    const PlayerSettings* const settings = GetPlayerSettingsPtr();
    if (name.empty() && settings)
        name = core::Format("%s.%s", settings->companyName.c_str(), settings->productName.c_str());
    return name;
}

core::string GetActiveVRDeviceName()
{
    VRDeviceInterface* const device = GetVRDeviceInterface();
    return device && device->IsDeviceActive() ? device->GetLoadedDeviceName() : core::string();
}

core::string GetActiveVRDeviceModel()
{
    VRDeviceInterface* const device = GetVRDeviceInterface();
    return device && device->IsDeviceActive() ? device->GetDeviceModel() : core::string();
}
