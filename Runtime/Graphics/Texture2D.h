#pragma once

#include "Runtime/Graphics/Texture.h"

/// A flat texture.
// Provisional: has no data, and is not registered: references to such an object lead nowhere.
class Texture2D : public Texture
{
    DECLARE_NATIVE_CLASS(Texture2D, Texture, 28)

public:
    using Texture::Texture;
};
