/*
 * Applies passes with their node's state, and ends a drawer's work on the device.
 */
#include "Runtime/Camera/Batches/NodePassDrawer.h"

#include "Runtime/GfxDevice/GfxDevice.h"

NodePassDrawer::NodePassDrawer(GfxDevice& device, const RenderNodeQueue& nodes, GlobalShaderProperties& properties,
                               const BatchSettings& settings)
    : m_Nodes(nodes), m_Properties(properties), m_Batches(device, nodes, settings), m_Constants(m_Batches, properties)
{
}

NodePassDrawer::~NodePassDrawer()
{
    // The destructor of m_Batches would flush too, but only after the scale has been reset.
    m_Batches.Flush();
    m_Batches.GetDevice().SetOddNegativeScale(false);
}

void NodePassDrawer::Apply(const MaterialPass& pass, const RenderNode& node)
{
    m_Constants.SetPassState(node);
    m_Batches.ApplyPass(pass, m_Properties);
}
