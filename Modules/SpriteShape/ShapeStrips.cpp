// The sprites along the line.

#include "Modules/SpriteShape/SpriteShapeBuilder.h"

#include <algorithm>
#include <cmath>

static constexpr float kSamePlace = 0.01F;

/// One that has no room for the indices of another quad is complete.
static constexpr size_t kMostTilePoints = 65536 / 4 + 1;

/// Cuts the samples where a tile ends, and keeps those in between.
void SpriteShapeBuilder::CutIntoTiles(const Segment& segment, float tileWidth, dynamic_array<TilePoint>& path) const
{
    if (tileWidth < kSamePlace)
        tileWidth *= std::ceil(kSamePlace / tileWidth); // nobody sees single ones
    const auto add = [&](const Vector2f& position, float height, int32_t sprite)
    {
        if (path.empty() || Magnitude(position - path.back().position) > kSamePlace)
            path.push_back({position, height, sprite});
    };
    const uint32_t last = GetEndSample(segment) - 1;
    uint32_t curve = segment.first;
    int32_t sprite = m_Points[curve].sprite;
    float passed = 0; // of the tile
    for (uint32_t i = GetFirstSample(segment); i < last; ++i)
    {
        const Vector2f way = m_Samples[i + 1] - m_Samples[i];
        const float length = Magnitude(way);
        add(m_Samples[i], m_Heights[i], sprite);
        while (curve + 1 < segment.last && m_Points[curve + 1].firstSample <= i)
            ++curve;
        sprite = m_Points[curve].sprite;
        float place = tileWidth - passed;
        for (; place < length && path.size() < kMostTilePoints; place += tileWidth)
        {
            const float part = place / length;
            add(m_Samples[i] + way * part, m_Heights[i] + (m_Heights[i + 1] - m_Heights[i]) * part, sprite);
            if (place + tileWidth == place)
                return; // too far out for floats
        }
        passed = length - (place - tileWidth);
    }
    add(m_Samples[last], m_Heights[last], sprite);
}

