#include "Platform/macOS/SystemInfo.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/TextureDimension.h"
#include "Runtime/Graphics/TextureFormat.h"
#include "Runtime/Modules/AudioModuleInterface.h"
#include "Runtime/Modules/ModuleInterfaces.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>
#include <bit>

namespace
{
void BindMachineCalls()
{
    BindInternalCall<&GetBatteryLevel>("QuarnEngine.SystemInfo::GetBatteryLevel");
    BindInternalCall<&GetBatteryStatus>("QuarnEngine.SystemInfo::GetBatteryStatus");
    BindInternalCall<&GetOperatingSystem>("QuarnEngine.SystemInfo::GetOperatingSystem");
    BindInternalCall("QuarnEngine.SystemInfo::GetOperatingSystemFamily", [] { return 1; });
    BindInternalCall<&GetProcessorType>("QuarnEngine.SystemInfo::GetProcessorType");
    BindInternalCall<&GetProcessorFrequencyMHz>("QuarnEngine.SystemInfo::GetProcessorFrequencyMHz");
    BindInternalCall<&GetProcessorCount>("QuarnEngine.SystemInfo::GetProcessorCount");
    BindInternalCall("QuarnEngine.SystemInfo::GetPhysicalMemoryMB", [] { return int32_t(GetPhysicalMemoryMB()); });
    BindInternalCall<&GetDeviceUniqueIdentifier>("QuarnEngine.SystemInfo::GetDeviceUniqueIdentifier");
    BindInternalCall<&GetDeviceName>("QuarnEngine.SystemInfo::GetDeviceName");
    BindInternalCall<&GetDeviceModel>("QuarnEngine.SystemInfo::GetDeviceModel");
    BindInternalCall("QuarnEngine.SystemInfo::GetDeviceType", [] { return 3; }); // a desktop

    for (const char* name :
         {"QuarnEngine.SystemInfo::SupportsAccelerometer", "QuarnEngine.SystemInfo::IsGyroAvailable",
          "QuarnEngine.SystemInfo::SupportsLocationService", "QuarnEngine.SystemInfo::SupportsVibration"})
        BindInternalCall(name, [] { return false; });
    BindInternalCall("QuarnEngine.SystemInfo::SupportsAudio",
                     []
                     {
                         AudioModuleInterface* audio = GetAudioModuleInterface();
                         return audio && audio->HasDevice();
                     });
}

/// A call that answers with a field.
template <auto kField>
void Bind(const char* name)
{
    BindInternalCall(name, [] { return GetGraphicsCaps().*kField; });
}
template <uint64_t kCapability>
void BindShaderCapability(const char* name)
{
    BindInternalCall(name, [] { return GetGraphicsCaps().HasShaderCapabilities(kCapability); });
}
template <int kStage>
void BindComputeBufferInputs(const char* name)
{
    BindInternalCall(name, [] { return GetGraphicsCaps().m_MaxComputeBufferInputs[kStage]; });
}

void BindCapabilities()
{
    using Caps = GraphicsCaps;
    Bind<&Caps::m_RendererID>("QuarnEngine.SystemInfo::GetGraphicsDeviceID");
    Bind<&Caps::m_VendorID>("QuarnEngine.SystemInfo::GetGraphicsDeviceVendorID");
    Bind<&Caps::m_FoveatedRenderingCaps>("QuarnEngine.SystemInfo::GetFoveatedRenderingCaps");
    Bind<&Caps::m_HasHiddenSurfaceRemoval>("QuarnEngine.SystemInfo::HasHiddenSurfaceRemovalOnGPU");
    Bind<&Caps::m_HasDynamicUniformArrayIndexingInFragmentShaders>(
        "QuarnEngine.SystemInfo::HasDynamicUniformArrayIndexingInFragmentShaders");
    Bind<&Caps::m_Has3DTextures>("QuarnEngine.SystemInfo::Supports3DTextures");
    Bind<&Caps::m_HasCompressed3DTextures>("QuarnEngine.SystemInfo::SupportsCompressed3DTextures");
    BindShaderCapability<kShaderCaps2DArray>("QuarnEngine.SystemInfo::Supports2DArrayTextures");
    Bind<&Caps::m_Has3DRenderTextures>("QuarnEngine.SystemInfo::Supports3DRenderTextures");
    BindShaderCapability<kShaderCapsCubeArray>("QuarnEngine.SystemInfo::SupportsCubemapArrayTextures");
    Bind<&Caps::m_CopyTextureSupport>("QuarnEngine.SystemInfo::GetCopyTextureSupport");
    BindShaderCapability<kShaderCapsCompute>("QuarnEngine.SystemInfo::SupportsComputeShaders");
    BindShaderCapability<kShaderCapsGeometry>("QuarnEngine.SystemInfo::SupportsGeometryShaders");
    BindShaderCapability<kShaderCapsTessellation>("QuarnEngine.SystemInfo::SupportsTessellationShaders");
    Bind<&Caps::m_HasRenderTargetArrayIndexFromVertexShader>(
        "QuarnEngine.SystemInfo::SupportsRenderTargetArrayIndexFromVertexShader");
    Bind<&Caps::m_HasHardwareQuadTopology>("QuarnEngine.SystemInfo::SupportsHardwareQuadTopology");
    Bind<&Caps::m_Has32BitIndexBuffer>("QuarnEngine.SystemInfo::Supports32bitsIndexBuffer");
    Bind<&Caps::m_MaxRenderTargets>("QuarnEngine.SystemInfo::SupportedRenderTargetCount");
    Bind<&Caps::m_HasSeparatedRenderTargetsBlend>("QuarnEngine.SystemInfo::SupportsSeparatedRenderTargetsBlend");
    Bind<&Caps::m_MaxRandomWriteTargets>("QuarnEngine.SystemInfo::SupportedRandomWriteTargetCount");
    BindComputeBufferInputs<0>("QuarnEngine.SystemInfo::MaxComputeBufferInputsVertex");
    BindComputeBufferInputs<1>("QuarnEngine.SystemInfo::MaxComputeBufferInputsFragment");
    BindComputeBufferInputs<2>("QuarnEngine.SystemInfo::MaxComputeBufferInputsDomain");
    BindComputeBufferInputs<3>("QuarnEngine.SystemInfo::MaxComputeBufferInputsHull");
    BindComputeBufferInputs<4>("QuarnEngine.SystemInfo::MaxComputeBufferInputsGeometry");
    BindComputeBufferInputs<5>("QuarnEngine.SystemInfo::MaxComputeBufferInputsCompute");
    Bind<&Caps::m_HasMultiSampledTextures>("QuarnEngine.SystemInfo::SupportsMultisampledTextures");
    Bind<&Caps::m_HasMultiSampled2DArrayTextures>("QuarnEngine.SystemInfo::SupportsMultisampled2DArrayTextures");
    Bind<&Caps::m_HasMultiSampleAutoResolve>("QuarnEngine.SystemInfo::SupportsMultisampleAutoResolve");
    Bind<&Caps::m_HasMirrorOnce>("QuarnEngine.SystemInfo::SupportsTextureWrapMirrorOnce");
    Bind<&Caps::m_UsesReversedZBuffer>("QuarnEngine.SystemInfo::UsesReversedZBuffer");
    Bind<&Caps::m_NPOTSupport>("QuarnEngine.SystemInfo::GetNPOTSupport");
    Bind<&Caps::m_MaxTextureSize>("QuarnEngine.SystemInfo::GetMaxTextureSize");
    Bind<&Caps::m_MaxTexture3DSize>("QuarnEngine.SystemInfo::GetMaxTexture3DSize");
    Bind<&Caps::m_MaxTextureArraySlices>("QuarnEngine.SystemInfo::GetMaxTextureArraySlices");
    Bind<&Caps::m_MaxCubeMapSize>("QuarnEngine.SystemInfo::GetMaxCubemapSize");
    Bind<&Caps::m_MaxRenderTextureSize>("QuarnEngine.SystemInfo::GetMaxRenderTextureSize");
    Bind<&Caps::m_MaxComputeWorkGroupSize>("QuarnEngine.SystemInfo::GetMaxComputeWorkGroupSize");
    Bind<&Caps::m_MaxComputeWorkGroupSizeX>("QuarnEngine.SystemInfo::GetMaxComputeWorkGroupSizeX");
    Bind<&Caps::m_MaxComputeWorkGroupSizeY>("QuarnEngine.SystemInfo::GetMaxComputeWorkGroupSizeY");
    Bind<&Caps::m_MaxComputeWorkGroupSizeZ>("QuarnEngine.SystemInfo::GetMaxComputeWorkGroupSizeZ");
    Bind<&Caps::m_ComputeSubGroupSize>("QuarnEngine.SystemInfo::GetComputeSubGroupSize");
    Bind<&Caps::m_HasAsyncCompute>("QuarnEngine.SystemInfo::SupportsAsyncCompute");
    Bind<&Caps::m_HasGpuRecorder>("QuarnEngine.SystemInfo::SupportsGpuRecorder");
    Bind<&Caps::m_HasGPUFence>("QuarnEngine.SystemInfo::SupportsGPUFence");
    Bind<&Caps::m_HasAsyncGPUReadback>("QuarnEngine.SystemInfo::SupportsAsyncGPUReadback");
    Bind<&Caps::m_HasRayTracing>("QuarnEngine.SystemInfo::SupportsRayTracing");
    Bind<&Caps::m_HasSetConstantBuffer>("QuarnEngine.SystemInfo::SupportsSetConstantBuffer");
    Bind<&Caps::m_MinConstantBufferOffsetAlignment>("QuarnEngine.SystemInfo::MinConstantBufferOffsetAlignment");
    Bind<&Caps::m_MaxConstantBufferSize>("QuarnEngine.SystemInfo::MaxConstantBufferSize");
    Bind<&Caps::m_MaxGraphicsBufferSize>("QuarnEngine.SystemInfo::MaxGraphicsBufferSize");
    Bind<&Caps::m_HasMipMaxLevel>("QuarnEngine.SystemInfo::HasMipMaxLevel");
    Bind<&Caps::m_HasMipStreaming>("QuarnEngine.SystemInfo::SupportsMipStreaming");
    Bind<&Caps::m_UsesLoadStoreActions>("QuarnEngine.SystemInfo::UsesLoadStoreActions");
    Bind<&Caps::m_HDRDisplaySupportFlags>("QuarnEngine.SystemInfo::GetHDRDisplaySupportFlags");
    Bind<&Caps::m_HasConservativeRaster>("QuarnEngine.SystemInfo::SupportsConservativeRaster");
    Bind<&Caps::m_HasStoreAndResolveAction>("QuarnEngine.SystemInfo::SupportsStoreAndResolveAction");
    Bind<&Caps::m_HasMultiSampleResolveDepth>("QuarnEngine.SystemInfo::SupportsMultisampleResolveDepth");
    Bind<&Caps::m_HasMultiSampleResolveStencil>("QuarnEngine.SystemInfo::SupportsMultisampleResolveStencil");
    Bind<&Caps::m_HasIndirectArgumentsBuffer>("QuarnEngine.SystemInfo::SupportsIndirectArgumentsBuffer");
    Bind<&Caps::m_RendererString>("QuarnEngine.SystemInfo::GetGraphicsDeviceName");
    Bind<&Caps::m_VendorString>("QuarnEngine.SystemInfo::GetGraphicsDeviceVendor");
    Bind<&Caps::m_FixedVersionString>("QuarnEngine.SystemInfo::GetGraphicsDeviceVersion");
}

bool HasShadows()
{
    return GetBuildSettings().hasShadows && GetGraphicsCaps().m_HasShadows;
}

bool SupportsMotionVectors()
{
    // Provisional: shaders do not tell yet whether the device supports them.
    const Shader* shader = GetGraphicsSettings().GetBuiltinShaderSettings(kMotionVectors).m_Shader;
    return shader && GetGraphicsCaps().IsFormatSupported(kFormatRG16_SFloat, kUsageRender);
}

void BindDeviceCalls()
{
    BindInternalCall<&GetGfxDeviceRendererType>("QuarnEngine.SystemInfo::GetGraphicsDeviceType");
    BindInternalCall("QuarnEngine.SystemInfo::GetGraphicsMemorySize",
                     [] { return int32_t(GetGraphicsCaps().m_VideoMemoryMB); });
    BindInternalCall("QuarnEngine.SystemInfo::GetGraphicsUVStartsAtTop",
                     [] { return !GetGraphicsCaps().m_UVStartsAtBottom; });
    BindInternalCall("QuarnEngine.SystemInfo::GetGraphicsShaderLevel",
                     [] { return GetShaderLevelFromCaps(GetGraphicsCaps().m_ShaderCaps); });
    BindInternalCall("QuarnEngine.SystemInfo::GetGraphicsMultiThreaded",
                     [] { return g_GfxThreadingMode == kGfxThreadingModeThreaded; });
    BindInternalCall("QuarnEngine.SystemInfo::GetRenderingThreadingMode", [] { return g_GfxThreadingMode; });
    BindInternalCall<&HasShadows>("QuarnEngine.SystemInfo::SupportsShadows");
    BindInternalCall("QuarnEngine.SystemInfo::SupportsRawShadowDepthSampling",
                     [] { return HasShadows() && GetGraphicsCaps().m_HasRawShadowDepthSampling; });
    BindInternalCall<&SupportsMotionVectors>("QuarnEngine.SystemInfo::SupportsMotionVectors");
    // Provisional: nothing is drawn in instances yet.
    BindInternalCall("QuarnEngine.SystemInfo::SupportsInstancing", [] { return false; });
    BindInternalCall("QuarnEngine.SystemInfo::SupportsSparseTextures",
                     [] { return GetGraphicsCaps().m_SparseTextureSupport != 0; });
    BindInternalCall("QuarnEngine.SystemInfo::SupportsMultiview",
                     [] { return GetGraphicsCaps().m_MultiviewKind == 3; });
}

// --- Formats ---

/// Whether the device can draw into it, or into a format that can take its place.
bool HasRenderTexture(RenderTextureFormat format)
{
    return GetGraphicsCaps().IsFormatSupported(GetGraphicsFormatForRenderTextureFormat(format, false), kUsageRender,
                                               true);
}

/// The usage of a colour format.
bool SupportsOnRenderTexture(RenderTextureFormat format, FormatUsage usage, bool allowCompatible)
{
    return format != kRenderTextureFormatDepth && format != kRenderTextureFormatShadowMap && HasRenderTexture(format) &&
           GetGraphicsCaps().IsFormatSupported(GetGraphicsFormatForRenderTextureFormat(format, false), usage,
                                               allowCompatible);
}

bool SupportsVertexAttributeFormat(uint32_t format, int32_t dimension)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    return format < std::size(caps.m_VertexFormatDimensions) && dimension > 0 && dimension <= 32 &&
           (caps.m_VertexFormatDimensions[format] >> (dimension - 1) & 1);
}

