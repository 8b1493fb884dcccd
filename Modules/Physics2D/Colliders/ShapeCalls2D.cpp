#include "Modules/Physics2D/Colliders/BoxCollider2D.h"
#include "Modules/Physics2D/Colliders/CapsuleCollider2D.h"
#include "Modules/Physics2D/Colliders/CircleCollider2D.h"
#include "Modules/Physics2D/Colliders/CompositeCollider2D.h"
#include "Modules/Physics2D/Colliders/CustomCollider2D.h"
#include "Modules/Physics2D/Colliders/EdgeCollider2D.h"
#include "Modules/Physics2D/Colliders/PolygonCollider2D.h"
#include "Modules/Physics2D/Colliders/ShapeGroupArgument2D.h"
#include "Modules/Physics2D/Physics2DCalls.h"
#include "Modules/Physics2D/Physics2DScriptingClasses.h"

#include <algorithm>
#include <numeric>
#include <optional>

#define EDGE "QuarnEngine.EdgeCollider2D"
#define POLYGON "QuarnEngine.PolygonCollider2D"
#define COMPOSITE "QuarnEngine.CompositeCollider2D"
#define CUSTOM "QuarnEngine.CustomCollider2D"

template <>
ScriptingClassPtr GetScriptingClassOf<PhysicsShape>()
{
    return GetPhysics2DScriptingClasses().physicsShape2D;
}

int32_t ShapeGroupArgument2D::Fill(const PhysicsShapeGroup2D& group, const Matrix4x4f& matrix)
{
    localToWorld = matrix;
    ListResults<Vector2f, "">{vertices}.Fill(group.m_Vertices);
    return ListResults<PhysicsShape, "">{shapes}.Fill(group.m_Shapes);
}

int32_t ShapeGroupArgument2D::Fill(const PhysicsShapeGroup2D& group, const Transform2D& body)
{
    Matrix4x4f matrix = Matrix4x4f::identity;
    if (!group.m_Shapes.empty())
    {
        matrix.Get(0, 0) = matrix.Get(1, 1) = body.rotation.c;
        matrix.Get(1, 0) = body.rotation.s;
        matrix.Get(0, 1) = -body.rotation.s;
        matrix.Get(0, 3) = body.position.x;
        matrix.Get(1, 3) = body.position.y;
    }
    return Fill(group, matrix);
}

