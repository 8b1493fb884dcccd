#pragma once

#include "Host/Gpu/Memory/SoftwareTexture.h"

namespace Host::Gpu
{
/// The parts of a pixel that an operation works on. Only pixels with depth and stencil have more than the first.
enum class PixelPart : uint8_t
{
    ColorOrDepth,
    Stencil
};

/// The codec for that part of the texture's pixels.
const PixelCodec& GetPartCodec(const SoftwareTexture& texture, PixelPart part);

void ClearImage(const SoftwareTexture& texture, PixelPart part, uint32_t level, uint32_t slice, uint32_t plane,
                const Color& color);

/// Each pixel becomes the mean of its samples; integers and depths take the first.
void ResolveImage(const SoftwareTexture& source, const Image& from, const SoftwareTexture& destination, const Image& to,
                  PixelPart part, const Extent& size);

/// Each level from the one before, by the mean of up to 8 pixels.
void GenerateMipmaps(const SoftwareTexture& texture);
} // namespace Host::Gpu
