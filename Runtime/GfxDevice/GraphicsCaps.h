#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/GfxDevice/GfxBuffer.h"
#include "Runtime/GfxDevice/GraphicsFormat.h"
#include "Runtime/GfxDevice/RenderTextureFormat.h"

#include <iterator>

enum SinglePassStereo : uint32_t;

/// The uses that a format may have. The numbers are bits of GraphicsCaps::m_FormatCaps.
enum FormatUsage : int32_t
{
    kUsageSample = 0,
    kUsageLinear = 1, ///< sampling between pixels
    kUsageSparse = 2,
    kUsageRender = 4,
    kUsageBlend = 5,
    kUsageGetPixels = 6,
    kUsageSetPixels = 7,
    kUsageSetPixels32 = 8,
    kUsageReadPixels = 9,
    kUsageLoadStore = 10,
    kUsageMSAA2x = 11,
    kUsageMSAA4x = 12,
    kUsageMSAA8x = 13,
    kUsageMSAA16x = 14,
    kUsageMSAA32x = 15,
    kUsageStencilSampling = 16
};

/// The abilities of textures whose sizes are no powers of two.
enum NPOTSupport : uint32_t
{
    kNPOTNone,
    kNPOTWithoutMipMaps,
    kNPOTFull
};

/// What the device copies between textures: bits of GraphicsCaps::m_CopyTextureSupport.
enum CopyTextureSupport : uint32_t
{
    kCopiesTextures = 1,
    kConvertsTextures = 16, ///< to another format or size
    kAllCopies = 31
};

/// The use that a format must have to be drawn into with so many samples a pixel. Sorted by the number of samples.
struct SampleCountUsage
{
    FormatUsage usage;
    int32_t samples;
};
constexpr SampleCountUsage kSampleCountUsages[] = {{kUsageRender, 1}, {kUsageMSAA2x, 2},   {kUsageMSAA4x, 4},
                                                   {kUsageMSAA8x, 8}, {kUsageMSAA16x, 16}, {kUsageMSAA32x, 32}};
/// An index into the table. Numbers that no device has count as 1.
constexpr int GetSampleCountIndex(int samples)
{
    for (int i = 0; i < int(std::size(kSampleCountUsages)); ++i)
        if (kSampleCountUsages[i].samples == samples)
            return i;
    return 0;
}

enum DefaultFormat : int32_t
{
    kDefaultFormatLDR,
    kDefaultFormatHDR,
    kDefaultFormatDepthStencil,
    kDefaultFormatShadow,
    kDefaultFormatVideo,
    kDefaultFormatCount
};

/// Bits of GraphicsCaps::m_ShaderCaps.
enum ShaderCapabilities : uint64_t
{
    kShaderCapsBase = 1 << 0,
    kShaderCapsMRT4 = 1 << 3,
    kShaderCapsMRT8 = 1 << 4,
    kShaderCapsDeferred = 1 << 7,
    kShaderCaps2DArray = 1 << 10,
    kShaderCapsInstancing = 1 << 11, ///< with constant buffers that hold an array
    kShaderCapsGeometry = 1 << 12,
    kShaderCapsCubeArray = 1 << 13,
    kShaderCapsCompute = 1 << 14,
    kShaderCapsRandomWrite = 1 << 15,
    kShaderCapsTessellationCompute = 1 << 16,
    kShaderCapsTessellation = 1 << 17,
    kShaderCapsFramebufferFetch = 1 << 19,
    kShaderCapsMSAATexture = 1 << 20,
    kShaderCapsLayerFromVertexShader = 1 << 21
};

/// The capabilities of the graphics device. The device fills it in while it is made, on the main thread; afterwards
/// everyone reads:
///
///     if (GetGraphicsCaps().IsFormatSupported(format, kUsageRender))
///
/// Until then it holds the least that any device can.
struct GraphicsCaps
{
    GraphicsCaps();

    // Formats. kFormatNone can do nothing, and stands for "there is none" in answers.

