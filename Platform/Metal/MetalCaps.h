#pragma once

#include <cstdint>

struct GraphicsCaps;

// MetalCaps::systemVersionLevel of some releases of macOS
constexpr uint32_t kMetalSystem10_14 = 5;
constexpr uint32_t kMetalSystem10_15 = 6;
constexpr uint32_t kMetalSystem11 = 7;

/// Capabilities of the graphics card and the system that only the Metal device uses. It is filled in together with
/// GraphicsCaps.
struct MetalCaps
{
    // Render passes
    bool supportsStoreAndMultisampleResolve = false;
    bool supportsDeferredStoreActions = false; ///< store actions may be told when an encoder ends
    bool isOldMacFamily1Gpu = false;           ///< a GPU and a system that can do neither
    bool supportsDepthResolve = false;
    bool supportsStencilResolve = false;

    bool supportsTessellation = false;
    bool supportsMultisampledArrayTextures = false;
    bool supportsFences = false;
    bool supportsHeaps = false;
    bool isNotSimulator = true;

    uint32_t appleGPUFamily = 0; ///< 1 to 7; 0: none of Apple's
    uint32_t macGPUFamily = 0;   ///< 1 or 2; 0: none of the Mac's
    uint32_t systemVersionLevel = 0;

    bool isAmdGpu = false;
    bool isAppleGpu = false;
    bool isIntelGpu = false;
    bool isNvidiaGpu = false;
    bool allowsWideColor = false;  ///< windows may show more than the colours of sRGB
    bool prefersWideColor = false; ///< they may, and the project wants it
    bool isReported = false;       ///< nobody reads it but the hardware report

    bool splitCommandBufferCommits = false; ///< work goes to the GPU before the frame is over
    bool supportsDepthClipMode = false;
    bool prefersPrivateTextures = false;
    bool supports32BitMSAA = false;
    bool supports32BitFloatFiltering = false;
    bool supportsLODQuery = false;
    bool supportsProgrammableSamplePositions = false;
    bool supportsRenderTargetArrayLength = false;
    bool supportsCounterSamplingAtDraw = false;
    bool supportsCounterSamplingAtBlit = false;
    bool supportsCounterSamplingAtDispatch = false;
    bool commandBufferErrorReporting = false;
    uint32_t maxTessellationFactor = 0;
};

/// The capabilities of the GPU that the process draws with.
MetalCaps& GetMetalCaps();

/// Asks the device that GetMetalDevice() has chosen.
void InitializeMetalCaps(GraphicsCaps& caps);
