#include "Runtime/Graphics/Image/PixelAccess.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/Graphics/Blitter/ImageBlitter.h"
#include "Runtime/Graphics/Blitter/PixelLayouts.h"
#include "Runtime/Graphics/Image/BlockDecompression.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/HalfFloat.h"
#include "Runtime/Math/SharedExponent.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// --- One pixel in memory ---

namespace
{
float DecodeChannel(uint32_t value, int kind)
{
    if (kind == kChannelFloat)
        return __builtin_bit_cast(float, value);
    if (kind == kChannelHalf)
        return HalfToFloat(uint16_t(value));
    const float one = float((1 << kind) - 1);
    return kind < 8 ? float(value) * (1 / one) : float(value) / one;
}

uint32_t EncodeChannel(float value, int kind)
{
    if (kind == kChannelFloat)
        return __builtin_bit_cast(uint32_t, value);
    if (kind == kChannelHalf)
        return FloatToHalf(value);
    return value > 0 ? uint32_t(std::min(value, 1.0F) * float((1 << kind) - 1) + 0.5F) : 0;
}

/// Returns null for formats whose pixels are only converted by the image.
const PixelLayout* FindAccessibleLayout(GraphicsFormat format)
{
    const PixelLayout* layout = FindPixelLayout(format);
    const bool isAccessible =
        layout && format != kFormatRG11B10_UFloat && format != kFormatRGB10A2_UNorm && format != kFormatBGR10XR_UNorm;
    return isAccessible ? layout : nullptr;
}

void LogUnsupported(GraphicsFormat format, const char* operation)
{
    LogError("Unsupported GraphicsFormat(%d) for %s operations.", format, operation);
}
} // namespace

ColorRGBAf ReadPixel(const uint8_t* pixel, GraphicsFormat format)
{
    ColorRGBAf color = ColorRGBAf::kWhite;
    const PixelLayout* layout = FindAccessibleLayout(format);
    if (!layout)
        LogUnsupported(format, "GetPixel");
    else if (format == kFormatRGB9E5_UFloat)
    {
        uint32_t packed;
        memcpy(&packed, pixel, sizeof(packed));
        DecodeRGB9E5(packed, color.r, color.g, color.b);
    }
    else
        for (int channel = 0; channel < 4; ++channel)
            if (const int kind = layout->kinds[channel])
                (&color.r)[channel] = DecodeChannel(GetChannel(pixel, *layout, channel), kind);
    return color;
}

void WritePixel(uint8_t* pixel, const ColorRGBAf& color, GraphicsFormat format)
{
    format = GetLinearFormat(format);
    const PixelLayout* layout = FindAccessibleLayout(format);
    if (!layout)
    {
        LogUnsupported(format, "SetPixel");
        return;
    }
    uint8_t bytes[kLargestPixelSize] = {};
    if (format == kFormatRGB9E5_UFloat)
    {
        const uint32_t packed = EncodeRGB9E5(color.r, color.g, color.b);
        memcpy(bytes, &packed, sizeof(packed));
    }
    else
        for (int channel = 0; channel < 4; ++channel)
            if (const int kind = layout->kinds[channel])
                AddChannel(bytes, *layout, channel, EncodeChannel((&color.r)[channel], kind));
    memcpy(pixel, bytes, layout->size);
}

// --- Images ---

namespace
{
int Wrap(int place, int size, TextureWrapMode mode)
{
    if (size < 1)
        return 0;
    return mode == kTexWrapRepeat ? (place % size + size) % size : std::clamp(place, 0, size - 1);
}

uint8_t* GetPixelPtr(const ImageReference& image, int x, int y)
{
    return image.GetRowPtr(y) + ComputeTextureRowBytes(x, image.GetFormat());
}

template <class Color>
ImageReference AsImage(const Color* colors, int width, int height)
{
    const GraphicsFormat format = sizeof(Color) == sizeof(ColorRGBA32) ? kFormatRGBA8_UNorm : kFormatRGBA32_SFloat;
    return ImageReference(width, height, width * int(sizeof(Color)), format, const_cast<Color*>(colors));
}

bool CanUnpack(GraphicsFormat format)
{
    return CanDecompressFormat(format) && !IsSignedFormat(format);
}

/// A rectangle of a compressed image.
class UnpackedRectangle
{
public:
    UnpackedRectangle(const ImageReference& image, int x, int y, int width, int height)
        : m_Blocks(AlignToBlockWidth(x + width, image.GetFormat()) - x / kBlock * kBlock,
                   AlignToBlockHeight(y + height, image.GetFormat()) - y / kBlock * kBlock,
                   IsHDRFormat(image.GetFormat()) ? kFormatRGBA32_SFloat : kFormatRGBA8_UNorm, kMemTempAlloc)
    {
        const GraphicsFormat format = image.GetFormat();
        const int rowSize = ComputeBlockRowBytes(image.GetWidth(), format);
        const uint8_t* source = image.GetPixels() + size_t(y / kBlock) * rowSize + x / kBlock * GetBlockSize(format);
        for (int row = 0; row < m_Blocks.GetHeight(); row += kBlock, source += rowSize)
            DecompressBlockCompressedImage(format, m_Blocks.GetFormat(), m_Blocks.GetWidth(), kBlock, source,
                                           m_Blocks.GetWidth(), m_Blocks.GetRowPtr(row));
        m_Pixels = m_Blocks.ClipImage(x % kBlock, y % kBlock, width, height);
    }

