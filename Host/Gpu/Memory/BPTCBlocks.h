#pragma once

#include <cstdint>

// The blocks of 16 bytes that hold 4 x 4 pixels of BC7 and BC6H images.

namespace Host::Gpu
{
/// Gives red, green, blue and alpha of each pixel. Blocks of no known mode are transparent.
void DecodeBC7Block(const uint8_t* block, uint8_t* pixels);

/// Gives red, green and blue as halves. Only signed formats can have negative ones. Blocks of no known mode are black.
void DecodeBC6HBlock(const uint8_t* block, bool isSigned, uint16_t (&pixels)[16][3]);
} // namespace Host::Gpu
