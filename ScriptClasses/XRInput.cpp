/*
 * Registers the input types with the engine and turns its callbacks into calls of the listeners in
 * InputDevices, InputTracking and XRInputSubsystem. The engine sends plain values: a number picks
 * the listener from a fixed array, and a native address is matched to the subsystem object that
 * stands for it. Tell then gets the listener with the event's arguments.
 */
#include "ScriptClasses/XRInput.h"

#include "ScriptClasses/Events.h"

namespace QuarnEngine::XR
{

static constexpr char kAssembly[] = "QuarnEngine.XRModule.dll";

/// Scripts see a subsystem as the object that stands for it.
static void TellOf(const XRInputSubsystem::Listener& listener, int64_t native)
{
    // The address is compared with the m_Ptr of each input subsystem that the manager lists.
    // Without a match, nobody is told.
    for (XRInputSubsystem* subsystem : *SubsystemManager::GetSubsystems<XRInputSubsystem>())
        if (subsystem->m_Ptr == reinterpret_cast<void*>(native))
            Tell(listener, subsystem);
}

namespace
{
const auto s_Bone = Class<Bone>("QuarnEngine.XR.Bone", kAssembly);
const auto s_Hand = Class<Hand>("QuarnEngine.XR.Hand", kAssembly);
const auto s_Eyes = Class<Eyes>("QuarnEngine.XR.Eyes", kAssembly);
const auto s_InputDevice = Class<InputDevice>("QuarnEngine.XR.InputDevice", kAssembly);
const auto s_InputFeatureUsage =
    Class<InputFeatureUsage>("QuarnEngine.XR.InputFeatureUsage", kAssembly).Field("m_Name", &InputFeatureUsage::name);
const auto s_XRNodeState = Class<XRNodeState>("QuarnEngine.XR.XRNodeState", kAssembly);

void InvokeConnectionEvent(uint64_t deviceId, int32_t change)
{
    // The order gives `change` its meaning: 0 connected, 1 disconnected, 2 configuration changed.
    // It must stay within 0 to 2, and reordering the array would send events to the wrong
    // listener.
    const InputDevices::Listener* const listeners[] = {
        &InputDevices::deviceConnected, &InputDevices::deviceDisconnected, &InputDevices::deviceConfigChanged};
    // Only the id arrives, so the device is rebuilt from it, with isInitialized set.
    Tell(*listeners[change], InputDevice{deviceId, true});
}
const auto s_InputDevices = Class<void, System::Object>("QuarnEngine.XR.InputDevices", kAssembly)
                                .StaticMethod("InvokeConnectionEvent", &InvokeConnectionEvent);

void InvokeTrackingEvent(int32_t event, XRNode node, uint64_t deviceId, bool isTracked)
{
    // As above, the position is the event's number, from 0 to 3: event 2 picks trackingAcquired.
    const InputTracking::Listener* const listeners[] = {&InputTracking::nodeAdded, &InputTracking::nodeRemoved,
                                                        &InputTracking::trackingAcquired, &InputTracking::trackingLost};
    Tell(*listeners[event], node, deviceId, isTracked);
}
const auto s_InputTracking = Class<void, System::Object>("QuarnEngine.XR.InputTracking", kAssembly)
                                 .StaticMethod("InvokeTrackingEvent", &InvokeTrackingEvent);
const auto s_XRNode = Class<XRNode>("QuarnEngine.XR.XRNode", kAssembly);

// Both events are static methods that carry the subsystem as an integer, which is why they go
// through TellOf rather than getting an object.
const auto s_XRInputSubsystem =
    Class<XRInputSubsystem, IntegratedSubsystem>("QuarnEngine.XR.XRInputSubsystem", kAssembly)
        .ConstructedAtBirth()
        .StaticMethod("InvokeTrackingOriginUpdatedEvent",
                      [](int64_t native) { TellOf(XRInputSubsystem::trackingOriginUpdated, native); })
        .StaticMethod("InvokeBoundaryChangedEvent",
                      [](int64_t native) { TellOf(XRInputSubsystem::boundaryChanged, native); });
const auto s_XRInputSubsystemDescriptor = Class<XRInputSubsystemDescriptor, IntegratedSubsystemDescriptor>(
                                              "QuarnEngine.XR.XRInputSubsystemDescriptor", kAssembly)
                                              .ConstructedAtBirth();
} // namespace

} // namespace QuarnEngine::XR
