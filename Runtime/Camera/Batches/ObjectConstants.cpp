/*
 * Keeps the values last sent for the object being drawn and passes on those that differ, because a
 * changed constant can keep objects out of a common batch. The constructor writes the starting
 * values straight to the device and sets the remembered ones to match; if the two disagreed, a
 * needed change would be skipped. Most later changes go through the batch renderer, while keywords
 * and the mirror sign are set directly and count from the next pass. The small structs compute the
 * same vectors for code that writes constants itself.
 */
#include "Runtime/Camera/Batches/ObjectConstants.h"

#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Lighting/DefaultLightProbe.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Keywords/BuiltinKeywords.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace
{
const Vector4f kNoOffset(1, 1, 0, 0); // the scale, then the offset

// GetPassStateKey in the header repeats this test. Both must agree, or nodes that need different
// keywords would get the same key.
bool IsCrossFade(uint8_t mode)
{
    return mode == kLODFadeDetailed || mode == kLODFadeCoarse;
}

/// Fades that look alike are equal. Where two levels fill each other's gaps, all bits count.
uint32_t GetLODFadeKey(uint16_t fade, uint8_t mode)
{
    // In the single mode the lowest four bits are ignored, so fades of 0x1234 and 0x123F share a
    // key and can be drawn together. In modes without a fade the value is ignored altogether.
    const uint32_t seenBits = IsCrossFade(mode) ? 0xFFFF : mode == kLODFadeSingle ? 0xFFF0 : 0;
    return uint32_t(mode) << 16 | (fade & seenBits);
}
} // namespace

// The first number is the fade from 0 to 1, the second the same fade cut down to its top four
// bits. 0x8FFF gives about 0.5625 and 0.5. The coarse level gets both negated, which lets a shader
// tell the two sides of a cross-fade apart.
Vector4f GetLODFadeVector(uint16_t fade, uint8_t mode)
{
    constexpr float kUnit = 1.52590219e-05F;
    const float sign = mode == kLODFadeCoarse ? -1.0F : 1.0F;
    return {sign * float(fade) * kUnit, sign * float(fade & 0xF000) * kUnit, 0, 0};
}

ReflectionProbeConstants::ReflectionProbeConstants(const ReflectionProbeBlendData& probes, uint32_t index)
{
    // The second probe has no weight of its own to pass on, so its slot tells which probe is more
    // important: importances 5 and 2 give 1, 2 and 5 give -1, equal ones 0.
    const int32_t difference = probes.samples[0].importance - probes.samples[1].importance;
    const float blend = index == 0 ? probes.weight : float((difference > 0) - (difference < 0));
    const ReflectionProbeSample& probe = probes.samples[index];
    decodeValues = probe.decodeValues;
    // The fourth components carry unrelated values: the blend distance here, the blend in boxMin
    // and the box projection in position.
    boxMax = Vector4f(probe.bounds.GetMax(), probe.blendDistance);
    boxMin = Vector4f(probe.bounds.GetMin(), blend);
    position = Vector4f(probe.position, probe.boxProjection);
}

// Starts from a complete set of values for no volume, so the early return leaves nothing unset.
// kNoProbe must never reach the samples as an index.
ProbeVolumeConstants::ProbeVolumeConstants(const ProbeVolumeContext& volumes, uint16_t volume, LightProbeMode probeMode)
    : ProbeVolumeConstants(ProbeVolumeSample(), false, ProbeVolumeSample().light)
{
    if (volume == RenderNode::kNoProbe)
        return;
    const ProbeVolumeSample& sample = volumes.samples[volume];
    *this = ProbeVolumeConstants(sample, true, probeMode == kLightProbesRealtime ? sample.realtimeLight : sample.light);
}

ProbeVolumeConstants::ProbeVolumeConstants(const ProbeVolumeSample& volume, bool isOn, TextureID lightTexture)
    : params(isOn ? 1.0F : 0.0F, volume.isLocal ? 1.0F : 0.0F, volume.texelSize, 0)
    , worldToVolume(volume.worldToVolume)
    , inverseSize(1, 1, 1, 0)
    , min(volume.bounds.GetMin(), 0)
    , light(lightTexture)
{
    constexpr float kFlat = 1e-5F; // everywhere along the axis the light is the same
    // The extent is half the size, so 0.5 / extent is 1 / size: an extent of 4 gives 0.125. Flat
    // axes keep 1, which avoids a division by zero.
    for (int axis = 0; axis < 3 && isOn; ++axis)
        if (volume.bounds.m_Extent[axis] > kFlat)
            inverseSize[axis] = 0.5F / volume.bounds.m_Extent[axis];
}

