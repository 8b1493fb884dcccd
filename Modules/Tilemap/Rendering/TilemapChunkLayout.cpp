#include "Modules/Tilemap/Rendering/TilemapChunkLayout.h"

static int32_t DivideDown(int64_t value, int32_t divisor)
{
    return int32_t(value >= 0 ? value / divisor : -((divisor - 1 - value) / divisor));
}

int32_t TilemapChunkLayout::GetShift(int32_t row) const
{
    if (!isHexagonal)
        return 0;
    const int32_t drawnBefore = IsFromTop() ? height - 1 - row : row;
    const int32_t first = IsFromTop() ? -height : IsFromRight() ? 0 : -1;
    return (first + (IsFromRight() ? drawnBefore : -drawnBefore)) / 2;
}

int3_storage TilemapChunkLayout::GetChunk(const int3_storage& cell) const
{
    const int32_t y = DivideDown(cell.y, height);
    return {DivideDown(int64_t(cell.x) - GetShift(cell.y - y * height), width), y, 0};
}

TilemapRegion TilemapChunkLayout::GetRegion(const int3_storage& chunk) const
{
    const int32_t x = chunk.x * width, y = chunk.y * height;
    const auto [least, most] = std::minmax({GetShift(0), GetShift(height - 1)});
    return {x + least, y, x + most + width - 1, y + height - 1};
}

bool TilemapChunkLayout::IsDrawnBefore(const int3_storage& a, const int3_storage& b) const
{
    if (a.y != b.y)
        return (a.y < b.y) != IsFromTop();
    return a.x != b.x && (a.x < b.x) != IsFromRight();
}