namespace
{
using Points = std::span<const Vector2f>;
using PointResults = Results<Vector2f, "points">;
using PointList = ListResults<Vector2f, "points">;

int32_t CountPoints(const PathList2D& paths)
{
    return std::accumulate(paths.begin(), paths.end(), 0,
                           [](int32_t sum, const Path2D& path) { return sum + int32_t(path.size()); });
}

/// Finds a path, or returns null when there is no such path.
const Path2D* FindPath(const PathList2D& paths, int32_t index)
{
    return index >= 0 && index < int32_t(paths.size()) ? &paths[index] : nullptr;
}

// --- Circles, boxes and capsules ---

void BindSimpleShapes()
{
    using Circle = CircleCollider2D;
    BindProperty<&Circle::GetRadius, &Circle::SetRadius>("QuarnEngine.CircleCollider2D", "radius");

    using Box = BoxCollider2D;
    constexpr const char* kBox = "QuarnEngine.BoxCollider2D";
    BindProperty<&Box::GetSize, &Box::SetSize>(kBox, "size");
    BindProperty<&Box::GetEdgeRadius, &Box::SetEdgeRadius>(kBox, "edgeRadius");
    BindProperty<&Box::GetAutoTiling, &Box::SetAutoTiling>(kBox, "autoTiling");

    using Capsule = CapsuleCollider2D;
    constexpr const char* kCapsule = "QuarnEngine.CapsuleCollider2D";
    BindProperty<&Capsule::GetSize, &Capsule::SetSize>(kCapsule, "size");
    BindProperty<&Capsule::GetDirection, &Capsule::SetDirection>(kCapsule, "direction");
}

// --- Edges ---

template <auto kGet, auto kSet>
void BindAdjacentPoint(const char* point, const char* use)
{
    using Adjacent = EdgeCollider2D::AdjacentPoint;
    BindProperty<[](EdgeCollider2D& self) { return (self.*kGet)().point; },
                 [](EdgeCollider2D& self, const Vector2f& value) {
                     (self.*kSet)(Adjacent{value, (self.*kGet)().isUsed});
                 }>(EDGE, point);
    BindProperty<[](EdgeCollider2D& self) { return (self.*kGet)().isUsed; },
                 [](EdgeCollider2D& self, bool isUsed) {
                     (self.*kSet)(Adjacent{(self.*kGet)().point, isUsed});
                 }>(EDGE, use);
}

void BindEdges()
{
    using Edge = EdgeCollider2D;
    BindInternalCall<&Edge::Reset>(EDGE "::Reset");
    BindProperty<&Edge::GetEdgeRadius, &Edge::SetEdgeRadius>(EDGE, "edgeRadius");
    BindProperty<[](Edge& self) { return int32_t(self.GetPoints().size()) - 1; }>(EDGE, "edgeCount");
    BindProperty<[](Edge& self) { return int32_t(self.GetPoints().size()); }>(EDGE, "pointCount");
    BindProperty<&Edge::GetPoints, [](Edge& self, Points points) { self.SetPoints(points); }>(EDGE, "points");
    BindInternalCall(EDGE "::GetPoints", [](Edge& self, PointList points) { return points.Fill(self.GetPoints()); });
    BindInternalCall(EDGE "::SetPoints",
                     [](Edge& self, PointList points) { return self.SetPoints(points.GetElements()); });
    BindAdjacentPoint<&Edge::GetAdjacentStart, &Edge::SetAdjacentStart>("adjacentStartPoint", "useAdjacentStartPoint");
    BindAdjacentPoint<&Edge::GetAdjacentEnd, &Edge::SetAdjacentEnd>("adjacentEndPoint", "useAdjacentEndPoint");
}

// --- Polygons ---

void SetPath(PolygonCollider2D& self, int32_t index, Points points)
{
    const Path2D path(points.data(), points.data() + points.size(), kMemTempAlloc);
    self.Edit([&](Polygon2D& polygon) { polygon.SetPath(index, path); });
}

Path2D GetPath(PolygonCollider2D& self, int32_t index)
{
    const Path2D* path = FindPath(self.GetPolygon().GetPaths(), index);
    return path ? *path : Path2D();
}

void SetRequiredPath(PolygonCollider2D& self, int32_t index, Required<Points, "points"> points)
{
    if (!points.empty())
        SetPath(self, index, points);
}

int32_t ListPath(PolygonCollider2D& self, int32_t index, PointList points)
{
    const Path2D* path = FindPath(self.GetPolygon().GetPaths(), index);
    return path ? points.Fill(*path) : 0;
}

void BindPolygons()
{
    using Polygon = PolygonCollider2D;
    BindProperty<&Polygon::GetUseDelaunayMesh, &Polygon::SetUseDelaunayMesh>(POLYGON, "useDelaunayMesh");
    BindProperty<&Polygon::GetAutoTiling, &Polygon::SetAutoTiling>(POLYGON, "autoTiling");
    BindInternalCall(POLYGON "::GetTotalPointCount",
                     [](Polygon& self) { return CountPoints(self.GetPolygon().GetPaths()); });
    BindProperty<[](Polygon& self) { return GetPath(self, 0); },
                 [](Polygon& self, Points points)
                 {
                     if (!points.empty())
                         self.Edit([&](Polygon2D& polygon) { polygon.SetPoints(points.data(), points.size()); });
                 }>(POLYGON, "points");
    BindProperty<[](Polygon& self) { return self.GetPolygon().GetPathCount(); }, [](Polygon& self, int32_t count)
                 { self.Edit([&](Polygon2D& polygon) { polygon.SetPathCount(count); }); }>(POLYGON, "pathCount");
    BindInternalCall<&GetPath>(POLYGON "::GetPath_Internal");
    BindInternalCall<&SetRequiredPath>(POLYGON "::SetPath_Internal");
    BindInternalCall<&ListPath>(POLYGON "::GetPathList_Internal");
    BindInternalCall(POLYGON "::SetPathList_Internal", [](Polygon& self, int32_t index, PointList points)
                     { SetPath(self, index, points.GetElements()); });
    BindInternalCall<&Polygon::CreatePrimitive>(POLYGON "::CreatePrimitive_Internal_Injected");
}

// --- Composites ---

int32_t CountPathPoints(CompositeCollider2D& self, int32_t index)
{
    const Path2D* path = FindPath(self.GetPaths(), index);
    return path ? int32_t(path->size()) : 0;
}

/// Fills an array or a list with the points of a path.
template <class Results>
int32_t FillWithPath(CompositeCollider2D& self, int32_t index, Results points)
{
    const Path2D* path = FindPath(self.GetPaths(), index);
    return path ? points.Fill(*path) : 0;
}

void BindComposites()
{
    using C = CompositeCollider2D;
    BindProperty<&C::GetGeometryType, &C::SetGeometryType>(COMPOSITE, "geometryType");
    BindProperty<&C::GetGenerationType, &C::SetGenerationType>(COMPOSITE, "generationType");
    BindProperty<&C::GetUseDelaunayMesh, &C::SetUseDelaunayMesh>(COMPOSITE, "useDelaunayMesh");
    BindProperty<&C::GetVertexDistance, &C::SetVertexDistance>(COMPOSITE, "vertexDistance");
    BindProperty<&C::GetEdgeRadius, &C::SetEdgeRadius>(COMPOSITE, "edgeRadius");
    BindProperty<&C::GetOffsetDistance, &C::SetOffsetDistance>(COMPOSITE, "offsetDistance");
    BindInternalCall<&C::GenerateGeometry>(COMPOSITE "::GenerateGeometry");
    BindProperty<[](C& self) { return int32_t(self.GetPaths().size()); }>(COMPOSITE, "pathCount");
    BindProperty<[](C& self) { return CountPoints(self.GetPaths()); }>(COMPOSITE, "pointCount");
    BindInternalCall<&CountPathPoints>(COMPOSITE "::GetPathPointCount_Internal");
    BindInternalCall<&FillWithPath<PointResults>>(COMPOSITE "::GetPathArray_Internal");
    BindInternalCall<&FillWithPath<PointList>>(COMPOSITE "::GetPathList_Internal");
}

// --- Custom shapes ---

/// Takes the group of a script. Returns nothing, with an exception, when something is wrong with it.
std::optional<PhysicsShapeGroup2D> TakeGroup(std::span<const PhysicsShape> shapes, Points vertices,
                                             ScriptingExceptionPtr* exception)
{
    PhysicsShapeGroup2D group(shapes, vertices);
    if (const int32_t index = group.FindInvalidShape(); index >= 0)
        *exception = CreateArgumentException("An invalid PhysicsShape at index %i was encountered. The "
                                             "CustomCollider2D was not updated.",
                                             index);
    else if (const int32_t vertex = group.FindInvalidVertex(); vertex >= 0)
        *exception = CreateArgumentException("An invalid vertex at index %i was encountered. The CustomCollider2D was "
                                             "not updated.",
                                             vertex);
    else
        return group;
    return std::nullopt;
}

template <class T>
std::span<const T> Take(const T* elements, int32_t count)
{
    return {elements, elements && count > 0 ? size_t(count) : 0};
}

void SetAll(CustomCollider2D& self, std::span<const PhysicsShape> shapes, Points vertices,
            ScriptingExceptionPtr* exception)
{
    if (const auto group = TakeGroup(shapes, vertices, exception))
        self.SetCustomShapes(*group);
}

void SetOne(CustomCollider2D& self, std::span<const PhysicsShape> shapes, Points vertices, int32_t index,
            int32_t customIndex, ScriptingExceptionPtr* exception)
{
    const auto group = TakeGroup(shapes, vertices, exception);
    if (group && group->HasRange(index, 1) && self.GetCustomShapes().HasRange(customIndex, 1))
        self.SetCustomShape(customIndex, *group, index);
}

int32_t GetNative(CustomCollider2D& self, PhysicsShape* shapes, int32_t shapeCount, Vector2f* vertices,
                  int32_t vertexCount)
{
    const PhysicsShapeGroup2D& group = self.GetCustomShapes();
    std::copy_n(group.m_Shapes.data(), std::clamp(shapeCount, 0, int32_t(group.m_Shapes.size())), shapes);
    std::copy_n(group.m_Vertices.data(), std::clamp(vertexCount, 0, int32_t(group.m_Vertices.size())), vertices);
    return int32_t(group.m_Shapes.size());
}

using Group = ShapeGroupArgument2D;

int32_t GetCustomShapes(CustomCollider2D& self, Group& group, int32_t first, int32_t count)
{
    return self.GetCustomShapes().HasRange(first, count)
               ? group.Fill(self.GetCustomShapes().GetRange(first, count), self.GetShapeSpace())
               : 0;
}

void SetCustomShapesNative(CustomCollider2D& self, const PhysicsShape* shapes, int32_t shapeCount,
                           const Vector2f* vertices, int32_t vertexCount, ScriptingExceptionPtr* exception)
{
    SetAll(self, Take(shapes, shapeCount), Take(vertices, vertexCount), exception);
}

void SetCustomShapeNative(CustomCollider2D& self, const PhysicsShape* shapes, int32_t shapeCount,
                          const Vector2f* vertices, int32_t vertexCount, int32_t index, int32_t customIndex,
                          ScriptingExceptionPtr* exception)
{
    SetOne(self, Take(shapes, shapeCount), Take(vertices, vertexCount), index, customIndex, exception);
}

void ClearCustomShapes(CustomCollider2D& self, int32_t first, int32_t count)
{
    if (self.GetCustomShapes().HasRange(first, count))
        self.RemoveCustomShapes(first, count);
}

void BindCustomShapes()
{
    using C = CustomCollider2D;
    BindProperty<[](C& self) { return int32_t(self.GetCustomShapes().m_Shapes.size()); }>(CUSTOM, "customShapeCount");
    BindProperty<[](C& self) { return int32_t(self.GetCustomShapes().m_Vertices.size()); }>(CUSTOM,
                                                                                            "customVertexCount");
    BindInternalCall<&GetCustomShapes>(CUSTOM "::GetCustomShapes_Internal");
    BindInternalCall<&GetNative>(CUSTOM "::GetCustomShapesNative_Internal");
    BindInternalCall(CUSTOM "::SetCustomShapesAll_Internal", [](C& self, Group& group, ScriptingExceptionPtr* exception)
                     { SetAll(self, group.GetShapes(), group.GetVertices(), exception); });
    BindInternalCall<&SetCustomShapesNative>(CUSTOM "::SetCustomShapesNative_Internal");
    BindInternalCall(CUSTOM "::SetCustomShape_Internal",
                     [](C& self, Group& group, int32_t index, int32_t customIndex, ScriptingExceptionPtr* exception)
                     { SetOne(self, group.GetShapes(), group.GetVertices(), index, customIndex, exception); });
    BindInternalCall<&SetCustomShapeNative>(CUSTOM "::SetCustomShapeNative_Internal");
    BindInternalCall<&ClearCustomShapes>(CUSTOM "::ClearCustomShapes_Internal");
    BindInternalCall(CUSTOM "::ClearCustomShapes", [](C& self) { self.SetCustomShapes(PhysicsShapeGroup2D()); });
}
} // namespace

void BindShape2DCalls()
{
    BindSimpleShapes();
    BindEdges();
    BindPolygons();
    BindComposites();
    BindCustomShapes();
}