ObjectConstants::ObjectConstants(BatchRenderer& batches, GlobalShaderProperties& shaderContext)
    : m_Batches(batches)
    , m_ShaderContext(shaderContext)
    , m_ProbeOcclusion(0, 0, 0, 0)
    , m_LightmapScaleOffset{kNoOffset, kNoOffset}
    , m_RendererBounds(Vector3f::kInfinity, Vector3f::kZero)
{
    std::copy_n(kDefaultLightProbe, std::size(m_LightProbe), m_LightProbe);
    BuiltinShaderParams& constants = batches.GetDevice().GetBuiltinParams();
    std::copy_n(kDefaultLightProbe, std::size(m_LightProbe), constants.vectors + kShaderVecSHAr);
    constants.SetVector(kShaderVecProbesOcclusion, m_ProbeOcclusion);
    constants.SetVector(kShaderVecLightmapST, kNoOffset);
    constants.SetVector(kShaderVecDynamicLightmapST, kNoOffset);
    constants.SetVector(kShaderVecLODFade, Vector4f(0, 0, 0, 0));
    constants.SetVector(kShaderVecRenderingLayer, Vector4f(0, 0, 0, 0));
    shaderContext.keywords.Disable(kBuiltinKeywordLightProbeSH);
    const ProbeVolumeSample noVolume;
    // The fourth parameter is 0 here, which is what m_HasVolumeShadows = true stands for.
    SetProbeVolume({noVolume, false, noVolume.light});
}

void ObjectConstants::SetLightProbe(const LightProbeConstants& probe, bool hasProbe)
{
    // The comparison is by bytes over the whole array. Values that are equal but stored
    // differently, such as 0 and -0, only cost a needless update.
    if (hasProbe == m_HasLightProbe && memcmp(probe, m_LightProbe, sizeof(probe)) == 0)
        return;
    m_HasLightProbe = hasProbe;
    m_ShaderContext.keywords.Set(kBuiltinKeywordLightProbeSH, hasProbe);
    for (uint32_t i = 0; i < std::size(probe); ++i)
        m_Batches.SetConstant(BuiltinShaderVector(kShaderVecSHAr + i), m_LightProbe[i] = probe[i]);
}

// Returns to the state the constructor set up, so objects without a probe can share batches
// whatever was drawn before them.
void ObjectConstants::SetNoLightProbe()
{
    if (!m_HasLightProbe && memcmp(m_LightProbe, kDefaultLightProbe, sizeof(m_LightProbe)) == 0)
        return;
    LightProbeConstants dark;
    std::copy_n(kDefaultLightProbe, std::size(dark), dark);
    SetLightProbe(dark, false);
}

void ObjectConstants::SetProbeOcclusion(const Vector4f& occlusion)
{
    constexpr float kUnseen = 1e-10F;
    // Compares with the value last sent, not the one last asked for. Many tiny steps therefore
    // can't drift away unnoticed: once they add up to more than 0.00001, the new value is sent.
    if (SqrMagnitude(occlusion - m_ProbeOcclusion) > kUnseen)
        m_Batches.SetConstant(kShaderVecProbesOcclusion, m_ProbeOcclusion = occlusion);
}

void ObjectConstants::SetReflectionProbes(const SharedRendererScene& scene, uint32_t node)
{
    const std::span<const uint32_t> candidates = scene.reflectionProbesOfNodes.Get(node);
    if (!candidates.empty())
        SetReflectionProbes(BlendReflectionProbes(scene.defaultReflection, scene.reflectionProbes, candidates,
                                                  scene.renderNodes.GetNode(node), true));
    else if (m_DefaultReflectionOf != &scene)
        SetReflectionProbes(scene.defaultReflection);
    // Once probes are blended, the default is no longer set, and the next node without probes has
    // to send it again.
    m_DefaultReflectionOf = candidates.empty() ? &scene : nullptr;
}

void ObjectConstants::SetReflectionProbes(const ReflectionProbeBlendData& probes)
{
    if (probes == m_ReflectionProbes)
        return;
    m_ReflectionProbes = probes;
    for (uint32_t i = 0; i < std::size(probes.samples); ++i)
    {
        // The vectors of the second probe must follow in the same order and at this distance from
        // the first. The textures below must be neighbours too.
        constexpr uint32_t kVectorsOfEach = kShaderVecSpecCube1HDR - kShaderVecSpecCube0HDR;
        const ReflectionProbeConstants probe(probes, i);
        const auto set = [&](BuiltinShaderVector constant, const Vector4f& value)
        { m_Batches.SetConstant(BuiltinShaderVector(constant + i * kVectorsOfEach), value); };
        set(kShaderVecSpecCube0HDR, probe.decodeValues);
        set(kShaderVecSpecCube0BoxMin, probe.boxMin);
        set(kShaderVecSpecCube0BoxMax, probe.boxMax);
        set(kShaderVecSpecCube0ProbePosition, probe.position);
        m_Batches.SetTexture(BuiltinShaderTexEnv(kShaderTexEnvSpecCube0 + i),
                             {.textureID = probes.samples[i].texture, .dimension = kTexDimCube});
    }
}

