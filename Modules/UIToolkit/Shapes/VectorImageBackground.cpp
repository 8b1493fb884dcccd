#include "Modules/UIToolkit/Shapes/VectorImageBackground.h"

#include "Modules/UIToolkit/Shapes/MeshBuildBuffer.h"
#include "Runtime/Math/Angles.h"

#include <algorithm>
#include <cmath>

static ColorRGBA32 Multiply(ColorRGBA32 a, ColorRGBA32 b)
{
    const auto channel = [](uint8_t x, uint8_t y) { return uint8_t((x + 1) * y >> 8); };
    return ColorRGBA32(channel(a.r, b.r), channel(a.g, b.g), channel(a.b, b.b), channel(a.a, b.a));
}

static ColorRGBA32 Mix(ColorRGBA32 from, ColorRGBA32 to, float t)
{
    return ColorRGBA32(Lerp(ColorRGBAf(from), ColorRGBAf(to), t));
}

bool VectorImageBackground::CanBeDrawn() const
{
    return size.x > 0.0F && size.y > 0.0F &&
           std::all_of(indices.begin(), indices.end(), [this](uint16_t index) { return index < vertices.size(); });
}

/// Gives all vertices what the element adds to the image.
void VectorImageBackground::Finish(MeshBuildBuffer& buffer) const
{
    if (buffer.vertices.size() > MeshBuildBuffer::kMaxVertexCount)
    {
        buffer.Clear();
        return;
    }
    const ColorRGBA32 tintBytes(tint);
    for (UIRVertex& vertex : buffer.vertices)
    {
        vertex.tint = Multiply(tintBytes, vertex.tint);
        vertex.ids = {0, 0, 0, ids.id};
        vertex.pageIds = {0, 0, ids.firstPageId, ids.secondPageId};
        vertex.flags = {0, 0, vertex.flags[UIRVertex::kHasArcs], uint8_t(ids.isSet != 0)};
        vertex.SetSettingIndex(uint16_t(vertex.GetSettingIndex() + uint16_t(settingIndexOffset)));
    }
}

namespace
{
/// Cuts triangles off at the sides of a rectangle.
class TriangleCropper
{
public:
    TriangleCropper(const Rectf& rect, MeshBuildBuffer& buffer)
        : m_Min(rect.GetPosition())
        , m_Max(rect.GetRight(), rect.GetBottom())
        , m_Buffer(buffer)
        , m_MinDistance(1e-5F * std::max(rect.width, rect.height))
    {
    }

    void Add(uint16_t a, uint16_t b, uint16_t c);

private:
    enum Side : uint32_t
    {
        kLeft = 1,
        kTop = 2,
        kRight = 4,
        kBottom = 8
    };
    uint32_t GetSidesCrossed(Vector3f p) const
    {
        return (p.x < m_Min.x) * kLeft | (p.y < m_Min.y) * kTop | (p.x > m_Max.x) * kRight | (p.y > m_Max.y) * kBottom;
    }

    void AddPoint(const UIRVertex& vertex);
    void AddCornersInside(const UIRVertex (&triangle)[3]);
    void AddCrossing(Side side, const UIRVertex& from, const UIRVertex& to);
    void WritePolygon();

    const Vector2f m_Min;
    const Vector2f m_Max;
    MeshBuildBuffer& m_Buffer;
    const float m_MinDistance; ///< points that are closer are one

