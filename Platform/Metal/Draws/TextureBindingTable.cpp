#include "Platform/Metal/Draws/TextureBindingTable.h"

#include "Platform/Metal/Draws/MetalDrawCaches.h"
#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Platform/Metal/Resources/MetalTextureCopies.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/Graphics/BuiltinTextures.h"

#include <algorithm>

namespace
{
Gpu::SamplerAddressMode GetAddressMode(uint8_t wrapMode)
{
    using Mode = Gpu::SamplerAddressMode;
    constexpr Mode kModes[] = {Mode::Repeat, Mode::ClampToEdge, Mode::MirrorRepeat, Mode::MirrorClampToEdge};
    return wrapMode < std::size(kModes) ? kModes[wrapMode] : Mode::Repeat;
}

Gpu::Ref<Gpu::SamplerState> CreateSamplerState(const MetalSamplerKey& key)
{
    constexpr uint8_t kMostAnisotropy = 16;
    const bool isPoint = key.filter == 0, isTrilinear = key.filter == 2;
    Gpu::SamplerDescriptor descriptor;
    descriptor.minFilter = descriptor.magFilter = isPoint ? Gpu::SamplerFilter::Nearest : Gpu::SamplerFilter::Linear;
    descriptor.mipFilter = isTrilinear ? Gpu::SamplerMipFilter::Linear : Gpu::SamplerMipFilter::Nearest;
    if (key.anisotropy != 0)
        descriptor.maxAnisotropy = std::min(key.anisotropy, kMostAnisotropy);
    descriptor.sAddressMode = GetAddressMode(key.wrapU);
    descriptor.tAddressMode = GetAddressMode(key.wrapV);
    descriptor.rAddressMode = GetAddressMode(key.wrapW);
    descriptor.compareFunction = Gpu::CompareFunction::GreaterEqual; // near things have the greater depth
    descriptor.label =
        core::Format("Sampler_flt%i_wrap%i%i%i", int(key.filter), int(key.wrapU), int(key.wrapV), int(key.wrapW))
            .c_str();
    return GetMetalDevice()->NewSamplerState(descriptor);
}

Gpu::Texture* GetMipView(MetalTextureRecord& record, uint32_t level)
{
    for (const MetalTextureRecord::MipView& view : record.mipViews)
        if (view.level == level)
            return view.view;
    Gpu::Texture& texture = *record.texture;
    if (level >= texture.GetMipmapLevelCount())
        return nullptr;
    record.mipViews.push_back({level, texture.NewTextureView(texture.GetPixelFormat(), texture.GetType(), {level, 1},
                                                             {0, GetSliceCount(texture)})});
    return record.mipViews.back().view;
}

/// The texture that the program reads instead of one that isn't there. May be null.
MetalTextureRecord* FindDefaultTexture(const GpuProgramParameters& parameters, int32_t slot)
{
    const auto& textures = parameters.m_TextureParams;
    const auto* const found =
        std::find_if(textures.begin(), textures.end(),
                     [=](const GpuProgramParameters::TextureParameter& texture) { return texture.index == slot; });
    return found == textures.end() ? nullptr : GetTextureRecord(GetDefaultTextureIDForDimension(found->dimension));
}
} // namespace

template <class Object, size_t Count>
void TextureBindingTable::Slots<Object, Count>::Set(uint32_t slot, Object* object)
{
    if (objects[slot] == object)
        return;
    objects[slot] = object;
    changed.Include(slot);
    bound.Include(slot);
}

void TextureBindingTable::BindTexture(Gpu::Stage stage, const GpuProgramParameters* parameters, int32_t textureSlot,
                                      int32_t samplerSlot, int32_t level, TextureID texture)
{
    MetalTextureRecord* record = texture == kNoTextureID ? nullptr : GetTextureRecord(texture);
    if ((!record || !record->texture) && parameters && texture != kNoTextureID)
        if (MetalTextureRecord* const standIn = FindDefaultTexture(*parameters, textureSlot))
            record = standIn;
    if (!record)
        return;

    StageBindings& bindings = m_Stages[size_t(stage)];
    if (uint32_t(textureSlot) < bindings.textures.objects.size())
    {
        const bool isWritten = record->texture && (record->texture->GetUsage() & Gpu::kTextureUsageShaderWrite);
        bindings.textures.Set(uint32_t(textureSlot),
                              level >= 0 && isWritten ? GetMipView(*record, uint32_t(level)) : record->texture.Get());
    }
    if (uint32_t(samplerSlot) >= bindings.samplers.objects.size())
        return;
    MetalSamplerKey& key = bindings.samplerKeys[samplerSlot];
    if (key == record->samplerKey && bindings.samplers.objects[samplerSlot])
        return;
    key = record->samplerKey;
    MetalSamplerCache& samplers = GetMainMetalDevice()->GetDrawCaches().samplers;
    bindings.samplers.Set(uint32_t(samplerSlot), samplers.GetOrCreate(key, &CreateSamplerState));
}

void TextureBindingTable::ForgetTexture(Gpu::Texture* texture)
{
    for (StageBindings& bindings : m_Stages)
        for (uint32_t slot = bindings.textures.bound.first; slot < bindings.textures.bound.end; ++slot)
            if (bindings.textures.objects[slot] == texture)
                bindings.textures.objects[slot] = nullptr;
}

void TextureBindingTable::ResetTextureBindings(Gpu::Stage first, Gpu::Stage last)
{
    for (size_t stage = size_t(first); stage <= size_t(last); ++stage)
        m_Stages[stage] = {};
}

// --- Encoders ---

void TextureBindingTable::Apply(Gpu::ShaderCommandEncoder& encoder, Gpu::Stage encoderStage,
                                const StageBindings& bindings, const SlotRange& textures, const SlotRange& samplers)
{
    const auto& textureObjects = bindings.textures.objects;
    const auto& samplerObjects = bindings.samplers.objects;
    if (!textures.IsEmpty() && textures.GetCount() == 1)
        encoder.SetTexture(encoderStage, textureObjects[textures.first], textures.first);
    else if (!textures.IsEmpty())
        encoder.SetTextures(encoderStage, {&textureObjects[textures.first], textures.GetCount()}, textures.first);

    if (samplers.IsEmpty())
        return;
    if (samplers.GetCount() > 1 && !GetMetalCaps().isNvidiaGpu) // Nvidia's driver takes only single ones
        return encoder.SetSamplerStates(encoderStage, {&samplerObjects[samplers.first], samplers.GetCount()},
                                        samplers.first);
    for (uint32_t slot = samplers.first; slot < samplers.end; ++slot)
        encoder.SetSamplerState(encoderStage, samplerObjects[slot], slot);
}

void TextureBindingTable::ApplyRenderTextureBindings(Gpu::RenderCommandEncoder& encoder, bool isAccumulated)
{
    for (const Gpu::Stage stage : {Gpu::Stage::Vertex, Gpu::Stage::Fragment})
    {
        StageBindings& bindings = m_Stages[size_t(stage)];
        Apply(encoder, stage, bindings, isAccumulated ? bindings.textures.bound : bindings.textures.changed,
              isAccumulated ? bindings.samplers.bound : bindings.samplers.changed);
        bindings.textures.changed = bindings.samplers.changed = {};
    }
}

void TextureBindingTable::ApplyComputeTextureBindings(Gpu::ComputeCommandEncoder& encoder, Gpu::Stage stage)
{
    const StageBindings& bindings = m_Stages[size_t(stage)];
    Apply(encoder, Gpu::Stage::Compute, bindings, bindings.textures.bound, bindings.samplers.bound);
}
