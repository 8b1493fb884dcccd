#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Blitter/ImageBlitter.h"
#include "Runtime/Graphics/ConvertTextureData.h"
#include "Runtime/Graphics/Image/PixelAccess.h"
#include "Runtime/Graphics/Packing/CrunchDecompression.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogStringOnce.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <memory>

namespace
{
struct ReleaseReference
{
    void operator()(const SharedTextureData* data) const { data->Release(); }
};
using TextureDataReference = std::unique_ptr<const SharedTextureData, ReleaseReference>;

/// Any level, also of compressed images.
ImageReference GetLevelOf(const SharedTextureData& data, int image, int mip)
{
    const int width = std::max(data.GetWidth() >> mip, 1), height = std::max(data.GetHeight() >> mip, 1);
    return ImageReference(width, height, ComputeTextureRowBytes(width, data.GetFormat()), data.GetFormat(),
                          const_cast<uint8_t*>(data.GetImageData()) + data.GetLevelOffset(image, mip));
}
} // namespace

// --- Access ---

bool Texture2D::CheckPixelDataAccessible() const
{
    const auto logOnce = [this](const core::string& message) { LogStringOnce(message, kError, GetInstanceID()); };
    const bool isCube = GetDimension() == kTexDimCube;
    if (m_TexData && m_TexData->GetWidth() > 0 && m_TexData->GetHeight() > 0)
    {
        if (m_TexData->GetImageSize() != 0 && m_TexData->GetImageCount() != 0 && m_TexData->GetImageData())
            return true;
        logOnce(core::Format("Texture '%s' has no data.", GetName()));
    }
    else if (m_TexData)
        LogErrorObject(GetInstanceID(), "Texture '%s' is degenerate (dimensions %dx%d)", GetName(),
                       m_TexData->GetWidth(), m_TexData->GetHeight());
    else if (!m_IsReadable)
        logOnce(core::Format("Texture '%s' is not readable%s You can make %s texture readable in the Texture Import "
                             "Settings.",
                             GetName(),
                             isCube ? ". For this reason, scripts cannot access the memory allocated to it."
                                    : ", so Compress cannot work.",
                             isCube ? "this" : "the"));
    else if (IsNativeTexture())
        LogWarningObject(GetInstanceID(),
                         "Texture '%s' is a native texture. For this reason, scripts cannot access the memory "
                         "allocated to it.",
                         GetName());
    else
        LogErrorObject(GetInstanceID(), "Texture '%s' has no data.", GetName());
    return false;
}

bool Texture2D::GetWritableImageReference(ImageReference& out, int image, int mip)
{
    if (!m_TexData)
        return false;
    UnshareTextureData();
    IncrementUpdateCount();
    return m_TexData->GetImageReference(out, image, mip);
}

// --- Single pixels ---

bool Texture2D::CheckPixelAccess(const char* operation, int image, int mip) const
{
    if (IsNativeTexture())
    {
        LogErrorObject(GetInstanceID(), "%s not allowed on native textures.", operation);
        return false;
    }
    if (!CheckPixelDataAccessible())
        return false;
    const auto checkPlace = [&](const char* what, int place, int count)
    {
        if (uint32_t(place) >= uint32_t(count))
            LogErrorObject(GetInstanceID(), "%s called on an undefined %s (valid values are 0 - %d", operation, what,
                           count - 1);
        return uint32_t(place) < uint32_t(count);
    };
    if (!checkPlace("image", image, m_TexData->GetImageCount()) || !checkPlace("mip", mip, m_TexData->GetMipCount()))
        return false;
    if (m_TexData->IsCrunched())
        LogErrorObject(GetInstanceID(), "%s called on a Crunch compressed texture", operation);
    return !m_TexData->IsCrunched();
}

