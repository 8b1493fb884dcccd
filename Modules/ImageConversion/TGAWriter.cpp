/*
 * Appends an uncompressed TGA file to an array: a header of 18 bytes, then the rows without their
 * padding. The pixels are copied as they are, so the caller must already have put them into TGA's
 * order of blue, green, red and alpha.
 */
#include "Modules/ImageConversion/ImageWriters.h"
#include "Runtime/GfxDevice/MipChain.h"

bool WriteTGA(const ImageReference& image, dynamic_array<uint8_t>& out)
{
    constexpr uint8_t kColors = 2, kGrey = 3;
    const int pixelSize = ComputeTextureRowBytes(1, image.GetFormat());
    uint8_t header[18] = {}; // the lowest row comes first
    header[2] = pixelSize == 1 ? kGrey : kColors;
    // Larger images tell a smaller size.
    header[12] = uint8_t(image.GetWidth());
    // Sizes have the lower byte first: a width of 300, 0x012C, becomes 44, 1.
    header[13] = uint8_t(image.GetWidth() >> 8);
    header[14] = uint8_t(image.GetHeight());
    header[15] = uint8_t(image.GetHeight() >> 8);
    header[16] = uint8_t(pixelSize * 8);
    const size_t rowSize = size_t(image.GetWidth()) * pixelSize;
    out.reserve(out.size() + sizeof(header) + rowSize * image.GetHeight());
    out.insert(out.end(), header, header + sizeof(header));
    for (int y = 0; y < image.GetHeight(); ++y)
        out.insert(out.end(), image.GetRowPtr(y), image.GetRowPtr(y) + rowSize);
    return true;
}
