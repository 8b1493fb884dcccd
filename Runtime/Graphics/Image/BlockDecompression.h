#pragma once

#include "Runtime/Graphics/GraphicsFormat.h"

/// Unpacks the formats that CanDecompressFormat names: to pixels of 32 bits, or, from those of high dynamic range, to
/// the given format. Whole blocks are written, whose rows are `pitch` pixels apart: there must be room for them.
// Provisional: nothing can be unpacked.
inline bool DecompressBlockCompressedImage(GraphicsFormat format, GraphicsFormat destinationFormat, int width,
                                           int height, const void* source, int pitch, void* destination)
{
    return false;
}
