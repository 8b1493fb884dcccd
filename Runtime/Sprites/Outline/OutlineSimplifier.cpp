/*
 * Thins out a closed outline by taking away one corner at a time, whichever adds the least area.
 * Simplify scores the corners, then alternates between removing the cheapest and scoring the ones
 * around the gap again. Vertices and positions are parallel arrays that must be erased together;
 * the positions carry extra copies of the first point for the vectorised crossing test. What is
 * solid lies to the left of the direction of travel, and the signs of the areas build on that.
 */
#include "Runtime/Sprites/Outline/OutlineSimplifier.h"

#include "Runtime/Math/Float4.h"

#include <algorithm>
#include <bit>
#include <cmath>

// Adds the unit normals of both edges, each to the right of its direction. From (0, 0) over (4, 0)
// to (4, 4) they are (0, -1) and (1, 0), which gives (0.71, -0.71). An edge below the length limit
// adds nothing, and a path that turns straight back cancels to zero.
Vector2f ComputeOutlineNormal(const Vector2f& before, const Vector2f& vertex, const Vector2f& after)
{
    const auto normalize = [](const Vector2f& v)
    {
        const float length = Magnitude(v);
        return length > 1e-5F ? v / length : Vector2f::kZero;
    };
    const auto turn = [](const Vector2f& v) { return Vector2f(-v.y, v.x); };
    return normalize(normalize(turn(before - vertex)) + normalize(turn(vertex - after)));
}

// Takes an index that is off by less than one round: with 8 vertices, -1 becomes 7 and 9 becomes
// 1.
uint32_t OutlineSimplifier::Wrap(int64_t index) const
{
    const auto count = int64_t(m_Vertices.size());
    return uint32_t(index < 0 ? index + count : index >= count ? index - count : index);
}

void OutlineSimplifier::CloseRing()
{
    // Crosses reads four edges at a time. With 5 vertices its second step reads positions 4 to 8,
    // so four copies are needed. The first one closes the ring; the others make edges without
    // length, which count as parallel.
    for (size_t i = 0; i < kAfterRing; ++i)
        m_Positions[m_Vertices.size() + i] = m_Positions[0];
}

void OutlineSimplifier::Update(uint32_t index)
{
    Vertex& vertex = m_Vertices[index];
    const Vector2f& position = m_Positions[index];
    const Vector2f& before = m_Positions[Wrap(int64_t(index) - 1)];
    const Vector2f& after = m_Positions[Wrap(int64_t(index) + 1)];
    vertex.normal = ComputeOutlineNormal(before, position, after);
    const Vector2f chord = after - before;
    // Twice the signed area of the triangle at this corner, positive where it dents the outline.
    // From (0, 0) over (2, 1) to (4, 0) it is 4. On a straight line it is zero, and the direction
    // of the chord decides.
    const float area = Cross(chord, position - before);
    vertex.isNotch = area > 0 || (area == 0 && (chord.y > 0 || (chord.y == 0 && chord.x < 0)));
    vertex.cost = area;
    vertex.push = 0;
}

static bool AreNearlyEqual(float a, float b)
{
    // Floats of one sign that follow each other have bit patterns that do, too, so this allows ten
    // steps between them. The caller has ruled out negative values and NaN before.
    return std::abs(std::bit_cast<int32_t>(a) - std::bit_cast<int32_t>(b)) <= 10;
}

