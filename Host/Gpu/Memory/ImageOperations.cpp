#include "Host/Gpu/Memory/ImageOperations.h"

#include <algorithm>
#include <cstring>

namespace Host::Gpu
{
const PixelCodec& GetPartCodec(const SoftwareTexture& texture, PixelPart part)
{
    const PixelFormat format = texture.GetPixelFormat();
    const bool isCombined =
        format == PixelFormat::Depth32Float_Stencil8 || format == PixelFormat::Depth24Unorm_Stencil8;
    if (part != PixelPart::Stencil || !isCombined)
        return texture.GetCodec();
    return PixelCodec::Get(format == PixelFormat::Depth32Float_Stencil8 ? PixelFormat::X32_Stencil8
                                                                        : PixelFormat::X24_Stencil8);
}

void ClearImage(const SoftwareTexture& texture, PixelPart part, uint32_t level, uint32_t slice, uint32_t plane,
                const Color& color)
{
    const PixelCodec& codec = GetPartCodec(texture, part);
    const Extent size = texture.GetLevelSize(level);
    const Image image = texture.GetImage(level, slice);
    const uint32_t pixels = size.width * texture.GetSampleCount();
    const bool keepsOthers = codec.HasStencil(); // the pixel's other part
    char* first = image.At(0, 0, 0, plane);
    for (uint32_t i = 0; i < pixels; ++i)
        if (i == 0 || keepsOthers)
            codec.Encode(color, first + i * codec.bytes);
        else
            memcpy(first + i * codec.bytes, first, codec.bytes);
    for (uint32_t y = 1; y < size.height; ++y)
        if (keepsOthers)
            for (uint32_t i = 0; i < pixels; ++i)
                codec.Encode(color, image.At(codec.bytes, i, y, plane));
        else
            memcpy(image.At(0, 0, y, plane), first, uint64_t(pixels) * codec.bytes);
}

void ResolveImage(const SoftwareTexture& source, const Image& from, const SoftwareTexture& destination, const Image& to,
                  PixelPart part, const Extent& size)
{
    const PixelCodec& codec = GetPartCodec(source, part);
    const uint32_t samples = source.GetSampleCount();
    const uint32_t used = codec.IsInteger() || codec.HasDepth() ? 1 : samples;
    for (uint32_t y = 0; y < size.height; ++y)
        for (uint32_t x = 0; x < size.width; ++x)
        {
            Color sum = {};
            for (uint32_t i = 0; i < used; ++i)
            {
                const Color color = codec.Decode(from.At(codec.bytes, x * samples + i, y, 0));
                for (int channel = 0; channel < 4; ++channel)
                    sum[channel] += color[channel] / used;
            }
            GetPartCodec(destination, part).Encode(sum, to.At(codec.bytes, x, y, 0));
        }
}

static Color GetMean(const PixelCodec& codec, const Image& image, const Extent& size, const Origin& first)
{
    Color sum = {};
    int count = 0;
    for (uint32_t z = first.z; z < std::min(first.z + 2, size.depth); ++z)
        for (uint32_t y = first.y; y < std::min(first.y + 2, size.height); ++y)
            for (uint32_t x = first.x; x < std::min(first.x + 2, size.width); ++x, ++count)
            {
                const Color color = codec.Decode(image.At(codec.bytes, x, y, z));
                for (int channel = 0; channel < 4; ++channel)
                    sum[channel] += color[channel];
            }
    for (double& channel : sum)
        channel /= count;
    return sum;
}

void GenerateMipmaps(const SoftwareTexture& texture)
{
    const PixelCodec& codec = texture.GetCodec();
    for (uint32_t slice = 0; slice < texture.GetSliceCount(); ++slice)
        for (uint32_t level = 1; level < texture.GetMipmapLevelCount(); ++level)
        {
            const Extent larger = texture.GetLevelSize(level - 1);
            const Extent size = texture.GetLevelSize(level);
            const Image from = texture.GetImage(level - 1, slice);
            const Image to = texture.GetImage(level, slice);
            for (uint32_t z = 0; z < size.depth; ++z)
                for (uint32_t y = 0; y < size.height; ++y)
                    for (uint32_t x = 0; x < size.width; ++x)
                        codec.Encode(GetMean(codec, from, larger, {x * 2, y * 2, z * 2}), to.At(codec.bytes, x, y, z));
        }
}
} // namespace Host::Gpu
