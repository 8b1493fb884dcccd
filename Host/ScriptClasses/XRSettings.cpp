#include "Host/ScriptClasses/XRSettings.h"

namespace QuarnEngine::XR
{

static const auto s_XRDevice = Class<void, System::Object>("QuarnEngine.XR.XRDevice", "QuarnEngine.VRModule.dll")
                                   .StaticMethod("InvokeDeviceLoaded",
                                                 [](String* name)
                                                 {
                                                     if (XRDevice::deviceLoaded)
                                                         XRDevice::deviceLoaded(name->Utf8());
                                                 });

} // namespace QuarnEngine::XR