    std::array<UIRVertex, 3 + 4 + 3 * 4> m_Points{}; // corners of the triangle, of the rectangle, and crossings
    size_t m_PointCount = 0;
};

void TriangleCropper::Add(uint16_t a, uint16_t b, uint16_t c)
{
    const UIRVertex triangle[3] = {m_Buffer.vertices[a], m_Buffer.vertices[b], m_Buffer.vertices[c]};
    const auto [left, right] = std::minmax({triangle[0].position.x, triangle[1].position.x, triangle[2].position.x});
    const auto [top, bottom] = std::minmax({triangle[0].position.y, triangle[1].position.y, triangle[2].position.y});
    if (left >= m_Min.x && right <= m_Max.x && top >= m_Min.y && bottom <= m_Max.y)
    {
        m_Buffer.WriteTriangle(a, b, c);
        return;
    }
    if (!(left < m_Max.x && right > m_Min.x && top < m_Max.y && bottom > m_Min.y))
        return;

    m_PointCount = 0;
    for (const UIRVertex& vertex : triangle)
        if (!GetSidesCrossed(vertex.position))
            AddPoint(vertex);
    AddCornersInside(triangle);
    for (const Side side : {kLeft, kTop, kRight, kBottom})
        for (int i = 0; i < 3; ++i)
            AddCrossing(side, triangle[i], triangle[(i + 1) % 3]);
    WritePolygon();
}

/// Two points in one place have no direction from each other, and would tear the polygon.
void TriangleCropper::AddPoint(const UIRVertex& vertex)
{
    for (size_t i = 0; i < m_PointCount; ++i)
        if (std::abs(m_Points[i].position.x - vertex.position.x) <= m_MinDistance &&
            std::abs(m_Points[i].position.y - vertex.position.y) <= m_MinDistance)
            return;
    m_Points[m_PointCount++] = vertex;
}

void TriangleCropper::AddCornersInside(const UIRVertex (&triangle)[3])
{
    constexpr float kTolerance = 1e-5F;
    const Vector3f a = triangle[0].position, b = triangle[1].position, c = triangle[2].position;
    const float area = (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
    if (area == 0.0F)
        return;
    for (const Vector2f p : {m_Min, Vector2f(m_Max.x, m_Min.y), m_Max, Vector2f(m_Min.x, m_Max.y)})
    {
        const float wb = ((p.x - a.x) * (c.y - a.y) - (p.y - a.y) * (c.x - a.x)) / area;
        const float wc = ((b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x)) / area;
        const float wa = 1.0F - wb - wc;
        if (!(std::min({wa, wb, wc}) >= -kTolerance))
            continue;
        const auto mix = [&](auto field)
        { return triangle[0].*field * wa + triangle[1].*field * wb + triangle[2].*field * wc; };
        UIRVertex corner = triangle[0];
        corner.position.x = p.x;
        corner.position.y = p.y;
        corner.tint = ColorRGBA32(ColorRGBAf(triangle[0].tint) * wa + ColorRGBAf(triangle[1].tint) * wb +
                                  ColorRGBAf(triangle[2].tint) * wc);
        corner.uv = mix(&UIRVertex::uv);
        corner.outerArc = mix(&UIRVertex::outerArc);
        corner.innerArc = mix(&UIRVertex::innerArc);
        AddPoint(corner);
    }
}

void TriangleCropper::AddCrossing(Side side, const UIRVertex& from, const UIRVertex& to)
{
    if (!((GetSidesCrossed(from.position) ^ GetSidesCrossed(to.position)) & side))
        return;
    const Vector2f corner = side & (kLeft | kTop) ? m_Min : m_Max;
    float Vector3f::*const axis = side & (kLeft | kRight) ? &Vector3f::x : &Vector3f::y;
    const float line = side & (kLeft | kRight) ? corner.x : corner.y;
    const float t = (line - from.position.*axis) / (to.position.*axis - from.position.*axis);
    UIRVertex crossing = from;
    crossing.position = Lerp(from.position, to.position, t);
    crossing.position.*axis = line;
    if (GetSidesCrossed(crossing.position))
        return; // beside the rectangle
    crossing.tint = Mix(from.tint, to.tint, t);
    crossing.uv = Lerp(from.uv, to.uv, t);
    crossing.outerArc = Lerp(from.outerArc, to.outerArc, t);
    crossing.innerArc = Lerp(from.innerArc, to.innerArc, t);
    AddPoint(crossing);
}

/// The points are those of a convex polygon: sorted by their direction from the first, they make a fan.
void TriangleCropper::WritePolygon()
{
    const Vector3f first = m_Points[0].position;
    std::array<float, std::tuple_size_v<decltype(m_Points)>> angles;
    for (size_t i = 1; i < m_PointCount; ++i)
    {
        const UIRVertex point = m_Points[i];
        float angle = std::atan2(point.position.y - first.y, point.position.x - first.x);
        if (angle < 0.0F)
            angle += kFullTurn;
        size_t place = i;
        for (; place > 1 && angles[place - 1] > angle; --place)
        {
            angles[place] = angles[place - 1];
            m_Points[place] = m_Points[place - 1];
        }
        angles[place] = angle;
        m_Points[place] = point;
    }

    const size_t base = m_Buffer.vertices.size();
    for (size_t i = 0; i < m_PointCount; ++i)
        m_Buffer.WriteVertex(m_Points[i]);
    for (size_t i = 1; i + 1 < m_PointCount; ++i)
        if (angles[i + 1] - angles[i] < kPi)
            m_Buffer.WriteTriangle(base, base + i, base + i + 1);
        else // the polygon lies on both sides of direction 0, and its fan closes there
            m_Buffer.WriteTriangle(base, base + m_PointCount - 1, base + 1);
}
} // namespace

void VectorImageBackground::MakeStretch(const Rectf& source, ScaleMode mode, MeshBuildBuffer& buffer) const
{
    Rectf region(size.x * source.x, size.y * source.y, size.x * source.width, size.y * source.height);
    if (!CanBeDrawn() || !(region.width > 0.0F && region.height > 0.0F))
        return;
    Vector2f scale(target.width / region.width, target.height / region.height);
    bool isCropped = source != Rectf(0.0F, 0.0F, 1.0F, 1.0F);
    if (mode != kStretchToFill && scale.x != scale.y)
    {
        isCropped |= mode == kScaleAndCrop;
        const float both = mode == kScaleAndCrop ? std::max(scale.x, scale.y) : std::min(scale.x, scale.y);
        scale = Vector2f(both, both);
    }
    // The region's centre comes to lie on that of the target.
    const Vector2f offset(target.x + (target.width - region.width * scale.x) * 0.5F - region.x * scale.x,
                          target.y + (target.height - region.height * scale.y) * 0.5F - region.y * scale.y);

    buffer.vertices.assign(vertices.data(), vertices.data() + vertices.size());
    if (isCropped)
    {
        if (mode == kScaleAndCrop)
        {
            const Vector2f visible(std::min(region.width, target.width / scale.x),
                                   std::min(region.height, target.height / scale.y));
            region = Rectf(region.x + (region.width - visible.x) * 0.5F, region.y + (region.height - visible.y) * 0.5F,
                           visible.x, visible.y);
            if (!(region.width > 0.0F && region.height > 0.0F))
            {
                buffer.Clear();
                return;
            }
        }
        TriangleCropper cropper(region, buffer);
        for (size_t i = 0; i + 2 < indices.size(); i += 3)
            cropper.Add(indices[i], indices[i + 1], indices[i + 2]);
    }
    else
    {
        buffer.indices.assign(indices.data(), indices.data() + indices.size());
    }

    for (UIRVertex& vertex : buffer.vertices)
    {
        vertex.position.x = vertex.position.x * scale.x + offset.x;
        vertex.position.y = vertex.position.y * scale.y + offset.y;
    }
    Finish(buffer);
}

/// Splits the triangles from `firstIndex` on, where they cross the line. `axis` is the coordinate that it fixes.
static void SplitTrianglesAtLine(MeshBuildBuffer& buffer, size_t firstIndex, float Vector3f::*axis, float line)
{
    const size_t end = buffer.indices.size();
    for (size_t i = firstIndex; i < end; i += 3)
    {
        uint16_t* const corners = &buffer.indices[i];
        const auto isBelow = [&](int corner) { return buffer.vertices[corners[corner]].position.*axis < line; };
        const int below = isBelow(0) + isBelow(1) + isBelow(2);
        if (below == 0 || below == 3)
            continue;
        int lone = 0;
        while (isBelow(lone) != (below == 1))
            ++lone;
        const uint16_t tip = corners[lone];
        const uint16_t others[2] = {corners[(lone + 1) % 3], corners[(lone + 2) % 3]};
        const size_t base = buffer.vertices.size();
        for (const uint16_t other : others)
        {
            const UIRVertex from = buffer.vertices[tip];
            const UIRVertex to = buffer.vertices[other];
            const float t = (line - from.position.*axis) / (to.position.*axis - from.position.*axis);
            UIRVertex crossing = from;
            crossing.position = Lerp(from.position, to.position, t);
            crossing.position.*axis = line;
            crossing.tint = Mix(from.tint, to.tint, t);
            crossing.uv = Lerp(from.uv, to.uv, t);
            buffer.WriteVertex(crossing);
        }
        corners[0] = uint16_t(base);
        corners[1] = others[0];
        corners[2] = others[1];
        buffer.WriteTriangle(others[1], base + 1, base);
        buffer.WriteTriangle(base, base + 1, tip);
    }
}

namespace
{
/// One axis of an image whose first and last part keep their size.
struct SlicedAxis
{
    SlicedAxis(float size, float inFirst, float inLast, float inTarget, float targetSize) : target(inTarget)
    {
        first = std::min(std::max(0.0F, inFirst), size);
        const float last = std::min(std::max(0.0F, inLast), size - first);
        lastLine = std::max(first, size - last);
        const float borders = first + last;
        const float middle = size - borders;
        if (borders > targetSize)
        {
            borderScale = targetSize / borders;
            middleScale = 0.0F;
        }
        else if (middle >= 0.001F)
            middleScale = (targetSize - borders) / middle;
        else
            gap = targetSize - borders; // there is nothing to stretch
    }

