#include "Runtime/Graphics/Image.h"

#include <algorithm>
#include <cstring>

Image::Image(int width, int height, GraphicsFormat format)
{
    m_Format = format;
    m_Width = width;
    m_Height = height;
    m_RowBytes = width * GetBlockSize(format);
    m_Buffer.resize(size_t(m_RowBytes) * height, 0);
    m_Pixels = m_Buffer.data();
}

void ImageReference::BlitImageAt(int x, int y, const ImageReference& source)
{
    const int left = std::max(x, 0), right = std::min(x + source.m_Width, m_Width);
    if (source.m_Format != m_Format || left >= right)
        return;
    const int pixelSize = GetBlockSize(m_Format);
    for (int row = std::max(y, 0); row < std::min(y + source.m_Height, m_Height); ++row)
        memcpy(GetRowPtr(row) + left * pixelSize, source.GetRowPtr(row - y) + (left - x) * pixelSize,
               size_t(right - left) * pixelSize);
}
