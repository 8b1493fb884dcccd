#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Graphics/GraphicsFormat.h"

/// Pixels in memory that somebody else owns. The first row is the lowest.
// Provisional: images are neither converted nor scaled.
class ImageReference
{
public:
    ImageReference() = default;
    ImageReference(int width, int height, int rowBytes, GraphicsFormat format, void* pixels)
        : m_Format(format)
        , m_Width(width)
        , m_Height(height)
        , m_RowBytes(rowBytes)
        , m_Pixels(static_cast<uint8_t*>(pixels))
    {
    }

    GraphicsFormat GetFormat() const { return m_Format; }
    int GetWidth() const { return m_Width; }
    int GetHeight() const { return m_Height; }
    int GetRowBytes() const { return m_RowBytes; }
    uint8_t* GetRowPtr(int y) const { return m_Pixels + ptrdiff_t(y) * m_RowBytes; }

    /// Copies the source to this place. What does not fit is left out. Nothing happens between different formats.
    void BlitImageAt(int x, int y, const ImageReference& source);

protected:
    GraphicsFormat m_Format = kFormatNone;
    int m_Width = 0;
    int m_Height = 0;
    int m_RowBytes = 0;
    uint8_t* m_Pixels = nullptr;
};

/// Owns its pixels. They begin as zeros.
class Image : public ImageReference
{
public:
    Image(int width, int height, GraphicsFormat format);
    Image(const Image&) = delete;

private:
    dynamic_array<uint8_t> m_Buffer;
};
