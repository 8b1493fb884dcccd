/*
 * Encodes an image as PNG with libpng and appends the bytes to an array. WritePNG creates libpng's
 * two structs, hands over the array as the target, and frees the structs on success and failure
 * alike. Between these steps Write makes the calls that can fail and turns an error into false;
 * bytes appended before the error stay in the array.
 */
#include "Modules/ImageConversion/ImageWriters.h"

#include <png.h>

namespace
{
void Append(png_structp png, png_bytep data, png_size_t size)
{
    // This is the pointer to `out` that WritePNG gave to png_set_write_fn.
    auto& out = *static_cast<dynamic_array<uint8_t>*>(png_get_io_ptr(png));
    out.insert(out.end(), data, data + size);
}

/// Errors jump back into it: it must have nothing that wants to be destroyed.
bool Write(png_structp png, png_infop info, const ImageReference& image)
{
    // setjmp returns 0 at first; an error in a later libpng call returns here a second time with
    // another value.
    if (setjmp(png_jmpbuf(png)))
        return false;
    const GraphicsFormat format = image.GetFormat();
    // Other formats count as RGBA with 8 bits a channel, so their rows must already have that
    // layout.
    const int colorType = format == kFormatR8_UNorm || format == kFormatR16_UNorm ? PNG_COLOR_TYPE_GRAY
                          : format == kFormatRGB8_UNorm                           ? PNG_COLOR_TYPE_RGB
                                                                                  : PNG_COLOR_TYPE_RGBA;
    png_set_compression_level(png, 1); // games wait for it
    png_set_IHDR(png, info, image.GetWidth(), image.GetHeight(), format == kFormatR16_UNorm ? 16 : 8, colorType,
                 PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    png_write_info(png, info);
    // Only 16-bit samples change: 0x1234 lies in memory as 34 12 and is written as 12 34.
    png_set_swap(png); // files have the higher byte first
    // Row 0 of an image is its lowest, while PNG starts with the highest.
    for (int y = image.GetHeight() - 1; y >= 0; --y)
        png_write_row(png, image.GetRowPtr(y));
    png_write_end(png, nullptr);
    return true;
}
} // namespace

bool WritePNG(const ImageReference& image, dynamic_array<uint8_t>& out)
{
    out.reserve(out.size() + 4096);
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png ? png_create_info_struct(png) : nullptr;
    bool isWritten = false;
    if (info)
    {
        png_set_write_fn(png, &out, Append, [](png_structp) {});
        isWritten = Write(png, info, image);
    }
    png_destroy_write_struct(&png, &info);
    return isWritten;
}
