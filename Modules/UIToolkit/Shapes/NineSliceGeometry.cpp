#include "Modules/UIToolkit/Shapes/ShapeGeometry.h"
#include "Modules/UIToolkit/Shapes/ShapePieces.h"

#include <algorithm>

namespace
{
constexpr float kSliceMargin = 4.0F;

/// The four lines of the grid on one axis: in the rectangle, and in the texture.
struct SliceLines
{
    float position[4];
    float texture[4];
};

float ClampToOne(float value)
{
    return std::min(std::max(0.0F, value), 1.0F); // 0 for NaN
}

/// `first` and `last` are the outer slices, which shrink together when the rectangle has no room for them.
SliceLines GetSliceLines(float start, float size, int32_t first, int32_t last, float scale)
{
    float sizes[2] = {std::max(0.0F, scale * float(first)), std::max(0.0F, scale * float(last))};
    const float sum = sizes[0] + sizes[1];
    if (sum > size)
        for (float& slice : sizes)
            slice *= size / sum;
    return {{start, start + sizes[0], start + size - sizes[1], start + size}, {}};
}

/// Rectangles of positions and of the texture: left, top, right, bottom.
struct SliceCell
{
    Vector2f from, to;
    Vector2f uvFrom, uvTo;
};

float Map(float value, float from, float to, float resultFrom, float resultTo)
{
    return from == to ? resultFrom : resultFrom + (value - from) / (to - from) * (resultTo - resultFrom);
}

Vector2f MapToTexture(const SliceCell& cell, float x, float y)
{
    return Vector2f(Map(x, cell.from.x, cell.to.x, cell.uvFrom.x, cell.uvTo.x),
                    Map(y, cell.from.y, cell.to.y, cell.uvFrom.y, cell.uvTo.y));
}

/// A quad whose last two vertices lie beyond the true edge; `thickness` is the way from the first two to that edge.
void AddSliceStrip(MeshBuildBuffer& buffer, const UIRVertex& style, const QuadCorners& corners, float thickness)
{
    const size_t base = buffer.vertices.size();
    const Vector2f arc((thickness + kSliceMargin) / thickness, 0.0F);
    for (int i = 0; i < 4; ++i)
        WriteArcVertex(buffer, style, corners[i], i < 2 ? Vector2f::kZero : arc);
    buffer.WriteTriangle(base, base + 1, base + 2);
    buffer.WriteTriangle(base, base + 2, base + 3);
}

/// Adds the corner at the top left: a square, and a strip for what is left of the longer side.
void AddNineSliceCorner(MeshBuildBuffer& buffer, const UIRVertex& style, const SliceCell& cell)
{
    const Vector2f size = cell.to - cell.from;
    const Vector2f outer = cell.from - Vector2f(kSliceMargin, kSliceMargin);
    const float side = std::min(size.x, size.y);
    const Vector2f inner = cell.from + Vector2f(side, side);
    if (size.y > side + kMinShapeSize)
        AddSliceStrip(buffer, style,
                      {inner, Vector2f(inner.x, cell.to.y), Vector2f(outer.x, cell.to.y), Vector2f(outer.x, inner.y)},
                      side);
    else if (size.x > side + kMinShapeSize)
        AddSliceStrip(buffer, style,
                      {Vector2f(cell.to.x, inner.y), inner, Vector2f(inner.x, outer.y), Vector2f(cell.to.x, outer.y)},
                      side);

    const size_t base = buffer.vertices.size();
    const Vector2f arc((side + kSliceMargin) / side, 0.0F);
    WriteArcVertex(buffer, style, inner, Vector2f::kZero);
    WriteArcVertex(buffer, style, Vector2f(outer.x, inner.y), arc);
    WriteArcVertex(buffer, style, outer, arc);
    WriteArcVertex(buffer, style, inner, Vector2f::kZero);
    WriteArcVertex(buffer, style, outer, arc);
    WriteArcVertex(buffer, style, Vector2f(inner.x, outer.y), arc);
    buffer.WriteTriangle(base, base + 1, base + 2);
    buffer.WriteTriangle(base + 3, base + 4, base + 5);
}

/// The cell between two corners, or the one in the middle.
void AddNineSliceEdge(MeshBuildBuffer& buffer, const UIRVertex& style, const SliceCell& cell, int column, int row)
{
    const Vector2f from = cell.from;
    const Vector2f to = cell.to;
    const Vector2f size = to - from;
    if (row == 0)
        AddSliceStrip(buffer, style,
                      {to, Vector2f(from.x, to.y), Vector2f(from.x, from.y - kSliceMargin),
                       Vector2f(to.x, from.y - kSliceMargin)},
                      size.y);
    else if (row == 2)
        AddSliceStrip(
            buffer, style,
            {from, Vector2f(to.x, from.y), Vector2f(to.x, to.y + kSliceMargin), Vector2f(from.x, to.y + kSliceMargin)},
            size.y);
    else if (column == 0)
        AddSliceStrip(buffer, style,
                      {Vector2f(to.x, from.y), to, Vector2f(from.x - kSliceMargin, to.y),
                       Vector2f(from.x - kSliceMargin, from.y)},
                      size.x);
    else if (column == 2)
        AddSliceStrip(
            buffer, style,
            {Vector2f(from.x, to.y), from, Vector2f(to.x + kSliceMargin, from.y), Vector2f(to.x + kSliceMargin, to.y)},
            size.x);
    else
    {
        const size_t base = buffer.vertices.size();
        for (const Vector2f corner : {to, Vector2f(from.x, to.y), from, Vector2f(to.x, from.y)})
            WriteShapeVertex(buffer, style, corner);
        buffer.WriteTriangle(base, base + 1, base + 2);
        buffer.WriteTriangle(base, base + 2, base + 3);
    }
}

void WriteGrid(MeshBuildBuffer& buffer, const UIRVertex& style, const SliceLines& columns, const SliceLines& rows)
{
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
        {
            const SliceCell cell = {
                .from = Vector2f(columns.position[column], rows.position[row]),
                .to = Vector2f(columns.position[column + 1], rows.position[row + 1]),
                .uvFrom = Vector2f(columns.texture[column], rows.texture[row]),
                .uvTo = Vector2f(columns.texture[column + 1], rows.texture[row + 1]),
            };
            // A side without a slice has no cells of its own.
            if ((column != 1 && !(cell.to.x > cell.from.x)) || (row != 1 && !(cell.to.y > cell.from.y)))
                continue;

            const size_t firstVertex = buffer.vertices.size();
            if (column != 1 && row != 1)
            {
                MirroredPiece corner(buffer);
                AddNineSliceCorner(buffer, style, cell);
                corner.Mirror((cell.from + cell.to) * 0.5F, column == 2, row == 2);
            }
            else
            {
                AddNineSliceEdge(buffer, style, cell, column, row);
            }
            for (size_t i = firstVertex; i < buffer.vertices.size(); ++i)
                buffer.vertices[i].uv =
                    MapToTexture(cell, buffer.vertices[i].position.x, buffer.vertices[i].position.y);
        }
}

/// Writes a grid for a sprite of whose frame only a part has pixels. The grid is that of the frame, and what lies
/// outside is cut off.
void WriteClippedGrid(MeshBuildBuffer& buffer, const UIRVertex& style, const RectParams& params,
                      const SliceLines& columns, const SliceLines& rows)
{
    constexpr float kMinTexels = 1e-5F;
    const Vector2f frame = params.spriteSize;
    const std::array<int32_t, 4>& slices = params.slices;
    const float texelColumns[] = {0.0F, float(std::max(slices[0], 0)), frame.x - float(std::max(slices[2], 0)),
                                  frame.x};
    const float texelRows[] = {0.0F, float(std::max(slices[1], 0)), frame.y - float(std::max(slices[3], 0)), frame.y};
    const Vector2f low(params.subRect.x * frame.x, params.subRect.y * frame.y);
    const Vector2f size(params.subRect.width * frame.x, params.subRect.height * frame.y);
    if (!(size.x > kMinTexels && size.y > kMinTexels))
        return;

    const SliceCell texture = {
        .from = low,
        .to = low + size,
        .uvFrom = Vector2f(params.uv.x, params.uv.GetBottom()),
        .uvTo = Vector2f(params.uv.GetRight(), params.uv.y),
    };
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
        {
            const Vector2f from(texelColumns[column], texelRows[row]);
            const Vector2f to(texelColumns[column + 1], texelRows[row + 1]);
            // Where the slices meet, nothing is stretched between them. Buttons have been drawn to suit that.
            if (!(to.x - from.x > kMinTexels && to.y - from.y > kMinTexels))
                continue;
            const float left = std::max(from.x, low.x), right = std::min(to.x, low.x + size.x);
            const float top = std::max(from.y, low.y), bottom = std::min(to.y, low.y + size.y);
            if (!(right - left > kMinShapeSize && bottom - top > kMinShapeSize))
                continue;

            const size_t base = buffer.vertices.size();
            for (const Vector2f texel :
                 {Vector2f(left, top), Vector2f(right, top), Vector2f(left, bottom), Vector2f(right, bottom)})
            {
                WriteShapeVertex(
                    buffer, style,
                    Vector2f(Map(texel.x, from.x, to.x, columns.position[column], columns.position[column + 1]),
                             Map(texel.y, from.y, to.y, rows.position[row], rows.position[row + 1])));
                buffer.vertices.back().uv = MapToTexture(texture, texel.x, texel.y);
            }
            buffer.WriteTriangle(base, base + 1, base + 2);
            buffer.WriteTriangle(base + 1, base + 3, base + 2);
        }
}
} // namespace

