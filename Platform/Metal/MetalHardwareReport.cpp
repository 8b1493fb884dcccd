#include "Platform/Metal/MetalHardwareReport.h"

#include "Platform/Metal/MetalCaps.h"

void AppendMetalReportFields(const MetalCaps& caps, dynamic_array<HardwareReportField>& fields)
{
    // Their places are fixed: the services read them.
    const bool features[] = {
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
    };
    uint32_t bits = 0;
    for (uint32_t i = 0; const bool feature : features)
        bits |= uint32_t(feature) << i++;
    fields.push_back({"metal_feature_gpu_bit_field_1", bits});
    fields.push_back({"metal_appleGPUFamily", caps.appleGPUFamily});
    fields.push_back({"metal_macGPUFamily", caps.macGPUFamily});
    fields.push_back({"metal_maxTessellationFactor", caps.maxTessellationFactor});
}
