#pragma once

#include "ScriptClasses/Textures.h"

namespace QuarnEngine
{

struct WebCamDevice
{
    bool IsFrontFacing() const { return flags & 1; }

    System::String* name;
    System::String* depthCameraName;
    int32_t flags;
    int32_t kind;
    Array<Vector2Int>* resolutions; ///< null: unknown
};

/// What a camera sees:
///
///     auto* mirror = New<WebCamTexture>("", 640, 480, 30);   // the first one
///     mirror->Play();
///     ...
///     if (mirror->DidUpdateThisFrame())
///         ...
struct WebCamTexture : Texture
{
    WebCamTexture() {}
    WebCamTexture(std::string_view device, int32_t width = 0, int32_t height = 0, int32_t fps = 0)
    {
        CallEngine<"QuarnEngine.WebCamTexture::Internal_CreateWebCamTexture">(this, device, width, height, fps);
    }

    static Array<WebCamDevice>* GetDevices()
    {
        return CallEngine<"QuarnEngine.WebCamTexture::get_devices", Array<WebCamDevice>*>();
    }
    std::string GetDeviceName() { return CallEngine<"QuarnEngine.WebCamTexture::get_deviceName", std::string>(this); }
    void SetDeviceName(std::string_view name) { CallEngine<"QuarnEngine.WebCamTexture::set_deviceName">(this, name); }

    void Play() { CallEngine<"QuarnEngine.WebCamTexture::Play">(this); }
    void Pause() { CallEngine<"QuarnEngine.WebCamTexture::Pause">(this); }
    void Stop() { CallEngine<"QuarnEngine.WebCamTexture::Stop">(this); }
    bool IsPlaying() { return CallEngine<"QuarnEngine.WebCamTexture::get_isPlaying", bool>(this); }
    bool DidUpdateThisFrame() { return CallEngine<"QuarnEngine.WebCamTexture::get_didUpdateThisFrame", bool>(this); }

    Color GetPixel(int32_t x, int32_t y)
    {
        return CallEngine<"QuarnEngine.WebCamTexture::GetPixel_Injected", Color>(this, x, y);
    }
    Array<Color>* GetPixels(int32_t x, int32_t y, int32_t width, int32_t height)
    {
        return CallEngine<"QuarnEngine.WebCamTexture::GetPixels", Array<Color>*>(this, x, y, width, height);
    }
    /// Returns the picture's pixels, in the given array if there is one.
    Array<Color32>* GetPixels32(Array<Color32>* colors = nullptr)
    {
        return CallEngine<"QuarnEngine.WebCamTexture::GetPixels32", Array<Color32>*>(this, colors);
    }
};

} // namespace QuarnEngine
