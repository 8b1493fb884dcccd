/*
 * Fills chosen channels of an image with one color, and turns images upside down in place. Both
 * ways of clearing build a single pixel of value bits and one of mask bits from the layout of the
 * format, which ClearPixels then repeats along the rows. The version for float colors writes
 * float, half and shared-exponent formats itself and passes the rest to the version for byte
 * colors.
 */
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/Graphics/Blitter/PixelLayouts.h"
#include "Runtime/Graphics/Image/PixelAccess.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

namespace
{
bool IsCleared(int channel, uint32_t clearMode)
{
    return clearMode & (channel < 3 ? kClearColorChannels : kClearAlphaChannel);
}

/// Gives every pixel the set bits of `value`, and takes from it those of `mask`.
void ClearPixels(const ImageReference& image, int pixelSize, const uint8_t* value, const uint8_t* mask)
{
    // Whole pixels of all sizes fit into 48 bytes.
    constexpr size_t kPatternSize = 48;
    uint8_t values[kPatternSize], kept[kPatternSize];
    for (size_t i = 0; i < kPatternSize; ++i)
    {
        // Masked beforehand, so that the OR below can't touch channels that are to be kept.
        values[i] = value[i % pixelSize] & mask[i % pixelSize];
        kept[i] = ~mask[i % pixelSize];
    }
    const size_t rowSize = size_t(image.GetWidth()) * pixelSize;
    for (int y = 0; y < image.GetHeight(); ++y)
    {
        uint8_t* row = image.GetRowPtr(y);
        size_t begin = 0;
        for (; begin + kPatternSize <= rowSize; begin += kPatternSize)
            for (size_t i = 0; i < kPatternSize; ++i)
                row[begin + i] = (row[begin + i] & kept[i]) | values[i];
        // The rest of the row can start the pattern afresh, because `begin` is a multiple of 48
        // and so lies on a pixel boundary. 20 pixels of 3 bytes take one round of 48 bytes and 12
        // bytes here.
        for (size_t i = 0; begin + i < rowSize; ++i)
            row[begin + i] = (row[begin + i] & kept[i]) | values[i];
    }
}
} // namespace

void ImageReference::ClearImage(const ColorRGBA32& color, uint32_t clearMode) const
{
    if (!m_Pixels)
        return;
    if (IsIEEE754Format(m_Format))
    {
        LogError("Clearing float images not supported in player");
        return;
    }
    const PixelLayout* layout = FindPixelLayout(m_Format);
    if (!layout)
        return;
    uint8_t value[kLargestPixelSize] = {}, mask[kLargestPixelSize] = {};
    const uint32_t bytes[] = {color.r, color.g, color.b, color.a};
    for (int channel = 0; channel < 4; ++channel)
        if (IsCleared(channel, clearMode))
        {
            // Wider channels end in zeros: white does not reach their 1.
            const int bits = layout->kinds[channel];
            // Keeps the upper bits of the byte: with 5 bits, 255 becomes 31 and 128 becomes 16.
            AddChannel(value, *layout, channel, bytes[channel] << bits >> 8);
            AddChannel(mask, *layout, channel, (1U << bits) - 1);
        }
    ClearPixels(*this, layout->size, value, mask);
}

void ImageReference::ClearImage(const ColorRGBAf& color, uint32_t clearMode) const
{
    const PixelLayout* layout = FindPixelLayout(m_Format);
    const bool isPacked = m_Format == kFormatRGB9E5_UFloat;
    if (!layout || (!IsFloatFormat(m_Format) && !IsHalfFormat(m_Format) && !isPacked))
    {
        ClearImage(ColorRGBA32(color), clearMode);
        return;
    }
    if (!m_Pixels)
        return;
    uint8_t value[kLargestPixelSize] = {}, mask[kLargestPixelSize] = {};
    // Writes all channels; the mask decides later which of them reach the image.
    WritePixel(value, color, m_Format);
    // The mask is computed in 64 bits, since shifting a 32-bit 1 by the 32 bits of a float channel
    // would be undefined.
    for (int channel = 0; channel < 4; ++channel)
        if (IsCleared(channel, clearMode))
            AddChannel(mask, *layout, channel, uint32_t((1ULL << GetChannelBits(layout->kinds[channel])) - 1));
    // The colors share an exponent, so they can't be replaced without it.
    if (isPacked && clearMode & kClearColorChannels)
        std::fill_n(mask, layout->size, 0xFF); // also what the colors share
    ClearPixels(*this, layout->size, value, mask);
}

void ImageReference::FlipImageY() const
{
    if (!m_Pixels)
        return;
    const int rowSize = ComputeTextureRowBytes(m_Width, m_Format);
    // Rows are swapped from the outside in. With 5 rows, 0 trades with 4 and 1 with 3, while row 2
    // stays. Bytes beyond the pixels of a row are not moved.
    for (int low = 0, high = m_Height - 1; low < high; ++low, --high)
        std::swap_ranges(GetRowPtr(low), GetRowPtr(low) + rowSize, GetRowPtr(high));
}
