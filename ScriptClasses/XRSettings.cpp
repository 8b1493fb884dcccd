/*
 * Registers XRDevice's static callback, which converts the name of a loaded device to UTF-8 and
 * tells XRDevice::deviceLoaded.
 */
#include "ScriptClasses/XRSettings.h"

#include "ScriptClasses/Events.h"

namespace QuarnEngine::XR
{

static void InvokeDeviceLoaded(String* name)
{
    Tell(XRDevice::deviceLoaded, name->Utf8());
}
static const auto s_XRDevice = Class<void, System::Object>("QuarnEngine.XR.XRDevice", "QuarnEngine.VRModule.dll")
                                   .StaticMethod("InvokeDeviceLoaded", &InvokeDeviceLoaded);

} // namespace QuarnEngine::XR
