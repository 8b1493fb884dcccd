/*
 * Asks the system which late-bound Metal names it has and keeps the answers in one table for the
 * whole program. ResolveLateBoundMetalSymbols must run first: until then each flag reads as false,
 * as if the name were missing.
 */
#include "Platform/Metal/MetalSymbols.h"

#include "Host/Gpu/Device.h"

static MetalSymbols s_Symbols;

const MetalSymbols& GetMetalSymbols()
{
    return s_Symbols;
}

void ResolveLateBoundMetalSymbols()
{
    using Host::Gpu::HasSymbol;
    // Replaces the whole table, so nothing of an earlier lookup remains. References handed out
    // before then see the new answers.
    s_Symbols = {
        .captureDescriptor = HasSymbol("MTLCaptureDescriptor"),
        .counterSampleBufferDescriptor = HasSymbol("MTLCounterSampleBufferDescriptor"),
        .renderPassSampleBufferAttachmentDescriptor = HasSymbol("MTLRenderPassSampleBufferAttachmentDescriptor"),
        .edrMetadata = HasSymbol("CAEDRMetadata"),
        .commandBufferDescriptor = HasSymbol("MTLCommandBufferDescriptor"),
        .rasterizationRateMapDescriptor = HasSymbol("MTLRasterizationRateMapDescriptor"),
        .rasterizationRateLayerDescriptor = HasSymbol("MTLRasterizationRateLayerDescriptor"),
        .commonCounterSetTimestamp = HasSymbol("MTLCommonCounterSetTimestamp"),
    };
}
