#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GraphicsFormat.h"

/// How much memory the tiles of a format may take on the graphics device. Scripts know this layout.
struct GPUCacheSetting
{
    GraphicsFormat format; ///< none stands for all formats that have no setting of their own
    uint32_t size;         ///< in MiB
};
static_assert(sizeof(GPUCacheSetting) == 8);

/// Returns the size of the cache for a format, in bytes.
uint64_t FindGPUCacheSize(const dynamic_array<GPUCacheSetting>& settings, GraphicsFormat format);
