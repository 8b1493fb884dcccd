#include "Modules/Physics2D/Colliders/PathDecomposition2D.h"

#include "Modules/Physics2D/Colliders/PreparedShapes2D.h"
#include "Modules/Physics2D/Solver/Collision/PolygonShape2D.h"
#include "Runtime/Math/Tesselator.h"

#include <algorithm>
#include <cmath>
#include <limits>

/// Places a path. The result has no points when one of them lies nowhere, or very far away.
static Path2D Place(const Path2D& path, const PathPlacement2D& placement)
{
    constexpr float kFarthestSquared = 1e12F, kAlmostZero = 1.1920929e-06F;
    const auto flatten = [](float coordinate) { return std::abs(coordinate) < kAlmostZero ? 0 : coordinate; };
    Path2D placed(kMemTempAlloc);
    placed.reserve(path.size());
    for (const Vector2f& point : path)
    {
        const Vector3f moved =
            placement.transform.MultiplyPoint3(Vector3f(point.x + placement.offset.x, point.y + placement.offset.y, 0));
        if (!(SqrMagnitude(moved) <= kFarthestSquared))
            return Path2D(kMemTempAlloc);
        const Vector2f flat(flatten(moved.x), flatten(moved.y));
        if (placed.empty() || SqrMagnitude(flat - placed.back()) > placement.weldDistanceSquared)
            placed.push_back(flat);
    }
    return placed;
}

/// Drops vertices on straight lines. Those behind a dropped one are seen from the last one that was kept.
static void Straighten(Path2D& piece)
{
    const auto isSuperfluous = [](const Vector2f& previous, const Vector2f& point, const Vector2f& next)
    {
        constexpr float kSmallestProduct = std::numeric_limits<float>::epsilon(), kStraight = 0.99999F;
        const Vector2f in = point - previous, out = next - point;
        const float product = Magnitude(in) * Magnitude(out);
        return product < kSmallestProduct || Dot(in, out) / product > kStraight;
    };
    for (size_t i = 0; i < piece.size() && piece.size() >= 3;)
    {
        if (isSuperfluous(i > 0 ? piece[i - 1] : piece.back(), piece[i], piece[i + 1 < piece.size() ? i + 1 : 0]))
            piece.erase(&piece[i]);
        else
            ++i;
    }
}

bool DecomposePaths(const PathList2D& paths, const PathPlacement2D& placement, bool useDelaunay, PathList2D& pieces)
{
    size_t pointCount = 0;
    for (const Path2D& path : paths)
        pointCount += path.size();
    const Tesselator tesselator = MakeTesselator<kMemPhysics2D>(pointCount);
    bool hasContours = false;
    for (const Path2D& path : paths)
    {
        const Path2D placed = Place(path, placement);
        if (placed.size() < 3)
            continue;
        tessAddContour(tesselator.get(), 2, placed.data(), sizeof(Vector2f), int(placed.size()));
        hasContours = true;
    }
    const int kind = useDelaunay ? TESS_CONSTRAINED_DELAUNAY_TRIANGLES : TESS_POLYGONS;
    if (!hasContours || !tessTesselate(tesselator.get(), TESS_WINDING_ODD, kind, kMaxPolygonVertices, 2, nullptr))
        return true;

    bool isComplete = true;
    const auto* vertices = reinterpret_cast<const Vector2f*>(tessGetVertices(tesselator.get()));
    const TESSindex* element = tessGetElements(tesselator.get());
    for (int left = tessGetElementCount(tesselator.get()); left > 0; --left, element += kMaxPolygonVertices)
    {
        Path2D piece(kMemTempAlloc);
        piece.reserve(kMaxPolygonVertices);
        for (int i = 0; i < kMaxPolygonVertices && element[i] != TESS_UNDEF; ++i)
        {
            const Vector2f& vertex = vertices[element[i]];
            if (piece.empty() || SqrMagnitude(vertex - piece.back()) > placement.weldDistanceSquared)
                piece.push_back(vertex);
        }
        Straighten(piece);
        if (IsValidConvexPolygon(piece.data(), int32_t(piece.size()), placement.weldDistanceSquared))
            pieces.push_back(std::move(piece));
        else
            isComplete = false;
    }
    return isComplete;
}

bool AddConvexShapes(const PathList2D& convexPaths, const PathPlacement2D& placement, PreparedShapes2D& shapes)
{
    bool isComplete = true;
    for (const Path2D& path : convexPaths)
    {
        const Path2D placed = Place(path, placement);
        const auto count = int32_t(placed.size());
        if (IsValidConvexPolygon(placed.data(), count, placement.weldDistanceSquared))
            shapes.Add<PolygonShape2D>().Set(placed.data(), count);
        else
            isComplete = false;
    }
    return isComplete;
}
