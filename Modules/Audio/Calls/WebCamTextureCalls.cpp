#include "Modules/Audio/AudioScriptingClasses.h"
#include "Modules/Audio/Calls/AudioCalls.h"
#include "Modules/Audio/VideoTextures/CameraCaptureController.h"
#include "Modules/Audio/VideoTextures/WebCamTexture.h"
#include "Runtime/Graphics/TextureAccess.h"

#define WEBCAM "QuarnEngine.WebCamTexture"

namespace
{
ScriptingArrayPtr GetDevices()
{
    struct WebCamDevice // as scripts have it
    {
        ScriptingStringPtr name;
        ScriptingStringPtr depthCameraName;
        int32_t flags; // 1: front facing
        int32_t kind;
        ScriptingArrayPtr resolutions;
    };
    constexpr int32_t kWideAngle = 1;
    const dynamic_array<CaptureDevice> devices = EnumerateCaptureDevices();
    const ScriptingArrayPtr array = scripting_array_new(GetAudioModuleScriptingClasses().WebCamDevice, devices.size());
    for (size_t i = 0; i < devices.size(); ++i)
    {
        WebCamDevice& device = GetScriptingArrayElements<WebCamDevice>(array)[i];
        StoreScriptingReference(&device.name, scripting_string_new(devices[i].name));
        StoreScriptingReference(&device.depthCameraName, scripting_string_new(core::string_ref()));
        device.flags = devices[i].isFrontFacing;
        device.kind = kWideAngle;
    }
    return array;
}

void Create(ScriptingObjectPtr wrapper, const core::string& deviceName, int32_t width, int32_t height, int32_t fps)
{
    const auto initialize = [&](WebCamTexture& texture)
    {
        texture.SetStoredColorSpaceNoApply(1);
        texture.SetRequestedWidth(width);
        texture.SetRequestedHeight(height);
        texture.SetRequestedFPS(float(fps));
        texture.SetDeviceName(deviceName);
        texture.SetDeviceName(texture.GetDeviceName());
        return true;
    };
    CreateTextureForScript<WebCamTexture>(wrapper, initialize);
}

ScriptingArrayPtr GetPixels(const WebCamTexture& self, int32_t x, int32_t y, int32_t width, int32_t height,
                            ScriptingExceptionPtr* exception)
{
    const uint64_t count = uint64_t(std::max(width, 0)) * uint64_t(std::max(height, 0));
    return ReadTexturePixels<ColorRGBAf>(
        "GetPixels", self, count, [&](ColorRGBAf* out) { return self.GetPixels(x, y, width, height, out); }, exception);
}

ScriptingArrayPtr GetPixels32(const WebCamTexture& self, ScriptingArrayPtr colors, ScriptingExceptionPtr* exception)
{
    constexpr char kName[] = "GetPixels32";
    const uint64_t count = uint64_t(self.GetDataWidth()) * uint64_t(self.GetDataHeight());
    const auto read = [&](ColorRGBA32* out) { return self.GetPixels32(out); };
    if (!colors)
        return ReadTexturePixels<ColorRGBA32>(kName, self, count, read, exception);
    const uint64_t length = GetScriptingArrayLength(colors);
    const TextureAccessResult result = length < count   ? kTextureAccessOutOfBounds
                                       : length > count ? kTextureAccessSourceTooSmall
                                                        : read(GetScriptingArrayElements<ColorRGBA32>(colors));
    return ReportTextureAccess(result, kName, self, exception) ? colors : nullptr;
}
} // namespace

void BindWebCamTextureCalls()
{
    BindProperty<&GetDevices>(WEBCAM, "devices");
    BindInternalCall<&Create>(WEBCAM "::Internal_CreateWebCamTexture");
    BindInternalCall(WEBCAM "::Play", [](WebCamTexture& self) { self.Play(); });
    BindInternalCall(WEBCAM "::Pause", [](WebCamTexture& self) { self.Pause(); });
    BindInternalCall(WEBCAM "::Stop", [](WebCamTexture& self) { self.Stop(); });
    BindProperty<[](const WebCamTexture& self) { return self.IsPlaying(); }>(WEBCAM, "isPlaying");
    BindProperty<&WebCamTexture::GetDeviceName, &WebCamTexture::SetDeviceName>(WEBCAM, "deviceName");
    BindProperty<&WebCamTexture::GetRequestedFPS, &WebCamTexture::SetRequestedFPS>(WEBCAM, "requestedFPS");
    BindProperty<&WebCamTexture::GetRequestedWidth, &WebCamTexture::SetRequestedWidth>(WEBCAM, "requestedWidth");
    BindProperty<&WebCamTexture::GetRequestedHeight, &WebCamTexture::SetRequestedHeight>(WEBCAM, "requestedHeight");
    BindProperty<[](const WebCamTexture& self) { return self.GetVideoRotationAngle(); }>(WEBCAM, "videoRotationAngle");
    BindProperty<[](const WebCamTexture& self) { return self.IsVideoVerticallyMirrored(); }>(WEBCAM,
                                                                                             "videoVerticallyMirrored");
    BindProperty<[](const WebCamTexture& self) { return self.DidUpdateThisFrame(); }>(WEBCAM, "didUpdateThisFrame");
    BindInternalCall<&WebCamTexture::GetPixel>(WEBCAM "::GetPixel_Injected");
    BindInternalCall<&GetPixels>(WEBCAM "::GetPixels");
    BindInternalCall<&GetPixels32>(WEBCAM "::GetPixels32");
    // No camera can be told where to focus, or sees how far things are.
    BindProperty<[](const WebCamTexture& self) { return Vector2f(-1, -1); },
                 [](WebCamTexture& self, const Vector2f&) {}>(WEBCAM, "internalAutoFocusPoint");
    BindProperty<[](const WebCamTexture& self) { return false; }>(WEBCAM, "isDepth");
}
