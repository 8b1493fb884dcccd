#pragma once

#include "Runtime/Camera/Batches/BatchRenderer.h"
#include "Runtime/Camera/LightProbeContext.h"
#include "Runtime/Camera/ProbeVolumeContext.h"
#include "Runtime/Camera/RenderNode.h"
#include "Runtime/Graphics/LOD/LODDataArray.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeBlending.h"
#include "Runtime/Math/SphericalHarmonicsL2.h"
#include "Runtime/Transform/TransformHierarchy.h"

class SharedRendererScene;
struct ProbeVolumeConstants;

/// Sets the shader constants of the object that is drawn, except its place: light from probes, lightmaps, how far it
/// has faded. Each function only does something when the value is new, so that objects with the same values are drawn
/// together:
///
///     ObjectConstants constants(batches, shaderContext);
///     constants.SetLODFade(node);
///     constants.SetLightmaps(node);
///     batches.Add(item);
///
/// Belongs to the job that has the batches.
class ObjectConstants
{
public:
    using LightProbeConstants = Vector4f[SphericalHarmonicsL2::kShaderVectorCount];

    /// All constants begin with the values of an object that is lit by nothing.
    ObjectConstants(BatchRenderer& batches, GlobalShaderProperties& shaderContext);

    /// Without a probe, shaders leave out what is for probes. This holds from the next pass on.
    void SetLightProbe(const LightProbeConstants& probe, bool hasProbe);
    void SetNoLightProbe();
    /// Sets how much of each baked light gets there.
    void SetProbeOcclusion(const Vector4f& occlusion);
    /// Sets the probes that reach a node of the scene.
    void SetReflectionProbes(const SharedRendererScene& scene, uint32_t node);
    /// `volume` is the index of a volume, or RenderNode::kNoProbe. Without `hasShadows`, its baked shadows are those of
    /// other lights, not of the one that is drawn.
    void SetProbeVolume(const ProbeVolumeContext& volumes, uint16_t volume, LightProbeMode probeMode,
                        bool hasShadows = true);
    void SetLightmaps(const RenderNode& node);
    /// Only for shaders that light vertices alone.
    void SetLightmapMatrix(const RenderNode& node);
    void SetLODFade(const RenderNode& node);
    /// Sets whether the shader must fade, and whether the node is mirrored. This holds from the next pass on.
    void SetPassState(const RenderNode& node);
    void SetRenderingLayer(uint32_t mask);
    void SetRendererBounds(const AABB& bounds);

private:
    void SetReflectionProbes(const ReflectionProbeBlendData& probes);
    void SetProbeVolume(const ProbeVolumeConstants& volume);

    BatchRenderer& m_Batches;
    GlobalShaderProperties& m_ShaderContext;
    LightProbeConstants m_LightProbe;
    bool m_HasLightProbe = false;
    Vector4f m_ProbeOcclusion;
    ReflectionProbeBlendData m_ReflectionProbes;
    const SharedRendererScene* m_DefaultReflectionOf = nullptr; ///< the scene whose default reflection they are
    uint16_t m_ProbeVolume = RenderNode::kNoProbe;
    bool m_ShowsRealtimeVolume = false;
    bool m_HasVolumeShadows = true;
    Vector4f m_LightmapScaleOffset[kLightmapKindCount];
    bool m_HasLightmapOffset = false; ///< whether it differs from that of objects without lightmaps
    uint32_t m_LODFade = 0;
    uint32_t m_RenderingLayer = 0;
    AABB m_RendererBounds;
};

/// The key is equal for nodes for which SetPassState does the same.
inline uint32_t GetPassStateKey(const RenderNode& node)
{
    const bool isCrossFading = node.lodFadeMode == kLODFadeDetailed || node.lodFadeMode == kLODFadeCoarse;
    return uint32_t(isCrossFading) << 1 | uint32_t((node.transformType & kTransformTypeNegativeScale) != 0);
}

// The same values for code that writes the constants itself.

/// How a node has faded between levels of detail.
Vector4f GetLODFadeVector(uint16_t fade, uint8_t mode);

struct ReflectionProbeConstants
{
    ReflectionProbeConstants() = default;
    /// `index` is 0 or 1: the first or second of the two probes that are blended.
    ReflectionProbeConstants(const ReflectionProbeBlendData& probes, uint32_t index);

    Vector4f decodeValues;
    Vector4f boxMax;
    Vector4f boxMin;
    Vector4f position;
};

struct ProbeVolumeConstants
{
    /// `volume` may be RenderNode::kNoProbe.
    ProbeVolumeConstants(const ProbeVolumeContext& volumes, uint16_t volume, LightProbeMode probeMode);
    ProbeVolumeConstants(const ProbeVolumeSample& volume, bool isOn, TextureID lightTexture);

    Vector4f params;
    Matrix4x4f worldToVolume;
    Vector4f inverseSize;
    Vector4f min;
    TextureID light;
};
