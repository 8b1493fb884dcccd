#pragma once

#include "Host/Gpu/Memory/PixelCodec.h"

namespace Host::Gpu
{
/// Whether the format is one of those that personal computers' graphics cards have, BC1 to BC7. Others can't be
/// decoded.
bool CanDecodeBlocks(PixelFormat format);

/// Reads a pixel of the block, counted from its upper left one.
Color DecodeBlockPixel(PixelFormat format, const char* block, uint32_t x, uint32_t y);
} // namespace Host::Gpu
