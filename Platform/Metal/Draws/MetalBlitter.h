#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Runtime/GfxDevice/GfxResourceID.h"

class GfxDeviceMetalBase;

struct MetalBlitOptions
{
    uint32_t sourceSlice = 0;
    uint32_t sourceLevel = 0;
    uint32_t targetSlice = 0;
    uint32_t targetLevel = 0;
    bool keepsAspect = false; ///< leaves black borders where the target has another shape
};

/// Draws a texture into another one, which may have another size and format.
///
///     if (blitter.PrepareBlitter(target))
///         blitter.BlitTexture(nullptr, commands, source);
class MetalBlitter
{
public:
    /// Call it before each blit. Returns false when no shader can draw into the target.
    bool PrepareBlitter(Gpu::Texture* target);

    /// Draws in the device's command buffer or, without a device, in `commands`. Volumes and multisampled textures are
    /// left out.
    void BlitTexture(GfxDeviceMetalBase* device, Gpu::CommandBuffer* commands, Gpu::Texture* source,
                     const MetalBlitOptions& options = {});
    void BlitTextureID(GfxDeviceMetalBase& device, TextureID source, bool keepsAspect);

private:
    bool CreateShader();
    void CreatePipeline(Gpu::PixelFormat format);

    Gpu::Ref<Gpu::Device> m_Device; // made all the others
    Gpu::Ref<Gpu::Function> m_VertexFunction;
    Gpu::Ref<Gpu::Function> m_FragmentFunction;
    Gpu::Ref<Gpu::Buffer> m_Vertices;
    Gpu::Ref<Gpu::Buffer> m_Indices;
    Gpu::Ref<Gpu::RenderPipelineState> m_Pipeline;
    Gpu::Ref<Gpu::Texture> m_Target;
};
