/*
 * Clips, copies and converts images in memory, and makes mip levels and padded or converted copies
 * for textures. An owned image settles its size, linear format and row bytes first and then
 * allocates from them; a fresh one whose size or format is not valid has no pixels. Copying,
 * converting and shrinking go through the member BlitImage, which checks pixels and formats before
 * the free function of that name does the work.
 */
#include "Runtime/Graphics/Image.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/Graphics/Blitter/ImageBlitter.h"
#include "Runtime/Graphics/Blitter/PixelLayouts.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/HalfFloat.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <cstring>

namespace
{
constexpr uint64_t kPixelAlignment = 16;

/// 32-bit integers are only copied.
bool CanBlit(GraphicsFormat from, GraphicsFormat to)
{
    // Integers go nowhere but into their own format, so even R32_UInt to R32_SInt is refused.
    // Other pairs need a pixel layout on both sides.
    const auto isInteger = [](GraphicsFormat format) { return format == kFormatR32_UInt || format == kFormatR32_SInt; };
    return isInteger(from) || isInteger(to) ? from == to : IsBlittableFormat(from) && IsBlittableFormat(to);
}

ImageReference TurnUpsideDown(const ImageReference& image)
{
    // No pixel moves: the view begins at the last row and steps backwards. With 4 rows of 16 bytes
    // it starts at byte 48, and its row 1 lies at byte 32.
    return ImageReference(image.GetWidth(), image.GetHeight(), -image.GetRowBytes(), image.GetFormat(),
                          image.GetRowPtr(image.GetHeight() - 1));
}
} // namespace

bool IsValidImageFormat(int width, int height, GraphicsFormat format)
{
    return width > 0 && height > 0 && !IsSRGBFormat(format) && CapsFormatHasSetPixels(format);
}

bool IsBlittableFormat(GraphicsFormat format)
{
    return FindPixelLayout(GetLinearFormat(format)) != nullptr;
}

// --- Views ---

bool ImageReference::IsValidImage() const
{
    return m_Pixels && IsValidImageFormat(m_Width, m_Height, m_Format);
}

ImageReference ImageReference::ClipImage(int x, int y, int width, int height) const
{
    if (!m_Pixels)
        return ImageReference(0, 0, 0, m_Format, nullptr);
    // Whatever scripts ask for, it must not overflow.
    const auto clip = [](int64_t begin, int64_t size, int end, int& outBegin)
    {
        // A start beyond the end lands on the end and leaves nothing: begin 10, size 4 and end 8
        // give outBegin 8 and min(8, 12) - 8 = 0. A negative size comes out as 0 too.
        outBegin = int(std::clamp<int64_t>(begin, 0, end));
        return int(std::max<int64_t>(std::min<int64_t>(end, outBegin + size) - outBegin, 0));
    };
    int left, bottom;
    const int clippedWidth = clip(x, width, m_Width, left);
    const int clippedHeight = clip(y, height, m_Height, bottom);
    // The row bytes stay those of the whole image, so that stepping to the next row skips the
    // pixels beside the rectangle.
    return ImageReference(clippedWidth, clippedHeight, m_RowBytes, m_Format,
                          GetRowPtr(bottom) + ComputeTextureRowBytes(left, m_Format));
}

void ImageReference::BlitImage(int x, int y, const ImageReference& source, ImageBlitMode mode, bool flip) const
{
    constexpr int kFarthest = 1 << 24; // from which on offsets stay clear of overflow
    x = std::clamp(x, -kFarthest, kFarthest);
    y = std::clamp(y, -kFarthest, kFarthest);
    if (!m_Pixels || !source.m_Pixels || !CanBlit(source.m_Format, m_Format))
        return;
    // Turned before it is clipped, so that an offset cuts rows off the picture as it will appear,
    // not as it is stored.
    const ImageReference turned = flip ? TurnUpsideDown(source) : source;
    if (x == 0 && y == 0)
    {
        // As an unsigned number a negative mode becomes huge, so one comparison turns away unknown
        // modes on both sides.
        if (uint32_t(mode) <= kBlitScaleBilinear)
            ::BlitImage(turned, *this, mode);
        return;
    }
    // With an offset the mode no longer matters. A positive one shortens the source: x = 6 with a
    // source 4 wide and an image 8 wide leaves 2 columns. A negative one moves its start: x = -2
    // reads from column 2 on.
    const ImageReference target = ClipImage(x, y, source.m_Width, source.m_Height);
    ::BlitImage(turned.ClipImage(std::max(-x, 0), std::max(-y, 0), target.m_Width, target.m_Height), target, kBlitCopy);
}

// --- Owned images ---

Image::Image(int width, int height, GraphicsFormat format, MemLabelId label) : m_Label(label)
{
    m_Width = width;
    m_Height = height;
    m_Format = GetLinearFormat(format);
    m_RowBytes = std::max(ComputeTextureRowBytes(width, m_Format), 0);
    Allocate(format);
}

Image::~Image()
{
    FreeWithLabel(m_Pixels, m_Label);
}

