#include "Runtime/Sprites/Outline/OutlineSimplifier.h"

#include <algorithm>
#include <bit>
#include <cmath>

static float Cross(const Vector2f& a, const Vector2f& b)
{
    return a.x * b.y - a.y * b.x;
}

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

uint32_t OutlineSimplifier::Wrap(int64_t index) const
{
    const auto count = int64_t(m_Vertices.size());
    return uint32_t(index < 0 ? index + count : index >= count ? index - count : index);
}

void OutlineSimplifier::Update(uint32_t index)
{
    Vertex& vertex = m_Vertices[index];
    const Vector2f& before = m_Vertices[Wrap(int64_t(index) - 1)].position;
    const Vector2f& after = m_Vertices[Wrap(int64_t(index) + 1)].position;
    vertex.normal = ComputeOutlineNormal(before, vertex.position, after);
    const Vector2f chord = after - before;
    const float area = Cross(chord, vertex.position - before);
    vertex.isNotch = area > 0 || (area == 0 && (chord.y > 0 || (chord.y == 0 && chord.x < 0)));
    vertex.cost = area;
    vertex.push = 0;
}

static bool AreNearlyEqual(float a, float b)
{
    return std::abs(std::bit_cast<int32_t>(a) - std::bit_cast<int32_t>(b)) <= 10;
}

/// For all that are no notches.
void OutlineSimplifier::ComputeConvexCost(uint32_t index)
{
    const auto get = [&](int offset) -> const Vertex& { return m_Vertices[Wrap(int64_t(index) + offset)]; };
    Vertex& vertex = m_Vertices[index];
    vertex.cost = -1;
    const Vector2f& v = vertex.position;
    const Vector2f &p = get(-1).position, &q = get(1).position;
    const Vector2f &pNormal = get(-1).normal, &qNormal = get(1).normal;
    const float turn = Dot(pNormal, qNormal);
    if (!(turn > 0) || AreNearlyEqual(turn, 0) || AreNearlyEqual(turn, 1))
        return;

    // When p and q have moved by t along their normals, the line between them runs through v: a t² - b t + k = 0.
    constexpr float kFlat = 1e-5F;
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
    const float t = first > 0 && second > 0 ? std::min(first, second) : std::max(first, second);
    if (!(t >= 0))
        return;
    const Vector2f pMoved = p + pNormal * t, qMoved = q + qNormal * t;
    const Vector2f &beforeP = get(-2).position, &afterQ = get(2).position;
    vertex.cost = -(Cross(p - beforeP, pMoved - beforeP) + Cross(v - p, pMoved - p) + Cross(q - v, qMoved - v) +
                    Cross(afterQ - q, qMoved - q));
    vertex.push = t;
}

bool OutlineSimplifier::Crosses(const Vector2f& from, const Vector2f& to) const
{
    constexpr float kParallel = 1e-5F;
    const Vector2f segment = to - from;
    const Vector2f* start = &m_Vertices.back().position;
    for (const Vertex& vertex : m_Vertices)
    {
        const Vector2f &a = *start, &b = vertex.position;
        start = &vertex.position;
        const Vector2f edge = b - a, offset = from - a;
        const float parallel = Cross(segment, edge);
        const float onSegment = Cross(edge, offset), onEdge = Cross(segment, offset);
        const float length = std::abs(parallel);
        const auto isWithin = [=](float place) { return place * parallel >= 0 && std::abs(place) <= length; };
        if (length >= kParallel && isWithin(onSegment) && isWithin(onEdge) && a != from && a != to && b != from &&
            b != to)
            return true;
    }
    return false;
}

bool OutlineSimplifier::FillsBoundsWithout(uint32_t index, const Vector2f& min, const Vector2f& max) const
{
    Vector2f least = Vector2f::kInfinity, greatest = -Vector2f::kInfinity;
    for (const Vertex& vertex : m_Vertices)
        if (&vertex != &m_Vertices[index])
        {
            least = Min(least, vertex.position);
            greatest = Max(greatest, vertex.position);
        }
    return least.x <= min.x && least.y <= min.y && greatest.x >= max.x && greatest.y >= max.y;
}

bool OutlineSimplifier::RemoveCheapestVertex(const Vector2f& min, const Vector2f& max)
{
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
        Vertex& before = m_Vertices[Wrap(cheapest - 1)];
        Vertex& after = m_Vertices[Wrap(cheapest + 1)];
        const Vector2f from = before.position + before.normal * vertex.push;
        const Vector2f to = after.position + after.normal * vertex.push;
        if (Crosses(from, to) || (!vertex.isNotch && (Crosses(m_Vertices[Wrap(cheapest - 2)].position, from) ||
                                                      Crosses(to, m_Vertices[Wrap(cheapest + 2)].position))))
        {
            vertex.cost = -1;
            continue;
        }
        const bool movesNeighbors = !vertex.isNotch;
        before.position = from;
        after.position = to;
        before.inheritedCost += vertex.cost;
        after.inheritedCost += vertex.cost;
        if (!FillsBoundsWithout(uint32_t(cheapest), min, max))
            return false;
        m_Vertices.erase(m_Vertices.begin() + cheapest);
        m_Changed.clear();
        const int reach = movesNeighbors ? 2 : 1;
        for (int offset = -reach; offset < reach; ++offset)
            m_Changed.push_back(Wrap(cheapest + offset));
        return true;
    }
    return false;
}

void OutlineSimplifier::Simplify(Path2D& path, size_t leastCount, const Vector2f& min, const Vector2f& max)
{
    m_Vertices.clear();
    m_Changed.clear();
    for (const Vector2f& position : path)
    {
        m_Changed.push_back(uint32_t(m_Vertices.size()));
        m_Vertices.push_back({position});
    }
    size_t count;
    do
    {
        count = m_Vertices.size();
        for (const uint32_t index : m_Changed)
            Update(index);
        for (const uint32_t index : m_Changed)
            if (!m_Vertices[index].isNotch)
                ComputeConvexCost(index);
    } while (RemoveCheapestVertex(min, max) && count > leastCount);

    path.resize_uninitialized(m_Vertices.size());
    std::transform(m_Vertices.begin(), m_Vertices.end(), path.begin(),
                   [](const Vertex& vertex) { return vertex.position; });
}
