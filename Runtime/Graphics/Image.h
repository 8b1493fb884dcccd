#pragma once

#include "Runtime/GfxDevice/TextureFormat.h"
#include "Runtime/Math/ColorRGBA32.h"

/// How an image is fitted into a place of another size.
enum ImageBlitMode : int32_t
{
    kBlitCopy = 0, ///< what both have in common is copied, from the first row and column on
    kBlitScaleNearest = 1,
    kBlitScaleBilinear = 2
};

enum ImageClearMode : uint32_t
{
    kClearColorChannels = 1,
    kClearAlphaChannel = 2,
    kClearAllChannels = kClearColorChannels | kClearAlphaChannel
};

/// Pixels in memory that somebody else owns. The first row is the lowest. Colours are taken as they are stored: a view
/// knows nothing of the sRGB curve. An image without pixels does nothing.
///
///     ImageReference view(width, height, rowBytes, kFormatRGBA8_UNorm, pixels);
///     view.SetImage(picture, kBlitScaleBilinear);
class ImageReference
{
public:
    ImageReference() = default;
    /// The bytes of a row may be negative: then the rows lie upwards from `pixels`.
    ImageReference(int width, int height, int rowBytes, GraphicsFormat format, void* pixels)
        : m_Format(GetLinearFormat(format))
        , m_Width(width)
        , m_Height(height)
        , m_RowBytes(rowBytes)
        , m_Pixels(static_cast<uint8_t*>(pixels))
    {
    }

    GraphicsFormat GetFormat() const { return m_Format; }
    TextureFormat GetTextureFormat() const { return GetTextureFormatFromDesc(m_Format); }
    int GetWidth() const { return m_Width; }
    int GetHeight() const { return m_Height; }
    int GetRowBytes() const { return m_RowBytes; }
    uint8_t* GetPixels() const { return m_Pixels; }
    uint8_t* GetRowPtr(int y) const { return m_Pixels + ptrdiff_t(y) * m_RowBytes; }
    bool IsValidImage() const;

    /// Copies the source, converting its format. Without an offset it may also be scaled. `flip` turns it upside down.
    /// Nothing happens between formats that images can't be converted between.
    void BlitImage(int x, int y, const ImageReference& source, ImageBlitMode mode, bool flip = false) const;
    void SetImage(const ImageReference& source, ImageBlitMode mode = kBlitCopy) const { BlitImage(0, 0, source, mode); }
    /// Leaves out the part that does not fit.
    void BlitImageAt(int x, int y, const ImageReference& source) const { BlitImage(x, y, source, kBlitCopy); }

    void FlipImageY() const;
    void ClearImage(const ColorRGBA32& color, uint32_t clearMode = kClearAllChannels) const;
    void ClearImage(const ColorRGBAf& color, uint32_t clearMode = kClearAllChannels) const;

    /// The part of the rectangle that lies inside.
    ImageReference ClipImage(int x, int y, int width, int height) const;

protected:
    GraphicsFormat m_Format = kFormatNone;
    int m_Width = 0;
    int m_Height = 0;
    int m_RowBytes = 0;
    uint8_t* m_Pixels = nullptr;
};

/// Owns its pixels. There are none when the size or the format is not one for images: see IsValidImageFormat.
class Image : public ImageReference
{
public:
    Image(int width, int height, GraphicsFormat format, MemLabelId label = kMemImage);
    Image(const Image&) = delete;
    ~Image();

    /// Loses the contents. The memory stays when it is large enough, unless it may shrink.
    void Reformat(int width, int height, GraphicsFormat format, bool allowShrink);
    /// Converts the contents.
    void ReformatImage(int width, int height, GraphicsFormat format, ImageBlitMode mode);
    /// Becomes a copy of the source.
    void SetImage(const ImageReference& source, bool allowShrink);

private:
    void Allocate(GraphicsFormat formatAsGiven);

    const MemLabelId m_Label;
};

/// Whether an Image can have pixels.
bool IsValidImageFormat(int width, int height, GraphicsFormat format);
/// Whether images of this format, or of its form without the sRGB curve, can be converted.
bool IsBlittableFormat(GraphicsFormat format);

/// Makes the smaller levels from the first. They lie behind it, where there must be room for them.
void CreateMipMap(void* pixels, int width, int height, int depth, int mipCount, GraphicsFormat format);

/// 16-bit grey becomes 8-bit grey.
void ConvertImageToRGBA32(const void* source, GraphicsFormat format, void* destination, int width, int height,
                          int destinationRowBytes);
/// Repeats the last column and row of the contents up to the edges.
void PadImageEdges(const ImageReference& image, int contentWidth, int contentHeight);

// These work on whole blocks of compressed images, whose rows lie packed. The destination is at least as large.
void CopyImageBlocksPadded(GraphicsFormat format, const void* source, int sourceWidth, int sourceHeight,
                           void* destination, int destinationWidth, int destinationHeight, bool zeroFill);
/// Adds opaque alpha.
void ConvertDXT1ToDXT5Blocks(const void* source, int width, int height, void* destination, int destinationWidth);
