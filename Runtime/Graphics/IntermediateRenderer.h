#pragma once

#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/Graphics/Renderers/BaseRenderer.h"

/// How scripts want something drawn that has no renderer component.
struct RenderParams
{
    int32_t material = 0; ///< instance ID
    uint32_t layer = 0;   ///< above 31 it counts as 0
    uint32_t renderingLayerMask = 1;
    int32_t rendererPriority = 0;
    AABB worldBounds = AABB::kZero; ///< all zero: those of the mesh
    int32_t camera = 0;             ///< instance ID; 0: all cameras see it
    uint32_t motionVectorMode = kMotionVectorsCamera;
    uint32_t reflectionProbeUsage = kReflectionProbesOff;
    const ShaderPropertySheet* properties = nullptr; ///< copied
    uint32_t shadowCastingMode = kShadowCastingOn;
    bool receivesShadows = true;
    uint32_t lightProbeUsage = kLightProbesOff;
    int32_t lightProbeProxyVolume = 0; ///< instance ID
    int32_t probeAnchor = 0;           ///< instance ID of a transform; 0: light is sampled in the middle
};

/// A renderer without a component, which lasts for a frame. Give a new one to a list, which owns it from then on: see
/// AddIntermediateRenderer.
class IntermediateRenderer : public BaseRenderer
{
public:
    /// Does what all of them have in common; derived classes go on with the node. They call it when there is something
    /// to draw.
    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override;

    uint32_t GetLayer() const override { return m_Layer; }
    int32_t GetMaterialCount() const override { return 1; }
    int32_t GetMaterial(int32_t) const override { return m_Material; }

    void SetPropertyBlock(const ShaderPropertySheet* sheet);

protected:
    /// Bounds that are not finite become zero, with a warning.
    IntermediateRenderer(const RenderParams& params, const Matrix4x4f& matrix, const AABB& localBounds,
                         const AABB& worldBounds, const Matrix4x4f* previousMatrix = nullptr);

private:
    const int32_t m_Material;
    const uint32_t m_Layer;
    const int32_t m_ProbeAnchor;
    const int32_t m_LightProbeProxyVolume;
};