    float Map(float x) const
    {
        if (x < first)
            return target + x * borderScale;
        const float middleStart = target + first * borderScale + gap;
        if (x < lastLine)
            return middleStart + (x - first) * middleScale;
        return middleStart + (lastLine - first) * middleScale + (x - lastLine) * borderScale;
    }

    float first;    ///< where the middle begins
    float lastLine; ///< where it ends
    float target;
    float borderScale = 1.0F;
    float middleScale = 1.0F;
    float gap = 0.0F;
};
} // namespace

void VectorImageBackground::MakeNineSlice(const std::array<float, 4>& slices, MeshBuildBuffer& buffer) const
{
    if (!CanBeDrawn())
        return;
    const SlicedAxis x(size.x, slices[0], slices[2], target.x, target.width);
    const SlicedAxis y(size.y, slices[1], slices[3], target.y, target.height);
    buffer.vertices.assign(vertices.data(), vertices.data() + vertices.size());
    for (size_t i = 0; i + 2 < indices.size(); i += 3)
    {
        // The pieces of a triangle stay together: images are painted in the order of their triangles.
        const size_t first = buffer.indices.size();
        buffer.WriteTriangle(indices[i], indices[i + 1], indices[i + 2]);
        SplitTrianglesAtLine(buffer, first, &Vector3f::x, x.first);
        SplitTrianglesAtLine(buffer, first, &Vector3f::y, y.first);
        SplitTrianglesAtLine(buffer, first, &Vector3f::x, x.lastLine);
        SplitTrianglesAtLine(buffer, first, &Vector3f::y, y.lastLine);
        if (buffer.vertices.size() > MeshBuildBuffer::kMaxVertexCount)
            break; // indices no longer reach them
    }
    for (UIRVertex& vertex : buffer.vertices)
    {
        vertex.position.x = x.Map(vertex.position.x);
        vertex.position.y = y.Map(vertex.position.y);
    }
    Finish(buffer);
}
