#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/GfxDevice/GraphicsFormat.h"

#include <set>

class GfxDeviceMetalBase;

/// A texture whose memory comes tile by tile. Its MetalTextureRecord keeps it.
struct SparseTextureMetal
{
    /// A tile, by its place in the level.
    struct Tile
    {
        uint32_t level;
        uint32_t x;
        uint32_t y;

        auto operator<=>(const Tile&) const = default;
    };

    GraphicsFormat format = kFormatNone; ///< of the data that tiles are given
    Gpu::Extent tileSize;                ///< in pixels
    uint64_t tileCount = 0;              ///< that the whole texture has
    uint64_t heapCapacity = 0;           ///< tiles that its heap has room for
    std::set<Tile> mappedTiles;          ///< besides the one that the small levels at the end share
};

/// Returns the size of the texture's tiles, in pixels. On this machine that is 1 x 1: it has no such textures.
Gpu::Extent CreateSparseTexture(GfxDeviceMetalBase& device, TextureID id, uint32_t width, uint32_t height,
                                GraphicsFormat format, uint32_t mipCount);

/// Gives a tile its pixels. Null gives the tile's memory back. At the texture's edge the data are smaller than a tile.
void UpdateSparseTextureTile(GfxDeviceMetalBase& device, TextureID id, const SparseTextureMetal::Tile& tile,
                             const void* data, size_t size, size_t rowBytes);
