#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/Graphics/GraphicsFormat.h"

/// Unpacks the levels from `firstLevel` on into a new block, which is the caller's. `size` and `format` become those of
/// the unpacked data. Null when that is impossible.
// Provisional: there is no decoder.
inline void* DecompressCrunch(const void* data, uint64_t& size, GraphicsFormat& format, int levelCount, int width,
                              int height, int imageCount, MemLabelId label, int firstLevel)
{
    return nullptr;
}