void Image::Allocate(GraphicsFormat formatAsGiven)
{
    // The format is judged as the caller gave it, because m_Format has already lost the sRGB
    // curve: an sRGB format gets no pixels. The size is multiplied in 64 bits, as 16384 rows of
    // 262144 bytes already make 2^32.
    m_Pixels = IsValidImageFormat(m_Width, m_Height, formatAsGiven)
                   ? static_cast<uint8_t*>(AllocateWithLabel(uint64_t(m_RowBytes) * m_Height, kPixelAlignment, m_Label))
                   : nullptr;
}

void Image::Reformat(int width, int height, GraphicsFormat format, bool allowShrink)
{
    const int rowBytes = ComputeTextureRowBytes(width, format);
    const int64_t size = int64_t(rowBytes) * height, oldSize = int64_t(m_RowBytes) * m_Height;
    // Going from 64x64 to 32x32 in RGBA8 needs 4096 of 16384 bytes, so the memory stays unless
    // allowShrink is set. The old size follows from the current layout, so going back to 64x64
    // afterwards allocates anew.
    const bool replace =
        format == kFormatNone || m_Format == kFormatNone || size > oldSize || (size < oldSize && allowShrink);
    m_Width = width;
    m_Height = height;
    m_Format = GetLinearFormat(format);
    m_RowBytes = rowBytes;
    if (!replace)
        return;
    FreeWithLabel(m_Pixels, m_Label);
    Allocate(format);
}

void Image::ReformatImage(int width, int height, GraphicsFormat format, ImageBlitMode mode)
{
    if (width == m_Width && height == m_Height && format == m_Format)
        return;
    // Allocate turns sRGB formats away, so the linear one has to be passed for the result to have
    // pixels.
    Image converted(width, height, GetLinearFormat(format), m_Label);
    // Image::SetImage hides the method of the base class and would take the mode for allowShrink,
    // giving the new image the old format again. Hence the qualified call.
    converted.ImageReference::SetImage(*this, mode);
    // This trades pixels and layout, while the const label stays. The old pixels are freed with
    // `converted`, which has the same label.
    std::swap(static_cast<ImageReference&>(*this), static_cast<ImageReference&>(converted));
}

void Image::SetImage(const ImageReference& source, bool allowShrink)
{
    // Reformat may free the very pixels that are to be copied.
    if (&source == this)
        return;
    Reformat(source.GetWidth(), source.GetHeight(), source.GetFormat(), allowShrink);
    ImageReference::SetImage(source);
}

// --- Mip levels ---

namespace
{
template <class T, class Average>
void AverageSlices(void* slice, const void* other, size_t size, Average average)
{
    T* values = static_cast<T*>(slice);
    const T* others = static_cast<const T*>(other);
    for (size_t i = 0; i < size / sizeof(T); ++i)
        values[i] = average(values[i], others[i]);
}

void AverageSlices(void* slice, const void* other, size_t size, GraphicsFormat format)
{
    // Floats and halves are averaged as numbers, since the mean of their bit patterns would be
    // another value.
    if (IsFloatFormat(format))
        AverageSlices<float>(slice, other, size, [](float a, float b) { return (a + b) * 0.5F; });
    else if (IsHalfFormat(format))
        AverageSlices<uint16_t>(slice, other, size,
                                [](uint16_t a, uint16_t b)
                                { return FloatToHalf((HalfToFloat(a) + HalfToFloat(b)) * 0.5F); });
    else // byte by byte, however wide the channels are
        AverageSlices<uint8_t>(slice, other, size, [](uint8_t a, uint8_t b) { return uint8_t((a + b) >> 1); });
}
} // namespace

void CreateMipMap(void* pixels, int width, int height, int depth, int mipCount, GraphicsFormat format)
{
    if (width == 0 || height == 0)
    {
        LogWarning("Invalid width (%d) or height (%d) used for creating mipmaps.", width, height);
        return;
    }
    const auto getSlice = [format](uint8_t* level, int w, int h, int z)
    {
        return ImageReference(w, h, ComputeTextureRowBytes(w, format), format,
                              level + z * ComputeTextureSize(w, h, format));
    };
    uint8_t* level = static_cast<uint8_t*>(pixels);
    void* scratch = nullptr;
    for (int mip = 1; mip < mipCount; ++mip)
    {
        const int smallWidth = std::max(width / 2, 1), smallHeight = std::max(height / 2, 1);
        const int smallDepth = std::max(depth / 2, 1);
        const size_t sliceSize = ComputeTextureSize(smallWidth, smallHeight, format);
        // Must be found before width, height and depth shrink, as it skips the whole current
        // level.
        uint8_t* smallLevel = level + ComputeTextureSize3D(width, height, depth, format);
        // Allocated once, for the first small level; the slices of later levels are no larger and
        // fit in too.
        if (depth > 1 && !scratch)
            scratch = AllocateWithLabel(sliceSize, kPixelAlignment, kMemTempAlloc);
        for (int z = 0; z < smallDepth; ++z)
        {
            ImageReference slice = getSlice(smallLevel, smallWidth, smallHeight, z);
            // In a volume, small slice z comes from slices 2z and 2z + 1. A depth of 5 gives 2
            // small slices made from slices 0 to 3, and slice 4 goes unused.
            slice.SetImage(getSlice(level, width, height, depth > 1 ? 2 * z : z), kBlitScaleBilinear);
            if (depth > 1)
            {
                ImageReference second = getSlice(static_cast<uint8_t*>(scratch), smallWidth, smallHeight, 0);
                second.SetImage(getSlice(level, width, height, 2 * z + 1), kBlitScaleBilinear);
                AverageSlices(slice.GetPixels(), scratch, sliceSize, format);
            }
        }
        level = smallLevel;
        width = smallWidth;
        height = smallHeight;
        depth = smallDepth;
    }
    FreeWithLabel(scratch, kMemTempAlloc);
}

