#pragma once

#include "Runtime/Graphics/Texture.h"

/// A texture whose picture comes again and again from somewhere, as from a camera. While it plays, it is updated once a
/// frame:
///
///     texture->Play();
///     BaseVideoTexture::UpdateAll();
///     if (texture->DidUpdateThisFrame())
///         ...
///
/// Main thread only.
class BaseVideoTexture : public Texture
{
    DECLARE_NATIVE_CLASS(BaseVideoTexture, Texture, 237)

public:
    using Texture::Texture;

    // These concern all textures that are awake, in the order in which they awoke.
    static void UpdateAll();
    static void PauseAll();
    static void StopAll();

    virtual void Play() { m_IsPlaying = true; }
    virtual void Pause() { m_IsPlaying = false; }
    virtual void Stop() { m_IsPlaying = false; }
    bool IsPlaying() const { return m_IsPlaying; }
    bool DidUpdateThisFrame() const { return m_DidUpdateThisFrame; }

    /// How far the picture has to be turned clockwise, in degrees.
    virtual int GetVideoRotationAngle() const { return 0; }
    virtual bool IsVideoVerticallyMirrored() const { return false; }

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    size_t GetRuntimeMemorySize() const override { return size_t(m_Width) * size_t(m_Height) * 4; }
    int GetDataWidth() const override { return m_Width; }
    int GetDataHeight() const override { return m_Height; }
    GraphicsFormat GetStoredGraphicsFormat() const override { return GetGraphicsFormatOfPicture(); }
    bool ExtractImage(ImageReference& image, ImageBlitMode mode, bool picksMip, int imageIndex) const override;

protected:
    ~BaseVideoTexture() override;

    /// Brings a new picture, if there is one.
    virtual void UpdateVideo() = 0;
    /// The format of the picture, with four bytes for each pixel.
    virtual GraphicsFormat GetGraphicsFormatOfPicture() const { return kFormatRGBA8_UNorm; }

    /// Makes room for a picture, which is black at first. Its lowest row comes first.
    void InitVideoMemory(int width, int height);
    void ReleaseVideoMemory() { m_Picture.reset(); }
    const Image* GetPicture() const { return m_Picture.get(); } ///< null without room for one
    Image* GetPicture() { return m_Picture.get(); }
    /// Sends the picture to the graphics device.
    void UploadPicture();

private:
    int m_Width = 16;
    int m_Height = 16;
    std::unique_ptr<Image> m_Picture;
    bool m_IsPlaying = false;
    bool m_DidUpdateThisFrame = false;
};
