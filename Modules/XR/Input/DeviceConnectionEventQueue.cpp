#include "Modules/XR/Input/DeviceConnectionEventQueue.h"

#include "Modules/XR/XRScriptingClasses.h"
#include "Runtime/Mono/ScriptingInvocation.h"

#include <utility>

void DeviceConnectionEventQueue::OnUpdate(uint32_t updateType)
{
    if (updateType != kXRInputUpdateFrame || m_Events.empty())
        return;
    // What happens while scripts run is for the next frame.
    const dynamic_array<XRConnectionEvent> events = std::exchange(m_Events, dynamic_array<XRConnectionEvent>(kMemVR));
    const ScriptingMethodPtr method = GetXRModuleScriptingClasses().InputDevices_InvokeConnectionEvent;
    if (!method)
        return;
    for (const XRConnectionEvent& event : events)
    {
        ScriptingInvocation call(method);
        call.AddUInt64(event.deviceId);
        call.AddEnum(event.change);
        call.Invoke();
    }
}
