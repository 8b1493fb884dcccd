/*
 * Narrows a node list down to the indices of nodes that pass the tests for planes, layers, levels
 * of detail, distance and shadows. The gathering functions begin with a range and write the
 * survivors, in rising order, into the caller's memory; the filters then shrink such a list in
 * place. Nothing is shared between calls, so jobs can work on different ranges at once as long as
 * their output doesn't overlap.
 */
#include "Runtime/Camera/Culling/SceneNodeFilters.h"

#include "Runtime/Math/Float4.h"

#include <cstddef>

// --- Boxes against planes ---

namespace
{
/// Four boxes side by side.
struct FourBoxes
{
    explicit FourBoxes(const AABB* boxes)
    {
        static_assert(sizeof(AABB) == 6 * sizeof(float) && offsetof(AABB, m_Extent) == 3 * sizeof(float));
        Float4 rows[6]; // x y z X | Y Z x y | z X Y Z for each pair of boxes; centers are small here, extents capital
        // Six rows of four floats are exactly four boxes of six floats, so nothing is read beyond
        // the fourth box. The loads run on from one box into the next, which is why the layout is
        // asserted.
        for (int i = 0; i < 6; ++i)
            rows[i] = LoadFloat4(boxes->m_Center.GetPtr() + 4 * i);
        // Shuffle numbers the lanes of its first argument 0 to 3 and those of the second 4 to 7.
        // So rows[0] = x0 y0 z0 X0 and rows[1] = Y0 Z0 x1 y1 give xy01 = x0 y0 x1 y1, and the even
        // lanes of xy01 and xy23 are then x0 x1 x2 x3.
        const Float4 xy01 = Shuffle<0, 1, 6, 7>(rows[0], rows[1]), xy23 = Shuffle<0, 1, 6, 7>(rows[3], rows[4]);
        const Float4 zX01 = Shuffle<2, 3, 4, 5>(rows[0], rows[2]), zX23 = Shuffle<2, 3, 4, 5>(rows[3], rows[5]);
        const Float4 YZ01 = Shuffle<0, 1, 6, 7>(rows[1], rows[2]), YZ23 = Shuffle<0, 1, 6, 7>(rows[4], rows[5]);
        center[0] = Shuffle<0, 2, 4, 6>(xy01, xy23);
        center[1] = Shuffle<1, 3, 5, 7>(xy01, xy23);
        center[2] = Shuffle<0, 2, 4, 6>(zX01, zX23);
        extent[0] = Shuffle<1, 3, 5, 7>(zX01, zX23);
        extent[1] = Shuffle<0, 2, 4, 6>(YZ01, YZ23);
        extent[2] = Shuffle<1, 3, 5, 7>(YZ01, YZ23);
    }

    Float4 center[3];
    Float4 extent[3];
};

/// A plane, four times side by side.
struct WidePlane
{
    void Set(const Plane& plane)
    {
        for (int axis = 0; axis < 3; ++axis)
        {
            normal[axis] = Splat(plane.normal[axis]);
            // Extents are never negative, so with absolute normals they give how far the box
            // reaches towards the plane's front. For normal (1, 0, 0), a center 5 behind the plane
            // and an extent of 2 make -5 + 2 = -3: wholly behind.
            size[axis] = Abs(normal[axis]);
        }
        distance = Splat(plane.distance);
    }
    /// Below zero for boxes that lie wholly behind it. The same sum, in the same order, as in IntersectAABBPlane, so
    /// that a script that asks about a box gets the same answer.
    Float4 GetDistances(const FourBoxes& boxes) const
    {
        const Float4 center = boxes.center[0] * normal[0] + boxes.center[1] * normal[1] + boxes.center[2] * normal[2];
        const Float4 reach = boxes.extent[0] * size[0] + boxes.extent[1] * size[1] + boxes.extent[2] * size[2];
        return center + distance + reach;
    }

    Float4 normal[3];
    Float4 size[3];
    Float4 distance;
};
} // namespace

IndexSlice GatherBoxesInPlanes(const SceneNodeFilter& filter, uint32_t first, uint32_t end, uint32_t* indices)
{
    const SceneCullingParameters& parameters = filter.parameters;
    const AABB* boxes = filter.list.bounds;
    // Holds kMaximumPlanes entries; cullingPlaneCount must not be larger.
    WidePlane planes[SceneCullingParameters::kMaximumPlanes];
    const int planeCount = parameters.cullingPlaneCount;
    for (int i = 0; i < planeCount; ++i)
        planes[i].Set(parameters.cullingPlanes[i]);

    uint32_t count = 0;
    for (; first + 4 <= end; first += 4)
    {
        const FourBoxes four(boxes + first);
        // Starting from zero, a lane goes negative only if its box is wholly behind some plane. A
        // box that just touches a plane has distance 0 and stays, and without planes all boxes
        // stay.
        Float4 least = {};
        for (int i = 0; i < planeCount; ++i)
        {
            const Float4 distances = planes[i].GetDistances(four);
            least = distances < least ? distances : least;
        }
        const uint32_t inside = ~GetNegativeLanes(least);
        for (uint32_t i = 0; i < 4; ++i) // without branches: nobody can foresee which boxes are inside
        {
            // The index is written in any case, and the next one overwrites it unless count moves
            // on. With boxes 1 and 3 outside, the low bits of inside are 0101: first and first + 2
            // remain, and count grows by 2.
            indices[count] = first + i;
            count += inside >> i & 1;
        }
    }
    // Up to three boxes are left over. From 10 to 17, the loop above takes 10 to 13, and this one
    // 14, 15 and 16.
    for (; first < end; ++first)
        if (IntersectAABBPlaneBounds(boxes[first], parameters.cullingPlanes, planeCount))
            indices[count++] = first;
    return {indices, count};
}

