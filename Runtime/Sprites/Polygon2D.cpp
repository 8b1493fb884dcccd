/*
 * Edits the closed paths of a collider. In these methods the number of paths changes through
 * SetPathCount, and what makes a single shape first calls MakeSinglePath, which drops all paths
 * but the first and keeps the points of that one.
 */
#include "Runtime/Sprites/Polygon2D.h"

#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Sprites/Sprite.h"

#include <algorithm>
#include <cmath>
#include <numbers>

/// The first path is left as it is.
Path2D& Polygon2D::MakeSinglePath()
{
    SetPathCount(1);
    return m_Paths[0];
}

void Polygon2D::SetPoints(const Vector2f* points, size_t count)
{
    MakeSinglePath().assign(points, points + count);
}

void Polygon2D::SetPathCount(int32_t count)
{
    const size_t wanted = size_t(std::max(count, 0));
    if (wanted < m_Paths.size())
        m_Paths.resize(wanted);
    m_Paths.reserve(wanted);
    // New paths take the memory label of the list.
    while (m_Paths.size() < wanted)
        m_Paths.emplace_back(m_Paths.get_label());
}

void Polygon2D::SetPath(int32_t index, const Path2D& points)
{
    if (index == 0 && m_Paths.empty())
        SetPathCount(1);
    // As an unsigned number, -1 becomes 4294967295, so one comparison also catches negative
    // indices.
    if (uint32_t(index) >= m_Paths.size())
        return LogError("Failed setting path. Index is out of bounds.");
    m_Paths[index] = points;
}

void Polygon2D::CopyFrom(const Polygon2D& other)
{
    if (this == &other)
        return;
    SetPathCount(other.GetPathCount());
    std::copy(other.m_Paths.begin(), other.m_Paths.end(), m_Paths.begin());
}

void Polygon2D::GenerateFromSprite(Sprite& sprite, const Vector2f& offset, uint8_t alphaTolerance, bool holeDetection,
                                   float detail)
{
    // Declared out here because shapes may point to it until the copy is done.
    PathList2D traced(kMemTempAlloc);
    const PathList2D* shapes = &sprite.GetPhysicsShapes();
    if (shapes->empty())
    {
        sprite.GeneratePhysicsShape(alphaTolerance, holeDetection, traced, 0, detail);
        shapes = &traced;
    }
    SetPathCount(int32_t(shapes->size()));
    std::copy(shapes->begin(), shapes->end(), m_Paths.begin());
    if (offset == Vector2f::kZero)
        return;
    for (Path2D& path : m_Paths)
        for (Vector2f& point : path)
            point += offset;
}

void Polygon2D::GenerateRegularPolygon(int32_t sides, const Vector2f& scale, const Vector2f& offset)
{
    Path2D& path = MakeSinglePath();
    path.resize_uninitialized(size_t(std::max(sides, 0)));
    float angle = 0;
    for (Vector2f& point : path)
    {
        // Angle 0 gives (0, 1), the top; 4 sides go on to (-1, 0), (0, -1) and (1, 0). With 0
        // sides the loop doesn't run, and so neither does the division below.
        point = offset + Scale(Vector2f(-std::sin(angle), std::cos(angle)), scale);
        angle += 2 * std::numbers::pi_v<float> / float(sides);
    }
}

void Polygon2D::SetDefaultSquare()
{
    Path2D& path = MakeSinglePath();
    // The corners come after whatever points the first path already has.
    for (const Vector2f corner : {Vector2f(-1, -1), Vector2f(1, -1), Vector2f(1, 1), Vector2f(-1, 1)})
        path.push_back(corner);
}

void Polygon2D::ZeroNonFinitePoints()
{
    // One bad coordinate resets the whole point: (NAN, 3) becomes (0, 0).
    for (Path2D& path : m_Paths)
        for (Vector2f& point : path)
            if (!std::isfinite(point.x) || !std::isfinite(point.y))
                point = Vector2f::kZero;
}