void SpriteShapeBuilder::BuildStrip(const Segment& segment, float z)
{
    const ShapeSpriteInfo& sprite = m_Edges[segment.sprite];
    const Point &start = m_Points[segment.first], &end = m_Points[segment.last];
    const uint32_t first = GetFirstSample(segment), last = GetEndSample(segment) - 1;
    const float innerWidth = sprite.GetInnerWidth();
    if (!sprite.hasTexture || innerWidth <= 0)
        return;

    // Its ends may be caps: the sprite's borders.
    const bool isRing =
        segment.first == 0 && segment.last == m_Points.size() - 1 && start.mode == ShapeBuildPoint::kContinuous;
    const bool hasCaps =
        m_Settings.useSpriteBorders && !m_HasBevels && !isRing && start.corner == kNone && end.corner == kNone;
    const bool hasLeftCap = hasCaps && sprite.border.left > 0, hasRightCap = hasCaps && sprite.border.right > 0;

    float tileWidth = innerWidth;
    if (m_Settings.stretchTiles)
    {
        float length = 0;
        for (uint32_t i = first; i < last; ++i)
            length += Magnitude(m_Samples[i + 1] - m_Samples[i]);
        tileWidth = length / std::max(std::ceil(length / innerWidth - 0.5F), 1.0F);
    }

    dynamic_array<TilePoint> path(kMemTempJobAlloc);
    if (hasLeftCap)
        path.push_back({m_Samples[first] + sprite.border.left * NormalizeSafe(m_Samples[first] - m_Samples[first + 1]),
                        m_Heights[first], start.sprite});
    CutIntoTiles(segment, tileWidth, path);
    if (hasRightCap)
        path.push_back({m_Samples[last] + sprite.border.right * NormalizeSafe(m_Samples[last] - m_Samples[last - 1]),
                        m_Heights[last], end.sprite});
    if (path.size() < 2)
        return;

    // Where the strip goes on without a seam
    Vector2f behind = path.back().position;
    if (end.mode == ShapeBuildPoint::kContinuous)
        behind = m_Samples[last + 2 < m_Samples.size() ? last + 2 : 1];

    const size_t quadCount = path.size() - 1;
    const auto getWay = [&](size_t i) { return NormalizeSafe(path[i + 1].position - path[i].position); };
    const auto place = [&](Column& column, size_t point, const Vector2f& way, float halfHeight)
    {
        const Vector2f side = TurnLeft(way) * halfHeight;
        column.bottom = path[point].position - side;
        column.top = path[point].position + side;
    };
    Column from, to, unfolded;
    const ShapeSpriteInfo& firstSprite = m_Edges[path[0].sprite];
    const float tiledWidth = firstSprite.size.x - firstSprite.border.left - firstSprite.border.right;
    float tiled = 0; // of the sprite's inner part
    float u = firstSprite.border.left / firstSprite.size.x;
    for (size_t i = 0; i < quadCount; ++i)
    {
        const float halfHeight = path[i].height * sprite.size.y / 2;
        const bool isLast = i == quadCount - 1;
        if (i == 0)
            place(from, 0, getWay(0), halfHeight);

        Vector2f way = getWay(i);
        if (isLast && Magnitude(behind - path.back().position) >= 1e-5F)
            way = NormalizeSafe(behind - path.back().position);
        else if (!isLast)
            way = i == 0 ? getWay(1) : NormalizeSafe(getWay(i) + getWay(i + 1));
        if (way == Vector2f::kZero)
            to = unfolded; // it turns back on itself
        else
            place(to, i + 1, way, halfHeight);
        unfolded = to;
        if (i > 0)
        {
            // In narrow bends one side would run backwards.
            const Vector2f across = from.top - from.bottom;
            const auto isBehind = [&](const Vector2f& place)
            { return (place - from.bottom).x * across.y < (place - from.bottom).y * across.x; };
            const bool isBottomBehind = isBehind(to.bottom), isTopBehind = isBehind(to.top);
            if (isBottomBehind && !isTopBehind)
                to.bottom = from.bottom;
            else if (isTopBehind && !isBottomBehind)
                to.top = from.top;
        }

        const ShapeSpriteInfo& own = m_Edges[path[i].sprite];
        if (i == 0 && hasLeftCap)
        {
            from.u = 0;
            to.u = own.border.left / own.size.x;
        }
        else if (isLast && hasRightCap)
        {
            from.u = (own.size.x - own.border.right) / own.size.x;
            to.u = 1;
        }
        else
        {
            const bool isNewTile = tiledWidth - tiled < kSamePlace;
            from.u = isNewTile ? firstSprite.border.left / firstSprite.size.x : u;
            tiled =
                (isNewTile ? 0 : tiled) + Magnitude(path[i + 1].position - path[i].position) * tiledWidth / tileWidth;
            tiled = std::min(tiled, tiledWidth);
            u = to.u = (firstSprite.border.left + tiled) / firstSprite.size.x;
        }
        EmitEdgeQuads(from, to, path[i], sprite, z);
        from = to;
    }
}

/// The sprite's bottom and top borders keep their height; what lies between them takes the rest.
void SpriteShapeBuilder::EmitEdgeQuads(const Column& start, const Column& end, const TilePoint& tile,
                                       const ShapeSpriteInfo& segmentSprite, float z)
{
    constexpr int kRows = 4;
    constexpr uint16_t kBands[] = {0, 3, 1, 0, 2, 3, 2, 5, 3, 2, 4, 5, 4, 7, 5, 4, 6, 7};
    const ShapeSpriteInfo& sprite = m_Edges[tile.sprite];
    const float bottomBorder = segmentSprite.border.bottom, topBorder = segmentSprite.border.top;
    const float v[kRows] = {0, sprite.border.bottom / sprite.size.y, 1 - sprite.border.top / sprite.size.y, 1};
    ShapeVertex vertices[2 * kRows];
    for (const Column* column : {&start, &end})
    {
        const Vector2f across = column->top - column->bottom, up = NormalizeSafe(across) * tile.height;
        const Vector2f places[kRows] = {column->bottom, column->bottom + up * bottomBorder,
                                        column->top - up * topBorder, column->top};
        for (int row = 0; row < kRows; ++row)
        {
            const Vector2f place = places[row] + across * (0.5F - sprite.pivotY);
            vertices[2 * row + (column == &end)] = {Vector3f(place.x, place.y, z), sprite.MapUV({column->u, v[row]})};
        }
    }
    const int firstRow = bottomBorder > 0 ? 0 : 1, lastRow = topBorder > 0 ? 3 : 2;
    const std::span<const ShapeVertex> used(vertices + 2 * firstRow, vertices + 2 * (lastRow + 1));
    if (AddTriangles(1 + uint32_t(tile.sprite), used, {kBands, size_t(6 * (lastRow - firstRow))}))
        for (const ShapeVertex& vertex : used)
            m_Bounds.Encapsulate(vertex.position);
}
