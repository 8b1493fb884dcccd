#pragma once

#include "Runtime/Graphics/Image.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Graphics/TextureFormat.h"
#include "Runtime/Math/ColorRGBA32.h"

/// A flat texture. Code makes one like this:
///
///     Texture2D* texture = Texture2D::Create();
///     if (texture->InitTexture(width, height, kTextureFormatRGBA32))
///         texture->SetPixels32(colors, count);
///     texture->Apply();
// Provisional: no file holds one: references to such an object lead nowhere. Its pixels have 32 bits, and stay where
// they are: the graphics device does not get them.
class Texture2D : public Texture
{
    DECLARE_NATIVE_CLASS(Texture2D, Texture, 28)

public:
    using Texture::Texture;

    /// A registered object without pixels.
    static Texture2D* Create();

    /// False for sizes and formats that cannot be had.
    bool InitTexture(int width, int height, TextureFormat format);
    /// From the lowest row on.
    void SetPixels32(const ColorRGBA32* colors, size_t count);
    void Apply() {}

    int GetDataWidth() const override { return m_Width; }
    int GetDataHeight() const override { return m_Height; }
    GraphicsFormat GetStoredGraphicsFormat() const override { return kFormatRGBA8_UNorm; }
    bool ExtractImage(ImageReference& image, ImageBlitMode mode = kBlitCopy, bool picksMip = false,
                      int imageIndex = 0) const override;

private:
    dynamic_array<ColorRGBA32> m_Pixels;
    int m_Width = 0;
    int m_Height = 0;
};

// Small textures for shaders that have nothing else to read: black without any opacity, and white.
//
// Provisional: there are no built-in textures.

inline Texture2D* GetBuiltinBlackTexture()
{
    return nullptr;
}
inline Texture2D* GetBuiltinWhiteTexture()
{
    return nullptr;
}
