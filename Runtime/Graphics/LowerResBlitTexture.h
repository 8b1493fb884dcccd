#pragma once

#include "Runtime/Graphics/Texture.h"

/// The back buffer as a texture, when it is smaller than the window. The device makes what stands behind the number.
class LowerResBlitTexture final : public Texture
{
    DECLARE_NATIVE_CLASS(LowerResBlitTexture, Texture, 1480428607)

public:
    using Texture::Texture;

    static LowerResBlitTexture* Create();

    void SetSize(int width, int height);

    void MainThreadCleanup() override;
    void ApplySettings() override {}
    int GetDataWidth() const override { return m_Width; }
    int GetDataHeight() const override { return m_Height; }
    GraphicsFormat GetStoredGraphicsFormat() const override { return kFormatRGBA8_UNorm; }

private:
    int m_Width = 0;
    int m_Height = 0;
};
