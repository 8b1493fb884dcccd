/*
 * Turns PNG and JPG files into pictures, either straight into an existing texture or first into an
 * Image and then into a new texture. LoadImageIntoTexture opens a decoder, which tells the size
 * before the pixels are read; the texture is then shaped to fit and filled, as BC3 blocks or as
 * plain pixels. The other way splits at the Image: DecodeImageFile touches no texture, and
 * CreateTextureFromImage no file.
 */
#include "Modules/ImageConversion/ImageLoading.h"

#include "Modules/ImageConversion/ImageDecoder.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Packing/BlockCompression.h"
#include "Runtime/Graphics/Texture2D.h"

#include <algorithm>

namespace
{
/// Gives the texture this size and format. It keeps its pixels when it has both already.
bool PrepareTexture(Texture2D& texture, int width, int height, GraphicsFormat format)
{
    const bool hasMips = texture.HasMipMap() || texture.GetCreationFlags() & kTextureCreateMipChain;
    const int mipCount = hasMips ? CalculateMipMapCount3D(width, height, 1) : 1;
    const SharedTextureData* data = texture.GetSharedTextureData();
    // Crunched data, missing pixels or another number of mips also call for a new start, even if
    // size and format match.
    if (data && data->GetImageData() && !data->IsCrunched() && data->GetWidth() == width &&
        data->GetHeight() == height && data->GetFormat() == format && data->GetMipCount() == mipCount)
        return true;
    const uint32_t flags = kTextureCreateUninitialized | (hasMips ? kTextureCreateMipChain : 0U);
    return texture.InitTexture(width, height, format, texture.GetStoredColorSpace(), kTexturePlain, {.flags = flags});
}

bool DecodeCompressed(Texture2D& texture, ImageDecoder& decoder)
{
    constexpr GraphicsFormat kFormat = kFormatBC3_UNorm;
    if (!PrepareTexture(texture, decoder.GetWidth(), decoder.GetHeight(), kFormat))
        return false;
    // The decoder writes plain pixels, not blocks, so it gets an image of its own from which the
    // blocks are made.
    Image level(decoder.GetWidth(), decoder.GetHeight(), kFormatRGBA8_UNorm);
    if (!decoder.Decode(level))
        return false;
    texture.UnshareTextureData();
    SharedTextureData* data = texture.AcquireSharedTextureData();
    for (int mip = 0; mip < data->GetMipCount(); ++mip)
    {
        // Each level is shrunk from the one before, so it must be compressed before the next is
        // made. Sides stop at 1: 12 x 4 becomes 6 x 2, 3 x 1 and 1 x 1.
        if (mip > 0)
            level.ReformatImage(std::max(level.GetWidth() / 2, 1), std::max(level.GetHeight() / 2, 1),
                                kFormatRGBA8_UNorm, kBlitScaleBilinear);
        CompressImageToBlocks(kFormat, level.GetWidth(), level.GetHeight(), level.GetPixels(),
                              data->GetImageData() + data->GetLevelOffset(0, mip), true);
    }
    // Gives back what AcquireSharedTextureData took; a return added in between must do so as well.
    data->Release();
    return true;
}

/// Whether the texture is compressed, and can be with that picture.
bool StaysCompressed(const Texture2D& texture, const ImageDecoder& decoder)
{
    constexpr int kBlock = GetDecompressionBlockDimension(kFormatBC3_UNorm);
    const SharedTextureData* data = texture.GetSharedTextureData();
    // Whichever DXT format the texture had, DecodeCompressed makes it BC3, so the device is asked
    // about that one.
    return IsDXTCFormat(texture.GetStoredGraphicsFormat()) && !(data && data->IsCrunched()) &&
           decoder.GetWidth() % kBlock == 0 && decoder.GetHeight() % kBlock == 0 &&
           GetGraphicsCaps().IsFormatSupported(kFormatBC3_UNorm, kUsageSample);
}

bool Decode(Texture2D& texture, std::span<const uint8_t> file)
{
    const std::unique_ptr<ImageDecoder> decoder = ImageDecoder::Open(file);
    if (!decoder)
        return false;
    if (StaysCompressed(texture, *decoder))
        return DecodeCompressed(texture, *decoder);
    ImageReference image;
    // The reference is taken after PrepareTexture, which may replace the pixels. Only level 0 is
    // filled here.
    return PrepareTexture(texture, decoder->GetWidth(), decoder->GetHeight(), decoder->GetNaturalFormat()) &&
           texture.GetWritableImageReference(image, 0, 0) && decoder->Decode(image);
}

void ShowQuestionMark(Texture2D& texture)
{
    constexpr int kSize = 8;
    constexpr uint8_t kRows[kSize] = {0b00011000, 0b00011000, 0b00000000, 0b00011000,
                                      0b00001100, 0b01100110, 0b01100110, 0b00111100}; // from the lowest up
    ImageReference image;
    if (!texture.InitTexture(kSize, kSize, kTextureFormatRGB24) || !texture.GetWritableImageReference(image, 0, 0))
        return;
    for (int y = 0; y < kSize; ++y)
        for (int x = 0; x < kSize; ++x)
        {
            // The leftmost pixel is the highest bit. In row 0, x = 3 shifts by 4 and finds a 1, so
            // green and blue are 0 and the pixel is red; x = 0 finds a 0 and gives white.
            const uint8_t other = kRows[y] >> (kSize - 1 - x) & 1 ? 0 : 255; // red on white
            uint8_t* pixel = image.GetRowPtr(y) + x * 3;
            pixel[0] = 255;
            pixel[1] = pixel[2] = other;
        }
}
} // namespace

bool LoadImageIntoTexture(Texture2D& texture, std::span<const uint8_t> file, bool markNonReadable)
{
    const bool isDecoded = Decode(texture, file);
    texture.ForgetStoredPixels();
    // The question mark has to be in place before Apply. The result still tells that the file
    // failed.
    if (!isDecoded)
        ShowQuestionMark(texture);
    texture.Apply(true, markNonReadable);
    return isDecoded;
}

std::unique_ptr<Image> DecodeImageFile(std::span<const uint8_t> file)
{
    constexpr int kLargestSize = 16384;
    const std::unique_ptr<ImageDecoder> decoder = ImageDecoder::Open(file);
    // The size from the header is checked before memory is taken for the pixels; 16385 in either
    // direction gives null.
    if (!decoder || decoder->GetWidth() > kLargestSize || decoder->GetHeight() > kLargestSize)
        return nullptr;
    auto image = std::make_unique<Image>(decoder->GetWidth(), decoder->GetHeight(), decoder->GetNaturalFormat());
    return image->GetPixels() && decoder->Decode(*image) ? std::move(image) : nullptr;
}

Texture2D* CreateTextureFromImage(const Image& image, const TextureFromImageOptions& options)
{
    // The color space is fixed here, whereas PrepareTexture keeps the one the texture has.
    constexpr int32_t kSRGB = 1;
    const uint32_t flags = kTextureCreateUninitialized | (options.hasMipMaps ? kTextureCreateMipChain : 0U);
    Texture2D* texture = Texture2D::Create();
    ImageReference pixels;
    if (texture->InitTexture(image.GetWidth(), image.GetHeight(), image.GetFormat(), kSRGB, kTexturePlain,
                             {.flags = flags}) &&
        texture->GetWritableImageReference(pixels, 0, 0))
    {
        pixels.SetImage(image);
        texture->Apply(true, options.markNonReadable);
    }
    return texture;
}
