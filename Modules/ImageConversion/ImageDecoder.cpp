/*
 * Picks the decoder by the first byte alone and leaves the rest for OpenPNG or OpenJPG to check;
 * other or empty files give null.
 */
#include "Modules/ImageConversion/ImageDecoder.h"

std::unique_ptr<ImageDecoder> ImageDecoder::Open(std::span<const uint8_t> file)
{
    constexpr uint8_t kPNG = 0x89, kJPG = 0xFF;
    if (file.empty())
        return nullptr;
    return file[0] == kPNG ? OpenPNG(file) : file[0] == kJPG ? OpenJPG(file) : nullptr;
}
