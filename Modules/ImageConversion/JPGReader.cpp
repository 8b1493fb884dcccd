/*
 * Decodes JPG files with libjpeg, in two steps that share one decompressor. OpenJPG has ReadHeader
 * take the size; later Decode picks the color space for the image's format and ReadPixels reads
 * the rows. When the library fails, it jumps back to the setjmp of the method that called it,
 * which returns false.
 */
#include "Modules/ImageConversion/ImageDecoder.h"
#include "Modules/ImageConversion/JPGErrors.h"

#include <optional>

namespace
{
std::optional<J_COLOR_SPACE> GetColorSpace(GraphicsFormat format)
{
    switch (format)
    {
    case kFormatRGB8_UNorm:
        return JCS_RGB;
    case kFormatRGBA8_UNorm:
        return JCS_EXT_RGBA;
    case kFormatARGB8_UNorm:
        return JCS_EXT_ARGB;
    case kFormatBGR8_UNorm:
        return JCS_EXT_BGR;
    case kFormatBGRA8_UNorm:
        return JCS_EXT_BGRA;
    default:
        return std::nullopt;
    }
}

class JPGImageDecoder final : public ImageDecoder
{
public:
    JPGImageDecoder() { m_JPG.err = &m_Errors.manager; }
    // Also runs after a failed ReadHeader. The struct starts zeroed, which the library takes as
    // nothing to free.
    ~JPGImageDecoder() override { jpeg_destroy_decompress(&m_JPG); }

    bool ReadHeader(const uint8_t* file, size_t size);
    GraphicsFormat GetNaturalFormat() const override { return kFormatRGB8_UNorm; }
    bool Decode(const ImageReference& image) override;

private:
    bool ReadPixels(const ImageReference& image, J_COLOR_SPACE colorSpace);

    JPGErrors m_Errors{JPGErrors::Jump};
    jpeg_decompress_struct m_JPG = {};
};

// Errors jump back into the next two: they must have nothing that wants to be destroyed.

bool JPGImageDecoder::ReadHeader(const uint8_t* file, size_t size)
{
    if (setjmp(m_Errors.jump))
        return false;
    jpeg_create_decompress(&m_JPG);
    jpeg_mem_src(&m_JPG, file, size); // ends a file that breaks off
    if (jpeg_read_header(&m_JPG, TRUE) != JPEG_HEADER_OK)
        return false;
    m_Width = int(m_JPG.image_width);
    m_Height = int(m_JPG.image_height);
    return m_Height > 0;
}

bool JPGImageDecoder::ReadPixels(const ImageReference& image, J_COLOR_SPACE colorSpace)
{
    // The jump target set in ReadHeader died when that returned, so this method needs its own
    // before it calls the library.
    if (setjmp(m_Errors.jump))
        return false;
    // Must come after the header is read, which sets a default, and before the start.
    m_JPG.out_color_space = colorSpace;
    if (!jpeg_start_decompress(&m_JPG))
        return false;
    while (m_JPG.output_scanline < m_JPG.output_height)
    {
        // Files have the top row first, images the lowest: of 10 rows, scanline 0 goes to row 9.
        // Reading moves output_scanline on, which ends the loop.
        JSAMPROW row = image.GetRowPtr(m_Height - 1 - int(m_JPG.output_scanline));
        jpeg_read_scanlines(&m_JPG, &row, 1);
    }
    jpeg_finish_decompress(&m_JPG);
    return true;
}

bool JPGImageDecoder::Decode(const ImageReference& image)
{
    const std::optional<J_COLOR_SPACE> colorSpace = GetColorSpace(image.GetFormat());
    return colorSpace && ReadPixels(image, *colorSpace);
}
} // namespace

std::unique_ptr<ImageDecoder> OpenJPG(std::span<const uint8_t> file)
{
    auto decoder = std::make_unique<JPGImageDecoder>();
    if (!decoder->ReadHeader(file.data(), file.size()))
        return nullptr;
    return decoder;
}