void Texture2D::SetPixel(int image, int mip, int x, int y, const ColorRGBAf& color)
{
    if (!CheckPixelAccess("SetPixel", image, mip))
        return;
    ImageReference level;
    if (!GetWritableImageReference(level, image, mip))
    {
        LogErrorObject(GetInstanceID(), "Unsupported GraphicsFormat(%d) for SetPixel operations.",
                       m_TexData->GetFormat());
        return;
    }
    SetImagePixel(level, x, y, m_TextureSettings.m_WrapU, m_TextureSettings.m_WrapV, color);
    IncrementUpdateCount();
}

ColorRGBAf Texture2D::GetPixel(int image, int mip, int x, int y) const
{
    if (!CheckPixelAccess("GetPixel", image, mip))
        return ColorRGBAf::kWhite;
    return GetImagePixel(GetLevelOf(*m_TexData, image, mip), x, y, m_TextureSettings.m_WrapU,
                         m_TextureSettings.m_WrapV);
}

ColorRGBAf Texture2D::GetPixelBilinear(int image, int mip, float u, float v) const
{
    if (!CheckPixelAccess("GetPixelBilinear", image, mip))
        return ColorRGBAf::kWhite;
    return GetImagePixelBilinear(GetLevelOf(*m_TexData, image, mip), u, v, m_TextureSettings.m_WrapU,
                                 m_TextureSettings.m_WrapV);
}

// --- Rectangles ---

TextureAccessResult Texture2D::CheckAccess(int mip, int image) const
{
    if (!CheckPixelDataAccessible())
        return kTextureAccessNoData;
    if (uint32_t(mip) >= uint32_t(m_TexData->GetMipCount()))
        return kTextureAccessInvalidMip;
    return uint32_t(image) < uint32_t(m_TexData->GetImageCount()) ? kTextureAccessOK : kTextureAccessInvalidFace;
}

TextureAccessResult Texture2D::SetPixels(const RectInt& rect, size_t colorCount, const ColorRGBAf* colors, int mip,
                                         int image)
{
    if (IsNativeTexture())
        return kTextureAccessNativeTexture;
    if (rect.width == 0 || rect.height == 0)
        return kTextureAccessOK;
    if (const TextureAccessResult result = CheckAccess(mip, image); result != kTextureAccessOK)
        return result;
    if (m_TexData->IsBlockEncoded())
        return kTextureAccessUnsupportedFormat;
    UnshareTextureData();
    const TextureAccessResult result =
        SetImagePixels(GetLevelOf(*m_TexData, image, mip), rect.x, rect.y, rect.width, rect.height, colors, colorCount);
    if (result == kTextureAccessOK)
        IncrementUpdateCount();
    return result;
}

TextureAccessResult Texture2D::GetPixels(const RectInt& rect, int mip, ColorRGBAf* out, int image) const
{
    if (IsNativeTexture())
        return kTextureAccessNativeTexture;
    if (rect.width == 0 || rect.height == 0)
        return kTextureAccessOK;
    if (const TextureAccessResult result = CheckAccess(mip, image); result != kTextureAccessOK)
        return result;
    return m_TexData->IsCrunched()
               ? kTextureAccessCrunched
               : GetImagePixels(GetLevelOf(*m_TexData, image, mip), rect.x, rect.y, rect.width, rect.height, out);
}

TextureAccessResult Texture2D::GetPixelBlock32(const RectInt& rect, int mip, ColorRGBA32* out, int image) const
{
    if (rect.width == 0 || rect.height == 0)
        return kTextureAccessOK;
    if (const TextureAccessResult result = CheckAccess(mip, image); result != kTextureAccessOK)
        return result;
    return m_TexData->IsCrunched()
               ? kTextureAccessCrunched
               : GetImagePixels32(GetLevelOf(*m_TexData, image, mip), rect.x, rect.y, rect.width, rect.height, out);
}

// --- 32-bit colours ---

TextureAccessResult Texture2D::CheckWrite32(int mip) const
{
    if (IsNativeTexture())
        return kTextureAccessNativeTexture;
    if (uint32_t(mip) >= uint32_t(m_MipCount))
        return kTextureAccessInvalidMip;
    if (!CheckPixelDataAccessible())
        return kTextureAccessNoData;
    return m_TexData->IsBlockEncoded() || !CanConvertImage(kFormatRGBA8_UNorm, m_TexData->GetFormat())
               ? kTextureAccessUnsupportedFormat
               : kTextureAccessOK;
}

