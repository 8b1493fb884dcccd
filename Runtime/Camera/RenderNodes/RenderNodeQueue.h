#pragma once

#include "Runtime/Camera/RenderNode.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Jobs/JobFence.h"

/// The nodes that one render pass draws, and the memory of their data.
///
///     RenderNodeQueue queue(kMemTempJobAlloc);
///     ExtractRenderNodesFromCullResults(cull, kExtractProjectors, queue);
///     for (uint32_t i = 0; i < queue.GetNodeCount(); ++i)
///         queue.GetNode(i) ...
///
/// The nodes of renderers come first, then those of projectors. One thread owns the queue; while nodes are extracted,
/// jobs write nodes of their own. What nodes point to is kept by RenderNodeMemory.
class RenderNodeQueue
{
public:
    explicit RenderNodeQueue(MemLabelId label) : m_Nodes(label), m_Pages("RenderNodeQueue", label), m_References(label)
    {
    }
    RenderNodeQueue(const RenderNodeQueue&) = delete;
    ~RenderNodeQueue() { Clear(); }

    const RenderNode& GetNode(uint32_t index) const
    {
        return index & kSharedNode ? m_Shared->m_Nodes[index & ~kSharedNode] : m_Nodes[index];
    }
    RenderNode& GetNode(uint32_t index) { return m_Nodes[index]; }
    uint32_t GetNodeCount() const { return m_RendererNodeCount + m_ProjectorNodeCount; }
    uint32_t GetRendererNodeCount() const { return m_RendererNodeCount; }

    /// Lets the nodes of another queue be drawn together with those of this one. Their indices have this bit, and they
    /// don't count here. The other queue must stay.
    static constexpr uint32_t kSharedNode = 0x80000000;
    void ShareNodes(const RenderNodeQueue& other) { m_Shared = &other; }

    // Draws without a cull add their nodes one by one.

    RenderNode& AddNode();
    /// Adds the renderer's own node, if it has anything to draw.
    void AddRenderer(BaseRenderer& renderer, RenderNodeMemory& memory, const LightProbeContext& lightProbes);

    /// Drops all that is kept for the nodes. Waits for the jobs that still fill them.
    void Clear(bool keepMemory = false);

    /// Adds jobs that read the nodes, or write their data, while others go on. Only the thread that owns the queue may
    /// call it.
    void AddPendingFence(const JobFence& fence) const { m_PendingFences.push_back(fence); }
    void SyncPendingFences();

    /// Called once, when the queue is cleared.
    using CleanupFunction = void (*)(void* userData);
    static constexpr uint32_t kCleanupSlotsPerType = 7;
    void SetCleanupSlot(RendererType type, uint32_t slot, CleanupFunction function, void* userData)
    {
        m_CleanupSlots[type][slot] = {function, userData};
    }

private:
    friend class RenderNodeExtraction;
    friend class RenderNodeMemory;

    struct CleanupSlot
    {
        CleanupFunction function;
        void* userData;
    };

    dynamic_array<RenderNode> m_Nodes; // during an extraction, as many as there may be in the end
    const RenderNodeQueue* m_Shared = nullptr;
    PageAllocator m_Pages;
    dynamic_array<const SharedObject*> m_References;
    uint32_t m_RendererNodeCount = 0;
    uint32_t m_ProjectorNodeCount = 0;
    mutable dynamic_array<JobFence> m_PendingFences; // drawing the nodes doesn't change them
    CleanupSlot m_CleanupSlots[kRendererTypeCount][kCleanupSlotsPerType] = {};
};
