#pragma once

#include "Runtime/GfxDevice/GraphicsFormat.h"

/// Unpacks images of the BC family: BC6H to pixels of four floats or halves when asked for these, everything else to
/// RGBA8. Whole blocks are written, whose rows are `pitch` pixels apart: there must be room for them. Returns false
/// when there is no source, or its format has signs.
bool DecompressBlockCompressedImage(GraphicsFormat format, GraphicsFormat destinationFormat, int width, int height,
                                    const void* source, int pitch, void* destination);
