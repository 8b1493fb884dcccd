#include "Runtime/Camera/RenderNode.h"

#include "Runtime/Shaders/ShaderPropertySheet.h"

void RenderNodeQueue::Clear()
{
    for (RenderNode& node : m_Nodes)
    {
        if (node.cleanup)
            node.cleanup(node);
        if (node.properties)
            node.properties->Release();
    }
    m_Nodes.clear();
    m_Pages.ReleaseAll();
}
