#include "Modules/Physics2D/Solver/Collision/ConvexPolygon2D.h"

#include "Modules/Physics2D/Solver/SolverMath2D.h"

#include <cmath>

int32_t WrapConvexHull2D(const Vector2f* points, int32_t count, Vector2f* hull, int32_t capacity)
{
    int32_t start = 0;
    for (int32_t i = 1; i < count; ++i)
        if (points[i].x > points[start].x || (points[i].x == points[start].x && points[i].y < points[start].y))
            start = i;

    int32_t hullCount = 0;
    int32_t last = start;
    do
    {
        if (hullCount == capacity)
            return 0;
        hull[hullCount++] = points[last];
        int32_t next = 0;
        for (int32_t i = 1; i < count; ++i)
        {
            if (next == last)
            {
                next = i;
                continue;
            }
            const Vector2f toNext = points[next] - points[last];
            const Vector2f toPoint = points[i] - points[last];
            const float turn = Cross(toNext, toPoint);
            if (turn < 0 || (turn == 0 && SqrMagnitude(toPoint) > SqrMagnitude(toNext)))
                next = i;
        }
        last = next;
    } while (last != start);
    return hullCount;
}

int32_t WeldPoints2D(const Vector2f* points, int32_t count, float weldDistanceSquared, Vector2f* welded)
{
    int32_t weldedCount = 0;
    for (int32_t i = 0; i < count; ++i)
    {
        bool isApart = true;
        for (int32_t j = 0; j < weldedCount && isApart; ++j)
            isApart = !(SqrMagnitude(points[i] - welded[j]) < weldDistanceSquared);
        if (isApart)
            welded[weldedCount++] = points[i];
    }
    return weldedCount;
}

bool IsValidConvexPolygon(const Vector2f* points, int32_t count, float weldDistanceSquared)
{
    if (count < 3 || count > kMaxPolygonVertices)
        return false;
    Vector2f welded[kMaxPolygonVertices];
    const int32_t weldedCount = WeldPoints2D(points, count, weldDistanceSquared, welded);
    if (weldedCount < 3)
        return false;
    Vector2f hull[kMaxPolygonVertices];
    const int32_t hullCount = WrapConvexHull2D(welded, weldedCount, hull, kMaxPolygonVertices);
    if (hullCount < 3)
        return false;

    Vector2f center = Vector2f::kZero;
    for (int32_t i = 0; i < hullCount; ++i)
        center += hull[i];
    center /= float(hullCount);
    float area = 0;
    for (int32_t i = 0; i < hullCount; ++i)
    {
        const Vector2f& next = hull[i + 1 < hullCount ? i + 1 : 0];
        if (!(SqrMagnitude(next - hull[i]) > kSolverEpsilon * kSolverEpsilon))
            return false;
        area += Cross(hull[i] - center, next - center) / 2;
    }
    return area > kSolverEpsilon && std::isfinite(area);
}
