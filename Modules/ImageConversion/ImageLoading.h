#pragma once

#include <cstdint>
#include <span>

class Texture2D;

/// Gives the texture the picture of a PNG or JPG file that lies in memory, with its size, also on the device. The
/// format becomes ARGB32 for PNG and RGB24 for JPG, or DXT5 if the texture was compressed and the device knows that.
/// False for other files and damaged ones: then a question mark of 8 x 8 pixels waits to be applied.
bool LoadImageIntoTexture(Texture2D& texture, std::span<const uint8_t> file, bool markNonReadable);
