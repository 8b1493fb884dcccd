#include "Runtime/Graphics/IntermediateRenderer.h"

#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Lighting/LightProbeProxyVolumeManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/IsFinite.h"

static bool IsFinite(const AABB& box)
{
    return IsFinite(box.GetCenter() + box.GetExtent());
}

IntermediateRenderer::IntermediateRenderer(const RenderParams& params, const Matrix4x4f& matrix,
                                           const AABB& localBounds, const AABB& worldBounds,
                                           const Matrix4x4f* previousMatrix)
    : BaseRenderer(kRendererIntermediate)
    , m_Material(params.material)
    , m_Layer(params.layer < 32 ? params.layer : 0)
    , m_ProbeAnchor(params.probeAnchor)
    , m_LightProbeProxyVolume(params.lightProbeProxyVolume)
{
    const bool movesByItself = params.motionVectorMode == kMotionVectorsObject;
    m_Data.flags.shadowCastingMode = params.shadowCastingMode;
    m_Data.flags.receivesShadows = params.receivesShadows;
    m_Data.flags.motionVectorMode =
        movesByItself && !previousMatrix ? uint32_t(kMotionVectorsNoHistory) : params.motionVectorMode;
    m_Data.flags.isVisible = 1;
    m_Data.flags.reflectionProbeUsage = params.reflectionProbeUsage;
    m_Data.flags.lightProbeUsage = params.lightProbeUsage;
    m_Data.renderingLayerMask = params.renderingLayerMask;
    m_Data.rendererPriority = params.rendererPriority;
    m_Data.worldMatrix = matrix;
    m_Data.transformType = ComputeTransformTypeBits(matrix);
    if (movesByItself && previousMatrix)
    {
        m_Data.previousMatrixFrame = GetRendererUpdateManager().GetFrameCount();
        m_Data.previousWorldMatrix = *previousMatrix;
    }
    SetPropertyBlock(params.properties);
    if (IsFinite(localBounds) && IsFinite(worldBounds))
    {
        m_Data.localBounds = localBounds;
        m_Data.worldBounds = worldBounds;
        return;
    }
    LogWarning("The bounds contain one of the following values: NaN, float.PositiveInfinity, "
               "float.NegativeInfinity. All values in bounds are reset to zero.");
}

void IntermediateRenderer::SetPropertyBlock(const ShaderPropertySheet* sheet)
{
    CopyPropertyBlock(m_CustomProperties, sheet, kMemTempJobAlloc);
    if (m_CustomProperties)
        m_CustomProperties->ComputeHashes(); // by which draws find out whether they differ
}

int32_t IntermediateRenderer::AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    RenderNode& node = queue.GetNode(args.nodeIndex);
    node.InitFromRenderer(*this, args.lodFade);
    node.SetCustomProperties(m_CustomProperties, args.memory);
    int32_t hint = -1;
    if (node.flags.lightProbeUsage != kLightProbesOff || node.flags.reflectionProbeUsage != kReflectionProbesOff)
        node.SetupLightingData(m_ProbeAnchor, hint,
                               GetLightProbeProxyVolumeList().GetContext().GetVolumeIndex(m_LightProbeProxyVolume),
                               args.lightProbes);
    node.SetupMaterials(*this, args.memory);
    return int32_t(args.nodeIndex);
}
