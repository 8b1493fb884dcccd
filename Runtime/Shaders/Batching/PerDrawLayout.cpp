/*
 * Holds the table of constants that belong to a drawn object and answers questions about where a
 * shader keeps them. Lookups by name walk this table, and what they return points into it. The
 * layout's methods don't touch the table: they work from the offsets and sizes stored in the
 * groups, one turning them into a bit mask, the other turning such a mask into a number of bytes.
 */
#include "Runtime/Shaders/Batching/PerDrawLayout.h"

#include <algorithm>

// Entries of a group stand together, in the order that they have in the buffer. With components of
// 4 bytes a vector takes 16, so the transform group with its 4 + 4 + 1 + 1 vectors spans 160
// bytes.
static PerDrawProperty s_Properties[] = {
    {FastPropertyName("quarn_ObjectToWorld"), kPerDrawTransform, 4, false},
    {FastPropertyName("quarn_WorldToObject"), kPerDrawTransform, 4, false},
    {FastPropertyName("quarn_LODFade"), kPerDrawTransform, 1, false},
    {FastPropertyName("quarn_WorldTransformParams"), kPerDrawTransform, 1, true},
    {FastPropertyName("quarn_RenderingLayer"), kPerDrawRenderingLayer, 1, false},
    {FastPropertyName("quarn_LightmapST"), kPerDrawLightmaps, 1, false},
    {FastPropertyName("quarn_DynamicLightmapST"), kPerDrawLightmaps, 1, false},
    {FastPropertyName("quarn_SHAr"), kPerDrawLightProbe, 1, true},
    {FastPropertyName("quarn_SHAg"), kPerDrawLightProbe, 1, true},
    {FastPropertyName("quarn_SHAb"), kPerDrawLightProbe, 1, true},
    {FastPropertyName("quarn_SHBr"), kPerDrawLightProbe, 1, true},
    {FastPropertyName("quarn_SHBg"), kPerDrawLightProbe, 1, true},
    {FastPropertyName("quarn_SHBb"), kPerDrawLightProbe, 1, true},
    {FastPropertyName("quarn_SHC"), kPerDrawLightProbe, 1, true},
    {FastPropertyName("quarn_ProbeVolumeParams"), kPerDrawProbeVolume, 1, false},
    {FastPropertyName("quarn_ProbeVolumeWorldToObject"), kPerDrawProbeVolume, 4, false},
    {FastPropertyName("quarn_ProbeVolumeSizeInv"), kPerDrawProbeVolume, 1, false},
    {FastPropertyName("quarn_ProbeVolumeMin"), kPerDrawProbeVolume, 1, false},
    {FastPropertyName("quarn_ProbesOcclusion"), kPerDrawProbeOcclusion, 1, false},
    {FastPropertyName("quarn_MatrixPreviousM"), kPerDrawMotion, 4, false},
    {FastPropertyName("quarn_MatrixPreviousMI"), kPerDrawMotion, 4, false},
    {FastPropertyName("quarn_MotionVectorsParams"), kPerDrawMotion, 1, false},
    {FastPropertyName("quarn_SpecCube0_HDR"), kPerDrawReflection0, 1, true},
    {FastPropertyName("quarn_SpecCube1_HDR"), kPerDrawReflection1, 1, true},
    {FastPropertyName("quarn_LightData"), kPerDrawLights, 1, true},
    {FastPropertyName("quarn_LightIndices0"), kPerDrawLights, 2, true},
    {FastPropertyName("quarn_SpecCube0_BoxMax"), kPerDrawReflectionBox0, 1, false},
    {FastPropertyName("quarn_SpecCube0_BoxMin"), kPerDrawReflectionBox0, 1, false},
    {FastPropertyName("quarn_SpecCube0_ProbePosition"), kPerDrawReflectionBox0, 1, false},
    {FastPropertyName("quarn_SpecCube1_BoxMax"), kPerDrawReflectionBox1, 1, false},
    {FastPropertyName("quarn_SpecCube1_BoxMin"), kPerDrawReflectionBox1, 1, false},
    {FastPropertyName("quarn_SpecCube1_ProbePosition"), kPerDrawReflectionBox1, 1, false},
    {FastPropertyName("quarn_RendererBounds_Min"), kPerDrawBounds, 1, false},
    {FastPropertyName("quarn_RendererBounds_Max"), kPerDrawBounds, 1, false},
};

std::span<const PerDrawProperty> GetPerDrawProperties()
{
    return s_Properties;
}

// A linear search. The result points into a static table, so it stays valid and nobody has to free
// it.
const PerDrawProperty* FindPerDrawProperty(FastPropertyName name)
{
    const std::span<const PerDrawProperty> all = GetPerDrawProperties();
    const auto found = std::ranges::find(all, name, &PerDrawProperty::name);
    return found == all.end() ? nullptr : &*found;
}

// Bit n stands for the group with the value n: a shader with just the transforms (0) and the
// lights (9) gives 1 + 512 = 513.
uint32_t PerDrawLayout::GetGroupMask() const
{
    uint32_t mask = 0;
    for (uint32_t group = 0; group < kPerDrawGroupCount; ++group)
        mask |= uint32_t(Has(PerDrawGroup(group))) << group;
    return mask;
}

// Takes the furthest end, not the sum, because the size counts from the buffer's start: lights of
// 48 bytes at offset 160 need 208, even when asked for alone. A group that the shader lacks ends
// at -1 + 0 and so loses to the initial 0, which is also the answer for an empty mask.
uint32_t PerDrawLayout::GetRequiredSize(uint32_t groupMask) const
{
    int32_t end = 0;
    for (uint32_t group = 0; group < kPerDrawGroupCount; ++group)
        if (groupMask >> group & 1)
            end = std::max(end, groups[group].offset + groups[group].size);
    return uint32_t(end);
}
