/*
 * Gives scripts access to what the engine knows of the machine, the graphics device and its
 * formats. Each native function or small lambda is bound to the full name of a script method, and
 * that text links the two. Binding itself reads no capabilities: the bound functions do so when a
 * script calls them, so the calls can be bound before a graphics device exists. A static object at
 * the end hands over the function that binds all groups. The helpers for formats turn a script's
 * number into a question to the capabilities.
 */
#include "Runtime/Camera/MotionVectors.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/TextureDimension.h"
#include "Runtime/GfxDevice/TextureFormat.h"
#include "Runtime/Graphics/GPUInstancing.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Player/RuntimePlatform.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/System/SystemInfo.h"

#include <algorithm>
#include <bit>
#include <iterator>

namespace
{
// Capabilities of formats. Scripts may pass numbers that name no format: these have none.

/// Formats that are neither packed nor of floating point may be replaced by others.
bool IsSupported(GraphicsFormat format, FormatUsage usage)
{
    // A yes for an ordinary format can thus mean that a compatible one stands in, while a packed
    // or floating-point format has to be supported as it is.
    const bool allowCompatible = !IsIEEE754Format(format) && !IsCompressedFormat(format);
    return GetGraphicsCaps().IsFormatSupported(format, usage, allowCompatible);
}

// The base for the render texture questions below: a format that can't be rendered to supports
// neither blending nor random write there.
bool HasRenderTexture(RenderTextureFormat format)
{
    return IsSupported(GetGraphicsFormatForRenderTextureFormat(format, false), kUsageRender);
}

bool IsDepthFormat(RenderTextureFormat format)
{
    return format == kRenderTextureFormatDepth || format == kRenderTextureFormatShadowMap;
}

bool SupportsBlending(RenderTextureFormat format)
{
    return !IsDepthFormat(format) && HasRenderTexture(format) &&
           IsSupported(GetGraphicsFormatForRenderTextureFormat(format, false), kUsageBlend);
}

// The last step asks the capabilities directly, so the choice about compatible formats in
// IsSupported plays no part in it. Only the render check before it makes that choice.
bool SupportsRandomWrite(RenderTextureFormat format)
{
    return !IsDepthFormat(format) && HasRenderTexture(format) &&
           GetGraphicsCaps().IsFormatSupported(GetGraphicsFormatForRenderTextureFormat(format, false), kUsageLoadStore);
}

// Each format has a mask in which bit n stands for n + 1 components. A mask of 10, binary 1010,
// allows 2 and 4: for 3 the shift by 2 gives 2, whose lowest bit is 0. The format is checked
// before it is used as an index. A dimension of 0 wraps around to 4294967295 and fails the same
// test as 5 does; negative numbers from scripts fail likewise.
bool SupportsVertexFormat(uint32_t format, uint32_t dimension)
{
    const auto& dimensions = GetGraphicsCaps().m_VertexFormatDimensions;
    return format < std::size(dimensions) && dimension - 1 < 4 && (dimensions[format] >> (dimension - 1) & 1) != 0;
}

// Leaves the decision to RenderTexture, so no second set of rules for sample counts has to be kept
// here.
int32_t GetSupportedMSAASampleCount(const RenderTextureDesc& desc)
{
    return RenderTexture::ComputeSamplesAndFormats(desc, nullptr).samples;
}

// --- What the device says of itself ---

template <auto kField>
void BindCaps(const char* name)
{
    // The field is a template argument since the lambda captures nothing; each field gets a
    // function of its own. The lambda returns by value, so a script gets the state at the time of
    // the call. Its return type follows the field: another type in GraphicsCaps changes what the
    // script side receives.
    BindInternalCall(name, [] { return GetGraphicsCaps().*kField; });
}

// For features that are kept as bits of the shader capabilities and not as fields of their own.
template <uint64_t kShaderCaps>
void BindShaderCaps(const char* name)
{
    BindInternalCall(name, [] { return GetGraphicsCaps().HasShaderCapabilities(kShaderCaps); });
}

// The stage is an index into an array of limits. The calls in BindComputeAndBufferCalls fix its
// meaning: 0 is vertex, 1 fragment, 2 domain, 3 hull, 4 geometry and 5 compute.
template <int kStage>
void BindComputeBufferInputs(const char* name)
{
    BindInternalCall(name, [] { return GetGraphicsCaps().m_MaxComputeBufferInputs[kStage]; });
}

// Needs the build as well as the device: a build without shadows answers no on any hardware. The
// settings may be absent, which also counts as no and has to be tested before they are read.
bool SupportsShadows()
{
    const BuildSettings* settings = GetBuildSettingsPtr();
    return settings && settings->hasShadows && GetGraphicsCaps().m_HasShadows;
}

// Functions whose signature already suits scripts are bound by address; a lambda steps in where a
// value has to be converted or is a constant.
void BindMachineCalls()
{
    BindInternalCall<&GetBatteryLevel>("QuarnEngine.SystemInfo::GetBatteryLevel");
    BindInternalCall<&GetBatteryStatus>("QuarnEngine.SystemInfo::GetBatteryStatus");
    BindInternalCall<&GetOperatingSystem>("QuarnEngine.SystemInfo::GetOperatingSystem");
    BindInternalCall<&GetProcessorType>("QuarnEngine.SystemInfo::GetProcessorType");
    BindInternalCall<&GetProcessorFrequencyMHz>("QuarnEngine.SystemInfo::GetProcessorFrequencyMHz");
    BindInternalCall<&GetProcessorCount>("QuarnEngine.SystemInfo::GetProcessorCount");
    // The native value has 64 bits, the bound one 32. As megabytes it fits: 64 GB is 65536.
    BindInternalCall("QuarnEngine.SystemInfo::GetPhysicalMemoryMB", [] { return int32_t(GetPhysicalMemoryMB()); });
    BindInternalCall<&GetDeviceUniqueIdentifier>("QuarnEngine.SystemInfo::GetDeviceUniqueIdentifier");
    BindInternalCall<&GetDeviceName>("QuarnEngine.SystemInfo::GetDeviceName");
    BindInternalCall<&GetDeviceModel>("QuarnEngine.SystemInfo::GetDeviceModel");

    BindInternalCall<&GetOperatingSystemFamily>("QuarnEngine.SystemInfo::GetOperatingSystemFamily");
    BindInternalCall("QuarnEngine.SystemInfo::GetDeviceType", [] { return 3; }); // a desktop machine
    BindInternalCall<&SupportsAccelerometer>("QuarnEngine.SystemInfo::SupportsAccelerometer");
    BindInternalCall("QuarnEngine.SystemInfo::IsGyroAvailable", [] { return false; });
    BindInternalCall<&SupportsLocationService>("QuarnEngine.SystemInfo::SupportsLocationService");
    BindInternalCall<&SupportsVibration>("QuarnEngine.SystemInfo::SupportsVibration");
    BindInternalCall<&SupportsAudio>("QuarnEngine.SystemInfo::SupportsAudio");
}

void BindDeviceCalls()
{
    // Comes from the capabilities, as the names and ids below do, and not from a fresh search by
    // GetGraphicsMemoryMB.
    BindInternalCall("QuarnEngine.SystemInfo::GetGraphicsMemorySize",
                     [] { return int32_t(GetGraphicsCaps().m_VideoMemoryMB); });
    BindCaps<&GraphicsCaps::m_RendererString>("QuarnEngine.SystemInfo::GetGraphicsDeviceName");
    BindCaps<&GraphicsCaps::m_VendorString>("QuarnEngine.SystemInfo::GetGraphicsDeviceVendor");
    BindCaps<&GraphicsCaps::m_FixedVersionString>("QuarnEngine.SystemInfo::GetGraphicsDeviceVersion");
    BindCaps<&GraphicsCaps::m_RendererID>("QuarnEngine.SystemInfo::GetGraphicsDeviceID");
    BindCaps<&GraphicsCaps::m_VendorID>("QuarnEngine.SystemInfo::GetGraphicsDeviceVendorID");
    BindInternalCall<&GetGfxDeviceRendererType>("QuarnEngine.SystemInfo::GetGraphicsDeviceType");
    BindInternalCall("QuarnEngine.SystemInfo::GetGraphicsUVStartsAtTop",
                     [] { return !GetGraphicsCaps().m_UVStartsAtBottom; });
    // True for this one mode only. A script that wants to tell the other modes apart has
    // GetRenderingThreadingMode, bound next.
    BindInternalCall("QuarnEngine.SystemInfo::GetGraphicsMultiThreaded",
                     [] { return g_GfxThreadingMode == kGfxThreadingModeThreaded; });
    BindInternalCall("QuarnEngine.SystemInfo::GetRenderingThreadingMode", [] { return g_GfxThreadingMode; });
    BindCaps<&GraphicsCaps::m_UsesReversedZBuffer>("QuarnEngine.SystemInfo::UsesReversedZBuffer");
    BindCaps<&GraphicsCaps::m_HasHiddenSurfaceRemoval>("QuarnEngine.SystemInfo::HasHiddenSurfaceRemovalOnGPU");
    BindCaps<&GraphicsCaps::m_HDRDisplaySupportFlags>("QuarnEngine.SystemInfo::GetHDRDisplaySupportFlags");
    BindCaps<&GraphicsCaps::m_FoveatedRenderingCaps>("QuarnEngine.SystemInfo::GetFoveatedRenderingCaps");
    BindInternalCall("QuarnEngine.SystemInfo::SupportsMultiview",
                     [] { return GetGraphicsCaps().m_MultiviewKind == kSinglePassStereoMultiview; });
}

void BindTextureCalls()
{
    BindCaps<&GraphicsCaps::m_MaxTextureSize>("QuarnEngine.SystemInfo::GetMaxTextureSize");
    BindCaps<&GraphicsCaps::m_MaxTexture3DSize>("QuarnEngine.SystemInfo::GetMaxTexture3DSize");
    BindCaps<&GraphicsCaps::m_MaxTextureArraySlices>("QuarnEngine.SystemInfo::GetMaxTextureArraySlices");
    BindCaps<&GraphicsCaps::m_MaxCubeMapSize>("QuarnEngine.SystemInfo::GetMaxCubemapSize");
    BindCaps<&GraphicsCaps::m_MaxRenderTextureSize>("QuarnEngine.SystemInfo::GetMaxRenderTextureSize");
    BindCaps<&GraphicsCaps::m_Has3DTextures>("QuarnEngine.SystemInfo::Supports3DTextures");
    BindCaps<&GraphicsCaps::m_HasCompressed3DTextures>("QuarnEngine.SystemInfo::SupportsCompressed3DTextures");
    BindCaps<&GraphicsCaps::m_Has3DRenderTextures>("QuarnEngine.SystemInfo::Supports3DRenderTextures");
    // Array textures are asked of the shader capabilities, unlike the 3D textures above, which
    // have fields.
    BindShaderCaps<kShaderCaps2DArray>("QuarnEngine.SystemInfo::Supports2DArrayTextures");
    BindShaderCaps<kShaderCapsCubeArray>("QuarnEngine.SystemInfo::SupportsCubemapArrayTextures");
    // The field is reduced to yes or no here; any value but 0 counts as support.
    BindInternalCall("QuarnEngine.SystemInfo::SupportsSparseTextures",
                     [] { return GetGraphicsCaps().m_SparseTextureSupport != 0; });
    BindCaps<&GraphicsCaps::m_CopyTextureSupport>("QuarnEngine.SystemInfo::GetCopyTextureSupport");
    BindCaps<&GraphicsCaps::m_NPOTSupport>("QuarnEngine.SystemInfo::GetNPOTSupport");
    BindCaps<&GraphicsCaps::m_HasMirrorOnce>("QuarnEngine.SystemInfo::SupportsTextureWrapMirrorOnce");
    BindCaps<&GraphicsCaps::m_HasMipMaxLevel>("QuarnEngine.SystemInfo::HasMipMaxLevel");
    BindCaps<&GraphicsCaps::m_HasMipStreaming>("QuarnEngine.SystemInfo::SupportsMipStreaming");
    BindCaps<&GraphicsCaps::m_HasMultiSampledTextures>("QuarnEngine.SystemInfo::SupportsMultisampledTextures");
    BindCaps<&GraphicsCaps::m_HasMultiSampled2DArrayTextures>(
        "QuarnEngine.SystemInfo::SupportsMultisampled2DArrayTextures");
    BindCaps<&GraphicsCaps::m_HasMultiSampleAutoResolve>("QuarnEngine.SystemInfo::SupportsMultisampleAutoResolve");
    BindCaps<&GraphicsCaps::m_HasMultiSampleResolveDepth>("QuarnEngine.SystemInfo::SupportsMultisampleResolveDepth");
    BindCaps<&GraphicsCaps::m_HasMultiSampleResolveStencil>(
        "QuarnEngine.SystemInfo::SupportsMultisampleResolveStencil");
}

void BindDrawingCalls()
{
    BindInternalCall("QuarnEngine.SystemInfo::GetGraphicsShaderLevel",
                     [] { return GetShaderLevelFromCaps(GetGraphicsCaps().m_ShaderCaps); });
    BindShaderCaps<kShaderCapsGeometry>("QuarnEngine.SystemInfo::SupportsGeometryShaders");
    BindShaderCaps<kShaderCapsTessellation>("QuarnEngine.SystemInfo::SupportsTessellationShaders");
    BindCaps<&GraphicsCaps::m_HasDynamicUniformArrayIndexingInFragmentShaders>(
        "QuarnEngine.SystemInfo::HasDynamicUniformArrayIndexingInFragmentShaders");
    BindCaps<&GraphicsCaps::m_HasRayTracing>("QuarnEngine.SystemInfo::SupportsRayTracing");
    BindInternalCall<&SupportsShadows>("QuarnEngine.SystemInfo::SupportsShadows");
    // Tied to SupportsShadows, so a build that has shadows turned off answers no here too, even if
    // the device could do it.
    BindInternalCall("QuarnEngine.SystemInfo::SupportsRawShadowDepthSampling",
                     [] { return SupportsShadows() && GetGraphicsCaps().m_HasRawShadowDepthSampling; });
    BindInternalCall<&IsGPUInstancingEnabled>("QuarnEngine.SystemInfo::SupportsInstancing");
    BindInternalCall<&SupportsMotionVectors>("QuarnEngine.SystemInfo::SupportsMotionVectors");

    BindCaps<&GraphicsCaps::m_MaxRenderTargets>("QuarnEngine.SystemInfo::SupportedRenderTargetCount");
    BindCaps<&GraphicsCaps::m_MaxRandomWriteTargets>("QuarnEngine.SystemInfo::SupportedRandomWriteTargetCount");
    BindCaps<&GraphicsCaps::m_HasSeparatedRenderTargetsBlend>(
        "QuarnEngine.SystemInfo::SupportsSeparatedRenderTargetsBlend");
    BindCaps<&GraphicsCaps::m_HasRenderTargetArrayIndexFromVertexShader>(
        "QuarnEngine.SystemInfo::SupportsRenderTargetArrayIndexFromVertexShader");
    BindCaps<&GraphicsCaps::m_UsesLoadStoreActions>("QuarnEngine.SystemInfo::UsesLoadStoreActions");
    BindCaps<&GraphicsCaps::m_HasStoreAndResolveAction>("QuarnEngine.SystemInfo::SupportsStoreAndResolveAction");
    BindCaps<&GraphicsCaps::m_HasConservativeRaster>("QuarnEngine.SystemInfo::SupportsConservativeRaster");
    BindCaps<&GraphicsCaps::m_HasHardwareQuadTopology>("QuarnEngine.SystemInfo::SupportsHardwareQuadTopology");
    BindCaps<&GraphicsCaps::m_Has32BitIndexBuffer>("QuarnEngine.SystemInfo::Supports32bitsIndexBuffer");
    BindInternalCall<&SupportsVertexFormat>("QuarnEngine.SystemInfo::SupportsVertexAttributeFormatNative");
}

void BindComputeAndBufferCalls()
{
    BindShaderCaps<kShaderCapsCompute>("QuarnEngine.SystemInfo::SupportsComputeShaders");
    BindCaps<&GraphicsCaps::m_MaxComputeWorkGroupSize>("QuarnEngine.SystemInfo::GetMaxComputeWorkGroupSize");
    BindCaps<&GraphicsCaps::m_MaxComputeWorkGroupSizeX>("QuarnEngine.SystemInfo::GetMaxComputeWorkGroupSizeX");
    BindCaps<&GraphicsCaps::m_MaxComputeWorkGroupSizeY>("QuarnEngine.SystemInfo::GetMaxComputeWorkGroupSizeY");
    BindCaps<&GraphicsCaps::m_MaxComputeWorkGroupSizeZ>("QuarnEngine.SystemInfo::GetMaxComputeWorkGroupSizeZ");
    BindCaps<&GraphicsCaps::m_ComputeSubGroupSize>("QuarnEngine.SystemInfo::GetComputeSubGroupSize");
    // The number has to match the stage in the name. Domain comes before hull here, although a
    // hull shader runs first.
    BindComputeBufferInputs<0>("QuarnEngine.SystemInfo::MaxComputeBufferInputsVertex");
    BindComputeBufferInputs<1>("QuarnEngine.SystemInfo::MaxComputeBufferInputsFragment");
    BindComputeBufferInputs<2>("QuarnEngine.SystemInfo::MaxComputeBufferInputsDomain");
    BindComputeBufferInputs<3>("QuarnEngine.SystemInfo::MaxComputeBufferInputsHull");
    BindComputeBufferInputs<4>("QuarnEngine.SystemInfo::MaxComputeBufferInputsGeometry");
    BindComputeBufferInputs<5>("QuarnEngine.SystemInfo::MaxComputeBufferInputsCompute");

    BindCaps<&GraphicsCaps::m_HasAsyncCompute>("QuarnEngine.SystemInfo::SupportsAsyncCompute");
    BindCaps<&GraphicsCaps::m_HasGpuRecorder>("QuarnEngine.SystemInfo::SupportsGpuRecorder");
    BindCaps<&GraphicsCaps::m_HasGPUFence>("QuarnEngine.SystemInfo::SupportsGPUFence");
    BindCaps<&GraphicsCaps::m_HasAsyncGPUReadback>("QuarnEngine.SystemInfo::SupportsAsyncGPUReadback");

    BindCaps<&GraphicsCaps::m_HasSetConstantBuffer>("QuarnEngine.SystemInfo::SupportsSetConstantBuffer");
    BindCaps<&GraphicsCaps::m_MinConstantBufferOffsetAlignment>(
        "QuarnEngine.SystemInfo::MinConstantBufferOffsetAlignment");
    BindCaps<&GraphicsCaps::m_MaxConstantBufferSize>("QuarnEngine.SystemInfo::MaxConstantBufferSize");
    BindCaps<&GraphicsCaps::m_MaxGraphicsBufferSize>("QuarnEngine.SystemInfo::MaxGraphicsBufferSize");
    BindCaps<&GraphicsCaps::m_HasIndirectArgumentsBuffer>("QuarnEngine.SystemInfo::SupportsIndirectArgumentsBuffer");
}

// The cast turns negative numbers into large ones, so one comparison rejects both ends: -1 becomes
// 4294967295. Numbers outside the list give kFormatNone instead of reaching the capabilities.
GraphicsFormat GetDefaultFormat(DefaultFormat kind)
{
    return uint32_t(kind) < kDefaultFormatCount ? GetGraphicsCaps().GetDefaultGraphicsFormat(kind) : kFormatNone;
}

void BindFormatCalls()
{
    BindInternalCall<&HasRenderTexture>("QuarnEngine.SystemInfo::HasRenderTextureNative");
    BindInternalCall<&SupportsBlending>("QuarnEngine.SystemInfo::SupportsBlendingOnRenderTextureFormatNative");
    BindInternalCall<&SupportsRandomWrite>("QuarnEngine.SystemInfo::SupportsRandomWriteOnRenderTextureFormatNative");
    // A texture format is asked about sampling, where the render texture formats above are asked
    // about rendering, blending or random write.
    BindInternalCall("QuarnEngine.SystemInfo::SupportsTextureFormatNative",
                     [](TextureFormat format) { return IsSupported(GetGraphicsFormat(format, false), kUsageSample); });
    // The remainder keeps the usage from 0 to 31 whatever a script passes: 33 counts as 1.
    // HasUsage is asked directly, without the choice about compatible formats that IsSupported
    // makes.
    BindInternalCall("QuarnEngine.SystemInfo::IsFormatSupported", [](GraphicsFormat format, uint32_t usage)
                     { return GetGraphicsCaps().HasUsage(format, FormatUsage(usage % 32)); });
    BindInternalCall("QuarnEngine.SystemInfo::GetCompatibleFormat", [](GraphicsFormat format, uint32_t usage)
                     { return GetGraphicsCaps().GetCompatibleFormat(format, FormatUsage(usage % 32)); });
    // The names differ: what scripts call GetGraphicsFormat takes a DefaultFormat and ends in
    // GetDefaultFormat.
    BindInternalCall<&GetDefaultFormat>("QuarnEngine.SystemInfo::GetGraphicsFormat");
    BindInternalCall<&GetSupportedMSAASampleCount>(
        "QuarnEngine.SystemInfo::GetRenderTextureSupportedMSAASampleCount_Injected");
}

// Its constructor runs during static initialization, and the order across source files is not
// fixed. So the bind functions must not read capabilities or settings themselves; they leave that
// to the functions they bind.
const CoreInternalCalls s_Calls(
    []
    {
        // A group that is not called here stays unbound, even though it compiles.
        BindMachineCalls();
        BindDeviceCalls();
        BindTextureCalls();
        BindDrawingCalls();
        BindComputeAndBufferCalls();
        BindFormatCalls();
    });
} // namespace
