#pragma once

#include "Runtime/Graphics/Image.h"

#include <memory>
#include <span>

/// Reads PNG and JPG files that lie in memory. They may be damaged, or made to do harm.
///
///     if (const std::unique_ptr<ImageDecoder> decoder = ImageDecoder::Open(file))
///     {
///         Image image(decoder->GetWidth(), decoder->GetHeight(), decoder->GetNaturalFormat());
///         if (decoder->Decode(image)) ...
///     }
class ImageDecoder
{
public:
    /// Null for other files, and when not even the size can be read. The file must outlive the decoder.
    static std::unique_ptr<ImageDecoder> Open(std::span<const uint8_t> file);
    virtual ~ImageDecoder() = default;

    int GetWidth() const { return m_Width; }
    int GetHeight() const { return m_Height; }
    /// The format that textures get from such a file.
    virtual GraphicsFormat GetNaturalFormat() const = 0;

    /// Once. The image must have the size of the file, and 8 bits a channel: those of PNG files always have alpha.
    virtual bool Decode(const ImageReference& image) = 0;

protected:
    int m_Width = 0;
    int m_Height = 0;
};

/// Whether PNG files that tell their gamma are converted to a display of gamma 2. Off at first.
bool GetEnableLegacyPngGammaRuntimeLoadBehavior();
void SetEnableLegacyPngGammaRuntimeLoadBehavior(bool enable);

std::unique_ptr<ImageDecoder> OpenPNG(std::span<const uint8_t> file);
std::unique_ptr<ImageDecoder> OpenJPG(std::span<const uint8_t> file);
