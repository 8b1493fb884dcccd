/*
 * Brings the pixels of one image into another, changing format and size where needed. BlitImage
 * leaves empty images alone, then copies rows of equal format, converts rows of different formats,
 * or scales when a scaling mode meets different sizes. Scaling goes row by row: ConvertedRows
 * delivers source rows in the format chosen for mixing, a scaling routine makes one row as wide as
 * the destination, and a second chain converts that row if the destination has another format.
 * Routines and chains are checked before the first row is written, so an unsupported pair is
 * logged and leaves the destination as it was.
 */
#include "Runtime/Graphics/Blitter/ImageBlitter.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/Graphics/Blitter/ConversionChain.h"
#include "Runtime/Graphics/Blitter/ScalingRoutines.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cstring>

namespace
{
void LogUnsupported(const ImageReference& source, const ImageReference& destination)
{
    LogError("Image blit conversion between formats %d -> %d is not supported", source.GetFormat(),
             destination.GetFormat());
}

// --- Without scaling ---

void CopyImage(const ImageReference& source, const ImageReference& destination, int width, int height)
{
    // Only the common width is copied. Each row is looked up anew, as rows of images of different
    // widths lie at different distances.
    const size_t size = ComputeTextureRowBytes(width, source.GetFormat());
    for (int y = 0; y < height; ++y)
        memcpy(destination.GetRowPtr(y), source.GetRowPtr(y), size);
}

void ConvertImage(const ImageReference& source, const ImageReference& destination, int width, int height)
{
    const ConversionChain chain(source.GetFormat(), destination.GetFormat());
    if (!chain.IsComplete())
    {
        LogUnsupported(source, destination);
        return;
    }
    for (int y = 0; y < height; ++y)
        chain.Run(
            {.destination = destination.GetRowPtr(y), .source = source.GetRowPtr(y), .pixelCount = size_t(width)});
}

// --- Scaling ---

/// Where the pixels of the destination lie in the source. 16 bits stand behind the point.
struct SamplePositions
{
    uint64_t start, step;

    // Both sizes must be at least 1, which IsEmpty has made sure of.
    SamplePositions(uint64_t sourceSize, uint64_t size, ImageBlitMode mode) : start(0), step((sourceSize << 16) / size)
    {
        // Of 4 pixels made 2, step is 0x20000: nearest starts at 0x10000 and takes pixels 1 and 3,
        // bilinear starts at 0x8000 and mixes 0 with 1 and 2 with 3 in equal parts. When
        // shrinking, step is at least 0x10000, so the subtraction can't go below zero. Of 2 pixels
        // made 4, bilinear steps by 21845 and ends at 65535, just short of pixel 1: divisions
        // round down, so no position passes the last pixel.
        constexpr uint64_t kHalf = 0x8000;
        if (mode == kBlitScaleNearest)
            start = step / 2;
        else if (size < sourceSize)
            start = step / 2 - kHalf; // the middle of each pixel
        else
            step = ((sourceSize - 1) << 16) / std::max<uint64_t>(size - 1, 1); // from the first pixel to the last
    }
};

/// The rows of an image in the format in which it is scaled. The last even and the last odd one are kept: of two
/// neighbours, each is converted once.
class ConvertedRows
{
public:
    // Keeps a reference to the image, which must outlive this object.
    ConvertedRows(const ImageReference& image, GraphicsFormat format)
        : m_Image(image)
        , m_IsConverting(image.GetFormat() != format)
        , m_Chain(image.GetFormat(), format)
        , m_Buffer(kMemTempAlloc)
        , m_RowSize(ComputeTextureRowBytes(image.GetWidth(), format))
    {
        if (m_IsConverting)
            m_Buffer.resize_uninitialized(m_RowSize * 2);
    }

    // Must be true before Get is called, since an incomplete chain must not run. With equal
    // formats the chain is not used at all.
    bool IsPossible() const { return !m_IsConverting || m_Chain.IsComplete(); }