    /// With `allowCompatible`, also when a format that can take its place has the usage.
    bool IsFormatSupported(GraphicsFormat format, FormatUsage usage, bool allowCompatible = false) const;
    /// The format itself, or the first one that can take its place.
    GraphicsFormat FindFormatWithUsage(GraphicsFormat format, FormatUsage usage) const;
    GraphicsFormat FindFormatWithUsageMask(GraphicsFormat format, uint32_t usageMask) const;
    /// Does the same, but searches on while the result lacks the alpha channel that the format has.
    GraphicsFormat FindFormatWithUsageMaskAndAlpha(GraphicsFormat format, uint32_t usageMask, bool ignoreAlpha) const;

    // Scripts ask this: a usage counts only together with the one that it builds on.
    bool HasUsage(GraphicsFormat format, FormatUsage usage) const;
    GraphicsFormat GetCompatibleFormat(GraphicsFormat format, FormatUsage usage) const;

    /// `variant` is a colour space, of the LDR format alone, or 3 for the active one.
    GraphicsFormat GetDefaultGraphicsFormat(DefaultFormat kind, int variant = 3) const;
    // The devices set them, once they know the formats.
    void InitDefaultFormats();
    void UpdateDefaultLDRFormat();
    void SetDefaultHDRFormat(GraphicsFormat format) { m_DefaultFormats[kDefaultFormatHDR] = format; }
    void SetDefaultDepthStencilFormat(GraphicsFormat format) { m_DefaultFormats[kDefaultFormatDepthStencil] = format; }

    bool HasShaderCapabilities(uint64_t mask) const { return (m_ShaderCaps & mask) == mask; }
    bool HasAsyncPSOCreation() const { return m_MaxAsyncPSOJobCount > 0; }

    /// Called after the device has filled in its part.
    void FinishInitialization();
    void ReleaseStrings();

    core::string m_RendererString;
    core::string m_VendorString;
    core::string m_DriverVersionString; ///< as the driver gives it
    core::string m_FixedVersionString;  ///< as scripts see it
    core::string m_DriverLibraryString;
    uint32_t m_VendorID = 0;
    uint32_t m_RendererID = 0;

    uint64_t m_ShaderCaps = kShaderCapsBase;
    dynamic_array<uint32_t> m_SupportedProgramTypes; ///< of compiled programs for OpenGL
    int32_t m_ActiveTier = 2; ///< 0 to 2: which of the project's tier settings hold. Scripts may change it.
    float m_VideoMemoryMB = 16.0F;
    bool m_UVStartsAtBottom = false;
    bool m_UsesReversedZBuffer = false; ///< near things have the greater depth
    bool m_IsGLES = false;

    // Only OpenGL devices have these
    uint32_t m_OpenGLLevel = 0;   ///< a GfxDeviceLevelGL
    uint32_t m_OpenGLVersion = 0; ///< 45 for 4.5

    // Limits
    uint32_t m_MaxTextureUnits = 8;
    uint32_t m_MaxConstantBufferSize = 0;
    uint64_t m_MaxGraphicsBufferSize = 1ULL << 31;
    uint32_t m_MaxTextureSize = 256;
    uint32_t m_MaxTexture3DSize = 64;
    uint32_t m_MaxCubeMapSize = 64;
    uint32_t m_MaxRenderTextureSize = 128;
    uint32_t m_MaxTextureArraySlices = 1;
    int32_t m_MaxAnisoLevel = 0;
    uint32_t m_MaxRenderTargets = 1;
    uint32_t m_MaxRandomWriteTargets = 0;
    uint32_t m_MaxFlexibleArrayBatchSize = 0;  ///< instances a draw, in programs whose arrays have no fixed size
    uint32_t m_MaxComputeBufferInputs[6] = {}; ///< of the vertex, fragment, domain, hull, geometry and compute stage
    uint32_t m_MaxComputeWorkGroupSize = 0;
    uint32_t m_MaxComputeWorkGroupSizeX = 0;
    uint32_t m_MaxComputeWorkGroupSizeY = 0;
    uint32_t m_MaxComputeWorkGroupSizeZ = 0;
    uint32_t m_ComputeSubGroupSize = 1;
    uint32_t m_MaxComputeSharedMemory = 0; ///< of a group, in bytes
    uint32_t m_MinConstantBufferOffsetAlignment = 0;
    int32_t m_MaxVSyncCount = 4;        ///< 0 while the window cannot be seen: the application keeps it up to date
    int32_t m_MaxAsyncPSOJobCount = -1; ///< pipelines that are built at once. Negative: not known

