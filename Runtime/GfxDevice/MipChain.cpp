/*
 * Works out how many bytes textures, mip levels and slices take, from the block size of their
 * format. GetLevel gives the dimensions of a level, and GetBlocksSize or GetImageSize turns them
 * into bytes. The functions for whole chains add up such levels.
 */
#include "Runtime/GfxDevice/MipChain.h"

#include "Runtime/Math/Rounding.h"

#include <algorithm>

namespace
{
/// Formats that don't exist have no blocks.
int CountBlocks(int size, int blockSize)
{
    // Rounds up: 10 pixels in blocks of 4 need 3 blocks.
    return blockSize > 0 ? DivideUp(size, blockSize) : 0;
}

struct Size
{
    int width, height, depth;
};

Size GetMinimum(GraphicsFormat format)
{
    if (!HasFormatFlags(format, kFormatFlagWholeBlocks))
        return {1, 1, 1};
    // PVRTC needs at least two blocks each way, so blocks of 4 by 4 give a minimum of 8 by 8.
    const int blocks = IsPVRTCFormat(format) ? 2 : 1;
    return {GetBlockWidth(format) * blocks, GetBlockHeight(format) * blocks, 1};
}

Size GetLevel(int width, int height, int depth, GraphicsFormat format, int mip)
{
    const Size least = GetMinimum(format);
    // Halves by shifting, then raises to the minimum: 16 pixels at mip 3 are 2, which becomes 4 if
    // the format needs a whole block of 4.
    return {std::max(width >> mip, least.width), std::max(height >> mip, least.height), std::max(depth >> mip, 1)};
}

size_t GetBlocksSize(const Size& size, GraphicsFormat format, int blockSize)
{
    // The cast comes first, so that the whole product is worked out in size_t and not in int.
    return size_t(CountBlocks(size.width, GetBlockWidth(format))) * CountBlocks(size.height, GetBlockHeight(format)) *
           blockSize * size.depth;
}

size_t GetImageSize(const Size& size, GraphicsFormat format)
{
    const int blockSize = GetGraphicsFormatDesc(format).blockSize;
    return IsCompressedFormat(format) ? GetBlocksSize(size, format, blockSize)
                                      : size_t(blockSize) * size.width * size.height * size.depth;
}

bool IsEmpty(int width, int height)
{
    return width < 1 || height < 1;
}
} // namespace

int GetMinimumTextureDimension(GraphicsFormat format)
{
    const Size least = GetMinimum(format);
    return std::max(least.width, least.height);
}

int ComputeMipmapCountForFormat(int width, int height, int depth, GraphicsFormat format)
{
    if (width == 0 || height == 0 || depth == 0)
        return 0;
    const int least = GetMinimumTextureDimension(format);
    // Leaves out the levels below the minimum. A 256 by 256 texture has 9 levels down to 1; with a
    // minimum of 4, it is 9 - 3 + 1 = 7, the last being 4 by 4.
    return CalculateMipMapCount3D(width, height, depth) - CalculateMipMapCount3D(least, 1, 1) + 1;
}

int ComputeTextureRowBytes(int width, GraphicsFormat format)
{
    const GraphicsFormatDesc& desc = GetGraphicsFormatDesc(format);
    // Unlike ComputeBlockRowBytes, this doesn't round up to whole blocks. For 10 pixels in 16-byte
    // blocks of 4 it gives 160 / 4 = 40, the other 3 * 16 = 48.
    return desc.blockWidth ? desc.blockSize * width / desc.blockWidth : 0;
}

int ComputeBlockRowBytes(int width, GraphicsFormat format)
{
    return CountBlocks(width, GetBlockWidth(format)) * GetGraphicsFormatDesc(format).blockSize;
}

size_t ComputeTextureSize(int width, int height, GraphicsFormat format)
{
    return ComputeTextureSize3D(width, height, 1, format);
}

size_t ComputeTextureSize3D(int width, int height, int depth, GraphicsFormat format)
{
    return depth < 1 ? 0 : ComputeMipLevelSize3D(width, height, depth, format, 0);
}

size_t ComputeMipLevelSize(int width, int height, GraphicsFormat format, int mip)
{
    return ComputeMipLevelSize3D(width, height, 1, format, mip);
}

size_t ComputeMipLevelSize3D(int width, int height, int depth, GraphicsFormat format, int mip)
{
    return IsEmpty(width, height) ? 0 : GetImageSize(GetLevel(width, height, depth, format, mip), format);
}

size_t ComputeMipChainSize(int width, int height, int depth, GraphicsFormat format, int mipCount)
{
    if (mipCount == -1)
        mipCount = ComputeMipmapCountForFormat(width, height, depth, format);
    // Shifting a 32-bit int by 32 or more is undefined, so no level past 31 is ever computed. With
    // 33 levels, the loop adds 0 to 30 and level 31 counts twice.
    constexpr int kSmallestMip = 31; // from here on all are equally small, whatever the size of the first
    size_t size = 0;
    for (int mip = 0; mip < std::min(mipCount, kSmallestMip); ++mip)
        size += ComputeMipLevelSize3D(width, height, depth, format, mip);
    if (mipCount > kSmallestMip)
        size += (mipCount - kSmallestMip) * ComputeMipLevelSize3D(width, height, depth, format, kSmallestMip);
    return size;
}

size_t ComputeDeviceMipChainSize3D(int width, int height, int depth, GraphicsFormat format, int mipCount)
{
    size_t size = 0;
    // The count is taken as it is, so -1 does not stand for a full chain here. Sizes are in whole
    // blocks for every format.
    for (int mip = 0; mip < mipCount; ++mip)
        size += GetBlocksSize(GetLevel(width, height, depth, format, mip), format, GetBlockSize(format));
    return size;
}

size_t ComputeSliceOffset3D(int z, int width, int height, int depth, int mip, GraphicsFormat format)
{
    const int levelWidth = std::max(width >> mip, 1);
    const int levelHeight = std::max(height >> mip, 1);
    // z counts slices of the first level. With depth 5, mip 1 has 2 slices, and z = 4 would give
    // slice 2, so it is held at the last one, 1.
    const int slice = std::min(z >> mip, std::max(depth >> mip, 1) - 1);
    const int rows = IsCompressedFormat(format) ? CountBlocks(levelHeight, GetBlockHeight(format)) : levelHeight;
    const int rowBytes = IsCompressedFormat(format) ? ComputeBlockRowBytes(levelWidth, format)
                                                    : ComputeTextureRowBytes(levelWidth, format);
    return size_t(slice) * rows * rowBytes;
}

int AlignToBlockWidth(int width, GraphicsFormat format)
{
    return CountBlocks(width, GetBlockWidth(format)) * GetBlockWidth(format);
}

int AlignToBlockHeight(int height, GraphicsFormat format)
{
    return CountBlocks(height, GetBlockHeight(format)) * GetBlockHeight(format);
}

void ConvertBlockDimensions(GraphicsFormat from, int width, int height, GraphicsFormat to, int& outWidth,
                            int& outHeight)
{
    // Keeps the number of blocks. From blocks of 4 to single pixels, a width of 256 becomes 64;
    // the other way round, 64 becomes 256.
    outWidth = CountBlocks(width * GetBlockWidth(to), GetBlockWidth(from));
    outHeight = CountBlocks(height * GetBlockHeight(to), GetBlockHeight(from));
}
