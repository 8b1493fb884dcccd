#pragma once

#include "Modules/Physics2D/Solver/Collision/ConvexPolygon2D.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Sprites/Polygon2D.h"

class PreparedShapes2D;

/// Places paths on their way to shapes: they are moved by the offset, then placed by the matrix.
struct PathPlacement2D
{
    Matrix4x4f transform = Matrix4x4f::identity;
    Vector2f offset = Vector2f::kZero;
    float weldDistanceSquared = kPolygonWeldDistanceSquared; ///< closer neighbours become one point
};

/// Cuts what closed paths enclose into convex pieces that a PolygonShape2D can take. Where paths overlap, there is a
/// hole. With `useDelaunay`, few pieces are long and thin.
///
/// Returns false when pieces had to be left out, as they are too small.
bool DecomposePaths(const PathList2D& paths, const PathPlacement2D& placement, bool useDelaunay, PathList2D& pieces);

/// Makes a shape of each convex path. Returns false when some had to be left out.
bool AddConvexShapes(const PathList2D& convexPaths, const PathPlacement2D& placement, PreparedShapes2D& shapes);
