#include "Runtime/Graphics/Image/PixelAccess.h"

#include "Runtime/Graphics/MipChain.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cmath>

// Provisional: knows only formats that images can be converted from and to; compressed ones are not unpacked.

namespace
{
int Wrap(int place, int size, TextureWrapMode mode)
{
    if (size < 1)
        return 0;
    return mode == kTexWrapRepeat ? (place % size + size) % size : std::clamp(place, 0, size - 1);
}

ImageReference GetPixel(const ImageReference& image, int x, int y, TextureWrapMode wrapX, TextureWrapMode wrapY)
{
    return image.ClipImage(Wrap(x, image.GetWidth(), wrapX), Wrap(y, image.GetHeight(), wrapY), 1, 1);
}

template <class Color>
ImageReference AsImage(const Color* colors, int width, int height)
{
    const GraphicsFormat format = sizeof(Color) == sizeof(ColorRGBA32) ? kFormatRGBA8_UNorm : kFormatRGBA32_SFloat;
    return ImageReference(width, height, width * int(sizeof(Color)), format, const_cast<Color*>(colors));
}

TextureAccessResult CheckRectangle(const ImageReference& image, int x, int y, int width, int height)
{
    if (width < 1 || height < 1)
        return kTextureAccessInvalidArgument;
    if (x < 0 || y < 0 || int64_t(x) + width > image.GetWidth() || int64_t(y) + height > image.GetHeight())
        return kTextureAccessOutOfBounds;
    return IsBlittableFormat(image.GetFormat()) ? kTextureAccessOK : kTextureAccessUnsupportedFormat;
}

template <class Color>
TextureAccessResult Read(const ImageReference& image, int x, int y, int width, int height, Color* out)
{
    const TextureAccessResult result = CheckRectangle(image, x, y, width, height);
    if (result == kTextureAccessOK)
        AsImage(out, width, height).SetImage(image.ClipImage(x, y, width, height));
    return result;
}
} // namespace

ColorRGBAf GetImagePixel(const ImageReference& image, int x, int y, TextureWrapMode wrapX, TextureWrapMode wrapY)
{
    ColorRGBAf color = ColorRGBAf::kWhite;
    if (!IsBlittableFormat(image.GetFormat()))
        LogError("Unsupported GraphicsFormat(%d) for GetPixel operations.", image.GetFormat());
    else if (GetBlockSize(image.GetFormat()) == GetComponentCount(image.GetFormat()))
    {
        ColorRGBA32 bytes;
        AsImage(&bytes, 1, 1).SetImage(GetPixel(image, x, y, wrapX, wrapY));
        color = ColorRGBAf(bytes);
    }
    else
        AsImage(&color, 1, 1).SetImage(GetPixel(image, x, y, wrapX, wrapY));
    return color;
}

ColorRGBAf GetImagePixelBilinear(const ImageReference& image, float u, float v, TextureWrapMode wrapU,
                                 TextureWrapMode wrapV)
{
    static constexpr float kFarthest = 1 << 24;
    const auto getPlace = [](float place) { return place == place ? std::clamp(place, -kFarthest, kFarthest) : 0.0F; };
    const float x = getPlace(u * image.GetWidth()), y = getPlace(v * image.GetHeight());
    const int left = int(std::floor(x)), low = int(std::floor(y));
    const auto getRow = [&](int row)
    {
        return Lerp(GetImagePixel(image, left, row, wrapU, wrapV), GetImagePixel(image, left + 1, row, wrapU, wrapV),
                    x - left);
    };
    return Lerp(getRow(low), getRow(low + 1), y - low);
}

void SetImagePixel(const ImageReference& image, int x, int y, TextureWrapMode wrapX, TextureWrapMode wrapY,
                   const ColorRGBAf& color)
{
    GetPixel(image, x, y, wrapX, wrapY).SetImage(AsImage(&color, 1, 1));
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
    if (!IsBlittableFormat(image.GetFormat()))
        return kTextureAccessUnsupportedFormat;
    if (width > 0 && height > 0 && uint64_t(width) * height > colorCount)
        return kTextureAccessSourceTooSmall;
    const TextureAccessResult result = CheckRectangle(image, x, y, width, height);
    if (result == kTextureAccessOK)
        image.ClipImage(x, y, width, height).SetImage(AsImage(colors, width, height));
    return result;
}
