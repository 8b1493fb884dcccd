#pragma once

#include "Runtime/Camera/Culling/IndexList.h"
#include "Runtime/Camera/Culling/SceneCullingParameters.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/MinMaxAABB.h"

class BatchRendererCullingOutputs;
class OcclusionShadowCuller;

/// A light of a cull that throws shadows, and what throws them.
struct ShadowedLight
{
    int32_t lightIndex = 0;                             ///< in the cull's `lights`
    MinMaxAABB casterBounds;                            ///< of all casters, where the cull asks for them
    dynamic_array<IndexList> casterLists{kMemRenderer}; ///< one for each node list, after casterFence
    BatchRendererCullingOutputs* batchRendererGroups = nullptr;
    JobFence casterFence;
    SceneCullingParameters cullingParameters; ///< the view's, with planes that hold everything between it and the light
    OcclusionShadowCuller* shadowCuller = nullptr;
};
