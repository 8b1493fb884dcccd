#pragma once

#include "Runtime/GfxDevice/GraphicsFormat.h"

/// Packs an RGBA8 image, whose rows lie tightly, into the blocks of BC1, BC3, BC4 or BC5. These hold red, green and
/// blue; these and alpha; red; or red and green. There must be room for whole blocks.
void CompressImageToBlocks(GraphicsFormat format, int width, int height, const void* pixels, void* blocks,
                           bool highQuality);