    // The pointer holds until another row of the same parity is asked for, so rows y and y + 1 can
    // be used together. Going on from rows 0 and 1 to 1 and 2 converts only row 2, which takes the
    // place of row 0.
    const uint8_t* Get(int y)
    {
        if (!m_IsConverting)
            return m_Image.GetRowPtr(y);
        uint8_t* row = m_Buffer.data() + m_RowSize * (y & 1);
        if (m_Kept[y & 1] != y)
            m_Chain.Run({.destination = row, .source = m_Image.GetRowPtr(y), .pixelCount = size_t(m_Image.GetWidth())});
        m_Kept[y & 1] = y;
        return row;
    }

private:
    const ImageReference& m_Image;
    const bool m_IsConverting;
    const ConversionChain m_Chain;
    dynamic_array<uint8_t> m_Buffer;
    const size_t m_RowSize;
    // No row has the number -1, so the first request for each half of the buffer converts.
    int m_Kept[2] = {-1, -1};
};

/// The format in which pixels are mixed, or kFormatNone.
GraphicsFormat ChooseScalingFormat(GraphicsFormat from, GraphicsFormat to, ImageBlitMode mode, bool isShrinking)
{
    if (from == to)
        return from;
    // Mixing in the source's floats keeps values outside 0 to 1 until the conversion that follows.
    if (IsIEEE754Format(from))
        return from;
    if (IsIEEE754Format(to))
        return to;
    if (mode == kBlitScaleNearest) // fewer pixels are to be converted
        return isShrinking ? from : to;
    // The first entry that is either of the two wins, so the order matters. From RGB8 to ARGB8 it
    // is ARGB8: source rows are converted before mixing, and nothing is left to convert
    // afterwards.
    for (const GraphicsFormat format :
         {kFormatARGB8_UNorm, kFormatBGRA8_UNorm, kFormatRGBA8_UNorm, kFormatRGB8_UNorm, kFormatBGR8_UNorm,
          kFormatB5G6B5_UNorm, kFormatBGRA4_UNorm, kFormatRGBA4_UNorm, kFormatAlpha8_UNorm, kFormatRG8_UNorm,
          kFormatR16_UNorm, kFormatRG16_UNorm, kFormatRGB16_UNorm, kFormatRGBA16_UNorm})
        if (format == from || format == to)
            return format;
    return kFormatNone;
}

void ScaleImage(const ImageReference& source, const ImageReference& destination, ImageBlitMode mode)
{
    const GraphicsFormat from = source.GetFormat(), to = destination.GetFormat();
    const bool isFloat = IsIEEE754Format(from) || IsIEEE754Format(to);
    if (isFloat)
        mode = kBlitScaleBilinear;
    // Equal sizes don't get here: BlitImage sends them to ConvertImage.
    if (IsIEEE754Format(from) && IsIEEE754Format(to) && from != to)
    {
        LogError("Bilinear floating-point blitter is not supported for different pixel formats");
        return;
    }
    GraphicsFormat format = ChooseScalingFormat(from, to, mode, destination.GetWidth() < source.GetWidth());
    BlitRoutine scale = GetScalingRoutine(format, mode);
    // kFormatRGB10A2_UNorm, for one, has no bilinear routine. Such pixels pass through 8 bits per
    // channel, even when both images share the format.
    if (!scale && !isFloat)
    {
        format = kFormatARGB8_UNorm;
        scale = GetScalingRoutine(format, mode);
    }
    ConvertedRows rows(source, format);
    const bool isConvertedAfter = format != to;
    const ConversionChain convertAfter(format, to);
    if (!scale || !rows.IsPossible() || (isConvertedAfter && !convertAfter.IsComplete()))
    {
        LogUnsupported(source, destination);
        return;
    }

    const int width = destination.GetWidth(), lastRow = source.GetHeight() - 1;
    dynamic_array<uint8_t> scaledRow(kMemTempAlloc);
    if (isConvertedAfter)
        scaledRow.resize_uninitialized(ComputeTextureRowBytes(width, format));

    const SamplePositions columns(source.GetWidth(), width, mode);
    const SamplePositions rowPositions(source.GetHeight(), destination.GetHeight(), mode);
    uint64_t position = rowPositions.start;
    for (int y = 0; y < destination.GetHeight(); ++y, position += rowPositions.step)
    {
        // The upper bits name the source row, the lower 16 are the weight of the one after it. The
        // last row is mixed with itself, and nearest gets no second row, which might be converted
        // for nothing.
        const int row = int(position >> 16);
        uint8_t* out = destination.GetRowPtr(y);
        scale({.destination = isConvertedAfter ? scaledRow.data() : out,
               .source = rows.Get(row),
               .pixelCount = size_t(width),
               .nextSource = mode == kBlitScaleBilinear ? rows.Get(std::min(row + 1, lastRow)) : nullptr,
               .sourceWidth = size_t(source.GetWidth()),
               .position = columns.start,
               .step = columns.step,
               .rowFraction = uint32_t(position & 0xFFFF)});
        if (isConvertedAfter)
            convertAfter.Run({.destination = out, .source = scaledRow.data(), .pixelCount = size_t(width)});
    }
}

bool IsEmpty(const ImageReference& image)
{
    return image.GetWidth() < 1 || image.GetHeight() < 1 || !image.GetPixels();
}
} // namespace

void BlitImage(const ImageReference& source, const ImageReference& destination, ImageBlitMode mode)
{
    if (IsEmpty(source) || IsEmpty(destination))
        return;
    const int width = std::min(source.GetWidth(), destination.GetWidth());
    const int height = std::min(source.GetHeight(), destination.GetHeight());
    // Scaling modes with equal sizes take the cheaper paths below, while kBlitCopy with different
    // sizes crops to the common part.
    if (mode != kBlitCopy &&
        (source.GetWidth() != destination.GetWidth() || source.GetHeight() != destination.GetHeight()))
        ScaleImage(source, destination, mode);
    else if (source.GetFormat() == destination.GetFormat())
        CopyImage(source, destination, width, height);
    else
        ConvertImage(source, destination, width, height);
}

bool CanConvertImage(GraphicsFormat from, GraphicsFormat to)
{
    // Equal formats need no chain, because CopyImage takes them.
    return from == to || ConversionChain(from, to).IsComplete();
}