static ImageReference AsImage(const ColorRGBA32* colors, int width, int height)
{
    return ImageReference(width, height, width * int(sizeof(ColorRGBA32)), kFormatRGBA8_UNorm,
                          const_cast<ColorRGBA32*>(colors));
}

TextureAccessResult Texture2D::SetAllPixels32(int mip, const ColorRGBA32* colors, size_t colorCount)
{
    if (const TextureAccessResult result = CheckWrite32(mip); result != kTextureAccessOK)
        return result;
    const size_t pixelCount = size_t(std::max(m_Width >> mip, 1)) * std::max(m_Height >> mip, 1);
    if (colorCount != pixelCount)
        return colorCount < pixelCount ? kTextureAccessSourceTooSmall : kTextureAccessOutOfBounds;
    ImageReference level;
    GetWritableImageReference(level, 0, mip);
    level.SetImage(AsImage(colors, level.GetWidth(), level.GetHeight()));
    return kTextureAccessOK;
}

TextureAccessResult Texture2D::SetBlockOfPixels32(const RectInt& rect, int mip, const ColorRGBA32* colors)
{
    const TextureAccessResult result = CheckWrite32(mip);
    if (result != kTextureAccessOK && result != kTextureAccessUnsupportedFormat)
        return result;
    if (rect.width < 1 || rect.height < 1)
        return kTextureAccessInvalidArgument;
    if (result != kTextureAccessOK)
        return result;
    if (rect.x < 0 || rect.y < 0 || int64_t(rect.x) + rect.width > std::max(m_Width >> mip, 1) ||
        int64_t(rect.y) + rect.height > std::max(m_Height >> mip, 1))
        return kTextureAccessOutOfBounds;
    ImageReference level;
    GetWritableImageReference(level, 0, mip);
    level.ClipImage(rect.x, rect.y, rect.width, rect.height).SetImage(AsImage(colors, rect.width, rect.height));
    return kTextureAccessOK;
}

TextureAccessResult Texture2D::GetPixels32(int mip, ColorRGBA32* out, size_t colorCount) const
{
    if (IsNativeTexture())
        return kTextureAccessNativeTexture;
    if (uint32_t(mip) >= uint32_t(m_MipCount))
        return kTextureAccessInvalidMip;
    if (!CheckPixelDataAccessible())
        return kTextureAccessNoData;

    const GraphicsFormat format = m_TexData->GetFormat();
    const int least = m_TexData->IsBlockEncoded() ? GetMinimumMipDimension(format) : 1;
    const int width = std::max(m_Width >> mip, least), height = std::max(m_Height >> mip, least);
    if (m_TexData->IsBlockEncoded() ? !CanDecompressFormat(format) : !IsBlittableFormat(format))
        return kTextureAccessUnsupportedFormat;
    if (size_t(width) * height > colorCount)
        return kTextureAccessOutOfBounds;
    const ImageReference colors = AsImage(out, width, height);
    if (!m_TexData->IsBlockEncoded())
    {
        colors.SetImage(GetLevelOf(*m_TexData, 0, mip));
        return kTextureAccessOK;
    }

    const TextureDataReference data(m_TexData->IsCrunched() ? DecrunchSharedTextureData(*m_TexData)
                                                            : AcquireSharedTextureData());
    if (!data)
        return kTextureAccessDecompressionFailed;
    return ConvertTextureDataTightlyPacked(format, GetLevelOf(*data, 0, mip).GetPixels(), kFormatRGBA8_UNorm, out,
                                           width, height, 1)
               ? kTextureAccessOK
               : kTextureAccessDecompressionFailed;
}

// --- Bytes ---

