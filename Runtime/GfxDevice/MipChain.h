#pragma once

#include "Runtime/GfxDevice/GraphicsFormat.h"

#include <cstddef>

// These tell how large images and their mip levels are. A level is half as wide, high and deep as the one before it,
// but at least a pixel, and in some formats at least a block.

constexpr int CalculateMipMapCount3D(int width, int height, int depth)
{
    const int largest = width > height ? width > depth ? width : depth : height > depth ? height : depth;
    return largest < 1 ? 0 : 32 - __builtin_clz(largest);
}

/// The least width and height of a level.
int GetMinimumTextureDimension(GraphicsFormat format);
/// Counts the levels down to that least size.
int ComputeMipmapCountForFormat(int width, int height, int depth, GraphicsFormat format);

/// The size is in bytes.
int ComputeTextureRowBytes(int width, GraphicsFormat format);
int ComputeBlockRowBytes(int width, GraphicsFormat format);
size_t ComputeTextureSize(int width, int height, GraphicsFormat format);
size_t ComputeTextureSize3D(int width, int height, int depth, GraphicsFormat format);
size_t ComputeMipLevelSize(int width, int height, GraphicsFormat format, int mip);
size_t ComputeMipLevelSize3D(int width, int height, int depth, GraphicsFormat format, int mip);
/// The size of all levels together. A mip count of -1 means down to the last.
size_t ComputeMipChainSize(int width, int height, int depth, GraphicsFormat format, int mipCount);
inline size_t ComputeMipChainSize2D(int width, int height, GraphicsFormat format, int mipCount)
{
    return ComputeMipChainSize(width, height, 1, format, mipCount);
}
/// The size of the levels on the device, which may pack some formats more tightly. There must be a mip count.
size_t ComputeDeviceMipChainSize3D(int width, int height, int depth, GraphicsFormat format, int mipCount);
inline size_t ComputeDeviceMipChainSize(int width, int height, GraphicsFormat format, int mipCount)
{
    return ComputeDeviceMipChainSize3D(width, height, 1, format, mipCount);
}
/// Where slice `z` of the whole image begins inside a level.
size_t ComputeSliceOffset3D(int z, int width, int height, int depth, int mip, GraphicsFormat format);

/// Rounds up to whole blocks.
int AlignToBlockWidth(int width, GraphicsFormat format);
int AlignToBlockHeight(int height, GraphicsFormat format);
/// Gives an image that is copied as blocks of another format the size it has there.
void ConvertBlockDimensions(GraphicsFormat from, int width, int height, GraphicsFormat to, int& outWidth,
                            int& outHeight);
