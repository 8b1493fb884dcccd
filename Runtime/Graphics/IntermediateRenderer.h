#pragma once

#include "Runtime/Camera/RenderNode.h"
#include "Runtime/Math/AABB.h"

/// How scripts want something drawn that has no renderer component.
struct RenderParams
{
    int32_t material = 0; ///< instance ID
    uint32_t layer = 0;
    AABB worldBounds = AABB::kZero; ///< all zero: those of the mesh
    ShaderPropertySheet* properties = nullptr;
    uint32_t shadowCastingMode = 1;
    bool receivesShadows = true;
    uint32_t lightProbeUsage = 0;
    int32_t lightProbeProxyVolume = 0; ///< instance ID
};

enum LightProbeUsage : uint32_t
{
    kLightProbesOff,
    kLightProbesBlend,
    kLightProbesProxyVolume,
    kLightProbesCustom = 4 ///< the caller's sheet has them
};

/// A renderer without a component, which lasts for a frame.
// Provisional: no camera looks for them yet.
class IntermediateRenderer
{
public:
    // Bits of RenderNode::rendererFlags.
    static constexpr uint32_t kShadowCastingShift = 6;
    static constexpr uint32_t kReceivesShadows = 1 << 8;
    static constexpr uint32_t kIsVisible = 1 << 12;
    static constexpr uint32_t kLightProbeUsageShift = 15;

    IntermediateRenderer(const IntermediateRenderer&) = delete;
    virtual ~IntermediateRenderer();

    /// Null when there is nothing to draw. The node's data goes to the memory.
    virtual RenderNode* AddAsRenderNode(RenderNodeQueue& queue, PageAllocatorBlock& memory) const;

    const AABB& GetWorldBounds() const { return m_WorldBounds; }
    int32_t GetMaterial() const { return m_Material; }
    uint32_t GetLayer() const { return m_Layer; }
    uint32_t GetLightProbeUsage() const { return m_Flags >> kLightProbeUsageShift & 7; }

protected:
    /// Takes the place of `bounds`. Bounds that are not finite become zero, with a warning.
    IntermediateRenderer(const RenderParams& params, const AABB& bounds);

private:
    Matrix4x4f m_WorldMatrix;
    AABB m_WorldBounds;
    const int32_t m_Material;
    const uint32_t m_Layer;
    const uint32_t m_Flags;
    ShaderPropertySheet* const m_Properties;
};
