#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/XRSettings.h"

using namespace QuarnEngine;
using namespace QuarnEngine::XR;

namespace
{
void UseNone()
{
    XRSettings::SetEnabled(true);
    XRSettings::SetOcclusionMaskScale(2);
    XRSettings::LoadDeviceByName(nullptr);
    Expect(!XRSettings::GetEnabled() && XRSettings::GetEyeTextureResolutionScale() == 0);
    Expect(XRSettings::GetLoadedDeviceName() == "" && XRSettings::GetSupportedDevices()->Length() == 0);
    Expect(XRDevice::GetFovZoomFactor() == 1 && !XRDevice::SetTrackingSpaceType(1));
    RenderTextureDescriptor desc;
    desc.width = 5;
    XRSettings::GetEyeTextureDesc(desc);
    Expect(desc.width == 5);
    float seconds = 5;
    Expect(!XRStats::TryGetGPUTimeLastFrame(seconds) && seconds == 5);
    ExpectThrows<System::ArgumentNullException>([] { XRDevice::DisableAutoXRCameraTracking(nullptr, true); });
}

void UseHeadset()
{
    Expect(XRSettings::GetLoadedDeviceName() == "Sphere");
    Expect((*XRSettings::GetSupportedDevices())[1]->Utf8() == "Cube");
    XRSettings::LoadDeviceByName(XRSettings::GetSupportedDevices());
    RenderTextureDescriptor desc;
    XRSettings::GetEyeTextureDesc(desc);
    Expect(desc.width == 1000 && desc.msaaSamples == 4);
    int32_t count = 0;
    Expect(XRStats::TryGetDroppedFrameCount(count) && count == 7);
    Expect(XRDevice::GetRefreshRate() == 72 && XRDevice::SetTrackingSpaceType(1));
}

const auto s_Calls = Class<void, System::Object>("Game.XRSettings")
                         .StaticMethod("UseNone", &UseNone)
                         .StaticMethod("UseHeadset", &UseHeadset);
} // namespace
