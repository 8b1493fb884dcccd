#include "Modules/TextRendering/Fonts/GlyphPacker.h"

#include <algorithm>

void GlyphPacker::Reset(int32_t textureWidth, int32_t textureHeight, int32_t blockSize)
{
    m_BlockSize = blockSize;
    m_BlocksPerRow = textureWidth / blockSize;
    m_BlockCount = m_BlocksPerRow * (textureHeight / blockSize);
    m_Block = 0;
    StartBlock();
}

void GlyphPacker::StartBlock()
{
    m_Cells.clear();
    m_Corners = {{0, 0}};
    m_Cursor = m_Corners.begin();
}

bool GlyphPacker::IsFree(const Cell& cell) const
{
    return std::none_of(m_Cells.begin(), m_Cells.end(),
                        [&](const Cell& other)
                        {
                            return cell.x < other.x + other.width && other.x < cell.x + cell.width &&
                                   cell.y < other.y + other.height && other.y < cell.y + cell.height;
                        });
}

std::set<GlyphPacker::Corner>::iterator GlyphPacker::FindCorner(int32_t width, int32_t height)
{
    const auto fits = [&](const Corner& corner)
    {
        return corner.x + width <= m_BlockSize && corner.y + height <= m_BlockSize &&
               IsFree({corner.x, corner.y, width, height});
    };
    const auto found = std::find_if(m_Cursor, m_Corners.end(), fits);
    return found != m_Corners.end() || m_Cursor == m_Corners.begin()
               ? found
               : std::find_if(m_Corners.begin(), m_Corners.end(), fits);
}

/// Moves a cell to the left as far as it goes, and then up.
void GlyphPacker::Slide(Cell& cell) const
{
    int32_t x = 0;
    for (const Cell& other : m_Cells)
        if (other.x < cell.x && cell.y < other.y + other.height && other.y < cell.y + cell.height)
            x = std::max(x, other.x + other.width);
    cell.x = x;
    int32_t y = 0;
    for (const Cell& other : m_Cells)
        if (other.y < cell.y && cell.x < other.x + other.width && other.x < cell.x + cell.width)
            y = std::max(y, other.y + other.height);
    cell.y = y;
}

GlyphPacker::Result GlyphPacker::Place(int32_t width, int32_t height, Position& position)
{
    if (width > m_BlockSize || height > m_BlockSize)
        return kTooLarge;
    auto corner = FindCorner(width, height);
    if (corner == m_Corners.end())
    {
        if (m_Block + 1 >= m_BlockCount)
            return kFull;
        ++m_Block;
        StartBlock();
        corner = m_Corners.begin();
    }

    Cell cell = {corner->x, corner->y, width, height};
    Slide(cell);
    m_Cells.push_back(cell);
    m_Cursor = m_Corners.erase(corner);
    if (cell.x + width < m_BlockSize)
        m_Corners.insert({cell.x + width, cell.y});
    if (cell.y + height < m_BlockSize)
        m_Corners.insert({cell.x, cell.y + height});

    position = {m_Block % m_BlocksPerRow * m_BlockSize + cell.x, m_Block / m_BlocksPerRow * m_BlockSize + cell.y};
    return kPlaced;
}
