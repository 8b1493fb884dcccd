#pragma once

#include "ScriptClasses/Materials.h"
#include "ScriptClasses/Textures.h"

namespace QuarnEngine
{

struct RenderTextureDescriptor
{
    int32_t width = 256;
    int32_t height = 256;
    int32_t msaaSamples = 1;
    int32_t volumeDepth = 1;
    int32_t mipCount = -1; ///< -1: as many as there can be
    GraphicsFormat colorFormat = GraphicsFormat::kRGBA8_UNorm;
    GraphicsFormat stencilFormat = GraphicsFormat::kNone;
    GraphicsFormat depthStencilFormat = GraphicsFormat::kNone;
    int32_t dimension = 2; ///< 2: a flat texture
    int32_t shadowSamplingMode = 2;
    int32_t vrUsage = 0;
    uint32_t flags = 0x82; ///< the texture makes its mip levels by itself
    int32_t memoryless = 0;
};

enum class CustomRenderTextureUpdateMode : int32_t
{
    kOnLoad,
    kRealtime,
    kOnDemand
};

/// A thing to draw into: the colours or the depth of a texture or of the screen. It doesn't keep the texture alive.
struct RenderBuffer
{
    /// Returns null if the texture is gone.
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
        if (descriptor.width < 1 || descriptor.height < 1)
            Throw<System::ArgumentException>("There is no render texture of this size.");
        CallEngine<"QuarnEngine.RenderTexture::Internal_Create">(this);
        RenderTextureDescriptor complete = descriptor;
        constexpr uint32_t kSRGB = 4; // without it, the engine takes the linear format
        if (CallEngine<"QuarnEngine.Experimental.Rendering.GraphicsFormatUtility::IsSRGBFormat", bool>(
                descriptor.colorFormat))
            complete.flags |= kSRGB;
        CallEngine<"QuarnEngine.RenderTexture::SetRenderTextureDescriptor_Injected">(this, complete);
    }

    /// Borrows a texture for a short time.
    static RenderTexture* GetTemporary(const RenderTextureDescriptor& descriptor)
    {
        return CallEngine<"QuarnEngine.RenderTexture::GetTemporary_Internal_Injected", RenderTexture*>(descriptor);
    }
    static void ReleaseTemporary(RenderTexture* texture)
    {
        CallEngine<"QuarnEngine.RenderTexture::ReleaseTemporary">(texture);
    }

    /// Returns the texture that is being drawn into. Null is the screen.
    static RenderTexture* GetActive() { return CallEngine<"QuarnEngine.RenderTexture::GetActive", RenderTexture*>(); }
    static void SetActive(RenderTexture* texture) { CallEngine<"QuarnEngine.RenderTexture::SetActive">(texture); }

    RenderTextureDescriptor GetDescriptor()
    {
        return CallEngine<"QuarnEngine.RenderTexture::GetDescriptor_Injected", RenderTextureDescriptor>(this);
    }
    int32_t GetWidth() { return CallEngine<"QuarnEngine.RenderTexture::get_width", int32_t>(this); }
    void SetWidth(int32_t width) { CallEngine<"QuarnEngine.RenderTexture::set_width">(this, width); }

    /// Makes the texture's memory. Drawing into the texture does that, too.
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

/// A part of the texture that an update draws. The engine has the same struct.
struct CustomRenderTextureUpdateZone
{
    Vector3 updateZoneCenter = {0.5F, 0.5F, 0.5F};
    Vector3 updateZoneSize = {1.0F, 1.0F, 1.0F};
    float rotation = 0;
    int32_t passIndex = -1; ///< -1: the texture's own
    bool needSwap = false;
};

/// A texture that a material paints:
///
///     auto* ripples = New<CustomRenderTexture>(256, 256);
///     ripples->SetMaterial(material);
///     ripples->SetUpdateMode(CustomRenderTextureUpdateMode::kRealtime);
struct CustomRenderTexture : RenderTexture
{
    CustomRenderTexture() {}
    CustomRenderTexture(int32_t width, int32_t height)
    {
        CallEngine<"QuarnEngine.CustomRenderTexture::Internal_CreateCustomRenderTexture">(this);
        CallEngine<"QuarnEngine.RenderTexture::set_width">(this, width);
        CallEngine<"QuarnEngine.RenderTexture::set_height">(this, height);
    }

    Material* GetMaterial() { return CallEngine<"QuarnEngine.CustomRenderTexture::get_material", Material*>(this); }
    void SetMaterial(Material* material)
    {
        CallEngine<"QuarnEngine.CustomRenderTexture::set_material">(this, material);
    }
    void SetUpdateMode(CustomRenderTextureUpdateMode mode)
    {
        CallEngine<"QuarnEngine.CustomRenderTexture::set_updateMode">(this, mode);
    }
    void SetDoubleBuffered(bool doubleBuffered)
    {
        CallEngine<"QuarnEngine.CustomRenderTexture::set_doubleBuffered">(this, doubleBuffered);
    }
    void SetInitializationColor(const Color& color)
    {
        CallEngine<"QuarnEngine.CustomRenderTexture::set_initializationColor_Injected">(this, color);
    }
    void SetUpdateZones(Array<CustomRenderTextureUpdateZone>* zones)
    {
        CallEngine<"QuarnEngine.CustomRenderTexture::SetUpdateZonesInternal">(this, zones);
    }
    void GetUpdateZones(List<CustomRenderTextureUpdateZone>* zones)
    {
        CallEngine<"QuarnEngine.CustomRenderTexture::GetUpdateZonesInternal">(this, zones);
    }
    void Update(int32_t count = 1) { CallEngine<"QuarnEngine.CustomRenderTexture::TriggerUpdate">(this, count); }
    void Initialize() { CallEngine<"QuarnEngine.CustomRenderTexture::TriggerInitialization">(this); }
};

} // namespace QuarnEngine