// --- Helpers of textures ---

void ConvertImageToRGBA32(const void* source, GraphicsFormat format, void* destination, int width, int height,
                          int destinationRowBytes)
{
    ImageReference out(width, height, destinationRowBytes, kFormatRGBA8_UNorm, destination);
    if (format != kFormatR16_UNorm)
    {
        out.SetImage({width, height, ComputeTextureRowBytes(width, format), format, const_cast<void*>(source)});
        return;
    }
    // Values lie low byte first, so 0xAB12 becomes 0xAB. The pointer runs on across rows, so the
    // source must have no gaps between them, while the destination has its own row bytes.
    const auto* grey = static_cast<const uint8_t*>(source) + 1; // the upper bytes
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x, grey += 2)
            reinterpret_cast<ColorRGBA32*>(out.GetRowPtr(y))[x] = ColorRGBA32(*grey, *grey, *grey);
}

void PadImageEdges(const ImageReference& image, int contentWidth, int contentHeight)
{
    if (contentWidth < 1 || contentHeight < 1)
        return;
    const int pixelSize = ComputeTextureRowBytes(1, image.GetFormat());
    for (int y = 0; y < image.GetHeight(); ++y)
    {
        uint8_t* row = image.GetRowPtr(y);
        // The last row of the contents has already been widened when later rows copy it, because
        // rows are visited in order. With contents of 5x3 in 8x8, columns 5 to 7 repeat column 4,
        // then rows 3 to 7 repeat row 2.
        if (y >= contentHeight)
        {
            memcpy(row, image.GetRowPtr(contentHeight - 1), size_t(image.GetWidth()) * pixelSize);
            continue;
        }
        for (int x = contentWidth; x < image.GetWidth(); ++x)
            memcpy(row + x * pixelSize, row + (contentWidth - 1) * pixelSize, pixelSize);
    }
}

void CopyImageBlocksPadded(GraphicsFormat format, const void* source, int sourceWidth, int sourceHeight,
                           void* destination, int destinationWidth, int destinationHeight, bool zeroFill)
{
    const int blockWidth = GetBlockWidth(format);
    // A block that is partly covered counts whole: 5 pixels take 2 blocks of 4. Heights are
    // divided by the block width as well, which takes blocks to be square.
    const auto countBlocks = [blockWidth](int size) { return DivideUp(size, blockWidth); };
    const size_t sourceRow = size_t(GetBlockSize(format)) * countBlocks(sourceWidth);
    const size_t destinationRow = size_t(GetBlockSize(format)) * countBlocks(destinationWidth);
    const int rowCount = countBlocks(sourceHeight);
    auto* in = static_cast<const uint8_t*>(source);
    auto* out = static_cast<uint8_t*>(destination);
    for (int row = 0; row < rowCount; ++row, in += sourceRow, out += destinationRow)
    {
        memcpy(out, in, sourceRow);
        // For BC1, 5x5 in 16x16 copies 16 of the 32 bytes in a row and clears the other 16. With a
        // destination narrower than the source this difference would wrap around.
        if (zeroFill)
            memset(out + sourceRow, 0, destinationRow - sourceRow);
    }
    // By now `out` stands behind the last copied row; in the same example 2 rows of 32 bytes are
    // left.
    if (zeroFill)
        memset(out, 0, destinationRow * (countBlocks(destinationHeight) - rowCount));
}

void ConvertDXT1ToDXT5Blocks(const void* source, int width, int height, void* destination, int destinationWidth)
{
    constexpr int kBlock = 4, kColorSize = 8;
    struct DXT5Block
    {
        uint8_t alpha[kColorSize];
        uint8_t color[kColorSize];
    };
    auto* in = static_cast<const uint8_t*>(source);
    auto* out = static_cast<DXT5Block*>(destination);
    for (int y = 0; y < height; y += kBlock, out += DivideUp(destinationWidth, kBlock))
        for (int x = 0; x < width; x += kBlock, in += kColorSize)
        {
            DXT5Block& block = out[x / kBlock];
            // Both ends become 255 and each 3-bit index becomes 7. Ends that are equal select the
            // form in which index 7 means 255, so the block is opaque.
            memset(block.alpha, 0xFF, kColorSize);
            memcpy(block.color, in, kColorSize);
        }
}
