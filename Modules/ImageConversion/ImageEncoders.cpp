/*
 * Turns images and textures into PNG, JPG, EXR or TGA files in memory. EncodeTexture finds the
 * pixels of level 0 and passes them to EncodeImage, which picks a format that the file can hold,
 * converts the image if it has another one, and calls the writer through WriteImage. The writers
 * rely on the choice of GetFormatForFile, so the two have to change together.
 */
#include "Modules/ImageConversion/ImageEncoders.h"

#include "Modules/ImageConversion/ImageWriters.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Graphics/Blitter/ImageBlitter.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

namespace
{
/// The nearest to the image's own format that such a file can have.
GraphicsFormat GetFormatForFile(GraphicsFormat format, TextureEncodeFormat file)
{
    const bool hasOneChannel = format == kFormatR8_UNorm || format == kFormatR16_UNorm || format == kFormatR16_SFloat ||
                               format == kFormatR32_SFloat;
    const bool hasAlpha = HasAlphaChannel(format);
    switch (file)
    {
    case kEncodePNG:
        // PNG keeps 16 bits only for R16_UNorm; R16_SFloat, for one, goes on to R8_UNorm below.
        if (format == kFormatR16_UNorm)
            return format;
        break;
    case kEncodeEXR:
        if (hasOneChannel)
            return kFormatR32_SFloat;
        return hasAlpha ? kFormatRGBA32_SFloat : kFormatRGB32_SFloat;
    case kEncodeTGA:
        // TGA wants blue first; a single channel goes on to R8_UNorm below.
        if (!hasOneChannel)
            return hasAlpha ? kFormatBGRA8_UNorm : kFormatBGR8_UNorm;
        break;
    case kEncodeJPG:
        break;
    }
    if (hasOneChannel)
        return kFormatR8_UNorm;
    return hasAlpha ? kFormatRGBA8_UNorm : kFormatRGB8_UNorm;
}

bool WriteImage(const ImageReference& image, TextureEncodeFormat format, int32_t option, dynamic_array<uint8_t>& out)
{
    switch (format)
    {
    case kEncodePNG:
        return WritePNG(image, out);
    case kEncodeJPG:
        // The quality is clamped here, so 150 counts as 100. PNG and TGA take no option.
        return WriteJPG(image, std::clamp(option, 0, 100), out);
    case kEncodeEXR:
        return WriteEXR(image, uint32_t(option), out);
    case kEncodeTGA:
        return WriteTGA(image, out);
    }
    // Only numbers that are not in the enum get here.
    return false;
}
} // namespace

bool EncodeImage(const ImageReference& image, TextureEncodeFormat format, int32_t option, dynamic_array<uint8_t>& out)
{
    // Only a warning: the image can still be converted to floats and written.
    if (format == kEncodeEXR && !IsHDRFormat(image.GetFormat()))
        LogWarning("Trying to encode an image to EXR with a non-HDR texture format");
    const GraphicsFormat fileFormat = GetFormatForFile(image.GetFormat(), format);
    if (image.GetWidth() < 1 || image.GetHeight() < 1 || !image.GetPixels() ||
        !CanConvertImage(image.GetFormat(), fileFormat))
        return false;
    // The caller may have bytes in the array already. If it holds 100 and a writer fails after 40
    // more, it is cut back to 100.
    const size_t oldSize = out.size();
    bool isWritten;
    if (fileFormat == image.GetFormat())
        isWritten = WriteImage(image, format, option, out);
    else
    {
        const Image converted(image.GetWidth(), image.GetHeight(), fileFormat);
        BlitImage(image, converted, kBlitCopy);
        isWritten = converted.GetPixels() && WriteImage(converted, format, option, out);
    }
    if (!isWritten)
        out.resize(oldSize);
    return isWritten;
}

bool EncodeImageToPNGFile(const ImageReference& image, core::string_ref path)
{
    dynamic_array<uint8_t> file(kMemImage);
    return EncodeImage(image, kEncodePNG, 0, file) && WriteBytesToFile(file.data(), file.size(), path);
}

bool EncodeTexture(const Texture2D& texture, TextureEncodeFormat format, int32_t option, dynamic_array<uint8_t>& out)
{
    const SharedTextureData* data = texture.GetSharedTextureData();
    // The data may be null here; the next check reports that.
    if (IsCompressedFormat(texture.GetStoredGraphicsFormat()) || (data && data->IsCrunched()))
    {
        LogErrorObject(texture.GetInstanceID(), "Unsupported texture format - Texture2D::EncodeTo functions do not "
                                                "support compressed texture formats.");
        return false;
    }
    ImageReference image;
    if (!data || !data->GetImageReference(image, 0, 0))
    {
        LogErrorObject(texture.GetInstanceID(), "Unable to retrieve image reference");
        return false;
    }
    if (EncodeImage(image, format, option, out))
        return true;
    constexpr const char* kNames[] = {"PNG", "JPG", "EXR", "TGA"};
    // The cast makes negative numbers large, so one comparison catches both ends. The names must
    // follow the enum's numbers.
    const char* name = uint32_t(format) < std::size(kNames) ? kNames[format] : "<Unknown 'TextureEncodeFormat' value>";
    LogErrorObject(texture.GetInstanceID(), "Failed to encode to %s", name);
    return false;
}