bool Texture2D::LoadRawTextureData(const void* data, uint64_t size)
{
    if (!m_TexData)
        return false;
    if (m_TexData->IsCrunched())
    {
        m_CompleteImageSize = size;
        m_ImageCount = 1;
        SetTextureData(SharedTextureData::Create(GetLayout(), SharedTextureData::kUninitialized, kMemTexture));
    }
    if (m_TexData->GetImageSize() > size || !m_TexData->GetImageData())
        return false;
    UnshareTextureData();
    memcpy(m_TexData->GetImageData(), data, m_TexData->GetImageSize());
    return true;
}

TextureAccessResult Texture2D::SetPixelData(const void* data, int mip, int elementSize, int64_t elementCount,
                                            int64_t firstElement)
{
    return SetImagePixelData(data, mip, 0, elementSize, elementCount, firstElement);
}

TextureAccessResult Texture2D::SetImagePixelData(const void* data, int mip, int image, int elementSize,
                                                 int64_t elementCount, int64_t firstElement)
{
    if (IsNativeTexture())
        return kTextureAccessNativeTexture;
    if (!CheckPixelDataAccessible())
        return kTextureAccessNoData;
    if (uint32_t(mip) >= uint32_t(m_TexData->GetMipCount()))
        return kTextureAccessInvalidMip;
    if (uint32_t(image) >= uint32_t(m_TexData->GetImageCount()) || firstElement < 0 || elementSize < 0)
        return kTextureAccessInvalidArgument;
    if (m_TexData->IsCrunched()) // its bytes are no levels
        return kTextureAccessCrunched;
    const uint64_t size = ComputeMipLevelSize(m_Width, m_Height, m_TexData->GetFormat(), mip);
    const int64_t given = std::max<int64_t>(elementCount - firstElement, 0);
    if (uint64_t(given) * elementSize < size)
        return kTextureAccessSourceTooSmall;
    UnshareTextureData();
    memcpy(m_TexData->GetImageData() + m_TexData->GetLevelOffset(image, mip),
           static_cast<const uint8_t*>(data) + firstElement * elementSize, size);
    IncrementUpdateCount();
    return kTextureAccessOK;
}

// --- From the device, mip levels ---

void Texture2D::ReadPixels(int image, int sourceX, int sourceY, int width, int height, int destinationX,
                           int destinationY, bool flip, bool recalculateMipMaps)
{
    if (destinationX < 0 || destinationY < 0 || destinationX >= m_Width || destinationY >= m_Height)
    {
        LogErrorObject(GetInstanceID(), "Trying to read pixels out of bounds");
        return;
    }
    if (width < 0 || height < 0)
    {
        LogErrorObject(GetInstanceID(), "Negative read pixels rectangle width|height");
        return;
    }
    GfxDevice* device = GetGfxDevice();
    if (!device)
        return;
    if (!device->IsInsideFrame() && device->IsRenderingToBackBuffer())
        LogErrorObject(GetInstanceID(), "ReadPixels was called to read pixels from system frame buffer, while not "
                                        "inside drawing frame.");
    const int imageCount = m_TexData ? m_TexData->GetImageCount() : 0;
    if (uint32_t(image) >= uint32_t(imageCount))
    {
        LogErrorObject(GetInstanceID(), "ReadPixels called on undefined image %d (valid values are 0 - %d", image,
                       imageCount - 1);
        return;
    }
    const GraphicsFormat format = GetGraphicsFormat();
    if (!GetGraphicsCaps().IsFormatSupported(format, kUsageReadPixels, true))
    {
        LogErrorObject(GetInstanceID(),
                       "Texture2D: Unsupported GraphicsFormat for ReadPixels (%s, %d). Use "
                       "SystemInfo.IsFormatSupported(format, FormatUsage.ReadPixels) to check supported formats",
                       GetFormatString(format).c_str(), format);
        return;
    }
    ImageReference level;
    if (!GetWritableImageReference(level, image, 0))
    {
        LogErrorObject(GetInstanceID(), "Unable to retrieve image reference");
        return;
    }

    width = std::min(width + std::min(sourceX, 0), m_Width - destinationX);
    height = std::min(height + std::min(sourceY, 0), m_Height - destinationY);
    if (width < 1 || height < 1) // all of it lies beside the target
        return;
    device->ReadPixels(level, std::max(sourceX, 0), std::max(sourceY, 0), width, height, destinationX, destinationY);
    if (flip)
        level.ClipImage(destinationX, destinationY, width, height).FlipImageY();
    if (recalculateMipMaps)
        RebuildMipMap();
}