void NineSliceGeometry(const RectParams& params, MeshBuildBuffer& buffer, float depth)
{
    const Rectf& rect = params.rect;
    if (IsTooSmall(rect))
        return;
    const auto [left, top, right, bottom] = params.slices;
    const UIRVertex style = MakeShapeVertex(params.color, params.ids, depth);
    SliceLines columns = GetSliceLines(rect.x, rect.width, left, right, params.sliceScale);
    SliceLines rows = GetSliceLines(rect.y, rect.height, top, bottom, params.sliceScale);
    if (params.subRect == Rectf(0.0F, 0.0F, 1.0F, 1.0F))
    {
        // Slices that had to shrink show as much of the texture as before.
        const auto getFraction = [&](int32_t slice, float textureSize)
        { return ClampToOne(params.texelsPerSlice * float(std::max(slice, 0)) / textureSize); };
        const Rectf& uv = params.uv;
        const Vector2f size = params.textureSize;
        columns.texture[0] = uv.x;
        columns.texture[1] = uv.x + getFraction(left, size.x);
        columns.texture[2] = uv.GetRight() - getFraction(right, size.x);
        columns.texture[3] = uv.GetRight();
        rows.texture[0] = uv.GetBottom();
        rows.texture[1] = uv.GetBottom() - getFraction(top, size.y);
        rows.texture[2] = uv.y + getFraction(bottom, size.y);
        rows.texture[3] = uv.y;
        WriteGrid(buffer, style, columns, rows);
    }
    else
    {
        WriteClippedGrid(buffer, style, params, columns, rows);
    }

    const Rectf& region = params.uvRegion;
    for (UIRVertex& vertex : buffer.vertices)
        vertex.uv = Vector2f(vertex.uv.x * region.width + region.x, vertex.uv.y * region.height + region.y);
}
