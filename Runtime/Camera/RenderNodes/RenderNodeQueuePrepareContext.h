#pragma once

#include "Runtime/Camera/RenderNode.h"
#include "Runtime/Camera/RenderNodes/SceneNode.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/Prefetch.h"

#include <type_traits>

class Renderer;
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

    /// Calls `build(renderer, sceneNode)` for the renderers of one type that come next, except for those that have left
    /// the scene. It makes a node with AddNode, or calls Defer, or does nothing.
    template <class T, class Build>
    void ForEachInRun(Build build)
    {
        const uint32_t type = GetSceneNode().type;
        for (; position < endPosition && GetSceneNode().type == type; ++position)
        {
            PrefetchRenderers<T>();
            if (!GetSceneNode().isRemovalPending)
                build(static_cast<T&>(*GetSceneNode().renderer), GetSceneNode());
        }
    }

    /// The node is plain memory: see RenderNode::InitFromRenderer.
    RenderNode& AddNode()
    {
        // The memory is still in the main thread's cache, since that has read the last nodes.
        constexpr uint32_t kPrefetchDistance = 3;
        PrefetchForWriting<sizeof(RenderNode)>(nodes + outputIndex + kPrefetchDistance);
        return nodes[outputIndex++];
    }
    /// Leaves this node to the main thread, which builds it when the jobs are done.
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
    uint32_t outputIndex = 0;    ///< of the next node
    uint32_t listIndex = 0;
    uint32_t position = 0; ///< in the list's visible indices
    uint32_t endPosition = 0;
    const uint32_t* visibleIndices = nullptr;
    SceneNodeList nodeList;
    RenderNodeMemory memory;
    dynamic_array<Deferred> deferred{kMemTempJobAlloc};
    const RenderQueueExtractionContext* owner;

private:
    /// The renderers that come next lie all over the memory, and so do the lists of their materials.
    template <class T>
    void PrefetchRenderers() const
    {
        constexpr uint32_t kPrefetchDistance = 4;
        const auto getNode = [this](uint32_t at) -> const SceneNode& { return nodeList.nodes[visibleIndices[at]]; };
        if (position + kPrefetchDistance < endPosition)
            Prefetch<sizeof(T)>(static_cast<const T*>(getNode(position + kPrefetchDistance).renderer));
        if constexpr (std::is_base_of_v<Renderer, T>)
            if (position + kPrefetchDistance / 2 < endPosition)
                if (const SceneNode& soon = getNode(position + kPrefetchDistance / 2);
                    soon.type == GetSceneNode().type && !soon.isRemovalPending)
                    Prefetch<1>(static_cast<const T*>(soon.renderer)->GetMaterialArray().data());
    }
};
