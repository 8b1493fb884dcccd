/*
 * Connects scripts with the native input subsystem. At startup BindXRInputSubsystem ties each
 * function to its full script name. A call then arrives with a receiver that holds a base class
 * address, Get casts it down, and the answer goes back as a plain value or through a list that the
 * caller passed in.
 */
#include "Modules/XR/Input/XRInputCalls.h"
#include "Modules/XR/Input/XRInputSubsystem.h"
#include "Modules/XR/Input/XRInputSubsystemDescriptor.h"
#include "Runtime/Export/InternalCalls.h"

#define SUBSYSTEM "QuarnEngine.XR.XRInputSubsystem::"

// Scripts hold the addresses of the base classes.
using Receiver = NativeReceiver<SubsystemInstance>;

// The cast is unchecked. It holds as long as these functions are bound to script methods whose
// native object is an XRInputSubsystem.
static XRInputSubsystem& Get(Receiver receiver)
{
    return static_cast<XRInputSubsystem&>(*receiver);
}

// Returns true even without devices: the script then gets an empty list, not a failure.
static bool TryGetDeviceIdsAsList(Receiver self, ListResults<uint64_t, "deviceIds"> ids)
{
    ids.Fill(Get(self).GetDeviceIds());
    return true;
}

void BindXRInputSubsystem()
{
    BindInternalCall(SUBSYSTEM "GetIndex", [](Receiver self) { return Get(self).GetIndex(); });
    BindInternalCall(SUBSYSTEM "TryRecenter", [](Receiver self) { return Get(self).TryRecenter(); });
    BindInternalCall(SUBSYSTEM "TrySetTrackingOriginMode",
                     [](Receiver self, uint32_t mode) { return Get(self).TrySetTrackingOriginMode(mode); });
    BindInternalCall(SUBSYSTEM "GetTrackingOriginMode",
                     [](Receiver self) { return Get(self).GetTrackingOriginMode(); });
    BindInternalCall(SUBSYSTEM "GetSupportedTrackingOriginModes",
                     [](Receiver self) { return Get(self).GetSupportedTrackingOriginModes(); });
    // Here nothing found means false: Fill must return more than 0 for the call to succeed, unlike
    // TryGetDeviceIds_AsList.
    BindInternalCall(SUBSYSTEM "TryGetBoundaryPoints_AsList",
                     [](Receiver self, ListResults<Vector3f, "boundaryPoints"> points)
                     { return points.Fill(Get(self).GetBoundaryPoints()) > 0; });
    BindInternalCall<&TryGetDeviceIdsAsList>(SUBSYSTEM "TryGetDeviceIds_AsList");
    // A descriptor is no SubsystemInstance, so this call needs a receiver of its own and can't go
    // through Get.
    BindInternalCall("QuarnEngine.XR.XRInputSubsystemDescriptor::get_disablesLegacyInput",
                     [](NativeReceiver<SubsystemDescriptor> self)
                     { return static_cast<const XRInputSubsystemDescriptor&>(*self).disablesLegacyInput; });
}
