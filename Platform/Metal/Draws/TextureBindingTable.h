#pragma once

#include "Host/Gpu/CommandBuffer.h"
#include "Platform/Metal/Draws/SlotRange.h"
#include "Platform/Metal/Programs/StateObjectCache.h"
#include "Platform/Metal/Resources/MetalTextureTable.h"

#include <array>

class GpuProgramParameters;

/// Every sampler that was ever asked for.
using MetalSamplerCache = StateObjectCache<MetalSamplerKey, Gpu::Ref<Gpu::SamplerState>>;

/// The textures and samplers that shaders see, by stage and slot. Encoders are told only what has changed.
///
///     bindings.BindTexture(Gpu::Stage::Fragment, parameters, 0, 0, -1, texture);
///     bindings.ApplyRenderTextureBindings(encoder, false);
class TextureBindingTable
{
public:
    /// With a slot of -1, the texture or the sampler is left out. A level of -1 stands for all levels. Where there is
    /// no such texture, the program gets the default one that it asks for.
    void BindTexture(Gpu::Stage stage, const GpuProgramParameters* parameters, int32_t textureSlot, int32_t samplerSlot,
                     int32_t level, TextureID texture);
    /// Call it before a texture goes.
    void ForgetTexture(Gpu::Texture* texture);

    /// `isAccumulated` tells a new encoder everything.
    void ApplyRenderTextureBindings(Gpu::RenderCommandEncoder& encoder, bool isAccumulated);
    /// Binds all textures of the stage. It may be another stage than the kernel's own: kernels do a part of the vertex
    /// stage's work.
    void ApplyComputeTextureBindings(Gpu::ComputeCommandEncoder& encoder, Gpu::Stage stage);
    void ResetTextureBindings(Gpu::Stage first, Gpu::Stage last);

private:
    template <class Object, size_t Count>
    struct Slots
    {
        std::array<Gpu::Ref<Object>, Count> objects;
        SlotRange bound;   // since the last reset
        SlotRange changed; // since the encoder was told

        void Set(uint32_t slot, Object* object);
    };
    struct StageBindings
    {
        Slots<Gpu::Texture, 64> textures;
        Slots<Gpu::SamplerState, 32> samplers;
        std::array<MetalSamplerKey, 32> samplerKeys;
    };

    static void Apply(Gpu::ShaderCommandEncoder& encoder, Gpu::Stage encoderStage, const StageBindings& bindings,
                      const SlotRange& textures, const SlotRange& samplers);

    std::array<StageBindings, 3> m_Stages;
};
