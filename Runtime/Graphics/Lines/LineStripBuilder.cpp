#include "Runtime/Graphics/Lines/LineStripBuilder.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Graphics/Lines/LineParameters.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/ColorSpace.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace
{

struct LineVertex
{
    Vector3f position;
    ColorRGBA32 color;
    float u, v;
};
struct LitLineVertex
{
    Vector3f position, normal;
    Vector4f tangent;
    ColorRGBA32 color;
    float u, v;
};
static_assert(sizeof(LineVertex) == 24 && sizeof(LitLineVertex) == 52);

/// Zero stays zero.
Vector2f GetDirection(const Vector2f& v)
{
    const float squaredLength = SqrMagnitude(v);
    return squaredLength > 0 ? v * (1 / std::sqrt(squaredLength)) : Vector2f(0, 0);
}

Vector2f Rotate(const Vector2f& v, float angle)
{
    const float s = std::sin(angle), c = std::cos(angle);
    return {c * v.x - s * v.y, s * v.x + c * v.y};
}

/// The points as they lie in the ribbon's space, and how the ribbon goes through them. Of a loop, the last point comes
/// before the first, and the first two behind the last: so each that is drawn has neighbours.
class LineLayout
{
public:
    LineLayout(const LineStrip& strip, float maximumWidth);

    size_t GetCount() const { return points.size(); }

    struct Point
    {
        Vector3f position;
        float length;          ///< of the segment that arrives
        float lengthRatio;     ///< of that segment to twice the greatest width
        Vector2f side;         ///< across that segment
        Vector2f cornerOffset; ///< of inner points: to the joint's edge, in half widths
    };
    dynamic_array<Point> points{kMemTempAlloc};
    float totalLength = 0;

private:
    void FindSides(const LineStrip& strip, float maximumWidth);
    void FindCorners();
};

LineLayout::LineLayout(const LineStrip& strip, float maximumWidth)
{
    const size_t stored = strip.points.size(), first = strip.isLoop ? 1 : 0;
    const size_t count = strip.isLoop ? stored + 3 : stored;
    points.resize_uninitialized(count);
    for (size_t i = 0; i < stored; ++i)
        points[first + i].position = strip.toRibbon.MultiplyPoint3(strip.points[i]);
    if (strip.isLoop)
    {
        points[0].position = points[stored].position;
        points[stored + 1].position = points[1].position;
        points[stored + 2].position = points[2].position;
    }
    FindSides(strip, maximumWidth);
    FindCorners();
    totalLength = std::max(totalLength, 1e-6F);
}

/// Returns the side of a ribbon that turns to the eye. Points in the eye itself have one, too.
static Vector2f GetSideBeforeEye(const Vector3f& point, const Vector3f& direction)
{
    const float least = std::clamp(0.01F * Magnitude(point), 1e-30F, 0.01F);
    const auto keepFromZero = [least](float x) { return std::copysign(std::max(std::abs(x), least), x); };
    const Vector3f eye(keepFromZero(point.x), keepFromZero(point.y), keepFromZero(point.z));
    return {eye.y * direction.z - eye.z * direction.y, eye.z * direction.x - eye.x * direction.z};
}

/// Short segments don't twist the ribbon: both of their ends turn towards the mean. Where the line turns straight back,
/// the mean is nothing but a rounding error.
static void Untwist(Vector2f& side, Vector2f& nextSide, float lengthRatio)
{
    constexpr float kLeastSquaredMean = 1e-8F;
    const Vector2f mean = (side + nextSide) * 0.5F;
    const float own = 2 * std::max(lengthRatio - 0.5F, 0.0F);
    for (Vector2f* turned : {&side, &nextSide})
    {
        const Vector2f candidate = mean + (*turned - mean) * own;
        if (SqrMagnitude(candidate) > kLeastSquaredMean)
            *turned = GetDirection(candidate);
    }
}

void LineLayout::FindSides(const LineStrip& strip, float maximumWidth)
{
    const size_t count = points.size();
    const float shortLength = 2 * maximumWidth;
    // Thin lines, as of a pen, have near points.
    const float leastSquaredLength =
        count > 2 ? std::clamp(0.001F * maximumWidth * maximumWidth, 1e-30F, 1e-5F) : 1e-30F;
    const bool turnsToEye = strip.TurnsToEye();

    Vector3f lastDirection(1, 0, 0);
    for (size_t i = 0; i < count; ++i)
    {
        const size_t end = std::max<size_t>(i, 1);
        Vector3f direction = points[end - 1].position - points[end].position;
        float squaredLength = SqrMagnitude(direction);
        const float length = std::sqrt(squaredLength);
        const bool counts = strip.isLoop ? i >= 2 && i <= count - 2 : i >= 1;
        Point& point = points[i];
        point.length = counts ? length : 0;
        totalLength += point.length;
        point.lengthRatio = length > 0 ? length / shortLength : 0;

        // Points that lie on top of each other go on as their neighbours do.
        if (squaredLength < leastSquaredLength && end < count - 1)
        {
            direction = points[end].position - points[end + 1].position;
            squaredLength = SqrMagnitude(direction);
        }
        if (squaredLength < leastSquaredLength)
            direction = lastDirection;
        else
            lastDirection = direction;

        point.side = GetDirection(turnsToEye ? GetSideBeforeEye(point.position, direction)
                                             : Vector2f(direction.y, -direction.x));
        if (i > 0 && length < shortLength && !(strip.isLoop && i >= count - 2))
            Untwist(points[i - 1].side, point.side, point.lengthRatio);
    }
    if (strip.isLoop) // the last joint is the first one
    {
        points[count - 2].side = points[1].side;
        points[count - 1].side = points[2].side;
        points[0].lengthRatio = points[count - 3].lengthRatio;
    }
}

/// Finds where the edges of both segments meet, unless that is too far away.
void LineLayout::FindCorners()
{
    const auto getSlope = [](const Vector2f& side)
    {
        constexpr float kSteepest = 100000;
        return side.y != 0 ? std::clamp(-side.x / side.y, -kSteepest, kSteepest) : std::copysign(kSteepest, -side.x);
    };
    for (size_t i = 1; i + 1 < points.size(); ++i)
    {
        const Vector2f &a = points[i].side, &b = points[i + 1].side;
        const float slopeA = getSlope(a), slopeB = getSlope(b);
        Vector2f offset = a * -1;
        if (std::abs(slopeA - slopeB) >= 1e-5F)
        {
            const float heightA = slopeA * a.x - a.y, heightB = slopeB * b.x - b.y;
            const float x = (heightB - heightA) / (slopeA - slopeB);
            const Vector2f corner(x, slopeA * x + heightA);
            const Vector2f difference = b - a, sum = a + b;
            const float share =
                std::min(std::min(50 * SqrMagnitude(difference), 1.0F), std::min(50 * SqrMagnitude(sum), 1.0F));
            offset = (corner + a) * share - a;
        }
        const float limit = std::max(1.0F, 3 * std::clamp(points[i - 1].lengthRatio, 0.0F, 1.0F));
        const float squaredLength = SqrMagnitude(offset);
        points[i].cornerOffset = squaredLength > limit * limit ? offset * (limit / std::sqrt(squaredLength)) : offset;
    }
}

/// Writes triangles, pair of vertices after pair: the first lies to the left.
template <class Index, bool kIsLit>
class LineStripWriter
{
public:
    LineStripWriter(const LineStrip& strip, const LineLayout& layout, void* vertices, Index* indices)
        : m_Strip(strip)
        , m_Layout(layout)
        , m_Vertices(static_cast<Vertex*>(vertices))
        , m_Indices(indices)
        , m_LowV(0.5F - 0.5F * strip.parameters->textureScale.y)
        , m_HighV(0.5F + 0.5F * strip.parameters->textureScale.y)
        , m_Count(strip.firstVertex)
    {
    }

    /// The values that all vertices of a point share.
    struct Point
    {
        Vector3f position;
        float halfWidth;
        float u;
        ColorRGBA32 color;
    };
    void Add(size_t index, const Point& point)
    {
        const LineParameters& look = *m_Strip.parameters;
        const size_t last = m_Layout.GetCount() - 1;
        m_Forward = m_Layout.points[std::min(last, index + 1)].side;
        if (index > 0 && index < last)
            return look.numCornerVertices > 0 ? AddRoundCorner(index, point) : AddCorner(index, point);
        if (index == 0 && look.numCapVertices > 0)
            AddCap(point, false);
        const Vector2f offset = m_Forward * point.halfWidth;
        AddPair(point, offset * -1, offset);
        if (index > 0)
            AddQuad();
        if (index == last && look.numCapVertices > 0)
            AddCap(point, true);
    }

private:
    using Vertex = std::conditional_t<kIsLit, LitLineVertex, LineVertex>;

    void AddVertex(const Point& point, const Vector2f& offset, float v, const Vector2f& tangentSide)
    {
        const Matrix4x4f& matrix = m_Strip.fromRibbon;
        const Vector3f position(point.position.x + offset.x, point.position.y + offset.y, point.position.z);
        Vertex vertex;
        vertex.position = matrix.MultiplyPoint3(position);
        vertex.color = point.color;
        vertex.u = point.u;
        vertex.v = v;
        if constexpr (kIsLit)
        {
            vertex.normal = matrix.GetAxis(2);
            vertex.tangent = Vector4f(matrix.GetAxis(0) * tangentSide.y - matrix.GetAxis(1) * tangentSide.x, 1);
        }
        memcpy(m_Vertices++, &vertex, sizeof(vertex)); // the memory may lie anywhere
        ++m_Count;
    }

    void AddPair(const Point& point, const Vector2f& first, const Vector2f& second)
    {
        AddVertex(point, first, m_HighV, m_Forward);
        AddVertex(point, second, m_LowV, m_Forward);
    }

    /// Corners are named by how far they lie behind the next vertex.
    void AddTriangle(uint32_t a, uint32_t b, uint32_t c)
    {
        for (const uint32_t back : {a, b, c})
            *m_Indices++ = Index(m_Count - back);
    }
    void AddQuad()
    {
        AddTriangle(4, 3, 2);
        AddTriangle(3, 1, 2);
    }

    /// Behind the eye, the sides of a strip that faces the camera are exchanged.
    bool IsBehindEye(const Point& point) const { return m_Strip.TurnsToEye() && point.position.z > 0; }

    /// The first point of a loop has nothing behind it.
    bool IsLoopStart(size_t index) const { return m_Strip.isLoop && index == 1; }

    void AddCorner(size_t index, const Point& point)
    {
        const Vector2f offset = m_Layout.points[index].cornerOffset * point.halfWidth;
        AddPair(point, offset, offset * -1);
        if (!IsLoopStart(index))
            AddQuad();
    }

    /// Turns around the joint's inner edge.
    void AddRoundCorner(size_t index, const Point& point)
    {
        const Vector2f &a = m_Layout.points[index].side, &b = m_Layout.points[index + 1].side;
        float turn = std::atan2(b.y, b.x) - std::atan2(a.y, a.x);
        turn += turn < -kPi ? 2 * kPi : turn > kPi ? -2 * kPi : 0;
        const bool isLeft = (turn < 0) != IsBehindEye(point);
        const float inward = isLeft ? point.halfWidth : -point.halfWidth;
        const Vector2f pivot = m_Layout.points[index].cornerOffset * inward;
        const int32_t steps = m_Strip.parameters->numCornerVertices;
        const bool pivotIsFirst = 2 * inward >= 0;
        const auto addPair = [&](int32_t step)
        {
            const Vector2f outer = pivot + Rotate(a, turn * float(step) / float(steps)) * (2 * inward);
            const Vector2f &first = pivotIsFirst ? pivot : outer, &second = pivotIsFirst ? outer : pivot;
            const Vector2f across = second - first;
            AddVertex(point, first, m_HighV, across);
            AddVertex(point, second, m_LowV, across);
        };
        if (IsLoopStart(index))
            return addPair(steps);
        AddTriangle(2, 1, 0);
        for (int32_t step = 0; step <= steps; ++step)
        {
            addPair(step);
            if (step == 0 || pivotIsFirst)
                AddTriangle(3, 1, 2);
            else
                AddTriangle(4, 1, 2);
        }
    }

    /// A half circle, with vertices of its own: the center, and those along the rim. Its triangles go from side to
    /// side: if they met in the center, dots of the background would show through where the strip ends.
    void AddCap(const Point& point, bool isEnd)
    {
        const bool isClockwise = isEnd != IsBehindEye(point);
        AddVertex(point, Vector2f(0, 0), 0.5F, m_Forward);
        AddTriangle(1, 1, 1); // nothing: scripts count as many triangles as if they met there
        const int32_t steps = m_Strip.parameters->numCapVertices + 1;
        for (int32_t step = 0; step <= steps; ++step)
        {
            const float angle = float(step) / float(steps) * kPi, share = 0.5F - 0.5F * std::cos(angle);
            AddVertex(point, Rotate(m_Forward, isClockwise ? -angle : angle) * point.halfWidth,
                      m_LowV + share * (m_HighV - m_LowV), m_Forward);
        }
        uint32_t first = uint32_t(steps) + 1, last = 1;
        for (bool movesFirst = true; first - last > 1; movesFirst = !movesFirst)
        {
            const uint32_t next = movesFirst ? first - 1 : last + 1;
            if (isClockwise)
                AddTriangle(first, next, last);
            else
                AddTriangle(last, next, first);
            (movesFirst ? first : last) = next;
        }
    }

    const LineStrip& m_Strip;
    const LineLayout& m_Layout;
    Vertex* m_Vertices;
    Index* m_Indices;
    const float m_LowV, m_HighV;
    Vector2f m_Forward = {0, 0}; // the side of the segment that leaves
    uint32_t m_Count;
};

ColorRGBA32 GetLineColor(const LineStrip& strip, size_t point, float place)
{
    const ColorRGBA32 color =
        strip.colors ? strip.colors[point] : ColorRGBA32(strip.parameters->colorGradient.Evaluate(place));
    if (!strip.convertsToLinear)
        return color;
    const auto convert = [](uint8_t channel)
    { return uint8_t(std::clamp(GammaToLinearSpace(float(channel) / 255), 0.0F, 1.0F) * 255 + 0.5F); };
    return ColorRGBA32(convert(color.r), convert(color.g), convert(color.b), color.a);
}

template <bool kIsLit, class Index>
void Build(const LineStrip& strip, void* vertices, Index* indices)
{
    const LineParameters& look = *strip.parameters;
    LineLayout layout(strip, look.GetMaximumWidth());
    LineStripWriter<Index, kIsLit> writer(strip, layout, vertices, indices);
    const size_t pointCount = strip.GetPointCount(), first = strip.isLoop ? 1 : 0;
    const auto lastIndex = float(layout.GetCount() - 1);
    const bool goesByIndex =
        look.textureMode == kLineTextureDistributePerSegment || look.textureMode == kLineTextureRepeatPerSegment;
    const float uScale = look.textureScale.x * (look.textureMode == kLineTextureTile               ? layout.totalLength
                                                : look.textureMode == kLineTextureRepeatPerSegment ? lastIndex
                                                                                                   : 1);
    AnimationCurveTpl<float>::EvalCache cache;
    float length = strip.isLoop ? layout.points[0].length : 0, distance = -strip.distanceOffset;
    for (size_t i = 0; i < pointCount; ++i)
    {
        const size_t index = first + i;
        length += layout.points[index].length;
        const float t = goesByIndex ? float(index) / lastIndex : length / layout.totalLength;
        const float place = std::clamp(t, 0.0F, 1.0F);
        if (i > 0)
            distance += Magnitude(strip.points[i % strip.points.size()] - strip.points[i - 1]);
        const float width = look.widthCurve.Evaluate(place, &cache) * look.widthMultiplier *
                            (strip.widths ? strip.widths[i % strip.points.size()] : 1);
        Vector3f position = layout.points[index].position;
        position.z += width * strip.shadowBias;
        writer.Add(index, {.position = position,
                           .halfWidth = width * 0.5F,
                           .u = look.textureMode == kLineTextureStatic ? distance * look.textureScale.x : t * uScale,
                           .color = GetLineColor(strip, i % strip.points.size(), place)});
    }
}
} // namespace

