#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/GfxDevice/GraphicsFormat.h"

/// Unpacks the levels from `firstLevel` on into a new block, which is the caller's: one image after the other. `size`
/// and `format` become those of the unpacked data. Returns null, with an error, when that is impossible. Any thread may
/// call it.
void* DecompressCrunch(const void* data, uint64_t& size, GraphicsFormat& format, int levelCount, int width, int height,
                       int imageCount, MemLabelId label, int firstLevel);
