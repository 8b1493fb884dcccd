// The sprites along the line.

#include "Modules/SpriteShape/SpriteShapeBuilder.h"

#include <algorithm>
#include <cmath>

static constexpr float kSamePlace = 0.01F;

/// The most points of a path: its quads have four vertices each, and indices of 16 bits.
static constexpr size_t kMostTilePoints = 65536 / 4 + 1;

/// Cuts the samples where a tile ends, and keeps those in between.
void SpriteShapeBuilder::CutIntoTiles(const Segment& segment, float tileWidth, dynamic_array<TilePoint>& path) const
{
    if (tileWidth < kSamePlace)
        tileWidth *= std::ceil(kSamePlace / tileWidth); // single tiles would be too small to see
    const auto add = [&](const Vector2f& position, float height, int32_t sprite)
    {
        if (path.empty() || Magnitude(position - path.back().position) > kSamePlace)
            path.push_back({position, height, sprite});
    };
    const uint32_t last = GetEndSample(segment) - 1;
    uint32_t curve = segment.first;
    int32_t sprite = m_Points[curve].sprite;
    float passed = 0; // how much of the tile is used up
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
    if (path.size() > 1) // add() may have left it out: the strip would end too early
        path.back() = {m_Samples[last], m_Heights[last], sprite};
}

/// The width of the part of the sprite that is repeated.
float SpriteShapeBuilder::GetTileWidth(const Segment& segment) const
{
    const float innerWidth = m_Edges[segment.sprite].GetInnerWidth();
    if (!m_Settings.stretchTiles)
        return innerWidth;
    float length = 0;
    for (uint32_t i = GetFirstSample(segment); i + 1 < GetEndSample(segment); ++i)
        length += Magnitude(m_Samples[i + 1] - m_Samples[i]);
    const float stretched = length / std::max(std::ceil(length / innerWidth - 0.5F), 1.0F);
    return stretched > 0 ? stretched : innerWidth; // the line may have no length, or no end
}

void SpriteShapeBuilder::BuildStrip(const Segment& segment, float z)
{
    const ShapeSpriteInfo& sprite = m_Edges[segment.sprite];
    const Point &start = m_Points[segment.first], &end = m_Points[segment.last];
    const uint32_t first = GetFirstSample(segment), last = GetEndSample(segment) - 1;
    if (!sprite.hasTexture || sprite.GetInnerWidth() <= 0)
        return;

    // The ends of a strip may be caps, which show the sprite's borders.
    const bool isRing =
        segment.first == 0 && segment.last == m_Points.size() - 1 && start.mode == ShapeBuildPoint::kContinuous;
    const bool hasCaps =
        m_Settings.useSpriteBorders && !m_HasBevels && !isRing && start.corner == kNone && end.corner == kNone;
    const Caps caps = {hasCaps && sprite.border.left > 0, hasCaps && sprite.border.right > 0};

    const float tileWidth = GetTileWidth(segment);
    dynamic_array<TilePoint> path(kMemTempJobAlloc);
    if (caps.left)
        path.push_back({m_Samples[first] + sprite.border.left * NormalizeSafe(m_Samples[first] - m_Samples[first + 1]),
                        m_Heights[first], start.sprite});
    CutIntoTiles(segment, tileWidth, path);
    if (caps.right)
        path.push_back({m_Samples[last] + sprite.border.right * NormalizeSafe(m_Samples[last] - m_Samples[last - 1]),
                        m_Heights[last], end.sprite});
    if (path.size() < 2)
        return;

    Vector2f behind = path.back().position; // the point after the end, if the strip goes on without a seam
    if (end.mode == ShapeBuildPoint::kContinuous || end.mode == ShapeBuildPoint::kBevel)
        behind = m_Samples[last + 2 < m_Samples.size() ? last + 2 : 1];
    dynamic_array<EdgeQuad> quads(path.size() - 1, kMemTempJobAlloc);
    ComputeEdgeQuads(path, sprite.size.y, behind, quads);
    ComputeEdgeUVs(path, caps, tileWidth, quads);
    for (size_t i = 0; i < quads.size(); ++i)
        EmitEdgeQuads(quads[i], path[i], sprite, z);
}

