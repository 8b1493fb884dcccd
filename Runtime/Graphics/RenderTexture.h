#pragma once

#include "Runtime/Graphics/Texture.h"

/// A texture that the graphics device draws into.
// Provisional: has no data, and is not registered: references to such an object lead nowhere.
class RenderTexture : public Texture
{
    DECLARE_NATIVE_CLASS(RenderTexture, Texture, 84)

public:
    using Texture::Texture;
};
