/*
 * Maps the names of buffers and textures to what batches bind, and gathers from a pass's programs
 * where each has its place. Read goes through the stages in order and packs buffer places into one
 * number per kind of buffer, while textures are split into those of the object and those of the
 * material. The shader must have been analyzed before, as material textures are numbered by their
 * place in its list.
 */
#include "Runtime/Shaders/Batching/BatchBindings.h"

#include "Runtime/Shaders/Programs/ShaderSubProgram.h"

#include <algorithm>

static struct
{
    FastPropertyName name;
    BatchedBuffer buffer;
} s_Buffers[] = {
    {FastPropertyName("QuarnPerDraw"), kBatchedPerDraw},
    {FastPropertyName("QuarnPerMaterial"), kBatchedPerMaterial},
    {FastPropertyName("QuarnInstancing_PerDraw0"), kBatchedInstances},
    {FastPropertyName("QuarnInstancingWELD_InstanceVisibility"), kBatchedInstances},
    {FastPropertyName("QuarnWELDInstancing_InstanceVisibility"), kBatchedInstances},
    {FastPropertyName("quarn_WELDInstanceData"), kBatchedInstanceData},
};

// The order must be that of PerDrawTexture, because GetPerDrawTexture turns the place in this
// array into the enum value.
static FastPropertyName s_Textures[kPerDrawTextureCount] = {
    FastPropertyName("quarn_DynamicLightmap"), FastPropertyName("quarn_DynamicDirectionality"),
    FastPropertyName("quarn_Lightmap"),        FastPropertyName("quarn_LightmapInd"),
    FastPropertyName("quarn_ProbeVolumeSH"),   FastPropertyName("quarn_SpecCube0"),
    FastPropertyName("quarn_SpecCube1"),       FastPropertyName("quarn_ShadowMask")};

BatchedBuffer GetBatchedBuffer(FastPropertyName name)
{
    for (const auto& known : s_Buffers)
        if (known.name == name)
            return known.buffer;
    // The metadata kinds follow each other in both enums: the third has kind 2 and becomes 3 + 2 =
    // 5.
    const InstancingMetadata::BufferKind metadata = InstancingMetadata::GetBufferKind(name);
    return metadata == InstancingMetadata::kNoBuffer ? kBatchedBufferCount
                                                     : BatchedBuffer(kBatchedMetadata + int(metadata));
}

PerDrawTexture GetPerDrawTexture(FastPropertyName name)
{
    // For an unknown name, find returns the end, whose distance from the start is
    // kPerDrawTextureCount.
    return PerDrawTexture(std::ranges::find(s_Textures, name) - s_Textures);
}

// After false the members are only partly filled, since it returns at the first buffer that
// doesn't fit.
bool BatchBindings::Read(const ShaderVariants& variants, const ShaderBatching& shader)
{
    constexpr uint32_t kBitsPerStage = 6, kMostPlaces = (1 << kBitsPerStage) - 1;
    // The places are combined with OR below, so what an earlier call left must go.
    std::ranges::fill(buffers, 0);
    std::ranges::fill(perDrawTextures, GfxTextureParam());
    std::ranges::fill(materialTextureCounts, 0);
    materialTextures.clear();
    for (uint32_t stage = kShaderVertex; stage < kShaderTypeCount; ++stage)
    {
        const GpuProgramParameters* const parameters = variants[stage] ? variants[stage]->GetParameters() : nullptr;
        if (!parameters)
            continue;
        const auto bind = [&](BatchedBuffer buffer, int32_t place)
        {
            if (buffer == kBatchedBufferCount || place < 0)
                return true;
            // Zero means that the stage doesn't have the buffer, hence the 1 added. Place 4 in
            // stage 2 is kept as 5 << 6 = 320.
            buffers[buffer] |= uint64_t(place + 1) << (stage - 1) * kBitsPerStage;
            return uint32_t(place) < kMostPlaces;
        };
        for (const GpuProgramParameters::ConstantBufferParameter& buffer : parameters->m_ConstantBuffers)
            if (!bind(GetBatchedBuffer(buffer.name), buffer.bindIndex))
                return false;
        for (const GpuProgramParameters::BufferParameter& buffer : parameters->m_BufferParams)
            if (GetBatchedBuffer(buffer.name) == kBatchedInstanceData && !bind(kBatchedInstanceData, buffer.index))
                return false;
        for (const GpuProgramParameters::TextureParameter& texture : parameters->m_TextureParams)
        {
            const GfxTextureParam place = {texture.index, texture.samplerIndex, texture.multiSampled};
            if (const PerDrawTexture builtin = GetPerDrawTexture(texture.name); builtin != kPerDrawTextureCount)
            {
                perDrawTextures[builtin] = place;
            }
            else if (const int32_t number = shader.FindTexture(texture.name); number != -1)
            {
                // The list doesn't name the stage; the counts do. With counts of 2 and 1, the
                // first two entries belong to the first stage and the third to the next.
                materialTextures.push_back({number, place});
                ++materialTextureCounts[stage - 1];
            }
        }
    }
    return true;
}
