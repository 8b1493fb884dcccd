#pragma once

#include "Platform/Metal/Resources/MetalTextureTable.h"

class GpuProgramParameters;

/// The textures and samplers that shaders see, by stage and slot. Encoders are told only what has changed.
// Provisional: nothing is bound yet.
class TextureBindingTable
{
public:
    /// A slot of -1 leaves one out, a level of -1 takes all levels. Without such a texture it is the default one that
    /// the program asks for.
    void BindTexture(Gpu::Stage stage, const GpuProgramParameters* parameters, int32_t textureSlot, int32_t samplerSlot,
                     int32_t level, TextureID texture)
    {
    }
    /// The texture is about to go.
    void ForgetTexture(Gpu::Texture* texture) {}

    // `isAccumulated`: for a new encoder
    void ApplyRenderTextureBindings(Gpu::RenderCommandEncoder& encoder, bool isAccumulated) {}
    void ApplyComputeTextureBindings(Gpu::ComputeCommandEncoder& encoder, Gpu::Stage stage) {}
    void ResetTextureBindings(Gpu::Stage first, Gpu::Stage last) {}
};

/// Of all devices.
void ClearSamplerCache();
