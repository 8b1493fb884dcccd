#pragma once

#include "Runtime/Graphics/Texture.h"

/// Exists only so that old games load: it shows nothing.
class MovieTexture final : public Texture
{
    DECLARE_NATIVE_CLASS(MovieTexture, Texture, 152)
    DECLARE_OBJECT_TRANSFER()

public:
    using Texture::Texture;

    size_t GetRuntimeMemorySize() const override { return 0; }
    int GetDataWidth() const override { return 1; }
    int GetDataHeight() const override { return 1; }
    GraphicsFormat GetStoredGraphicsFormat() const override { return kFormatARGB8_UNorm; }
};