    template <class Color>
    void CopyTo(Color* out) const
    {
        for (int y = 0; y < m_Pixels.GetHeight(); ++y)
            for (int x = 0; x < m_Pixels.GetWidth(); ++x)
                if (m_Pixels.GetFormat() == kFormatRGBA8_UNorm)
                    *out++ = Color(reinterpret_cast<const ColorRGBA32*>(m_Pixels.GetRowPtr(y))[x]);
                else
                    *out++ = Color(reinterpret_cast<const ColorRGBAf*>(m_Pixels.GetRowPtr(y))[x]);
    }

private:
    static constexpr int kBlock = 4; // all formats that can be unpacked have such blocks

    const Image m_Blocks; // all that the rectangle touches
    ImageReference m_Pixels;
};

TextureAccessResult CheckRectangle(const ImageReference& image, int x, int y, int width, int height)
{
    if (width < 1 || height < 1)
        return kTextureAccessInvalidArgument;
    if (x < 0 || y < 0 || int64_t(x) + width > image.GetWidth() || int64_t(y) + height > image.GetHeight())
        return kTextureAccessOutOfBounds;
    return kTextureAccessOK;
}

template <class Color>
TextureAccessResult Read(const ImageReference& image, int x, int y, int width, int height, Color* out)
{
    const GraphicsFormat format = image.GetFormat();
    if (const TextureAccessResult result = CheckRectangle(image, x, y, width, height); result != kTextureAccessOK)
        return result;
    if (IsCompressedFormat(format))
    {
        if (!CanUnpack(format))
            return kTextureAccessUnsupportedFormat;
        UnpackedRectangle(image, x, y, width, height).CopyTo(out);
    }
    else if (format == kFormatAlpha8_UNorm) // which images convert to black
    {
        for (int row = y; row < y + height; ++row)
            for (int column = x; column < x + width; ++column)
                *out++ = Color(ColorRGBA32(255, 255, 255, image.GetRowPtr(row)[column]));
    }
    else if (CanConvertImage(format, AsImage(out, width, height).GetFormat()))
        AsImage(out, width, height).SetImage(image.ClipImage(x, y, width, height));
    else
        return kTextureAccessUnsupportedFormat;
    return kTextureAccessOK;
}

/// A place between two pixels. One that is too far away for exact numbers is brought nearer.
struct SamplePlace
{
    int first;
    float fraction;

    explicit SamplePlace(float place)
    {
        constexpr float kFarthest = 1 << 24;
        place = place == place ? std::clamp(place, -kFarthest, kFarthest) : 0;
        first = int(std::floor(place));
        fraction = place - float(first);
    }
};

ColorRGBAf Mix(const ColorRGBAf& from, const ColorRGBAf& to, float fraction)
{
    return from * (1 - fraction) + to * fraction;
}
} // namespace

ColorRGBAf GetImagePixel(const ImageReference& image, int x, int y, TextureWrapMode wrapX, TextureWrapMode wrapY)
{
    x = Wrap(x, image.GetWidth(), wrapX);
    y = Wrap(y, image.GetHeight(), wrapY);
    if (!IsCompressedFormat(image.GetFormat()))
        return ReadPixel(GetPixelPtr(image, x, y), image.GetFormat());
    ColorRGBAf color = ColorRGBAf::kWhite;
    if (Read(image, x, y, 1, 1, &color) != kTextureAccessOK)
        LogUnsupported(image.GetFormat(), "GetPixel");
    return color;
}

