#pragma once

#include "Runtime/Camera/RenderNode.h"
#include "Runtime/Camera/RenderNodes/SceneNode.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/Prefetch.h"

struct RenderQueueExtractionContext;

/// Where one job, or the main thread, is with its share of the visible renderers, and where it writes their nodes.
/// Types of renderers that build many nodes at a time get it: see RendererTypeRecord::buildOnJob.
struct RenderNodeQueuePrepareContext
{
    using bitwise_movable = RenderNodeQueuePrepareContext;

    RenderNodeQueuePrepareContext(RenderNodeQueue& queue, const RenderQueueExtractionContext& inOwner)
        : memory(queue), owner(&inOwner)
    {
    }

    const SceneNode& GetSceneNode() const { return nodeList.nodes[visibleIndices[position]]; }

    /// Calls `build(sceneNode)` for the renderers of one type that come next, but for those that have left the scene.
    /// It makes a node with AddNode, or calls Defer, or does nothing.
    template <class Build>
    void ForEachInRun(Build build)
    {
        const uint32_t type = GetSceneNode().type;
        for (; position < endPosition && GetSceneNode().type == type; ++position)
        {
            constexpr uint32_t kAhead = 4; // renderers lie all over the memory
            if (position + kAhead < endPosition)
                Prefetch<sizeof(BaseRenderer)>(nodeList.nodes[visibleIndices[position + kAhead]].renderer);
            if (!GetSceneNode().isRemovalPending)
                build(GetSceneNode());
        }
    }

    /// Plain memory: see RenderNode::InitFromRenderer.
    RenderNode& AddNode() { return nodes[outputIndex++]; }
    /// The main thread builds this one, when the jobs are done.
    void Defer() { deferred.push_back({position, listIndex}); }

    /// How the renderer fades between levels of detail.
    uint32_t GetLODFade(const SceneNode& sceneNode) const;
    const LightProbeContext& GetLightProbes() const;

    struct Deferred
    {
        uint32_t position;
        uint32_t listIndex;
    };

    RenderNode* nodes = nullptr; ///< of the whole queue
    uint32_t outputIndex = 0;    ///< of the next one
    uint32_t listIndex = 0;
    uint32_t position = 0; ///< in the list's visible indices
    uint32_t endPosition = 0;
    const uint32_t* visibleIndices = nullptr;
    SceneNodeList nodeList;
    RenderNodeMemory memory;
    dynamic_array<Deferred> deferred{kMemTempJobAlloc};
    const RenderQueueExtractionContext* owner;
};
