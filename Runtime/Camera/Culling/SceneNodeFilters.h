#pragma once

#include "Runtime/Camera/Culling/IndexList.h"
#include "Runtime/Camera/Culling/SceneCullingParameters.h"
#include "Runtime/Graphics/LOD/LODDataArray.h"
#include "Runtime/Math/MinMaxAABB.h"

// The steps by which culling comes from many scene nodes to few. Each works on the indices of one node list, in place,
// and keeps their order. They allocate nothing, and only read the scene, so that jobs may run them side by side:
//
//     const SceneNodeFilter filter = {parameters, lodData, nodeList};
//     IndexSlice visible = GatherBoxesInPlanes(filter, first, end, indices);
//     FilterVisibleSceneNodes(filter, visible);

/// A node list, and what it is culled for.
struct SceneNodeFilter
{
    /// Whether the node is to be drawn at all: by its layer, its renderer and its level of detail.
    bool IsCullable(const SceneNode& node) const
    {
        return (parameters.cullingMask >> (node.layer & 31) & 1) && node.renderer && !node.isRemovalPending &&
               !node.isForceRenderingOff && (node.lodGroup == 0 || IsLODVisible(node));
    }
    bool IsLODVisible(const SceneNode& node) const
    {
        return node.lodManager >= lodData.size() || (lodData[node.lodManager].GetMask(node.lodGroup) & node.lodMask);
    }

    const SceneCullingParameters& parameters;
    const dynamic_array<LODDataArray>& lodData;
    const SceneNodeList& list;
};

/// Finds the indices from `first` to `end` whose boxes are not wholly behind any culling plane. `indices` has room for
/// all.
IndexSlice GatherBoxesInPlanes(const SceneNodeFilter& filter, uint32_t first, uint32_t end, uint32_t* indices);
/// The indices from `first` to `end` whose nodes are to be drawn at all.
IndexSlice GatherCullableNodes(const SceneNodeFilter& filter, uint32_t first, uint32_t end, uint32_t* indices);

void FilterBoxesByPlanes(const SceneNodeFilter& filter, IndexSlice& nodes);
/// Drops what is farther away than its layer allows.
void FilterByLayerCullDistance(const SceneNodeFilter& filter, IndexSlice& nodes);
/// Drops what isn't to be drawn at all, and what is too far away.
void FilterVisibleSceneNodes(const SceneNodeFilter& filter, IndexSlice& nodes);
/// Drops these as well, and what throws no shadow.
void FilterShadowCastingSceneNodes(const SceneNodeFilter& filter, IndexSlice& nodes);
/// Moves the nodes that baked occlusion data can't hide to the end of `others`, which has room for them.
void SplitDynamicOccludees(const SceneNodeFilter& filter, IndexSlice& nodes, IndexSlice& others);

/// Finds all nodes that may throw a shadow into the culling planes.
IndexSlice CullShadowCasterNodes(const SceneNodeFilter& filter, uint32_t first, uint32_t end, uint32_t* indices);

/// Returns an empty box without nodes.
MinMaxAABB ComputeBoundsOfList(const AABB* bounds, const IndexSlice& nodes);
