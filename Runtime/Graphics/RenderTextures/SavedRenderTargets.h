#pragma once

#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Math/RectInt.h"

/// Saves the present render targets and the viewport:
///
///     const SavedRenderTargets saved(device);
///     RenderTexture::SetActive(texture);
///     ...
///     saved.Restore();
///
/// In the place of textures that have gone meanwhile, the back buffer is drawn into.
class SavedRenderTargets
{
public:
    explicit SavedRenderTargets(GfxDevice& device);

    void Restore() const;
    /// The texture behind the first colour, or else behind the depth. Null for the back buffer.
    RenderTexture* GetTexture() const;

private:
    struct Surface
    {
        RenderSurfaceHandle GetLiving() const;

        RenderSurfaceHandle handle = nullptr;
        bool isOfTexture = false; ///< it may go with its texture; other surfaces last
    };

    GfxDevice& m_Device;
    Surface m_Colors[kMaxSupportedRenderTargets];
    Surface m_Depth;
    uint32_t m_ColorCount;
    const int32_t m_MipLevel;
    const int32_t m_CubeFace;
    const int32_t m_DepthSlice;
    const RectInt m_Viewport;
};