/// As scripts have it.
struct RenderTextureDescriptor
{
    static constexpr int32_t kKeepsFormats = 0x2000;

    int32_t width, height, sampleCount, volumeDepth, mipCount;
    GraphicsFormat colorFormat, stencilFormat, depthStencilFormat;
    TextureDimension dimension;
    int32_t shadowSamplingMode, vrUsage, flags, memoryless;
};

/// The wanted number of samples, or the next lower one that the device can do with the formats.
int32_t GetSupportedMSAASampleCount(const RenderTextureDescriptor& descriptor)
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const bool canMultisample = descriptor.dimension == kTexDim2D ||
                                (descriptor.dimension == kTexDim2DArray && caps.m_HasMultiSampled2DArrayTextures);
    if (!caps.m_HasMultiSampledRenderTextures || !canMultisample)
        return 1;

    GraphicsFormat formats[] = {descriptor.colorFormat, descriptor.depthStencilFormat};
    if (!(descriptor.flags & RenderTextureDescriptor::kKeepsFormats))
    {
        formats[0] = caps.GetCompatibleFormat(formats[0], kUsageRender);
        formats[1] = GetSupportedDepthStencilFormat(formats[1], kUsageRender, true);
    }
    const auto isSupported = [&](uint32_t count)
    {
        const auto usage = FormatUsage(kUsageMSAA2x + std::countr_zero(count) - 1);
        return std::has_single_bit(count) &&
               std::ranges::all_of(formats, [&](GraphicsFormat format)
                                   { return format == kFormatNone || caps.HasUsage(format, usage); });
    };
    uint32_t count = std::clamp(descriptor.sampleCount, 1, 32);
    while (count > 1 && !isSupported(count))
        count /= 2;
    return int32_t(count);
}