bool LineStrip::TurnsToEye() const
{
    return parameters->alignment == kLineAlignView && !isSeenInParallel;
}

LineStripSize::LineStripSize(const LineParameters& parameters, size_t pointCount, bool isLoop)
    : vertexCount(2 * pointCount)
    , indexCount(6 * pointCount - 6)
    , vertexStride(parameters.generateLightingData ? sizeof(LitLineVertex) : sizeof(LineVertex))
{
    if (parameters.numCornerVertices > 0)
    {
        const uint64_t corners = (pointCount - (isLoop ? 1 : 2)) * uint32_t(parameters.numCornerVertices);
        vertexCount += 2 * corners;
        indexCount += 3 * corners;
    }
    if (parameters.numCapVertices > 0 && !isLoop)
    {
        vertexCount += 2 * uint64_t(parameters.numCapVertices) + 6;
        indexCount += 6 * uint64_t(parameters.numCapVertices) + 6;
    }
}

VertexChannelLayout GetLineStripChannels(uint32_t vertexStride)
{
    constexpr uint32_t kPlain = 1 << kChannelPosition | 1 << kChannelColor | 1 << kChannelTexCoord0;
    constexpr uint32_t kLit = kPlain | 1 << kChannelNormal | 1 << kChannelTangent;
    VertexChannelLayout layout;
    if (BuildSingleStreamChannels(layout, kPlain) == vertexStride)
        return layout;
    layout = {};
    BuildSingleStreamChannels(layout, kLit);
    return layout;
}

template <class Index>
void BuildLineStrip(const LineStrip& strip, void* vertices, Index* indices)
{
    if (strip.parameters->generateLightingData)
        Build<true>(strip, vertices, indices);
    else
        Build<false>(strip, vertices, indices);
}
template void BuildLineStrip(const LineStrip& strip, void* vertices, uint16_t* indices);
template void BuildLineStrip(const LineStrip& strip, void* vertices, uint32_t* indices);
