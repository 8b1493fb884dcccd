#pragma once

#include "Runtime/GfxDevice/GfxDeviceLevelGL.h"

struct GLContextLevelDesc
{
    uint32_t majorVersion;
    uint32_t minorVersion;
    uint64_t shaderCaps; ///< ShaderCapabilities that every such context has
    const char* name;
    const char* nameWithoutExtensions;
};
/// The level must not be kGfxLevelNone.
const GLContextLevelDesc& GetGLContextLevelDesc(uint32_t level);

/// Capabilities of the OpenGL device beyond the common ones. DetectGLCapabilities fills it in while the device is made;
/// all code of the device reads it, through GetGLCaps():
///
///     if (GetGLCaps().hasTextureStorage)
///
/// The hardware report lists the fields in this order. Fields that nothing sets stay 0: no driver known today needs
/// them.
struct GraphicsCapsGLES
{
    uint32_t level = kGfxLevelNone; ///< a GfxDeviceLevelGL: what was asked for, or less when the context has less
    bool isForceClamped = false;    ///< "force-clamped": extensions count for nothing

    // Limits
    uint32_t maxAttributes = 0;
    uint32_t maxAASamples = 0;
    uint32_t hasVertexShaderTexUnits = 0;
    uint32_t maxUniformBufferBindings = 0;
    uint32_t maxShaderStorageBufferBindings = 0;
    uint32_t maxAtomicCounterBufferBindings = 0;
    uint32_t maxUniformBlockSize = 0;
    uint32_t maxVertexUniforms = 0;
    uint64_t minBufferSize = 0;
    uint32_t maxFlexibleArrayBatchSize = 0;
    uint32_t defaultFlexibleArrayBatchSize = 0;
    uint32_t driverGLESVersion = 0;
    uint32_t programKinds[10] = {}; ///< of stored programs that the device can run
    uint32_t programKindCount = 0;
    uint32_t memoryBufferTarget = 0;         ///< a GLBufferTarget: where buffers are bound to be worked on
    uint32_t mapWholeUBOForWritingFlags = 0; ///< of glMapBufferRange

    // The maker or family of the GPU
    bool isVideoCore = false;
    bool isPowerVR = false; ///< or Apple
    bool isMali = false;
    bool isAdreno = false;
    bool isTegra = false;
    bool isIntel = false;
    bool isNvidia = false;
    bool isAMD = false;
    bool isVega = false;
    bool isVivante = false;
    bool isLegacyES2 = false;

    // Framebuffers
    bool invalidatesDontCare = false; ///< attachments whose contents nobody needs
    bool clearsDontCare = false;      ///< instead: cheaper on this GPU
    bool reserved32 = false;
    bool invalidatesDefaultDepth = false;
    bool hasSRGBDecode = false; ///< sampling can leave out the sRGB curve
    bool hasSRGBWriteControl = false;
    bool hasTextureView = false;
    bool reserved37 = false;
    bool hasES3Compatibility = false;
    bool hasES31Compatibility = false;
    bool hasES32Compatibility = false;
    bool cachesProgramBinaries = false;
    bool hintsProgramBinaries = false; ///< programs are linked so that their binary can be had
    bool hasUniformBuffers = false;
    bool hasDebugOutput = false; ///< the KHR functions; else labels go through those of EXT
    bool reserved45 = false;
    bool hasObjectLabels = false;
    bool hasFramebufferBlit = false;
    bool hasSeparateFramebuffers = false; ///< one to read from and one to draw into
    uint32_t framebufferTargetForBindingAttachment = 0;
    bool hasScaledResolve = false;
    bool hasInvalidateFramebuffer = false;
    bool hasMultipleRenderTargets = false; ///< so that their draw buffers must be named
    bool needsEmptyDrawBuffers = false;    ///< framebuffers without colours must name none

    // Textures
    bool hasDepth24 = false;
    bool hasTextureSwizzle = false;
    bool hasTextureStorage = false;
    bool hasTextureBuffer = false;
    bool isES = false;
    bool hasTextureRG = false;
    bool hasStencilTexture = false;
    bool hasBaseLevel = false;
    bool hasDirectStateAccess = false;
    bool hasSeamlessCubeMap = false;
    bool hasES2TextureStorage = false;
    bool hasSamplerObjects = false;

    // Buffers and draws
    bool hasMapBuffer = false;
    bool hasMapBufferRange = false;
    bool hasCopyBuffer = false;
    bool hasFlushMappedRange = false;
    bool hasVertexArrayObjects = false;
    bool reserved71 = false;
    bool hasDrawIndirect = false;
    bool hasDrawBaseVertex = false;
    bool hasPackedDepthStencil = false;
    bool isAtLeastES3 = false; ///< as hasBaseLevel and hasClearBuffer
    bool hasPolygonMode = false;
    bool hasMultiview = false;
    bool hasClipDistances = false;
    bool hasDepthClamp = false;
    bool hasMultisampledTextures = false;
    bool hasMultisampledTextureStorage = false;
    bool hasASTCDecodeMode = false;
    bool hasASTCDecodeModeRGB9E5 = false;
    bool hasASTCHDR = false; ///< or volumes of ASTC slices

    // Shaders
    bool keepsShadersAttached = false;
    bool replacesTextureLod = false; ///< PowerVR's functions of GL_EXT_shader_texture_lod are broken
    bool hasHighPrecisionFragment = false;
    bool hasShaderTextureLod = false;

    // Workarounds for drivers
    bool disablesUniformBuffers = false;
    bool disablesUniformLocations = false;
    bool hasNoSeparateStencil = false; ///< depth and stencil are attached as one
    bool resolvesOnFloatMismatch = false;
    bool disablesMSAA = false;
    bool isMesaIntel = false;
    bool hasPowerVRBuild13To17 = false;
    bool bindsBuffersAtOwnTarget = false; ///< else all at `memoryBufferTarget`

    // The rest
    bool isDesktop = false;
    bool hasES2Compatibility = false;
    bool hasClearBuffer = false;
    bool hasDisjointTimerQuery = false;
    uint32_t maxTimeQueriesCount = 0;
    bool hasInternalFormatQuery = false;
    bool hasNonlinearDepth = false;
    bool hasCoverageSample = false;
    bool hasRenderToMips = false;
    int32_t majorVersion = 0;
    int32_t minorVersion = 0;
};

/// The capabilities of the OpenGL device.
GraphicsCapsGLES& GetGLCaps();
