#pragma once

/// Functions that only newer releases of the system have, looked up by name when the device is made. Callers must do
/// without one that is missing.
struct MetalSymbols
{
    bool captureDescriptor = false; ///< recordings may go to a file
    bool counterSampleBufferDescriptor = false;
    bool renderPassSampleBufferAttachmentDescriptor = false;
    bool edrMetadata = false; ///< displays are told of the brightest colours
    bool commandBufferDescriptor = false;
    bool rasterizationRateMapDescriptor = false;
    bool rasterizationRateLayerDescriptor = false;
    bool commonCounterSetTimestamp = false;
};

const MetalSymbols& GetMetalSymbols();
void ResolveLateBoundMetalSymbols();