/// Each quad begins where the one before it ends.
void SpriteShapeBuilder::ComputeEdgeQuads(std::span<const TilePoint> path, float height, const Vector2f& behind,
                                          std::span<EdgeQuad> quads)
{
    const auto getWay = [&](size_t i) { return NormalizeSafe(path[i + 1].position - path[i].position); };
    const auto cross = [&](size_t point, const Vector2f& way, float factor)
    {
        const Vector2f side = TurnLeft(way) * (factor * height / 2);
        return Column{path[point].position - side, path[point].position + side, factor};
    };
    const Vector2f wayBehind = NormalizeSafe(behind - path.back().position);
    Column end = cross(0, getWay(0), path[0].height);
    Column unfolded = end;
    for (size_t i = 0; i < quads.size(); ++i)
    {
        const Column start = end;
        Vector2f way = getWay(i);
        if (i + 1 < quads.size())
            way = i == 0 ? getWay(1) : NormalizeSafe(way + getWay(i + 1));
        else if (wayBehind != Vector2f::kZero)
            way = wayBehind;
        if (way != Vector2f::kZero) // else it turns back on itself
            unfolded = cross(i + 1, way, path[i + 1].height);
        end = unfolded;

        // In narrow bends one side would run backwards.
        const Vector2f across = start.top - start.bottom;
        const auto isBehind = [&](const Vector2f& place)
        { return (place - start.bottom).x * across.y < (place - start.bottom).y * across.x; };
        const bool isBottomBehind = isBehind(end.bottom), isTopBehind = isBehind(end.top);
        if (i > 0 && isBottomBehind && !isTopBehind)
            end.bottom = start.bottom;
        else if (i > 0 && isTopBehind && !isBottomBehind)
            end.top = start.top;
        quads[i] = {start, end};
    }
}

/// Caps show the borders, all others a part of a tile.
void SpriteShapeBuilder::ComputeEdgeUVs(std::span<const TilePoint> path, const Caps& caps, float tileWidth,
                                        std::span<EdgeQuad> quads) const
{
    const ShapeSpriteInfo& first = m_Edges[path[0].sprite];
    const float innerWidth = first.size.x - first.border.left - first.border.right;
    float shown = 0; // how much of the sprite's inner part the quads so far have shown
    for (size_t i = 0; i < quads.size(); ++i)
    {
        EdgeQuad& quad = quads[i];
        const ShapeSpriteInfo& own = m_Edges[path[i].sprite];
        if (i == 0 && caps.left)
        {
            quad.startU = 0;
            quad.endU = own.border.left / own.size.x;
        }
        else if (i + 1 == quads.size() && caps.right)
        {
            quad.startU = 1 - own.border.right / own.size.x;
            quad.endU = 1;
        }
        else
        {
            if (innerWidth - shown < kSamePlace)
                shown = 0;
            quad.startU = (first.border.left + shown) / first.size.x;
            const float length = Magnitude(path[i + 1].position - path[i].position);
            shown = std::min(shown + length * innerWidth / tileWidth, innerWidth);
            quad.endU = (first.border.left + shown) / first.size.x;
        }
    }
}

/// The sprite's bottom and top borders keep their height; what lies between them takes the rest.
void SpriteShapeBuilder::EmitEdgeQuads(const EdgeQuad& quad, const TilePoint& tile,
                                       const ShapeSpriteInfo& segmentSprite, float z)
{
    constexpr int kRows = 4;
    constexpr uint16_t kBands[] = {0, 3, 1, 0, 2, 3, 2, 5, 3, 2, 4, 5, 4, 7, 5, 4, 6, 7};
    const ShapeSpriteInfo& sprite = m_Edges[tile.sprite];
    const float bottomBorder = segmentSprite.border.bottom, topBorder = segmentSprite.border.top;
    const float v[kRows] = {0, sprite.border.bottom / sprite.size.y, 1 - sprite.border.top / sprite.size.y, 1};
    ShapeVertex vertices[2 * kRows];
    for (const Column* column : {&quad.start, &quad.end})
    {
        const bool isEnd = column == &quad.end;
        const float u = isEnd ? quad.endU : quad.startU;
        const Vector2f across = column->top - column->bottom, up = NormalizeSafe(across) * column->height;
        const Vector2f places[kRows] = {column->bottom, column->bottom + up * bottomBorder,
                                        column->top - up * topBorder, column->top};
        for (int row = 0; row < kRows; ++row)
        {
            const Vector2f place = places[row] + across * (0.5F - sprite.pivotY);
            vertices[2 * row + isEnd] = {Vector3f(place.x, place.y, z), sprite.MapUV({u, v[row]})};
        }
    }
    const int firstRow = bottomBorder > 0 ? 0 : 1, lastRow = topBorder > 0 ? 3 : 2;
    const std::span<const ShapeVertex> used(vertices + 2 * firstRow, vertices + 2 * (lastRow + 1));
    AddTriangles(1 + uint32_t(tile.sprite), used, {kBands, size_t(6 * (lastRow - firstRow))});
}
