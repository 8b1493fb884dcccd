#pragma once

#include "Host/Gpu/Memory/PixelCodec.h"

namespace Host::Gpu
{
/// Only the formats that graphics cards of personal computers have had for long: BC1 to BC5.
bool CanDecodeBlocks(PixelFormat format);

/// A pixel of the block, counted from its upper left one.
Color DecodeBlockPixel(PixelFormat format, const char* block, uint32_t x, uint32_t y);
} // namespace Host::Gpu