void Texture2D::RebuildMipMap()
{
    if (!HasMipMap() || !m_TexData)
        return;
    if (m_TexData->IsBlockEncoded())
    {
        LogErrorObject(GetInstanceID(), "Rebuilding mipmaps of compressed textures is not supported");
        return;
    }
    UnshareTextureData();
    for (int image = 0; image < m_TexData->GetImageCount(); ++image)
        CreateMipMap(m_TexData->GetImageData() + m_TexData->GetLevelOffset(image, 0), m_Width, m_Height, 1, m_MipCount,
                     m_TexData->GetFormat());
}

// --- Whole images ---

int ComputeMipLevelForSize(int width, int height, int targetWidth, int targetHeight)
{
    const auto getLevel = [](int size) { return size < 1 ? -1 : std::countr_zero(std::bit_ceil(uint32_t(size))); };
    return std::max({getLevel(width) - getLevel(targetWidth), getLevel(height) - getLevel(targetHeight), 0});
}

bool Texture2D::ExtractImage(ImageReference& image, ImageBlitMode mode, bool picksMip, int imageIndex) const
{
    if (m_TexData)
        return ExtractSharedTextureImage(*m_TexData, image, mode, picksMip, imageIndex);
    LogErrorObject(GetInstanceID(), "Texture is not accessible.");
    return false;
}

bool ExtractSharedTextureImage(const SharedTextureData& data, ImageReference& image, ImageBlitMode mode, bool picksMip,
                               int imageIndex)
{
    if (!data.GetImageData())
    {
        if (data.GetWidth() != 0 || data.GetHeight() != 0)
            LogError("SharedTextureData source data is NULL.");
        return false;
    }
    if (data.IsCrunched())
    {
        const TextureDataReference unpacked(DecrunchSharedTextureData(data));
        return unpacked && ExtractSharedTextureImage(*unpacked, image, mode, picksMip, imageIndex);
    }
    if (uint32_t(imageIndex) >= uint32_t(data.GetImageCount()))
        return false;
    const int fittingMip =
        ComputeMipLevelForSize(data.GetWidth(), data.GetHeight(), image.GetWidth(), image.GetHeight());
    const ImageReference level =
        GetLevelOf(data, imageIndex, picksMip ? std::min(fittingMip, data.GetMipCount() - 1) : 0);

    const GraphicsFormat format = data.GetFormat();
    if (IsCompressedFormat(format))
    {
        const Image unpacked(level.GetWidth(), level.GetHeight(), GetUncompressedFallbackFormat(format));
        if (!ConvertTextureDataTightlyPacked(format, level.GetPixels(), unpacked.GetFormat(), unpacked.GetPixels(),
                                             level.GetWidth(), level.GetHeight(), 1))
            return false;
        image.SetImage(unpacked, mode);
    }
    else
    {
        image.SetImage(level, mode);
    }
    if (mode == kBlitCopy)
        PadImageEdges(image, std::min(level.GetWidth(), image.GetWidth()),
                      std::min(level.GetHeight(), image.GetHeight()));
    return true;
}

SharedTextureData* DecrunchSharedTextureData(const SharedTextureData& data)
{
    TextureDataLayout layout = data.GetLayout();
    uint64_t size = data.GetDataSize();
    void* unpacked = DecompressCrunch(data.GetImageData(), size, layout.format, layout.mipCount, layout.width,
                                      layout.height, layout.imageCount, kMemTexture, 0);
    if (!unpacked)
    {
        LogError("Decrunching failed.");
        return nullptr;
    }
    layout.crunchKind = kTexturePlain;
    layout.imageSize = size / layout.imageCount;
    return SharedTextureData::Adopt(layout, unpacked, size, kMemTexture);
}