void ObjectConstants::SetProbeVolume(const ProbeVolumeContext& volumes, uint16_t volume, LightProbeMode probeMode,
                                     bool hasShadows)
{
    const bool isOn = volume != RenderNode::kNoProbe;
    const bool isRealtime = isOn && probeMode == kLightProbesRealtime;
    // Without a volume its shadows make no difference. Forcing one value keeps such nodes alike,
    // whatever the caller passed, and matches the starting state.
    hasShadows |= !isOn;
    // Only the index is compared, so all calls on one object must use the same volumes.
    if (volume == m_ProbeVolume && isRealtime == m_ShowsRealtimeVolume && hasShadows == m_HasVolumeShadows)
        return;
    m_ProbeVolume = volume;
    m_ShowsRealtimeVolume = isRealtime;
    m_HasVolumeShadows = hasShadows;
    ProbeVolumeConstants constants(volumes, volume, probeMode);
    constants.params.w = hasShadows ? 0 : 1; // for ProbeVolume.glsl
    SetProbeVolume(constants);
}

void ObjectConstants::SetProbeVolume(const ProbeVolumeConstants& volume)
{
    m_Batches.SetConstant(kShaderVecProbeVolumeMin, volume.min);
    m_Batches.SetConstant(kShaderVecProbeVolumeSizeInv, volume.inverseSize);
    m_Batches.SetConstant(kShaderVecProbeVolumeParams, volume.params);
    m_Batches.SetConstant(kShaderMatProbeVolumeWorldToObject, volume.worldToVolume);
    m_Batches.SetTexture(kShaderTexEnvProbeVolumeSH, {.textureID = volume.light, .dimension = kTexDim3D});
}

void ObjectConstants::SetLightmaps(const RenderNode& node)
{
    // The texture coordinates of static batches lie where they should already.
    const bool isMoved =
        (node.HasLightmap(kStaticLightmap) || node.HasLightmap(kDynamicLightmap)) && node.staticBatchSubMeshCount == 0;
    // Even a node without an offset must go on if the last one had an offset, to put back the
    // neutral scale and offset.
    if (!isMoved && !m_HasLightmapOffset)
        return;
    m_HasLightmapOffset = isMoved;
    // Listed in the order of the lightmap kinds, since the loop uses one index for both arrays.
    constexpr BuiltinShaderVector kConstants[] = {kShaderVecLightmapST, kShaderVecDynamicLightmapST};
    for (int kind = 0; kind < kLightmapKindCount; ++kind)
    {
        const Vector4f& value = isMoved ? node.lightmapScaleOffset[kind] : kNoOffset;
        if (!(value == m_LightmapScaleOffset[kind]))
            m_Batches.SetConstant(kConstants[kind], m_LightmapScaleOffset[kind] = value);
    }
}

void ObjectConstants::SetLightmapMatrix(const RenderNode& node)
{
    // Maps u to u * x + z and v to v * y + w. With a scale of 0.5 and an offset of 0.25, 0.4
    // becomes 0.45. No last value is kept, so each call sends the matrix.
    Matrix4x4f matrix = Matrix4x4f::identity;
    if (node.HasLightmap(kStaticLightmap) && node.staticBatchSubMeshCount == 0)
    {
        const Vector4f& placed = node.lightmapScaleOffset[kStaticLightmap];
        matrix.Get(0, 0) = placed.x;
        matrix.Get(1, 1) = placed.y;
        matrix.SetPosition({placed.z, placed.w, 0});
    }
    m_Batches.SetConstant(kShaderMatLightmapMatrix, matrix);
}

void ObjectConstants::SetLODFade(const RenderNode& node)
{
    const uint32_t key = GetLODFadeKey(node.lodFade, node.lodFadeMode);
    if (key == m_LODFade)
        return;
    m_LODFade = key;
    m_Batches.SetConstant(kShaderVecLODFade, GetLODFadeVector(node.lodFade, node.lodFadeMode));
}

void ObjectConstants::SetPassState(const RenderNode& node)
{
    m_ShaderContext.keywords.Set(kBuiltinKeywordLodFadeCrossfade, IsCrossFade(node.lodFadeMode));
    BuiltinShaderParams& constants = m_Batches.GetDevice().GetBuiltinParams();
    // Only the fourth component belongs to the node; the other three are read back and kept.
    Vector4f transform = constants.vectors[kShaderVecWorldTransformParams];
    transform.w = (node.transformType & kTransformTypeNegativeScale) != 0 ? -1.0F : 1.0F;
    constants.SetVector(kShaderVecWorldTransformParams, transform);
}

void ObjectConstants::SetRenderingLayer(uint32_t mask)
{
    if (mask == m_RenderingLayer)
        return;
    m_RenderingLayer = mask;
    // The bits are passed on unchanged. A conversion to float would round large masks: 0x01000001
    // would lose its lowest bit.
    m_Batches.SetConstant(kShaderVecRenderingLayer, Vector4f(std::bit_cast<float>(mask), 0, 0, 0));
}

void ObjectConstants::SetRendererBounds(const AABB& bounds)
{
    if (bounds.m_Center == m_RendererBounds.m_Center && bounds.m_Extent == m_RendererBounds.m_Extent)
        return;
    m_RendererBounds = bounds;
    // A centre of 5 and an extent of 2 give a minimum of 3 and a maximum of 7.
    m_Batches.SetConstant(kShaderVecRendererBoundsMin, Vector4f(bounds.m_Center - bounds.m_Extent, 0));
    m_Batches.SetConstant(kShaderVecRendererBoundsMax, Vector4f(bounds.m_Center + bounds.m_Extent, 0));
}
