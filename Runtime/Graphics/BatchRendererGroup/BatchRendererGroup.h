#pragma once

#include "Runtime/Camera/Culling/SceneCullingParameters.h"
#include "Runtime/Math/MinMaxAABB.h"

#include <span>

class BatchRendererCullingOutputs;
class RenderNodeQueue;

/// A part of a view, as the scripts of a group read it. Cameras have one; shadows one for each cascade.
struct BatchCullingSplit
{
    Vector3f sphereCenter = Vector3f::kZero;
    float sphereRadius = 0;
    int32_t firstPlane = 0; ///< of the view's
    int32_t planeCount = 0;
    float cascadeBlend = 1;
    float nearPlane = 0;
    Matrix4x4f cullingMatrix;
};
static_assert(sizeof(BatchCullingSplit) == 96);

/// What a group is asked to draw for.
struct BatchCullingView
{
    enum Projection : uint32_t
    {
        kPerspective = 1,
        kOrthographic = 2
    };

    std::span<const BatchCullingSplit> splits;
    std::span<const Plane> planes;
    uint32_t firstReceiverPlane = 0;
    uint32_t receiverPlaneCount = 0;
    const LODParameters* lodParameters = nullptr;
    uint64_t sceneCullingMask = 0;
    uint32_t layerMask = 0;
    Matrix4x4f localToWorld = Matrix4x4f::identity;
    uint32_t viewType = 1; ///< groups may leave some out
    Projection projection = kPerspective;
    uint32_t flags = 0;
    uint64_t viewID = 0;
};

// Groups of renderers that scripts feed: each is drawn as one node.
//
// Provisional: there are none.

/// Asks the scripts of all groups, some of whose work may go on. Null when there are no groups.
inline BatchRendererCullingOutputs* CullBatchRendererGroups(const BatchCullingView& view)
{
    return nullptr;
}
inline void ReleaseBatchRendererCullingOutputs(BatchRendererCullingOutputs* outputs) {}

/// Around all that they may draw into shadow maps. Empty without groups.
inline MinMaxAABB GetBatchRendererGroupShadowBounds()
{
    return {};
}

inline uint32_t GetBatchRendererGroupSlotCount()
{
    return 0;
}

/// Writes a node for each living group from this index on, and returns how many there are.
inline uint32_t AddBatchRendererGroupRenderNodes(RenderNodeQueue& queue, uint32_t nodeIndex,
                                                 BatchRendererCullingOutputs& outputs)
{
    return 0;
}
