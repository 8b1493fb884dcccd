#pragma once

#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/Graphics/RenderTextures/RenderTextureDesc.h"
#include "Runtime/Graphics/Texture.h"

/// What shaders can read of a render texture. Scripts use the numbers.
enum RenderTextureSubElement : int32_t
{
    kRenderTextureColor,
    kRenderTextureDepth,
    kRenderTextureStencil,
    kRenderTextureDefault ///< its colour, or its depth when it has nothing else
};

/// A texture that the graphics device draws into.
///
///     RenderTexture* texture = ...;
///     texture->Create();
///     RenderTexture::SetActive(texture, 0, -1, 0, 0);
// Provisional: it has one surface for colours and one for depth, which nobody can sample; stored ones and those of
// scripts are missing, as the class is not registered.
class RenderTexture : public Texture
{
    DECLARE_NATIVE_CLASS(RenderTexture, Texture, 84)

public:
    using Texture::Texture;

    /// None for what it doesn't have.
    TextureID GetTextureIDForElement(RenderTextureSubElement element) const
    {
        return element == kRenderTextureColor || element == kRenderTextureDefault ? GetTextureID() : kNoTextureID;
    }
    /// Of the depth, when there are colours as well.
    TextureID GetSecondaryTextureID() const { return kNoTextureID; }

    void MainThreadCleanup() override;
    int GetDataWidth() const override { return m_Desc.width; }
    int GetDataHeight() const override { return m_Desc.height; }
    int GetSliceCount() const override { return m_Desc.volumeDepth; }
    TextureDimension GetDimension() const override { return m_Desc.dimension; }
    uint32_t GetVRUsage() const override { return m_Desc.vrUsage; }
    bool GetBindTextureMS() const override { return m_Desc.HasFlag(kRTFlagBindMS); }
    bool IsRenderTexture() const override { return true; }
    bool IsDepthOnly() const override { return m_Desc.colorFormat == kFormatNone; }

    const RenderTextureDesc& GetDescriptor() const { return m_Desc; }
    void SetRenderTextureDesc(const RenderTextureDesc& desc) { m_Desc = desc; }
    GraphicsFormat GetColorFormat() const { return m_Desc.colorFormat; }

    /// Makes its surfaces, unless it has them.
    bool Create();
    /// It has no surfaces afterwards, and can be created again.
    void Release();
    RenderSurfaceHandle GetColorSurface() const { return m_ColorSurface; }
    RenderSurfaceHandle GetDepthSurface() const { return m_DepthSurface; }

    /// Dynamic resolution draws into a part of it. See ScalableBufferManager.
    bool GetUseDynamicScale() const;
    int GetScaledWidth() const;
    int GetScaledHeight() const;

    /// Has the device draw into a part of the texture from now on; without one, into the back buffer. -1 is no face.
    static void SetActive(RenderTexture* texture, int32_t mipLevel, int32_t cubeFace, int32_t depthSlice,
                          uint32_t flags);
    /// The same for surfaces, where null stands for the back buffer's. The viewport stays as it is.
    static void SetRenderTargets(uint32_t colorCount, const RenderSurfaceHandle* colors, RenderSurfaceHandle depth,
                                 int32_t mipLevel, int32_t cubeFace, int32_t depthSlice);
    /// Null for the back buffer.
    static RenderTexture* GetActive();
    /// They are made again when somebody uses them.
    static void ReleaseAll(bool onlySRGBCapable) { SetActive(nullptr, 0, -1, 0, 0); }

private:
    RenderTextureDesc m_Desc;
    RenderSurfaceHandle m_ColorSurface = nullptr;
    RenderSurfaceHandle m_DepthSurface = nullptr;
};
