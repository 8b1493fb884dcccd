#pragma once

#include "Runtime/GfxDevice/MipChain.h"

/// Brings pixels into another format, unpacking compressed ones. The source's rows and slices lie packed; the
/// destination's slices follow each other after `height` rows. Returns false when the engine cannot unpack the format.
bool ConvertTextureData(GraphicsFormat sourceFormat, const void* source, GraphicsFormat destinationFormat,
                        void* destination, int destinationRowBytes, int width, int height, int sliceCount);

inline bool ConvertTextureDataTightlyPacked(GraphicsFormat sourceFormat, const void* source,
                                            GraphicsFormat destinationFormat, void* destination, int width, int height,
                                            int sliceCount)
{
    return ConvertTextureData(sourceFormat, source, destinationFormat, destination,
                              ComputeTextureRowBytes(width, destinationFormat), width, height, sliceCount);
}
