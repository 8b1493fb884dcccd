#pragma once

#include "Runtime/GfxDevice/TextureSamplerDesc.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Graphics/TextureAccessResult.h"

// Single pixels and rectangles of images in memory, also of compressed ones that the engine can unpack: these are given
// as images whose rows are blocks, packed tightly. Places outside repeat the image with kTexWrapRepeat, and take the
// nearest pixel with any other mode. Channels that a format lacks are 1.

/// The size in bytes.
constexpr int kLargestPixelSize = 16;

ColorRGBAf ReadPixel(const uint8_t* pixel, GraphicsFormat format);
/// Fractions are rounded to the nearest; NaN becomes 0.
void WritePixel(uint8_t* pixel, const ColorRGBAf& color, GraphicsFormat format);

ColorRGBAf GetImagePixel(const ImageReference& image, int x, int y, TextureWrapMode wrapX, TextureWrapMode wrapY);
/// `u` and `v` go from 0 to 1 across the image. Whole pixels lie at their corners.
ColorRGBAf GetImagePixelBilinear(const ImageReference& image, float u, float v, TextureWrapMode wrapU,
                                 TextureWrapMode wrapV);
void SetImagePixel(const ImageReference& image, int x, int y, TextureWrapMode wrapX, TextureWrapMode wrapY,
                   const ColorRGBAf& color);

// The pixels lie row by row. There must be room for the whole rectangle.
TextureAccessResult GetImagePixels(const ImageReference& image, int x, int y, int width, int height, ColorRGBAf* out);
TextureAccessResult GetImagePixels32(const ImageReference& image, int x, int y, int width, int height,
                                     ColorRGBA32* out);
TextureAccessResult SetImagePixels(const ImageReference& image, int x, int y, int width, int height,
                                   const ColorRGBAf* colors, size_t colorCount);

/// Slices that lie one behind the other, packed tightly, and how places outside are taken.
struct VolumeReference
{
    ImageReference firstSlice;
    int depth;
    TextureWrapMode wrapU, wrapV, wrapW;
};

TextureAccessResult GetImagePixel3D(const VolumeReference& volume, int x, int y, int z, ColorRGBAf& out);
ColorRGBAf GetImagePixelBilinear3D(const VolumeReference& volume, float u, float v, float w);
/// Returns false for formats in which volumes are not written.
bool SetImagePixel3D(const VolumeReference& volume, int x, int y, int z, const ColorRGBAf& color);