ColorRGBAf GetImagePixelBilinear(const ImageReference& image, float u, float v, TextureWrapMode wrapU,
                                 TextureWrapMode wrapV)
{
    const bool isCompressed = IsCompressedFormat(image.GetFormat());
    if (isCompressed && !CanUnpack(image.GetFormat()))
    {
        LogUnsupported(image.GetFormat(), "GetPixel");
        return ColorRGBAf::kWhite;
    }
    const SamplePlace x(float(image.GetWidth()) * u), y(float(image.GetHeight()) * v);
    ColorRGBAf colors[4];
    // Compressed pixels that lie together are unpacked at once.
    if (!isCompressed || Read(image, x.first, y.first, 2, 2, colors) != kTextureAccessOK)
        for (int i = 0; i < 4; ++i)
            colors[i] = GetImagePixel(image, x.first + (i & 1), y.first + (i >> 1), wrapU, wrapV);
    return Mix(Mix(colors[0], colors[1], x.fraction), Mix(colors[2], colors[3], x.fraction), y.fraction);
}

void SetImagePixel(const ImageReference& image, int x, int y, TextureWrapMode wrapX, TextureWrapMode wrapY,
                   const ColorRGBAf& color)
{
    WritePixel(GetPixelPtr(image, Wrap(x, image.GetWidth(), wrapX), Wrap(y, image.GetHeight(), wrapY)), color,
               image.GetFormat());
}

TextureAccessResult GetImagePixels(const ImageReference& image, int x, int y, int width, int height, ColorRGBAf* out)
{
    return Read(image, x, y, width, height, out);
}

TextureAccessResult GetImagePixels32(const ImageReference& image, int x, int y, int width, int height, ColorRGBA32* out)
{
    return Read(image, x, y, width, height, out);
}

TextureAccessResult SetImagePixels(const ImageReference& image, int x, int y, int width, int height,
                                   const ColorRGBAf* colors, size_t colorCount)
{
    if (!CanConvertImage(kFormatRGBA32_SFloat, image.GetFormat())) // some can only be read
        return kTextureAccessUnsupportedFormat;
    if (width > 0 && height > 0 && uint64_t(width) * height > colorCount)
        return kTextureAccessSourceTooSmall;
    const TextureAccessResult result = CheckRectangle(image, x, y, width, height);
    if (result == kTextureAccessOK)
        image.ClipImage(x, y, width, height).SetImage(AsImage(colors, width, height));
    return result;
}

// --- Volumes ---

static ImageReference GetSlice(const VolumeReference& volume, int z)
{
    const ImageReference& first = volume.firstSlice;
    const size_t size = ComputeTextureSize(first.GetWidth(), first.GetHeight(), first.GetFormat());
    return ImageReference(first.GetWidth(), first.GetHeight(), first.GetRowBytes(), first.GetFormat(),
                          first.GetPixels() + size * Wrap(z, volume.depth, volume.wrapW));
}

TextureAccessResult GetImagePixel3D(const VolumeReference& volume, int x, int y, int z, ColorRGBAf& out)
{
    const GraphicsFormat format = volume.firstSlice.GetFormat();
    if (IsCompressedFormat(format) && !CanUnpack(format))
        return kTextureAccessUnsupportedFormat;
    out = GetImagePixel(GetSlice(volume, z), x, y, volume.wrapU, volume.wrapV);
    return kTextureAccessOK;
}

ColorRGBAf GetImagePixelBilinear3D(const VolumeReference& volume, float u, float v, float w)
{
    const SamplePlace z(float(volume.depth) * w);
    const auto sample = [&](int slice)
    { return GetImagePixelBilinear(GetSlice(volume, slice), u, v, volume.wrapU, volume.wrapV); };
    return Mix(sample(z.first), sample(z.first + 1), z.fraction);
}

bool SetImagePixel3D(const VolumeReference& volume, int x, int y, int z, const ColorRGBAf& color)
{
    const GraphicsFormat format = volume.firstSlice.GetFormat();
    constexpr GraphicsFormat kWritable[] = {
        kFormatR8_UNorm,      kFormatRGB8_UNorm,    kFormatRGBA8_UNorm, kFormatR16_SFloat,    kFormatRG16_SFloat,
        kFormatRGBA16_SFloat, kFormatR32_SFloat,    kFormatRG32_SFloat, kFormatRGBA32_SFloat, kFormatAlpha8_UNorm,
        kFormatB5G6B5_UNorm,  kFormatRGB9E5_UFloat, kFormatARGB8_UNorm};
    if (!contains(kWritable, format))
    {
        LogUnsupported(format, "SetPixel");
        return false;
    }
    SetImagePixel(GetSlice(volume, z), x, y, volume.wrapU, volume.wrapV, color);
    return true;
}