/// Computes the cost of a corner that is no notch.
void OutlineSimplifier::ComputeConvexCost(uint32_t index)
{
    const auto getPosition = [&](int offset) { return m_Positions[Wrap(int64_t(index) + offset)]; };
    const auto getNormal = [&](int offset) { return m_Vertices[Wrap(int64_t(index) + offset)].normal; };
    Vertex& vertex = m_Vertices[index];
    // Remains on each early return below, which keeps the corner.
    vertex.cost = -1;
    const Vector2f v = m_Positions[index], p = getPosition(-1), q = getPosition(1);
    const Vector2f pNormal = getNormal(-1), qNormal = getNormal(1);
    const float turn = Dot(pNormal, qNormal);
    if (!(turn > 0) || AreNearlyEqual(turn, 0) || AreNearlyEqual(turn, 1))
        return;

    // When p and q have moved by t along their normals, the line between them runs through v: a t² - b t + k = 0.
    constexpr float kFlat = 1e-5F;
    // With p = (-2, 1), v = (0, 0), q = (2, 1) and the normals (-0.6, -0.8) and (0.6, -0.8), a is
    // -0.96, b is 2 and k is 4. The solutions are -3.33 and 1.25, and a move by 1.25 brings both
    // points to the height of v.
    const float a = Cross(qNormal, pNormal);
    const float b = Cross(qNormal - pNormal, v - p) - Cross(q - p, pNormal);
    const float k = -Cross(q - p, v - p);
    float first, second = -1;
    if (std::abs(a) < kFlat)
    {
        if (std::abs(b) <= kFlat)
            return;
        first = k / b;
    }
    else
    {
        const float root = std::sqrt(b * b - 4 * a * k); // NaN: there is no such line
        first = (b + root) * (0.5F / a);
        second = (b - root) * (0.5F / a);
    }
    // The shorter move if both lead outwards, else the greater value. NaN and negative results
    // fail the next test.
    const float t = first > 0 && second > 0 ? std::min(first, second) : std::max(first, second);
    if (!(t >= 0))
        return;
    const Vector2f pMoved = p + pNormal * t, qMoved = q + qNormal * t;
    const Vector2f beforeP = getPosition(-2), afterQ = getPosition(2);
    // Four triangles swept by the moving edges, two at each neighbour. Outward ones have a
    // negative cross product, hence the sign.
    vertex.cost = -(Cross(p - beforeP, pMoved - beforeP) + Cross(v - p, pMoved - p) + Cross(q - v, qMoved - v) +
                    Cross(afterQ - q, qMoved - q));
    vertex.push = t;
}

/// Whether the segment meets any edge that doesn't begin or end where it does.
bool OutlineSimplifier::Crosses(const Vector2f& from, const Vector2f& to) const
{
    constexpr float kParallel = 1e-5F;
    struct Points
    {
        explicit Points(const Vector2f& point) : x(Splat(point.x)), y(Splat(point.y)) {}
        explicit Points(const Vector2f* points)
        {
            const Float4 first = LoadFloat4(&points[0].x), second = LoadFloat4(&points[2].x);
            x = Shuffle<0, 2, 4, 6>(first, second);
            y = Shuffle<1, 3, 5, 7>(first, second);
        }
        Points(Float4 inX, Float4 inY) : x(inX), y(inY) {}
        Points operator-(const Points& b) const { return {x - b.x, y - b.y}; }
        Int4 operator==(const Points& b) const { return (x == b.x) & (y == b.y); }
        Float4 x, y;
    };
    const auto cross = [](const Points& a, const Points& b) { return a.x * b.y - a.y * b.x; };

    const Points start(from), end(to), segment = end - start;
    Int4 crossed = {};
    for (size_t i = 0; i < m_Vertices.size(); i += 4)
    {
        const Points a(m_Positions.data() + i), b(m_Positions.data() + i + 1);
        const Points edge = b - a, offset = start - a;
        const Float4 parallel = cross(segment, edge), length = Abs(parallel);
        // Divided by `parallel`, these are the places of the meeting point along the segment and
        // along the edge, from 0 to 1. Comparing signs and sizes avoids the division. The segment
        // (0, 0) to (4, 0) and the edge (1, -1) to (1, 3) give 16, 4 and 4: a quarter of the way
        // along both.
        const Float4 onSegment = cross(edge, offset), onEdge = cross(segment, offset);
        crossed |= (length >= kParallel) & (onSegment * parallel >= 0) & (Abs(onSegment) <= length) &
                   (onEdge * parallel >= 0) & (Abs(onEdge) <= length) &
                   ~((a == start) | (a == end) | (b == start) | (b == end));
    }
    return (crossed[0] | crossed[1] | crossed[2] | crossed[3]) != 0;
}

