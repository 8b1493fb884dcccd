/*
 * Logs the XR device in use and runs a fixed schedule of screenshots and display changes, counted
 * in frames. Awake reports the device and listens for later ones; Update then does at most one
 * step a frame and finally quits with code 9. The order matters, since each picture shows the
 * result of the steps before it.
 */
#include "ScriptClasses/ScreenCapture.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/XRSettings.h"

#include <cstdlib>

using namespace QuarnEngine;
using namespace QuarnEngine::XR;

namespace
{
/// Tells what it is shown on, and makes a picture of the window.
struct HeadsetVisitor : MonoBehaviour
{
    void Awake()
    {
        // Set before frame 6 asks for a device, so that its loading is logged.
        XRDevice::deviceLoaded = [](const std::string& name) { Debug::Log("loaded " + name); };
        Debug::Log(XRSettings::GetLoadedDeviceName() + (XRSettings::IsDeviceActive() ? " is on" : " is off"));
    }
    void OnApplicationFocus(bool isFocused) { Debug::Log(isFocused ? "focused" : "not focused"); }
    void Update()
    {
        // The count is raised first, so the first update is frame 1. Frames without a case do
        // nothing.
        switch (++m_Frame)
        {
        case 3:
            return ScreenCapture::CaptureScreenshot(std::string(getenv("HOME")) + "/Eyes.png");
        case 4:
            // Comes after the first picture and before the second, so the two differ in viewport
            // scale.
            return XRSettings::SetRenderViewportScale(0.5F);
        case 5:
            return ScreenCapture::CaptureScreenshot(std::string(getenv("HOME")) + "/HalfAsSharp.png");
        case 6:
            return XRSettings::LoadDeviceByName(XRSettings::GetSupportedDevices());
        case 8:
            return XRSettings::SetShowDeviceView(false);
        case 11:
            return ScreenCapture::CaptureScreenshot(std::string(getenv("HOME")) + "/Nothing.png");
        case 14:
            return Application::Quit(9);
        }
    }

private:
    int32_t m_Frame = 0;
};
const auto s_HeadsetVisitor = Class<HeadsetVisitor, MonoBehaviour>("Game.HeadsetVisitor");
} // namespace
