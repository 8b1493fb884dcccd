/*
 * Asks the Metal device and macOS what they can do, and writes the answers into MetalCaps for the
 * Metal layer and into GraphicsCaps for the engine. InitializeMetalCaps first stores the result of
 * DetectMetalCaps behind GetMetalCaps(), because the shader capabilities, limits, features and
 * formats that follow are derived from it. GPU families, parts of the device's name and a small
 * level for the system version decide what differs between machines.
 */
#include "Platform/Metal/MetalCaps.h"

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Platform/Metal/Resources/MetalFormats.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/ColorGamut.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/System/SystemInfo.h"

#include <algorithm>
#include <cstdlib>

namespace
{
// Counts the listed releases that are not newer than the version: anything before kMacSierra gives
// 2, kMacMojave gives 5, and kMacBigSur or later gives 7, in step with the kMetalSystem constants.
// The steps must stay in ascending order for the binary search.
uint32_t GetSystemVersionLevel(int32_t version)
{
    constexpr int32_t kSteps[] = {kMacSierra, kMacHighSierra, kMacMojave, kMacCatalina, kMacBigSur};
    constexpr uint32_t kOldest = 2;
    return kOldest + uint32_t(std::upper_bound(std::begin(kSteps), std::end(kSteps), version) - kSteps);
}

void FindFamilies(const Gpu::Device& device, int32_t version, MetalCaps& metal)
{
    constexpr uint32_t kMacFeatures1 = 10000, kMacFeatures2 = 10005, kApple1 = 1001, kMac1 = 2001, kMac2 = 2002;
    metal.macGPUFamily = device.SupportsFeatureSet(kMacFeatures1) ? 1 : 0;
    if (version >= kMacMojave && device.SupportsFeatureSet(kMacFeatures2))
        metal.macGPUFamily = 2;
    // Families can be asked for only from kMacCatalina on. Before it the feature sets decide
    // alone, and appleGPUFamily stays 0, so isAppleGpu is false.
    if (version < kMacCatalina)
        return;
    constexpr uint32_t kLastAppleFamily = 7;
    // Goes through all the numbers and keeps the highest one supported; family 7 is asked for as
    // 1007.
    for (uint32_t family = 1; family <= kLastAppleFamily; ++family)
        if (device.SupportsFamily(kApple1 + family - 1))
            metal.appleGPUFamily = family;
    // The order counts: a GPU of the second family supports the first as well, so the 2 has to be
    // written last.
    if (device.SupportsFamily(kMac1))
        metal.macGPUFamily = 1;
    if (device.SupportsFamily(kMac2))
        metal.macGPUFamily = 2;
}

MetalCaps DetectMetalCaps(const Gpu::Device& device)
{
    const int32_t version = GetOperatingSystemVersionNumber();
    const auto isNamed = [name = device.GetName()](const char* part) { return strcasestr(name.c_str(), part); };
    MetalCaps metal;
    FindFamilies(device, version, metal);
    const uint32_t level = metal.systemVersionLevel = GetSystemVersionLevel(version);

    metal.isAmdGpu = isNamed("amd");
    metal.isIntelGpu = isNamed("intel");
    metal.isNvidiaGpu = isNamed("nvidia");
    metal.isAppleGpu = metal.appleGPUFamily != 0;
    metal.isReported = true;
    metal.prefersPrivateTextures = !metal.isAppleGpu;

    const PlayerSettings* settings = GetPlayerSettingsPtr();
    metal.allowsWideColor = true;
    // Only the first gamut of the list counts. Without settings, or with an empty list, the answer
    // is no.
    metal.prefersWideColor =
        settings && !settings->m_ColorGamuts.empty() && settings->m_ColorGamuts[0] == kColorGamutP3;

    metal.supportsStoreAndMultisampleResolve = metal.supportsDeferredStoreActions = metal.supportsTessellation =
        level >= 3;
    metal.isOldMacFamily1Gpu = level < 3 && metal.macGPUFamily < 2;
    metal.supportsMultisampledArrayTextures = level >= 4;
    metal.supportsFences = metal.supportsHeaps = level >= 4 && !(metal.isIntelGpu && isNamed("4000"));
    metal.isNotSimulator = !getenv("SIMULATOR_ROOT");
    // These go by the Mac family alone, so an Apple GPU has them only if it also reports Mac
    // family 2.
    metal.supportsDepthResolve = metal.supportsStencilResolve = metal.supportsLODQuery = metal.macGPUFamily >= 2;
    metal.supportsDepthClipMode = true;
    metal.supportsRenderTargetArrayLength = true;
    metal.maxTessellationFactor = 64;

    const Gpu::DeviceDescriptor& card = device.GetDescriptor();
    const bool knowsMore = version >= kMacBigSur;
    // Systems before kMacBigSur cannot answer these two questions, so support is assumed. Counter
    // sampling below takes the opposite default: without an answer it stays off.
    metal.supports32BitMSAA = !knowsMore || card.supports32BitMSAA;
    metal.supports32BitFloatFiltering = !knowsMore || card.supports32BitFloatFiltering;
    metal.supportsProgrammableSamplePositions = card.areProgrammableSamplePositionsSupported;
    // knowsMore stands first so that the device is not asked on an older system.
    const auto canSample = [&](Gpu::CounterSamplingPoint point)
    { return knowsMore && device.SupportsCounterSampling(point); };
    metal.supportsCounterSamplingAtDraw = canSample(Gpu::CounterSamplingPoint::DrawBoundary);
    metal.supportsCounterSamplingAtBlit = canSample(Gpu::CounterSamplingPoint::BlitBoundary);
    metal.supportsCounterSamplingAtDispatch = canSample(Gpu::CounterSamplingPoint::DispatchBoundary);

    if (const char* split = getenv("QUARN_METAL_SPLITTING_CB_COMMITS"))
    {
        // Text that does not start with a number counts as 0 and leaves splitting off.
        metal.splitCommandBufferCommits = atoi(split) != 0;
        PrintfConsole("Metal command buffer splitting enabled: %d\n", metal.splitCommandBufferCommits);
    }
    return metal;
}

uint64_t GetShaderCaps(const MetalCaps& metal)
{
    constexpr uint64_t kAlways = 0xA010EFFB, kTessellation = 0x30000, kWaves = 0x4BC00000;
    uint64_t shaderCaps = kAlways;
    // CreateFunctionVariant reads this capability back and passes it to fragment functions as
    // constant 2.
    if (metal.isAppleGpu)
        shaderCaps |= kShaderCapsFramebufferFetch;
    if (metal.supportsTessellation)
        shaderCaps |= kTessellation;
    if (metal.macGPUFamily >= 2)
        shaderCaps |= kWaves;
    return shaderCaps;
}

void SetNames(GraphicsCaps& caps, const Gpu::Device& device)
{
    caps.m_RendererString = device.GetName().c_str();
    caps.m_VendorString = "Apple";
    caps.m_DriverVersionString = caps.m_FixedVersionString = caps.m_DriverLibraryString = "Metal";
    caps.m_VendorID = caps.m_RendererID = 0;
    // Bytes become mebibytes: 8589934592 gives 8192. If less than 1 comes out, the size is looked
    // up by the renderer's name, which therefore has to be set before.
    caps.m_VideoMemoryMB = float(device.GetDescriptor().recommendedMaxWorkingSetSize >> 20);
    if (caps.m_VideoMemoryMB < 1)
        caps.m_VideoMemoryMB = float(GetGraphicsMemoryMB(caps.m_RendererString));
}

void SetLimits(GraphicsCaps& caps, const Gpu::Device& device, int32_t version)
{
    const bool hasTessellation = GetMetalCaps().supportsTessellation;
    caps.m_MaxAnisoLevel = 16;
    caps.m_MaxTextureUnits = 64;
    caps.m_MaxConstantBufferSize = 65536;
    caps.m_MinConstantBufferOffsetAlignment = 256;
    // Before kMacMojave the device does not tell its longest buffer, so 1 GiB is assumed.
    caps.m_MaxGraphicsBufferSize = version >= kMacMojave ? device.GetDescriptor().maxBufferLength : 1 << 30;
    caps.m_MaxTextureSize = caps.m_MaxCubeMapSize = caps.m_MaxRenderTextureSize = 16384;
    caps.m_MaxTexture3DSize = caps.m_MaxTextureArraySlices = 2048;
    caps.m_MaxRenderTargets = caps.m_MaxRandomWriteTargets = 8;
    // Metal has 31 buffer slots for a stage. The third and fourth entries drop to 0 without
    // tessellation.
    const uint32_t bufferInputs[] = {31, 31, hasTessellation ? 31U : 0, hasTessellation ? 31U : 0, 0, 31};
    std::copy(std::begin(bufferInputs), std::end(bufferInputs), caps.m_MaxComputeBufferInputs);
    caps.m_MaxComputeSharedMemory = 32768;
    caps.m_MaxComputeWorkGroupSize = 1024;
    caps.m_MaxComputeWorkGroupSizeX = caps.m_MaxComputeWorkGroupSizeY = caps.m_MaxComputeWorkGroupSizeZ = 1024;
    caps.m_ComputeSubGroupSize = GetMetalCaps().isAmdGpu ? 64 : 32;
    constexpr uint32_t kDimensions[] = {15, 10, 8, 8, 10, 10, 8, 8, 10, 10, 15, 15};
    std::copy(std::begin(kDimensions), std::end(kDimensions), caps.m_VertexFormatDimensions);
}

void SetFeatures(GraphicsCaps& caps, int32_t version)
{
    const MetalCaps& metal = GetMetalCaps();
    caps.m_MaxVSyncCount = 1;
    caps.m_UVStartsAtBottom = false;
    caps.m_UsesReversedZBuffer = true;
    caps.m_HasAnisoFiltering = caps.m_HasMipMaxLevel = true;
    caps.m_HasMultiSampledRenderTextures = true;
    caps.m_HasMultiSampled2DArrayTextures = metal.supportsMultisampledArrayTextures;
    caps.m_HasMirrorOnce = !metal.isAppleGpu;
    caps.m_Has3DTextures = caps.m_Has3DRenderTextures = true;
    caps.m_HasCompressed3DTextures = metal.systemVersionLevel >= 6;
    caps.m_NPOTSupport = kNPOTFull;
    caps.m_SupportsLinearRendering = true;
    caps.m_HasMipStreaming = caps.m_HasUploadSurface = caps.m_HasDynamicResolution = true;
    constexpr uint32_t kAllSparse = 3;
    caps.m_CopyTextureSupport = kAllCopies;
    // An Apple family is found only from kMacCatalina on, so earlier systems report no sparse
    // textures.
    caps.m_SparseTextureSupport = metal.appleGPUFamily >= 6 ? kAllSparse : 0;

    // A clear begins a render pass, which takes the targets whole.
    caps.m_HasScissoredClear = false;
    caps.m_HasSeparatedRenderTargetsBlend = true;
    caps.m_Has32BitIndexBuffer = !metal.isIntelGpu || version >= kMacHighSierra + 4;
    caps.m_HasRenderTargetArrayIndexFromVertexShader = true;
    caps.m_IsTileBasedGPU = caps.m_HasHiddenSurfaceRemoval = metal.isAppleGpu;
    caps.m_HasAppendBuffers = true;
    caps.m_HasSetConstantBuffer = caps.m_HasBatchedDraws = caps.m_HasIndirectArgumentsBuffer = true;
    caps.m_HasGPUSkinning = caps.m_HasGPUBlendShapes = caps.m_HasComputeSkinningInputs = true;
    caps.m_HasDeferredPrerequisites = true;
    caps.m_MultiviewKind = kSinglePassStereoSideBySide;
    constexpr uint32_t kRateMaps = 2, kAllHDR = 7;
    caps.m_FoveatedRenderingCaps = version >= kMacCatalina + 4 ? kRateMaps : 0;
    caps.m_HDRDisplaySupportFlags = kAllHDR;

    caps.m_UsesLoadStoreActions = true;
    caps.m_HasStoreAndResolveAction = metal.supportsStoreAndMultisampleResolve;
    caps.m_HasMultiSampleResolveDepth = metal.supportsDepthResolve;
    caps.m_HasMultiSampleResolveStencil = metal.supportsStencilResolve;
    caps.m_HasNativeRenderPass = metal.isAppleGpu;
    // Memoryless targets exist in tile memory alone, so they take a tile-based GPU.
    caps.m_HasMemorylessTargets = metal.isAppleGpu;
    caps.m_HasMemorylessMSAA = metal.isAppleGpu && metal.systemVersionLevel >= 3;

    caps.m_HasGPUFence = caps.m_HasAsyncGPUReadback = caps.m_HasNativeGraphicsJobs = true;
    // Both need sampling at draw boundaries, which DetectMetalCaps grants only from kMacBigSur on.
    caps.m_HasGpuRecorder = caps.m_HasGPUTimestamps = metal.supportsCounterSamplingAtDraw;
}

void SetFormats(GraphicsCaps& caps)
{
    const MetalCaps& metal = GetMetalCaps();
    caps.m_ReadsB5G6B5Pixels = metal.isAppleGpu;
    // This appends to the list, so a second run on the same caps would add the format twice.
    if (metal.systemVersionLevel >= 3)
        caps.m_StencilSamplingFormats.push_back(kFormatR8_UInt);
    FillMetalFormatUsage(caps);
    caps.InitDefaultFormats();
    // A reference to the array of two, so the assignments below land in caps: entry 0 is the
    // linear format and entry 1 the sRGB one.
    GraphicsFormat(&colors)[2] = caps.m_DefaultLDRFormats;
    colors[0] = kFormatBGRA8_UNorm;
    colors[1] = kFormatBGRA8_SRGB;
    caps.m_HasWideColor = metal.allowsWideColor;
    if (metal.prefersWideColor)
    {
        // The XR formats exist on Apple GPUs only. Half floats have no sRGB variant, so other GPUs
        // get the same format in both entries.
        colors[0] = metal.isAppleGpu ? kFormatBGR10XR_UNorm : kFormatRGBA16_SFloat;
        colors[1] = metal.isAppleGpu ? kFormatBGR10XR_SRGB : kFormatRGBA16_SFloat;
    }
    caps.UpdateDefaultLDRFormat();
}
} // namespace

// Until InitializeMetalCaps has run, callers read the defaults of the struct. It is filled by
// plain assignment, so that has to happen before other threads ask.
MetalCaps& GetMetalCaps()
{
    static MetalCaps s_Caps;
    return s_Caps;
}

void InitializeMetalCaps(GraphicsCaps& caps)
{
    // A device must have been chosen before this call.
    const Gpu::Device& device = *GetMetalDevice();
    const int32_t version = GetOperatingSystemVersionNumber();
    PrintfConsole("Initializing Metal device caps: %s\n", device.GetName().c_str());
    GetMetalCaps() = DetectMetalCaps(device);
    caps.m_ShaderCaps = GetShaderCaps(GetMetalCaps());
    SetNames(caps, device);
    SetLimits(caps, device, version);
    SetFeatures(caps, version);
    SetFormats(caps);
}
