/*
 * Turns the capabilities of the Metal device into four fields of the hardware report: the
 * yes-or-no answers packed into a single number, then the two GPU families and the largest
 * tessellation factor as plain values.
 */
#include "Platform/Metal/MetalHardwareReport.h"

#include "Platform/Metal/MetalCaps.h"

void AppendMetalReportFields(const MetalCaps& caps, dynamic_array<HardwareReportField>& fields)
{
    // The packed number carries no names, so a flag is known by its place in this list alone.
    // Inserting, removing or swapping entries changes what the reported number means to its
    // readers. The 26 flags leave six bits of the 32 unused.
    const uint32_t features = PackReportBits({
        caps.supportsStoreAndMultisampleResolve,
        caps.supportsDeferredStoreActions,
        caps.isOldMacFamily1Gpu,
        caps.supportsDepthResolve,
        caps.supportsStencilResolve,
        caps.supportsTessellation,
        caps.supportsMultisampledArrayTextures,
        caps.supportsFences,
        caps.supportsHeaps,
        caps.isNotSimulator,
        caps.isAmdGpu,
        caps.isAppleGpu,
        caps.isIntelGpu,
        caps.isNvidiaGpu,
        caps.isReported,
        caps.splitCommandBufferCommits,
        caps.supportsDepthClipMode,
        caps.prefersPrivateTextures,
        caps.supports32BitMSAA,
        caps.supports32BitFloatFiltering,
        caps.supportsLODQuery,
        caps.supportsProgrammableSamplePositions,
        caps.supportsCounterSamplingAtDraw,
        caps.supportsCounterSamplingAtBlit,
        caps.supportsCounterSamplingAtDispatch,
        caps.commandBufferErrorReporting,
    });
    fields.push_back({"metal_feature_gpu_bit_field_1", features});
    fields.push_back({"metal_appleGPUFamily", caps.appleGPUFamily});
    fields.push_back({"metal_macGPUFamily", caps.macGPUFamily});
    fields.push_back({"metal_maxTessellationFactor", caps.maxTessellationFactor});
}
