#pragma once

#include "Modules/Audio/VideoTextures/BaseVideoTexture.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Graphics/TextureAccessResult.h"
#include "Runtime/Math/Vector2f.h"

class CameraCaptureController;

/// Shows what a camera sees:
///
///     texture->SetRequestedWidth(640);
///     texture->SetRequestedHeight(480);
///     texture->Play();
///
/// What is asked for takes effect when it begins to play after a stop. Pictures come from the second frame on.
class WebCamTexture final : public BaseVideoTexture
{
    DECLARE_NATIVE_CLASS(WebCamTexture, BaseVideoTexture, 158)

public:
    WebCamTexture(MemLabelId label, ObjectCreationMode mode);

    /// The name of the chosen camera. It is the first one as long as nobody chose any.
    core::string GetDeviceName() const;
    void SetDeviceName(core::string_ref name) { Change(m_DeviceName, core::string(name)); }
    int32_t GetRequestedWidth() const { return m_RequestedWidth; }
    void SetRequestedWidth(int32_t width) { Change(m_RequestedWidth, width); }
    int32_t GetRequestedHeight() const { return m_RequestedHeight; }
    void SetRequestedHeight(int32_t height) { Change(m_RequestedHeight, height); }
    float GetRequestedFPS() const { return m_RequestedFPS; }
    void SetRequestedFPS(float fps) { Change(m_RequestedFPS, fps); }

    void Play() override;
    void Pause() override;
    void Stop() override;

    /// The colour of a pixel. It is black while there is no picture.
    ColorRGBAf GetPixel(int x, int y) const;
    // These leave the colours as they are until the first picture has come.
    TextureAccessResult GetPixels(int x, int y, int width, int height, ColorRGBAf* out) const;
    TextureAccessResult GetPixels32(ColorRGBA32* out) const; ///< reads all pixels

    void MainThreadCleanup() override;

private:
    ~WebCamTexture() override;

    void UpdateVideo() override;
    GraphicsFormat GetGraphicsFormatOfPicture() const override { return kFormatBGRA8_UNorm; }

    template <class T>
    void Change(T& field, const T& value)
    {
        field = value;
        ReportObjectChanged(this);
    }

    core::string m_DeviceName;
    int32_t m_RequestedWidth = 0;
    int32_t m_RequestedHeight = 0;
    float m_RequestedFPS = 0;
    std::unique_ptr<CameraCaptureController> m_Controller; // null while it is stopped
};
