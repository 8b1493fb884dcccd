/*
 * Converts a texture slice by slice, with ImageReference describing the destination's memory.
 * Uncompressed pixels go straight to SetImage; compressed ones are first unpacked by Unpack into a
 * temporary image. A slice that cannot be unpacked ends the work, and those before it stay
 * written.
 */
#include "Runtime/Graphics/ConvertTextureData.h"

#include "Runtime/Graphics/Image.h"
#include "Runtime/Graphics/Image/BlockDecompression.h"

static bool Unpack(GraphicsFormat format, const void* source, const ImageReference& destination)
{
    // Blocks are decoded whole, so the temporary image is rounded up to them: 5 by 5 pixels in
    // blocks of 4 by 4 need 8 by 8.
    const int width = AlignToBlockWidth(destination.GetWidth(), format);
    const int height = AlignToBlockHeight(destination.GetHeight(), format);
    // Bright colours come in the destination's own format.
    const Image whole(width, height, IsHDRFormat(format) ? destination.GetFormat() : kFormatRGBA8_UNorm, kMemTempAlloc);
    const bool isUnpacked =
        whole.GetPixels() && DecompressBlockCompressedImage(format, whole.GetFormat(), destination.GetWidth(),
                                                            destination.GetHeight(), source, width, whole.GetPixels());
    if (isUnpacked)
        destination.SetImage(whole);
    return isUnpacked;
}

bool ConvertTextureData(GraphicsFormat sourceFormat, const void* source, GraphicsFormat destinationFormat,
                        void* destination, int destinationRowBytes, int width, int height, int sliceCount)
{
    const size_t sourceSize = ComputeTextureSize(width, height, sourceFormat);
    auto* in = static_cast<const uint8_t*>(source);
    auto* out = static_cast<uint8_t*>(destination);
    for (int slice = 0; slice < sliceCount; ++slice)
    {
        const ImageReference pixels(width, height, destinationRowBytes, destinationFormat, out);
        if (!IsCompressedFormat(sourceFormat))
            pixels.SetImage(
                {width, height, ComputeTextureRowBytes(width, sourceFormat), sourceFormat, const_cast<uint8_t*>(in)});
        else if (!Unpack(sourceFormat, in, pixels))
            return false;
        in += sourceSize;
        // The cast keeps the product from overflowing an int: 16384 rows of 262144 bytes make 4
        // GiB.
        out += size_t(height) * destinationRowBytes;
    }
    return true;
}
