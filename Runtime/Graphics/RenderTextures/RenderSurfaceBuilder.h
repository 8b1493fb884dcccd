#pragma once

#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/Graphics/RenderTexture.h"

/// Has the device make the surfaces of a render texture as its description wants them: the colours, then the depth. A
/// resolved surface comes directly behind the one whose samples it brings together:
///
///     RenderSurfaceBuilder builder(device, texture, formats);
///     color = builder.MakeColor(colorID, nullptr, false);
///     resolvedColor = builder.MakeResolved(resolvedColorID, color);
///     depth = builder.MakeDepth(depthID, nullptr, false, false);
///     if (builder.HasFailed()) ...
///
/// The surfaces belong to the caller, also when some have failed.
class RenderSurfaceBuilder
{
public:
    RenderSurfaceBuilder(GfxDevice& device, const RenderTexture& texture, const RenderTexture::SurfaceFormats& formats);

    bool IsDepthOnly() const { return m_IsDepthOnly; }
    bool IsSRGB() const { return m_IsSRGB; }
    bool HasMipMaps() const { return m_HasMipMaps; }

    /// `shared` lends its memory, if it has any. With `isFromXR`, a head-mounted display provides it. A texture that
    /// only has depth has this surface as well, with nothing behind it.
    RenderSurfaceHandle MakeColor(TextureID id, const RenderSurfaceBase* shared, bool isFromXR);
    /// With `bindsSamples`, shaders read each sample.
    RenderSurfaceHandle MakeDepth(TextureID id, const RenderSurfaceBase* shared, bool isFromXR, bool bindsSamples);
    RenderSurfaceHandle MakeResolved(TextureID id, RenderSurfaceHandle source);

    /// Whether the device could not make a surface that was to be there. With a render thread, that may only turn out
    /// later.
    bool HasFailed() const;

private:
    struct Made
    {
        const RenderSurfaceBase* surface = nullptr;
        uint32_t wantedFlags = 0;
    };

    RenderSurfaceHandle Make(TextureID id, const RenderSurfaceBase* shared, RenderSurfaceHandle source, bool isColor);
    bool IsMemoryless(RenderTextureMemoryless surface) const;

    GfxDevice& m_Device;
    const RenderTextureDesc& m_TextureDesc;
    const RenderTexture::SurfaceFormats m_Formats;
    const bool m_HasSamples;
    const bool m_IsDepthOnly;
    const bool m_IsSRGB;
    const bool m_HasMipMaps;
    uint32_t m_CommonFlags;
    RenderSurfaceDesc m_Desc; // of the surface that was made last
    Made m_Color;
    Made m_Depth;
};
