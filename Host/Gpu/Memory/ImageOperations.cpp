/*
 * Clears, resolves and shrinks the images of software textures, pixel by pixel on the processor.
 * Pixels pass through a PixelCodec, which turns bytes into a Color and back, so the loops needn't
 * know the formats. Where depth and stencil share a pixel, clearing and resolving work on one
 * part, through the codec that GetPartCodec picks.
 */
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
    // A texture with nothing but stencil uses its own codec, as does the depth of a combined one.
    if (part != PixelPart::Stencil || !isCombined)
        return texture.GetCodec();
    return PixelCodec::Get(format == PixelFormat::Depth32Float_Stencil8 ? PixelFormat::X32_Stencil8
                                                                        : PixelFormat::X24_Stencil8);
}

/// The bytes of a pixel that belong to a part. The others are somebody else's.
struct PartBytes
{
    uint32_t offset;
    uint32_t size;
};
// In combined formats, stencil is the last byte of a pixel and depth has the bytes before it. For
// other formats the part is the whole pixel.
static PartBytes GetPartBytes(const PixelCodec& codec)
{
    using enum PixelFormat;
    if (codec.format == Depth32Float_Stencil8 || codec.format == Depth24Unorm_Stencil8)
        return {0, codec.bytes - 1u};
    if (codec.format == X32_Stencil8 || codec.format == X24_Stencil8)
        return {codec.bytes - 1u, 1};
    return {0, codec.bytes};
}

void ClearImage(const SoftwareTexture& texture, PixelPart part, uint32_t level, uint32_t slice, uint32_t plane,
                const Color& color)
{
    const PixelCodec& codec = GetPartCodec(texture, part);
    const PartBytes bytes = GetPartBytes(codec);
    std::array<char, 16> pixel = {};
    // The colour is encoded once, and its bytes are then copied to all pixels.
    codec.Encode(color, pixel.data());
    const Extent size = texture.GetLevelSize(level);
    const Image image = texture.GetImage(level, slice);
    // The samples of a pixel lie side by side in its row, so a row of 100 pixels with 4 samples is
    // cleared as 400.
    const uint32_t rowPixels = size.width * texture.GetSampleCount();
    const char* first = image.At(0, 0, 0, plane);
    for (uint32_t y = 0; y < size.height; ++y)
    {
        char* row = image.At(0, 0, y, plane);
        // Later rows can be copied from the finished first one, but only if the part fills the
        // pixel. Otherwise the copy would also overwrite the other part, so just the part's bytes
        // are written.
        if (y && bytes.size == codec.bytes)
            memcpy(row, first, size_t(rowPixels) * codec.bytes);
        else
            for (uint32_t i = 0; i < rowPixels; ++i)
                memcpy(row + size_t(i) * codec.bytes + bytes.offset, pixel.data() + bytes.offset, bytes.size);
    }
}

void ResolveImage(const SoftwareTexture& source, const Image& from, const SoftwareTexture& destination, const Image& to,
                  PixelPart part, const Extent& size)
{
    const PixelCodec& codec = GetPartCodec(source, part);
    const uint32_t samples = source.GetSampleCount();
    // Integers and depth take their first sample, because a mean could be a value that no sample
    // had.
    const uint32_t used = codec.IsInteger() || codec.HasDepth() ? 1 : samples;
    for (uint32_t y = 0; y < size.height; ++y)
        for (uint32_t x = 0; x < size.width; ++x)
        {
            Color sum = {};
            for (uint32_t i = 0; i < used; ++i)
            {
                // With 4 samples, pixel 2 is read from places 8 to 11 of the row.
                const Color color = codec.Decode(from.At(codec.bytes, x * samples + i, y, 0));
                for (int channel = 0; channel < 4; ++channel)
                    sum[channel] += color[channel] / used;
            }
            // The place is reckoned with the source's pixel size, so both textures must have
            // pixels of the same size.
            GetPartCodec(destination, part).Encode(sum, to.At(codec.bytes, x, y, 0));
        }
}

// Averages up to 2 x 2 x 2 pixels from first on, fewer where the image ends: one that is 4 wide
// and 1 high gives 2. The first pixel must lie within the image, or the count would stay 0.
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
    // Slices are shrunk apart from one another, while the depth of a 3D texture is averaged too.
    // Levels must go upwards, since each is made from the one written just before.
    for (uint32_t slice = 0; slice < texture.GetSliceCount(); ++slice)
        for (uint32_t level = 1; level < texture.GetMipmapLevelCount(); ++level)
        {
            const Extent larger = texture.GetLevelSize(level - 1);
            const Extent size = texture.GetLevelSize(level);
            const Image from = texture.GetImage(level - 1, slice);
            const Image to = texture.GetImage(level, slice);
            // Pixel x of the smaller level covers 2x and 2x + 1 of the larger. If 5 pixels shrink
            // to 2, the last one is left out.
            for (uint32_t z = 0; z < size.depth; ++z)
                for (uint32_t y = 0; y < size.height; ++y)
                    for (uint32_t x = 0; x < size.width; ++x)
                        codec.Encode(GetMean(codec, from, larger, {x * 2, y * 2, z * 2}), to.At(codec.bytes, x, y, z));
        }
}
} // namespace Host::Gpu
