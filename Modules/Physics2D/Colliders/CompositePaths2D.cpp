#include "Modules/Physics2D/Colliders/CompositePaths2D.h"

#include "Runtime/Math/Matrix4x4f.h"

#include <algorithm>
#include <cmath>
#include <polyclipping/clipper.hpp>

// --- Between units and whole numbers ---

static float GetDeterminant2D(const Matrix4x4f& m)
{
    return m.Get(0, 0) * (m.Get(1, 1) * m.Get(2, 2) - m.Get(1, 2) * m.Get(2, 1)) -
           m.Get(0, 1) * (m.Get(1, 0) * m.Get(2, 2) - m.Get(1, 2) * m.Get(2, 0)) +
           m.Get(0, 2) * (m.Get(1, 0) * m.Get(2, 1) - m.Get(1, 1) * m.Get(2, 0));
}

IntPathList2D ToIntPaths(const PathList2D& paths, const Matrix4x4f& transform, const Vector2f& offset)
{
    constexpr float kFarthest = 9e18F;
    const bool isMirrored = GetDeterminant2D(transform) < 0;
    IntPathList2D intPaths(kMemPhysics2D);
    intPaths.reserve(paths.size());
    for (const Path2D& path : paths)
    {
        IntPath2D& intPath = intPaths.emplace_back(kMemPhysics2D);
        intPath.reserve(path.size());
        bool isSomewhere = true;
        for (const Vector2f& point : path)
        {
            const Vector3f placed = transform.MultiplyPoint3(Vector3f(point.x + offset.x, point.y + offset.y, 0));
            const float x = placed.x * kIntsPerUnit, y = placed.y * kIntsPerUnit;
            isSomewhere &= std::abs(x) < kFarthest && std::abs(y) < kFarthest;
            if (!isSomewhere)
                break;
            intPath.push_back({int64_t(x), int64_t(y)});
        }
        if (!isSomewhere)
            intPaths.pop_back();
        else if (isMirrored)
            std::reverse(intPath.begin(), intPath.end());
    }
    return intPaths;
}

void ToPaths(const IntPathList2D& intPaths, const Vector2f& offset, PathList2D& paths)
{
    constexpr float kUnitsPerInt = 1e-7F;
    paths.resize(intPaths.size());
    for (size_t i = 0; i < paths.size(); ++i)
    {
        paths[i].resize(intPaths[i].size());
        std::transform(intPaths[i].begin(), intPaths[i].end(), paths[i].begin(),
                       [&](const IntPoint2D& point)
                       { return Vector2f(float(point.X), float(point.Y)) * kUnitsPerInt + offset; });
    }
}

// --- Merging ---

namespace
{
void Copy(const IntPath2D& path, ClipperLib::Path& copy)
{
    copy.resize(path.size());
    std::transform(path.begin(), path.end(), copy.begin(),
                   [](const IntPoint2D& point) { return ClipperLib::IntPoint(point.X, point.Y); });
}

ClipperLib::Paths Copy(const IntPathList2D& list)
{
    ClipperLib::Paths copy(list.size());
    for (size_t i = 0; i < list.size(); ++i)
        Copy(list[i], copy[i]);
    return copy;
}

/// Without paths that have no points.
IntPathList2D Copy(const ClipperLib::Paths& paths)
{
    IntPathList2D list(kMemPhysics2D);
    list.reserve(paths.size());
    for (const ClipperLib::Path& path : paths)
    {
        if (path.empty())
            continue;
        IntPath2D& copy = list.emplace_back(kMemPhysics2D);
        copy.resize(path.size());
        std::transform(path.begin(), path.end(), copy.begin(),
                       [](const ClipperLib::IntPoint& point) {
                           return IntPoint2D{point.X, point.Y};
                       });
    }
    return list;
}

void Offset(ClipperLib::Paths& paths, double distance)
{
    if (paths.empty())
        return;
    ClipperLib::ClipperOffset offset(2, 0.25);
    offset.AddPaths(paths, ClipperLib::jtSquare, ClipperLib::etClosedPolygon);
    offset.Execute(paths, distance);
}
} // namespace

IntPathList2D UniteIntPaths(std::span<const IntPathList2D* const> lists, PathFilling filling)
{
    try
    {
        ClipperLib::Clipper clipper;
        ClipperLib::Path path;
        for (const IntPathList2D* list : lists)
            for (const IntPath2D& intPath : *list)
            {
                Copy(intPath, path);
                clipper.AddPath(path, ClipperLib::ptSubject, true);
            }
        const ClipperLib::PolyFillType fill = filling == kFillEvenOdd ? ClipperLib::pftEvenOdd : ClipperLib::pftNonZero;
        ClipperLib::Paths united;
        clipper.Execute(ClipperLib::ctUnion, united, fill, fill);
        return Copy(united);
    }
    catch (const ClipperLib::clipperException&)
    {
        return IntPathList2D(kMemPhysics2D);
    }
}

void GrowIntPaths(IntPathList2D& paths, float distance)
{
    try
    {
        ClipperLib::Paths grown = Copy(paths);
        Offset(grown, double(distance) * kIntsPerUnit);
        paths = Copy(grown);
    }
    catch (const ClipperLib::clipperException&)
    {
        paths.clear();
    }
}

void SimplifyIntPaths(IntPathList2D& paths, float offsetDistance, float vertexDistance)
{
    constexpr float kShortest = 1e-6F;
    const float offset = offsetDistance * kIntsPerUnit, distance = vertexDistance * kIntsPerUnit;
    if (paths.empty() || !(std::abs(offset) > kShortest))
        return;
    try
    {
        ClipperLib::Paths simplified = Copy(paths);
        ClipperLib::CleanPolygons(simplified, distance);
        Offset(simplified, offset);
        Offset(simplified, -2 * offset);
        Offset(simplified, offset);
        ClipperLib::CleanPolygons(simplified, distance);
        paths = Copy(simplified);
    }
    catch (const ClipperLib::clipperException&)
    {
        paths.clear();
    }
}
