#include "Runtime/Graphics/IntermediateRenderer.h"

#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/ShaderPropertySheet.h"

#include <cmath>

IntermediateRenderer::IntermediateRenderer(const RenderParams& params, const AABB& bounds)
    : m_WorldBounds(bounds)
    , m_Material(params.material)
    , m_Layer(params.layer < 32 ? params.layer : 0)
    , m_Flags(params.shadowCastingMode << kShadowCastingShift | (params.receivesShadows ? kReceivesShadows : 0) |
              kIsVisible | (params.lightProbeUsage & 7) << kLightProbeUsageShift)
    , m_Properties(params.properties)
{
    if (m_Properties)
        m_Properties->AddRef();
    const Vector3f sum = bounds.GetCenter() + bounds.GetExtent();
    if (!std::isfinite(sum.x) || !std::isfinite(sum.y) || !std::isfinite(sum.z))
    {
        LogWarning("The bounds contain one of the following values: NaN, float.PositiveInfinity, "
                   "float.NegativeInfinity. All values in bounds are reset to zero.");
        m_WorldBounds = AABB::kZero;
    }
    m_WorldMatrix.SetTranslate(m_WorldBounds.GetCenter());
}

IntermediateRenderer::~IntermediateRenderer()
{
    if (m_Properties)
        m_Properties->Release();
}

RenderNode* IntermediateRenderer::AddAsRenderNode(RenderNodeQueue& queue, PageAllocatorBlock&) const
{
    RenderNode& node = queue.AddNode();
    node.worldMatrix = m_WorldMatrix;
    node.rendererFlags = m_Flags;
    node.properties = m_Properties;
    if (m_Properties)
        m_Properties->AddRef();
    return &node;
}
