#pragma once

#include "Host/ScriptingRuntime/Textures.h"

namespace QuarnEngine
{

struct RenderTextureDescriptor
{
    int32_t width = 256;
    int32_t height = 256;
    int32_t msaaSamples = 1;
    int32_t volumeDepth = 1;
    int32_t mipCount = -1; ///< all
    GraphicsFormat colorFormat = GraphicsFormat::kRGBA8_UNorm;
    GraphicsFormat stencilFormat = GraphicsFormat::kNone;
    GraphicsFormat depthStencilFormat = GraphicsFormat::kNone;
    int32_t dimension = 2; ///< flat
    int32_t shadowSamplingMode = 2;
    int32_t vrUsage = 0;
    uint32_t flags = 0x82; ///< makes its mip levels by itself
    int32_t memoryless = 0;
};

/// What is drawn into: colours or depth, of a texture or of the screen. It doesn't keep the texture alive.
struct RenderBuffer
{
    /// Null when it has gone.
    void* GetNativeRenderBufferPtr() const
    {
        return CallEngine<"QuarnEngine.RenderBuffer::GetNativeRenderBufferPtr_Injected", void*>(this);
    }

private:
    int32_t m_RenderTexture = 0;
    void* m_Surface = nullptr;
};

/// A texture that cameras and scripts draw into:
///
///     auto* mirror = New<RenderTexture>(RenderTextureDescriptor{.width = 512, .height = 512});
///     camera->SetTargetTexture(mirror);
struct RenderTexture : Texture
{
    RenderTexture() {}
    explicit RenderTexture(const RenderTextureDescriptor& descriptor)
    {
        CallEngine<"QuarnEngine.RenderTexture::Internal_Create">(this);
        CallEngine<"QuarnEngine.RenderTexture::SetRenderTextureDescriptor_Injected">(this, descriptor);
    }

    /// A borrowed one, for a moment's use.
    static RenderTexture* GetTemporary(const RenderTextureDescriptor& descriptor)
    {
        return CallEngine<"QuarnEngine.RenderTexture::GetTemporary_Internal_Injected", RenderTexture*>(descriptor);
    }
    static void ReleaseTemporary(RenderTexture* texture)
    {
        CallEngine<"QuarnEngine.RenderTexture::ReleaseTemporary">(texture);
    }

    /// What is drawn into. Null is the screen.
    static RenderTexture* GetActive() { return CallEngine<"QuarnEngine.RenderTexture::GetActive", RenderTexture*>(); }
    static void SetActive(RenderTexture* texture) { CallEngine<"QuarnEngine.RenderTexture::SetActive">(texture); }

    RenderTextureDescriptor GetDescriptor()
    {
        return CallEngine<"QuarnEngine.RenderTexture::GetDescriptor_Injected", RenderTextureDescriptor>(this);
    }
    int32_t GetWidth() { return CallEngine<"QuarnEngine.RenderTexture::get_width", int32_t>(this); }
    void SetWidth(int32_t width) { CallEngine<"QuarnEngine.RenderTexture::set_width">(this, width); }

    /// Drawing into it does so, too.
    bool Create() { return CallEngine<"QuarnEngine.RenderTexture::Create", bool>(this); }
    bool IsCreated() { return CallEngine<"QuarnEngine.RenderTexture::IsCreated", bool>(this); }
    void Release() { CallEngine<"QuarnEngine.RenderTexture::Release">(this); }

    RenderBuffer GetColorBuffer()
    {
        return CallEngine<"QuarnEngine.RenderTexture::GetColorBuffer_Injected", RenderBuffer>(this);
    }
    RenderBuffer GetDepthBuffer()
    {
        return CallEngine<"QuarnEngine.RenderTexture::GetDepthBuffer_Injected", RenderBuffer>(this);
    }
};

} // namespace QuarnEngine
