#include "Modules/XR/Input/DeviceConnectionEventQueue.h"
#include "Modules/XR/Input/DisconnectedDeviceCache.h"
#include "Modules/XR/Tracking/InputTrackingFacade.h"
#include "Modules/XR/Tracking/XRInputSystemBridge.h"
#include "Modules/XR/Tracking/XRJoystickBridge.h"
#include "Modules/XR/Tracking/XRNodeTracker.h"
#include "Runtime/Core/LazyStaticObject.h"

/// Objects that are there as long as the engine runs. They begin in this order, and end in the opposite one: all hear
/// of input devices through the manager. Scripts learn first that there is a device, and then what it is for.
static struct
{
    LazyStaticObject<XRInputManager> manager{kMemVR, "XR", "XRInputManager"};
    LazyStaticObject<DisconnectedDeviceCache> disconnectedDevices{kMemVR, "XR", "DisconnectedDeviceCache"};
    LazyStaticObject<DeviceConnectionEventQueue> connectionEvents{kMemVR, "XR", "DeviceConnectionEventQueue"};
    LazyStaticObject<XRJoystickBridge> joysticks{kMemVR, "XR", "XRJoystickBridge"};
    LazyStaticObject<XRInputSystemBridge> inputSystem{kMemVR, "XR", "XRInputSystemBridge"};
    LazyStaticObject<XRNodeTracker> nodes{kMemVR, "XR", "XRNodeTracker"};
    LazyStaticObject<InputTrackingFacade> inputTracking{kMemVR, "XR", "InputTrackingFacade"};
} s_Objects;

XRInputManager& XRInputManager::Get()
{
    return *s_Objects.manager;
}
DisconnectedDeviceCache& DisconnectedDeviceCache::Get()
{
    return *s_Objects.disconnectedDevices;
}
DeviceConnectionEventQueue& DeviceConnectionEventQueue::Get()
{
    return *s_Objects.connectionEvents;
}
XRJoystickBridge& XRJoystickBridge::Get()
{
    return *s_Objects.joysticks;
}
XRInputSystemBridge& XRInputSystemBridge::Get()
{
    return *s_Objects.inputSystem;
}
XRNodeTracker& XRNodeTracker::Get()
{
    return *s_Objects.nodes;
}
InputTrackingFacade& InputTrackingFacade::Get()
{
    return *s_Objects.inputTracking;
}
