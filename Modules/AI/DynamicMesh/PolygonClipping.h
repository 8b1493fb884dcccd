#pragma once

#include "Modules/AI/DynamicMesh/DynamicMesh.h"
#include "Runtime/Math/Vector4f.h"

// Cuts convex holes into polygons. A point is inside a plane when n . p + d <= 0.

using PolygonCorners = dynamic_array<Vector3f>;

/// Tells where the edge that ends at a corner comes from: an edge of the uncut polygon, by the number of its last
/// corner, or a plane.
using EdgeTag = uint16_t;
constexpr EdgeTag kEdgeTagHull = 0x8000;
using EdgeTags = dynamic_array<EdgeTag>;

enum ClipResult
{
    kClipAllInside = -1, ///< all of the polygon is inside: there is no output
    kClipCut = 0,        ///< the output is what is inside
    kClipAllOutside = 1
};
/// Cuts a polygon by a plane. Points nearer than epsilon lie on the plane. Without tags, `planeIndex` doesn't matter.
ClipResult ClipPolyByPlane(PolygonCorners& inside, const PolygonCorners& polygon, const Vector4f& plane, float epsilon,
                           EdgeTags* tags = nullptr, uint32_t planeIndex = 0);
/// Keeps the part of a polygon that is inside of all planes, which may be nothing. `scratch` saves memory from being
/// taken again and again.
void ClipPolyByPlanes(PolygonCorners& polygon, PolygonCorners& scratch, const dynamic_array<Vector4f>& planes,
                      float epsilon, EdgeTags* tags = nullptr);

/// A hole, and the tile's polygons into which it may be cut.
struct CarveCut
{
    using bitwise_movable = CarveCut;

    dynamic_array<Vector4f> planes{kMemTempAlloc};
    dynamic_array<uint32_t> polygons{kMemTempAlloc};
};
/// Cuts the mesh with one shape after the other. Returns false when none of them meets any of its polygons.
bool ClipPolys(DynamicMesh& mesh, const dynamic_array<CarveCut>& cuts);
