#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"

#include "Runtime/Shaders/SharedMaterialData.h"

RenderNode& RenderNodeQueue::AddNode()
{
    ++m_RendererNodeCount;
    return m_Nodes.emplace_back();
}

void RenderNodeQueue::AddRenderer(BaseRenderer& renderer, PageAllocatorBlock& memory,
                                  const LightProbeContext& lightProbes)
{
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

namespace
{
void ReleaseReferences(const RenderNode& node)
{
    if (!node.HasPropertiesPerMaterial())
    {
        if (node.properties)
            node.properties->Release();
    }
    else
    {
        for (uint32_t i = 0; i < node.materialCount; ++i)
            if (const ShaderPropertySheet* sheet = node.materialProperties[i].sheet)
                sheet->Release();
    }
    for (uint32_t i = 0; i < node.materialCount && !node.sharesMaterials; ++i)
        if (const SharedMaterialData* data = node.materials[i].data)
            data->Release();
}
} // namespace

void RenderNodeQueue::Clear(bool keepMemory)
{
    SyncPendingFences(); // they write into the nodes' data
    for (RenderNode& node : m_Nodes)
    {
        if (node.cleanup)
            node.cleanup(node);
        ReleaseReferences(node);
    }
    if (keepMemory)
        m_Nodes.clear();
    else
        m_Nodes.clear_dealloc();
    m_Pages.ReleaseAll();
    m_RendererNodeCount = 0;
    m_ProjectorNodeCount = 0;
    for (auto& row : m_CleanupSlots)
    {
        for (CleanupSlot& slot : row)
        {
            const CleanupSlot called = slot;
            slot = {};
            if (called.function)
                called.function(called.userData);
        }
    }
}
