#include "Modules/Physics/Queries/Penetration.h"

#include "Runtime/Core/DynamicArray.h"

#include <algorithm>
#include <cmath>

// PhysX looks at each triangle of a mesh or terrain by itself. What leaves one that way often lands in the next: boxes
// and hulls get stuck, the more so the smaller the triangles are. The planes of these tell ways that free them.

namespace
{
constexpr float kGap = 0.002F; // hulls that are nearer still count as touching

struct PlacedShape
{
    const PxGeometry& geometry;
    PxTransform pose;
};

struct WayOut
{
    PxVec3 direction;
    float distance;
};

bool IsFreeAfter(const WayOut& way, const PlacedShape& shape, const PlacedShape& ground)
{
    const PxTransform pose(shape.pose.p + way.direction * (way.distance + kGap), shape.pose.q);
    return !PxGeometryQuery::overlap(shape.geometry, pose, ground.geometry, ground.pose);
}

/// How far the box or hull reaches down along the normal.
float GetLowest(const PlacedShape& shape, const PxVec3& normal)
{
    const PxVec3 local = shape.pose.rotateInv(normal);
    float lowest = 0;
    if (shape.geometry.getType() == PxGeometryType::eBOX)
    {
        const PxVec3& extents = static_cast<const PxBoxGeometry&>(shape.geometry).halfExtents;
        for (int axis = 0; axis < 3; ++axis)
            lowest -= std::abs(local[uint32_t(axis)]) * extents[uint32_t(axis)];
    }
    else
    {
        const auto& hull = static_cast<const PxConvexMeshGeometry&>(shape.geometry);
        const PxVec3* vertices = hull.convexMesh->getVertices();
        lowest = PX_MAX_F32;
        for (uint32_t i = 0; i < hull.convexMesh->getNbVertices(); ++i)
            lowest = std::min(lowest, local.dot(hull.scale.transform(vertices[i])));
    }
    return normal.dot(shape.pose.p) + lowest;
}

template <class Geometry, class Find>
dynamic_array<PxTriangle> FindTriangles(const PlacedShape& shape, const PlacedShape& ground, Find find)
{
    constexpr uint32_t kMaxCount = 256;
    uint32_t indices[kMaxCount];
    bool areMore;
    const auto& geometry = static_cast<const Geometry&>(ground.geometry);
    const PxBounds3 bounds = PxGeometryQuery::getWorldBounds(shape.geometry, shape.pose, 1);
    const uint32_t count = find(PxBoxGeometry(bounds.getExtents()), PxTransform(bounds.getCenter()), geometry,
                                ground.pose, indices, kMaxCount, 0, areMore);
    dynamic_array<PxTriangle> triangles(count, kMemTempAlloc);
    for (uint32_t i = 0; i < count; ++i)
        PxMeshQuery::getTriangle(geometry, ground.pose, indices[i], triangles[i]);
    return triangles;
}

/// Finds the ways out to the planes of the triangles that are near, the shortest first.
dynamic_array<WayOut> FindWaysToPlanes(const PlacedShape& shape, const PlacedShape& ground)
{
    const dynamic_array<PxTriangle> triangles =
        ground.geometry.getType() == PxGeometryType::eHEIGHTFIELD
            ? FindTriangles<PxHeightFieldGeometry>(shape, ground, PxMeshQuery::findOverlapHeightField)
            : FindTriangles<PxTriangleMeshGeometry>(shape, ground, PxMeshQuery::findOverlapTriangleMesh);
    dynamic_array<WayOut> ways(kMemTempAlloc);
    for (const PxTriangle& triangle : triangles)
    {
        PxVec3 normal;
        triangle.normal(normal);
        const float height = normal.dot(triangle.verts[0]);
        const float distance = height - GetLowest(shape, normal);
        if (distance > 0 && normal.dot(shape.pose.p) > height)
            ways.push_back({normal, distance});
    }
    std::sort(ways.begin(), ways.end(), [](const WayOut& a, const WayOut& b) { return a.distance < b.distance; });
    const auto areSame = [](const WayOut& a, const WayOut& b)
    { return a.direction.dot(b.direction) > 0.9999F && b.distance - a.distance < 0.001F; };
    ways.erase(std::unique(ways.begin(), ways.end(), areSame), ways.end());
    return ways;
}

/// Searches a shorter way out: in a corner, past one plane after the other. What PhysX has found stays when it is as
/// short.
WayOut ImproveWayOut(const WayOut& found, PlacedShape shape, const PlacedShape& ground)
{
    constexpr int kMaxPlanes = 3;
    const float longest = IsFreeAfter(found, shape, ground) ? found.distance : PX_MAX_F32;
    PxVec3 before(PxZero);
    for (int i = 0; i < kMaxPlanes; ++i)
    {
        const dynamic_array<WayOut> ways = FindWaysToPlanes(shape, ground);
        for (const WayOut& way : ways)
        {
            PxVec3 whole = before + way.direction * way.distance;
            const float distance = whole.normalize();
            if (distance >= longest)
                break;
            if (IsFreeAfter(way, shape, ground))
                return {whole, distance};
        }
        if (ways.empty())
            break;
        before += ways[0].direction * ways[0].distance;
        shape.pose.p += ways[0].direction * (ways[0].distance + kGap);
    }
    return found;
}

bool HasTriangles(const PxGeometry& geometry)
{
    return geometry.getType() == PxGeometryType::eTRIANGLEMESH || geometry.getType() == PxGeometryType::eHEIGHTFIELD;
}

bool HasCorners(const PxGeometry& geometry)
{
    return geometry.getType() == PxGeometryType::eBOX || geometry.getType() == PxGeometryType::eCONVEXMESH;
}
} // namespace

bool ComputePenetration(const PxGeometry& geometry0, const PxTransform& pose0, const PxGeometry& geometry1,
                        const PxTransform& pose1, PxVec3& direction, float& distance)
{
    if (HasTriangles(geometry0) && HasCorners(geometry1))
    {
        if (!ComputePenetration(geometry1, pose1, geometry0, pose0, direction, distance))
            return false;
        direction = -direction;
        return true;
    }
    if (!PxGeometryQuery::computePenetration(direction, distance, geometry0, pose0, geometry1, pose1))
        return false;
    if (HasCorners(geometry0) && HasTriangles(geometry1))
    {
        const WayOut way = ImproveWayOut({direction, distance}, {geometry0, pose0}, {geometry1, pose1});
        direction = way.direction;
        distance = way.distance;
    }
    return true;
}
