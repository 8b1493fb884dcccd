/*
 * Adds nodes one at a time for draws without a cull, and takes the queue apart again. Clear first
 * waits for the jobs, then drops references, nodes and pages, and runs the cleanup callbacks last.
 */
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"

RenderNode& RenderNodeQueue::AddNode()
{
    ++m_RendererNodeCount;
    return m_Nodes.emplace_back();
}

void RenderNodeQueue::AddRenderer(BaseRenderer& renderer, RenderNodeMemory& memory,
                                  const LightProbeContext& lightProbes)
{
    // The renderer fills the node in place, so it must exist before the call; it is taken off
    // again if there was nothing to draw.
    m_Nodes.emplace_back();
    const int32_t node = renderer.AddAsRenderNode(*this, {0, m_RendererNodeCount, memory, lightProbes});
    if (node == BaseRenderer::kNoNode)
        m_Nodes.pop_back();
    else
        ++m_RendererNodeCount;
}

void RenderNodeQueue::SyncPendingFences()
{
    if (m_PendingFences.empty())
        return;
    SyncFences(m_PendingFences.data(), m_PendingFences.size());
    m_PendingFences.clear_dealloc();
}

void RenderNodeQueue::Clear(bool keepMemory)
{
    SyncPendingFences(); // they write into the nodes' data
    for (const SharedObject* object : m_References)
        object->Release();
    m_References.clear();
    m_Nodes.clear();
    if (!keepMemory)
    {
        m_References.clear_dealloc();
        m_Nodes.clear_dealloc();
    }
    m_Pages.ReleaseAll();
    m_RendererNodeCount = 0;
    m_ProjectorNodeCount = 0;
    for (auto& row : m_CleanupSlots)
    {
        for (CleanupSlot& slot : row)
        {
            // Emptied before the call, so that a function set by the callback itself is not wiped
            // out afterwards.
            const CleanupSlot called = slot;
            slot = {};
            if (called.function)
                called.function(called.userData);
        }
    }
}