bool OutlineSimplifier::FillsBoundsWithout(uint32_t index, const Vector2f& min, const Vector2f& max) const
{
    Vector2f least = Vector2f::kInfinity, greatest = -Vector2f::kInfinity;
    for (size_t i = 0; i < m_Vertices.size(); ++i)
        if (i != index)
        {
            least = Min(least, m_Positions[i]);
            greatest = Max(greatest, m_Positions[i]);
        }
    return least.x <= min.x && least.y <= min.y && greatest.x >= max.x && greatest.y >= max.y;
}

bool OutlineSimplifier::RemoveCheapestVertex(const Vector2f& min, const Vector2f& max)
{
    // A failed attempt rules out one corner, so one attempt more than there are corners is enough
    // to find that none is left.
    for (size_t attempt = 0; attempt <= m_Vertices.size(); ++attempt)
    {
        int64_t cheapest = -1;
        float least = INFINITY;
        for (size_t i = 0; i < m_Vertices.size(); ++i)
            if (const Vertex& vertex = m_Vertices[i]; vertex.cost >= 0 && vertex.inheritedCost + vertex.cost < least)
            {
                least = vertex.inheritedCost + vertex.cost;
                cheapest = int64_t(i);
            }
        if (cheapest < 0)
            return false;
        Vertex& vertex = m_Vertices[cheapest];
        const uint32_t before = Wrap(cheapest - 1), after = Wrap(cheapest + 1);
        // A notch has no push: its neighbours stay in place, and the edges beyond them need no
        // test.
        const Vector2f from = m_Positions[before] + m_Vertices[before].normal * vertex.push;
        const Vector2f to = m_Positions[after] + m_Vertices[after].normal * vertex.push;
        if (Crosses(from, to) || (!vertex.isNotch && (Crosses(m_Positions[Wrap(cheapest - 2)], from) ||
                                                      Crosses(to, m_Positions[Wrap(cheapest + 2)]))))
        {
            vertex.cost = -1;
            continue;
        }
        // Saved now, because after the erase the reference no longer names this vertex.
        const bool movesNeighbors = !vertex.isNotch;
        m_Positions[before] = from;
        m_Positions[after] = to;
        // Makes the neighbours dearer, which spreads removals over the outline. Update leaves this
        // sum alone.
        m_Vertices[before].inheritedCost += vertex.cost;
        m_Vertices[after].inheritedCost += vertex.cost;
        // Checked after the move, since a neighbour that was pushed out may now reach the limit
        // that the corner held. Failure ends the whole simplification.
        if (!FillsBoundsWithout(uint32_t(cheapest), min, max))
            return false;
        m_Vertices.erase(m_Vertices.begin() + cheapest);
        m_Positions.erase(m_Positions.begin() + cheapest);
        CloseRing();
        m_Changed.clear();
        const int reach = movesNeighbors ? 2 : 1;
        // The vertex after the gap now has the index `cheapest`. When the last of 8 is gone,
        // offsets -2 to 1 give 5, 6, 0 and 1: the moved ones and those next to them.
        for (int offset = -reach; offset < reach; ++offset)
            m_Changed.push_back(Wrap(cheapest + offset));
        return true;
    }
    return false;
}

void OutlineSimplifier::Simplify(Path2D& path, size_t leastCount, const Vector2f& min, const Vector2f& max)
{
    m_Vertices.clear();
    m_Vertices.resize(path.size());
    m_Positions.assign(path.begin(), path.end());
    m_Positions.resize_uninitialized(path.size() + kAfterRing);
    CloseRing();
    m_Changed.clear();
    for (uint32_t i = 0; i < path.size(); ++i)
        m_Changed.push_back(i);
    size_t count;
    do
    {
        count = m_Vertices.size();
        // Normals come first for the whole list, because the convex cost reads those of both
        // neighbours.
        for (const uint32_t index : m_Changed)
            Update(index);
        for (const uint32_t index : m_Changed)
            if (!m_Vertices[index].isNotch)
                ComputeConvexCost(index);
    } while (RemoveCheapestVertex(min, max) && count > leastCount);

    path.assign(m_Positions.data(), m_Positions.data() + m_Vertices.size());
}