void FilterBoxesByPlanes(const SceneNodeFilter& filter, IndexSlice& nodes)
{
    OptimizedPlanes packets[kPacketsFor<SceneCullingParameters::kMaximumPlanes>];
    const int count =
        PrepareOptimizedPlanes(filter.parameters.cullingPlanes, filter.parameters.cullingPlaneCount, packets);
    // The indices may have gaps, so boxes can't be loaded four at a time as in
    // GatherBoxesInPlanes.
    nodes.KeepIf([&](uint32_t index)
                 { return IntersectAABBPlaneBoundsOptimized(filter.list.bounds[index], packets, count); });
}

// --- Single nodes ---

IndexSlice GatherCullableNodes(const SceneNodeFilter& filter, uint32_t first, uint32_t end, uint32_t* indices)
{
    uint32_t count = 0;
    for (; first < end; ++first)
    {
        indices[count] = first;
        count += filter.IsCullable(filter.list.nodes[first]) ? 1 : 0;
    }
    return {indices, count};
}

/// Keeps those for which the function holds, and that are no farther away than their layer allows.
template <class Function>
static void FilterNearNodes(const SceneNodeFilter& filter, IndexSlice& nodes, Function function)
{
    const SceneCullingParameters& parameters = filter.parameters;
    const SceneNode* sceneNodes = filter.list.nodes;
    const AABB* bounds = filter.list.bounds;
    if (parameters.layerCullMode == kLayerCullPlanar)
        return nodes.KeepIf(
            [&](uint32_t index)
            {
                const SceneNode& node = sceneNodes[index];
                const float distance = parameters.layerCullDistances[node.layer & 31];
                // Takes the normal of plane 5 but the layer's own distance. In planar mode the
                // table must therefore hold plane distances, not lengths measured from the viewer.
                return function(node) &&
                       IntersectAABBPlane(bounds[index], {parameters.cullingPlanes[5].normal, distance});
            });
    if (parameters.layerCullMode == kLayerCullSpherical)
        return nodes.KeepIf(
            [&](uint32_t index)
            {
                const SceneNode& node = sceneNodes[index];
                const float distance = parameters.layerCullDistances[node.layer & 31];
                // Measures to the center and ignores the extent: with a distance of 50, a box
                // centered 60 away is dropped (3600 > 2500), even if its near side is closer than
                // 50.
                return function(node) &&
                       (distance == 0 ||
                        !(SqrMagnitude(bounds[index].GetCenter() - parameters.position) > distance * distance));
            });
    nodes.KeepIf([&](uint32_t index) { return function(sceneNodes[index]); });
}

void FilterByLayerCullDistance(const SceneNodeFilter& filter, IndexSlice& nodes)
{
    FilterNearNodes(filter, nodes, [](const SceneNode&) { return true; });
}

void FilterVisibleSceneNodes(const SceneNodeFilter& filter, IndexSlice& nodes)
{
    FilterNearNodes(filter, nodes, [&](const SceneNode& node) { return filter.IsCullable(node); });
}

void FilterShadowCastingSceneNodes(const SceneNodeFilter& filter, IndexSlice& nodes)
{
    FilterNearNodes(filter, nodes,
                    [&](const SceneNode& node)
                    { return node.shadowCastingMode != kShadowCastingOff && filter.IsCullable(node); });
}

IndexSlice CullShadowCasterNodes(const SceneNodeFilter& filter, uint32_t first, uint32_t end, uint32_t* indices)
{
    // Tests the boxes as they are, without stretching them along the light. The planes must
    // already enclose the places from which a shadow can fall into view.
    IndexSlice nodes = GatherBoxesInPlanes(filter, first, end, indices);
    FilterShadowCastingSceneNodes(filter, nodes);
    return nodes;
}

void SplitDynamicOccludees(const SceneNodeFilter& filter, IndexSlice& nodes, IndexSlice& others)
{
    // The function has a side effect, and relies on KeepIf calling it once for each index, in
    // order. That leaves both lists sorted, as the merge in FilterHiddenNodes needs.
    nodes.KeepIf(
        [&](uint32_t index)
        {
            const bool isOccludee = filter.list.nodes[index].isDynamicOccludee;
            if (!isOccludee)
                others.indices[others.size++] = index;
            return isOccludee;
        });
}

MinMaxAABB ComputeBoundsOfList(const AABB* bounds, const IndexSlice& nodes)
{
    // Begins empty, so the first box sets the bounds alone.
    MinMaxAABB all;
    for (uint32_t i = 0; i < nodes.size; ++i)
        all.Encapsulate(MinMaxAABB(bounds[nodes.indices[i]]));
    return all;
}
