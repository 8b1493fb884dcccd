#include "Modules/Audio/VideoTextures/WebCamTexture.h"

#include "Modules/Audio/VideoTextures/CameraCaptureController.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Graphics/Image/PixelAccess.h"

REGISTER_NATIVE_CLASS(WebCamTexture, "Audio")

WebCamTexture::WebCamTexture(MemLabelId label, ObjectCreationMode mode) : Super(label, mode)
{
    m_TextureSettings.SetWrapMode(kTexWrapClamp);
}

WebCamTexture::~WebCamTexture() = default;

void WebCamTexture::MainThreadCleanup()
{
    Stop();
    Super::MainThreadCleanup();
}

core::string WebCamTexture::GetDeviceName() const
{
    if (!m_DeviceName.empty())
        return m_DeviceName;
    const dynamic_array<CaptureDevice> devices = EnumerateCaptureDevices();
    return devices.empty() ? core::string("no camera available.") : devices[0].name;
}

// --- Playing ---

void WebCamTexture::Play()
{
    Super::Play();
    if (!m_Controller)
    {
        const int32_t device = FindCaptureDevice(m_DeviceName);
        if (device < 0)
            return;
        m_Controller = std::make_unique<CameraCaptureController>();
        if (!m_Controller->Initialize(size_t(device), m_RequestedWidth, m_RequestedHeight, int(m_RequestedFPS)))
            m_Controller.reset();
    }
    if (m_Controller)
        m_Controller->Start();
}

void WebCamTexture::Pause()
{
    Super::Pause();
    if (m_Controller)
        m_Controller->Pause();
}

void WebCamTexture::Stop()
{
    Super::Stop();
    m_Controller.reset();
    ReleaseVideoMemory();
}

void WebCamTexture::UpdateVideo()
{
    if (!m_Controller)
        return;
    const Mutex::AutoLock lock = m_Controller->Lock();
    int32_t width, height;
    if (!m_Controller->TakeUpdate(width, height))
        return;
    if (m_Controller->HasTarget())
    {
        UploadPicture();
        return;
    }
    InitVideoMemory(width, height);
    m_Controller->SetTarget(GetPicture());
}

// --- Pixels ---

ColorRGBAf WebCamTexture::GetPixel(int x, int y) const
{
    const GLTextureSettings& settings = GetSettings();
    return m_Controller && GetPicture() ? GetImagePixel(*GetPicture(), x, y, settings.m_WrapU, settings.m_WrapV)
                                        : ColorRGBAf(0, 0, 0, 1);
}

TextureAccessResult WebCamTexture::GetPixels(int x, int y, int width, int height, ColorRGBAf* out) const
{
    if (!m_Controller)
        return kTextureAccessWebCamNotRunning;
    if (!GetPicture())
        return kTextureAccessOK;
    if (width < 1 || height < 1)
        return kTextureAccessInvalidArgument;
    const Mutex::AutoLock lock = m_Controller->Lock();
    return GetImagePixels(*GetPicture(), x, y, width, height, out);
}

TextureAccessResult WebCamTexture::GetPixels32(ColorRGBA32* out) const
{
    if (!m_Controller)
        return kTextureAccessWebCamNotRunning;
    if (!GetPicture())
        return kTextureAccessOK;
    const Mutex::AutoLock lock = m_Controller->Lock();
    return GetImagePixels32(*GetPicture(), 0, 0, GetDataWidth(), GetDataHeight(), out);
}
