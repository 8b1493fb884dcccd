#pragma once

#include "Runtime/Graphics/Image.h"
#include "Runtime/Graphics/TextureAccessResult.h"
#include "Runtime/Graphics/TextureSamplerDesc.h"

// Single pixels and rectangles of images in memory, also of compressed ones that the engine can unpack. Places outside
// repeat the image with kTexWrapRepeat, and take the nearest pixel with any other mode.

ColorRGBAf GetImagePixel(const ImageReference& image, int x, int y, TextureWrapMode wrapX, TextureWrapMode wrapY);
/// From 0 to 1 across the image. Whole pixels lie at their corners.
ColorRGBAf GetImagePixelBilinear(const ImageReference& image, float u, float v, TextureWrapMode wrapU,
                                 TextureWrapMode wrapV);
void SetImagePixel(const ImageReference& image, int x, int y, TextureWrapMode wrapX, TextureWrapMode wrapY,
                   const ColorRGBAf& color);

// Row by row. There must be room for the whole rectangle.
TextureAccessResult GetImagePixels(const ImageReference& image, int x, int y, int width, int height, ColorRGBAf* out);
TextureAccessResult GetImagePixels32(const ImageReference& image, int x, int y, int width, int height,
                                     ColorRGBA32* out);
TextureAccessResult SetImagePixels(const ImageReference& image, int x, int y, int width, int height,
                                   const ColorRGBAf* colors, size_t colorCount);
