#pragma once

#include <cstdint>
#include <memory>
#include <span>

class Image;
class Texture2D;

/// Gives the texture the picture of a PNG or JPG file that lies in memory, with its size, also on the device. The
/// format becomes ARGB32 for PNG and RGB24 for JPG. It is DXT5 instead if the texture was compressed, the device knows
/// that format, and both sides are multiples of 4. Returns false for other files and damaged ones: then the texture
/// shows a question mark of 8 x 8 pixels.
bool LoadImageIntoTexture(Texture2D& texture, std::span<const uint8_t> file, bool markNonReadable);

// These do the same in two steps, for files that come in on another thread.

/// Decodes a picture, on any thread. Returns null for damaged files, and for pictures that are too large for a texture.
std::unique_ptr<Image> DecodeImageFile(std::span<const uint8_t> file);
struct TextureFromImageOptions
{
    bool hasMipMaps = false;
    bool markNonReadable = false;
};
/// Makes a texture, on the main thread.
Texture2D* CreateTextureFromImage(const Image& image, const TextureFromImageOptions& options = {});