    // Textures and render textures
    bool m_HasAnisoFiltering = false;
    bool m_HasMipMaxLevel = true;
    bool m_HasMultiSampledRenderTextures = false;
    bool m_HasMultiSampleAutoResolve = false;
    bool m_LosesFloatSamples = false; ///< unless the target is drawn over before its next use. No known driver does
    bool m_HasMultiSampled2DArrayTextures = false;
    bool m_HasMultiSampledTextures = true;
    bool m_HasMultiSampledMultiview = false;
    bool m_HasMirrorOnce = true;
    bool m_Has3DTextures = false;
    bool m_HasCompressed3DTextures = true;
    bool m_Has3DRenderTextures = false;
    bool m_HasMipStreaming = false;
    bool m_HasUploadSurface = false;
    bool m_HasUninitializedTextureCreation = true;
    bool m_SupportsLinearRendering = false;
    bool m_HasDepthTextures = true;
    bool m_HasDepthStencilTextures = true;
    bool m_HasDepthCubeMaps = true;               ///< else the shadows of point lights go into colours
    bool m_HasRenderTextureShadowSampling = true; ///< sampling can compare depths
    uint32_t m_NPOTSupport = kNPOTWithoutMipMaps;
    uint32_t m_SparseTextureSupport = 0;
    uint32_t m_CopyTextureSupport = 0; ///< CopyTextureSupport bits

    // Drawing
    /// The screen is drawn into a texture, and copied into the window at the end.
    bool m_UsesLowerResBlitTexture = false;
    bool m_HasSeparatedRenderTargetsBlend = false;
    bool m_HasBlendMinMax = true;
    bool m_HasAdvancedBlend = false;
    bool m_HasCoherentAdvancedBlend = false; ///< else draws that overlap need a barrier between them
    bool m_TiesSRGBWriteToTargets = false;   ///< no sRGB curve is written into targets that have none
    bool m_DisablesSRGBWriteInBlits = false;
    bool m_HasScreenSpaceCascadedShadows = true;
    bool m_HasWideColor = false; ///< windows may show more than the colours of sRGB
    bool m_HasStereoBackBuffers = false;
    bool m_IsTileBasedGPU = false;
    float m_InfiniteProjectionEpsilonScale = 1.0F; ///< how far before the end of the depth range the sky lies
    bool m_Has32BitIndexBuffer = true;
    bool m_HasAppendBuffers = false;    ///< buffers can be written behind what is still being read
    bool m_HasPreMappedBuffers = false; ///< jobs may write into buffers that were mapped at the end of the last frame
    bool m_HasHardwareQuadTopology = false;
    bool m_HasShadows = true;
    bool m_HasRawShadowDepthSampling = true;
    bool m_HasRenderTargetArrayIndexFromVertexShader = false;
    bool m_HasHiddenSurfaceRemoval = false;
    bool m_HasDynamicUniformArrayIndexingInFragmentShaders = true;
    bool m_HasConservativeRaster = false;
    bool m_HasExplicitUniformLocations = false;
    bool m_HasSetConstantBuffer = false;
    bool m_HasBatchedDraws = false; ///< see GfxDevice::DrawBuffers
    bool m_HasIndirectArgumentsBuffer = true;
    bool m_HasRayTracing = false;
    bool m_HasDynamicResolution = false;
    bool m_HasDeferredPrerequisites = false;
    bool m_HasDeferred = false;
    uint32_t m_VertexFormatDimensions[12] = {}; ///< bit n - 1: vertices may have n components of this format
    SinglePassStereo m_MultiviewKind = {};      ///< how one draw can serve both eyes
    uint32_t m_FoveatedRenderingCaps = 0;
    uint32_t m_HDRDisplaySupportFlags = 0;

