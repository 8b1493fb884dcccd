/*
 * Decodes PNG files with libpng, to four channels of 8 bits whatever the file holds. OpenPNG makes
 * a decoder and has it read the header; Decode then lists the image's rows, and ReadPixels sets up
 * the conversions and reads. The library fetches the file through TakeBytes, which moves m_Rest
 * forward, so the pixels are read from where the header left off.
 */
#include "Modules/ImageConversion/ImageDecoder.h"
#include "Runtime/Core/DynamicArray.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include <png.h>

// Read at each decode, so a change counts for pictures decoded afterwards; atomic, because threads
// may share it.
static std::atomic<bool> s_CorrectsGamma{false};

bool GetEnableLegacyPngGammaRuntimeLoadBehavior()
{
    return s_CorrectsGamma;
}

void SetEnableLegacyPngGammaRuntimeLoadBehavior(bool enable)
{
    s_CorrectsGamma = enable;
}

namespace
{
class PNGImageDecoder final : public ImageDecoder
{
public:
    explicit PNGImageDecoder(std::span<const uint8_t> file) : m_Rest(file)
    {
        const auto onError = [](png_structp png, png_const_charp) { png_longjmp(png, 1); };
        m_PNG = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, onError, [](png_structp, png_const_charp) {});
        m_Info = m_PNG ? png_create_info_struct(m_PNG) : nullptr;
    }
    ~PNGImageDecoder() override { png_destroy_read_struct(&m_PNG, &m_Info, nullptr); }

    bool ReadHeader();
    GraphicsFormat GetNaturalFormat() const override { return kFormatARGB8_UNorm; }
    bool Decode(const ImageReference& image) override;

private:
    static void TakeBytes(png_structp png, png_bytep out, png_size_t size);
    bool ReadPixels(GraphicsFormat format, png_bytepp rows);

    std::span<const uint8_t> m_Rest; // of the file
    png_structp m_PNG;
    png_infop m_Info;
};

void PNGImageDecoder::TakeBytes(png_structp png, png_bytep out, png_size_t size)
{
    std::span<const uint8_t>& rest = static_cast<PNGImageDecoder*>(png_get_io_ptr(png))->m_Rest;
    // png_error doesn't return: a file that breaks off ends in the setjmp of the running method,
    // with nothing copied.
    if (size > rest.size())
        png_error(png, "Read Error");
    memcpy(out, rest.data(), size);
    rest = rest.subspan(size);
}

// Errors jump back into the next two, so they have no objects that need a destructor.

bool PNGImageDecoder::ReadHeader()
{
    // m_Info is null if either struct could not be made, so this test also keeps setjmp from using
    // a null m_PNG.
    if (!m_Info || setjmp(png_jmpbuf(m_PNG)))
        return false;
    // The library keeps this pointer for TakeBytes, so the decoder must stay where it is in
    // memory.
    png_set_read_fn(m_PNG, this, TakeBytes);
    png_read_info(m_PNG, m_Info);
    m_Width = int(png_get_image_width(m_PNG, m_Info));
    m_Height = int(png_get_image_height(m_PNG, m_Info));
    return true;
}

bool PNGImageDecoder::ReadPixels(GraphicsFormat format, png_bytepp rows)
{
    constexpr double kDisplayGamma = 2;
    if (setjmp(png_jmpbuf(m_PNG)))
        return false;
    if (format == kFormatBGRA8_UNorm)
        png_set_bgr(m_PNG);
    if (format == kFormatARGB8_UNorm)
        png_set_swap_alpha(m_PNG);
    // Pictures without alpha get an opaque 255, on the side where the format has it. The swap
    // above moves alpha that comes from the file.
    png_set_add_alpha(m_PNG, 255, format == kFormatARGB8_UNorm ? PNG_FILLER_BEFORE : PNG_FILLER_AFTER);
    png_set_strip_16(m_PNG);
    png_set_packing(m_PNG);
    png_set_expand(m_PNG); // palettes, less than 8 bits, a transparent colour
    png_set_gray_to_rgb(m_PNG);
    double gamma;
    if (s_CorrectsGamma && png_get_gAMA(m_PNG, m_Info, &gamma))
        png_set_gamma(m_PNG, kDisplayGamma, gamma);
    png_set_interlace_handling(m_PNG);
    png_read_update_info(m_PNG, m_Info);
    // Right only after png_read_update_info, which counts in the conversions. At 100 pixels a row
    // must take 400 bytes; with more, reading would run past the end of a row.
    if (png_get_rowbytes(m_PNG, m_Info) != size_t(m_Width) * 4)
        return false;
    png_read_image(m_PNG, rows);
    png_read_end(m_PNG, m_Info);
    return true;
}

bool PNGImageDecoder::Decode(const ImageReference& image)
{
    const GraphicsFormat format = image.GetFormat();
    if (format != kFormatRGBA8_UNorm && format != kFormatARGB8_UNorm && format != kFormatBGRA8_UNorm)
        return false;
    // The array lives here and not in ReadPixels, where a jump would skip its destructor. With 3
    // rows, the first entry points at row 2.
    dynamic_array<png_bytep> rows(kMemTempAlloc); // files have the highest first
    for (int y = m_Height - 1; y >= 0; --y)
        rows.push_back(image.GetRowPtr(y));
    return ReadPixels(format, rows.data());
}
} // namespace

std::unique_ptr<ImageDecoder> OpenPNG(std::span<const uint8_t> file)
{
    auto decoder = std::make_unique<PNGImageDecoder>(file);
    if (!decoder->ReadHeader())
        return nullptr;
    return decoder;
}