void BindFormatCalls()
{
    BindInternalCall<&HasRenderTexture>("QuarnEngine.SystemInfo::HasRenderTextureNative");
    BindInternalCall("QuarnEngine.SystemInfo::SupportsBlendingOnRenderTextureFormatNative",
                     [](RenderTextureFormat format) { return SupportsOnRenderTexture(format, kUsageBlend, true); });
    BindInternalCall("QuarnEngine.SystemInfo::SupportsRandomWriteOnRenderTextureFormatNative",
                     [](RenderTextureFormat format)
                     { return SupportsOnRenderTexture(format, kUsageLoadStore, false); });
    BindInternalCall(
        "QuarnEngine.SystemInfo::SupportsTextureFormatNative", [](TextureFormat format)
        { return GetGraphicsCaps().IsFormatSupported(GetGraphicsFormat(format, false), kUsageSample, true); });
    BindInternalCall<&SupportsVertexAttributeFormat>("QuarnEngine.SystemInfo::SupportsVertexAttributeFormatNative");
    BindInternalCall("QuarnEngine.SystemInfo::IsFormatSupported", [](GraphicsFormat format, int32_t usage)
                     { return GetGraphicsCaps().HasUsage(format, FormatUsage(usage & 31)); });
    BindInternalCall("QuarnEngine.SystemInfo::GetCompatibleFormat", [](GraphicsFormat format, int32_t usage)
                     { return GetGraphicsCaps().GetCompatibleFormat(format, FormatUsage(usage & 31)); });
    BindInternalCall("QuarnEngine.SystemInfo::GetGraphicsFormat",
                     [](uint32_t kind) {
                         return kind < kDefaultFormatCount
                                    ? GetGraphicsCaps().GetDefaultGraphicsFormat(DefaultFormat(kind))
                                    : kFormatNone;
                     });
    BindInternalCall<&GetSupportedMSAASampleCount>(
        "QuarnEngine.SystemInfo::GetRenderTextureSupportedMSAASampleCount_Injected");
}

const CoreInternalCalls s_Calls(
    []
    {
        BindMachineCalls();
        BindCapabilities();
        BindDeviceCalls();
        BindFormatCalls();
    });
} // namespace