    // Compute shaders and the buffers of meshes
    uint32_t m_ComputeBufferTargets = kGfxBufferStructured; ///< the targets that let them read and write a buffer
    bool m_HasComputeMeshBuffers = false;                   ///< all buffers of meshes get these targets
    bool m_HasComputeSkinningInputs = false;                ///< the buffers that GPU skinning reads get them
    bool m_MarksSurfaceStreams = false; ///< streams with positions, normals or tangents get kGfxBufferSurface
    bool m_HasGPUSkinning = false;
    bool m_HasGPUBlendShapes = false;

    // Render passes
    bool m_UsesLoadStoreActions = false;
    bool m_HasStoreAndResolveAction = true;
    bool m_HasMultiSampleResolveDepth = false;
    bool m_HasMultiSampleResolveStencil = false;
    bool m_HasNativeRenderPass = false;
    bool m_HasMemorylessTargets = false; ///< surfaces may live only as long as a render pass
    bool m_HasMemorylessMSAA = false;

    // Clearing
    bool m_HasScissoredClear = true; ///< else targets are cleared as a whole
    bool m_ClearsByDrawing = false;

    // Asynchronous work
    bool m_HasAsyncCompute = false;
    bool m_HasGpuRecorder = false;
    bool m_HasGPUFence = false;
    bool m_HasAsyncGPUReadback = false;
    bool m_HasGPUTimestamps = false;
    bool m_HasNativeGraphicsJobs = false;

    // Formats
    uint32_t m_FormatCaps[kGraphicsFormatCount]; ///< FormatUsage bits
    GraphicsFormat m_DefaultFormats[kDefaultFormatCount] = {};
    GraphicsFormat m_DefaultLDRFormats[2] = {}; ///< by colour space
    /// The format of a single channel with 16 bits, or what comes near.
    GraphicsFormat m_DefaultChannel16Format = kFormatR16_UNorm;
    dynamic_array<uint32_t> m_StencilSamplingFormats;
    bool m_ReadsB5G6B5Pixels = false; ///< whether BGR565 can be read back

private:
    template <class Test>
    GraphicsFormat FindSubstitute(GraphicsFormat format, Test test) const;
    bool HasUsageBit(GraphicsFormat format, FormatUsage usage) const
    {
        return format != kFormatNone && IsValidGraphicsFormat(format) && (m_FormatCaps[format] >> usage & 1) != 0;
    }
};

/// The capabilities of the process's graphics device.
GraphicsCaps& GetGraphicsCaps();

/// The next depth format with the usage, and as much stencil: with more bits when `upward`, else with fewer.
GraphicsFormat GetSupportedDepthStencilFormat(GraphicsFormat format, FormatUsage usage, bool upward);
GraphicsFormat GetGraphicsFormatForRenderTextureFormat(RenderTextureFormat format, bool sRGB);
GraphicsFormat GetRenderTextureGraphicsFormat(RenderTextureFormat format, RenderTextureReadWrite readWrite);
/// The format for scripts that ask for 16, 24 or 32 bits.
GraphicsFormat GetDepthFormatForBits(int bits);
/// The texture's format as the project's colour space has it.
GraphicsFormat GetTextureColorSpaceFormat(GraphicsFormat format, bool sRGB, bool onlyInLinearSpace);
/// The format that a compressed texture gets on a device that can't read its own.
GraphicsFormat GetUncompressedFallbackFormat(GraphicsFormat format);

/// Gives 20, 25, 30, 35, 40, 45, 46 or 50, which says how much scripts and shaders may expect of a device with these
/// capabilities.
int GetShaderLevelFromCaps(uint64_t shaderCaps);

// These tell the rest of the usages, for each format that the device can sample or draw into.
bool CapsFormatHasGetPixels(GraphicsFormat format);
bool CapsFormatHasSetPixels(GraphicsFormat format);
bool CapsFormatHasSetPixels32(GraphicsFormat format);
bool CapsFormatHasReadPixels(const GraphicsCaps& caps, GraphicsFormat format);
bool CapsFormatHasStencilSampling(const GraphicsCaps& caps, GraphicsFormat format);

/// Says why the device is not good enough for this game. Empty when it is.
core::string CheckGraphicsRequirements(const GraphicsCaps& caps);
