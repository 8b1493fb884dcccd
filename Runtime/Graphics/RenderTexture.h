#pragma once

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
// Provisional: has no data, and is not registered: references to such an object lead nowhere.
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

    /// Has the device draw into a part of the texture from now on; without one, into the back buffer. -1 is no face.
    static void SetActive(RenderTexture* texture, int32_t mipLevel, int32_t cubeFace, int32_t depthSlice,
                          uint32_t flags);
    /// They are made again when somebody uses them.
    static void ReleaseAll(bool onlySRGBCapable) { SetActive(nullptr, 0, -1, 0, 0); }
};
