#pragma once

#include "Host/Gpu/Memory/PixelCodec.h"

namespace Host::Gpu
{
/// The formats of personal computers' graphics cards, BC1 to BC7, and no others.
bool CanDecodeBlocks(PixelFormat format);

/// A pixel of the block, counted from its upper left one.
Color DecodeBlockPixel(PixelFormat format, const char* block, uint32_t x, uint32_t y);
} // namespace Host::Gpu
