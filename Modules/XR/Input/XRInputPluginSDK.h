/*
 * Lays down the two function tables that an input plug-in and the engine exchange. The plug-in
 * passes its XRInputProviderCallbacks to RegisterInputProvider and reports devices by IDs of its
 * own. The engine then calls DescribeDevice when it handles a connection, and UpdateDeviceState on
 * updates; the plug-in answers through the definition and state functions of XRInputPluginSDK.
 * Both structs are shared with plug-ins that are built separately, so the order and types of their
 * fields matter.
 */
#pragma once

#include "Modules/Subsystems/SubsystemDescriptor.h"
#include "Modules/XR/Input/XRInputDevice.h"
#include "Modules/XR/Input/XRInputEvents.h"

// The interface for plug-ins that bring input devices. `handle` is the SubsystemInstance.

/// The functions of a plug-in for its subsystem. All run on the main thread.
struct XRInputProviderCallbacks
{
    // Handed back as the second argument of each callback.
    void* userData;
    // Runs before the queued reports are handled, so a device reported in here during the frame
    // update is connected and gets its first state in that same update.
    XRResult (*OnUpdate)(void* handle, void* userData, uint32_t updateType);
    // Required, as are UpdateDeviceState and HandleEvent. The definition comes with its deviceId
    // filled in. Without kXRSuccess the device isn't connected.
    XRResult (*DescribeDevice)(void* handle, void* userData, uint32_t deviceId, XRInputDeviceDefinition* definition);
    // The value starts at 0 and replaces the old one as a whole, so bits that stay must be given
    // again. On failure the old ones are kept.
    XRResult (*RefreshCharacteristics)(void* handle, void* userData, uint32_t deviceId, uint32_t* characteristics);
    XRResult (*UpdateDeviceState)(void* handle, void* userData, uint32_t deviceId, uint32_t updateType,
                                  XRInputDeviceState* state);
    // Gets only the codes that have no function of their own; recentering and haptics go to those
    // below.
    XRResult (*HandleEvent)(void* handle, void* userData, uint32_t code, uint32_t deviceId, void* buffer,
                            uint32_t size);
    XRResult (*Recenter)(void* handle, void* userData);
    // The ranges are checked before the call: amplitude from 0 to 1, duration not negative.
    XRResult (*SendHapticImpulse)(void* handle, void* userData, uint32_t deviceId, uint32_t channel, float amplitude,
                                  float duration);
    // The bytes lie in the buffer of whoever sent the event, so a plug-in that plays them later
    // needs a copy.
    XRResult (*SendHapticBuffer)(void* handle, void* userData, uint32_t deviceId, uint32_t channel, uint32_t size,
                                 const uint8_t* bytes);
    XRResult (*GetHapticCapabilities)(void* handle, void* userData, uint32_t deviceId,
                                      XRHapticCapabilities* capabilities);
    XRResult (*StopHaptics)(void* handle, void* userData, uint32_t deviceId);
    XRResult (*GetTrackingOriginMode)(void* handle, void* userData, uint32_t* mode);
    XRResult (*GetSupportedTrackingOriginModes)(void* handle, void* userData, uint32_t* modes);
    XRResult (*TrySetTrackingOriginMode)(void* handle, void* userData, uint32_t mode);
    // Called only when the device's definition has canQueryForDeviceStateAtTime set. It fills a
    // state apart from that of the updates.
    XRResult (*QueryDeviceStateAtTime)(void* handle, void* userData, int64_t time, uint32_t deviceId,
                                       XRInputDeviceState* state);
};
// 15 pointers of 8 bytes each make 120. This catches a field added or removed, but not two that
// are swapped.
static_assert(sizeof(XRInputProviderCallbacks) == 120);

/// The functions of the engine for plug-ins. Those that report something may be called on any thread. The others may
/// only be called within the callback that got the definition or the state.
struct XRInputPluginSDK
{
    SubsystemResult (*RegisterLifecycleProvider)(const char* pluginName, const char* id,
                                                 const QuarnLifecycleProvider* provider);
    // A provider that lacks a required function is refused, and it also ends the use of one
    // registered before.
    XRResult (*RegisterInputProvider)(void* handle, const XRInputProviderCallbacks* provider);
    // Success means only that the report is queued; the device is connected later, on the main
    // thread.
    XRResult (*ReportDeviceConnected)(void* handle, uint32_t deviceId);
    XRResult (*ReportDeviceDisconnected)(void* handle, uint32_t deviceId);
    XRResult (*ReportDeviceCharacteristicsChanged)(void* handle, uint32_t deviceId);
    XRResult (*ReportTrackingOriginChanged)(void* handle);
    // The points are copied. With a count of 0 they may be null, and the boundary becomes empty.
    XRResult (*SetTrackingBoundary)(void* handle, const Vector3f* points, uint32_t count);
    XRResult (*GetVRDeviceNativePtr)(void* handle, void** nativePtr);

    XRResult (*SetName)(XRInputDeviceDefinition* definition, const char* name);
    XRResult (*SetCharacteristics)(XRInputDeviceDefinition* definition, uint32_t characteristics);
    XRResult (*SetManufacturer)(XRInputDeviceDefinition* definition, const char* name);
    XRResult (*SetSerialNumber)(XRInputDeviceDefinition* definition, const char* number);
    XRResult (*SetCanQueryForDeviceStateAtTime)(XRInputDeviceDefinition* definition, bool canQuery);
    uint32_t (*AddFeature)(XRInputDeviceDefinition* definition, const char* name, uint32_t type);
    uint32_t (*AddCustomFeature)(XRInputDeviceDefinition* definition, const char* name, uint32_t size);
    uint32_t (*AddFeatureWithUsageHint)(XRInputDeviceDefinition* definition, const char* name, uint32_t type,
                                        const char* usage);
    XRResult (*AddUsageHint)(XRInputDeviceDefinition* definition, uint32_t featureIndex, const char* usage);

    XRResult (*SetStateCustom)(XRInputDeviceState* state, uint32_t featureIndex, const void* bytes, uint32_t size);
    XRResult (*SetStateBinary)(XRInputDeviceState* state, uint32_t featureIndex, bool value);
    XRResult (*SetStateDiscreteStates)(XRInputDeviceState* state, uint32_t featureIndex, uint32_t value);
    XRResult (*SetStateAxis1D)(XRInputDeviceState* state, uint32_t featureIndex, float value);
    XRResult (*SetStateAxis2D)(XRInputDeviceState* state, uint32_t featureIndex, Vector2f value);
    XRResult (*SetStateAxis3D)(XRInputDeviceState* state, uint32_t featureIndex, Vector3f value);
    XRResult (*SetStateRotation)(XRInputDeviceState* state, uint32_t featureIndex, Quaternionf value);
    XRResult (*SetStateBone)(XRInputDeviceState* state, uint32_t featureIndex, XRBone value);
    XRResult (*SetStateHand)(XRInputDeviceState* state, uint32_t featureIndex, XRHand value);
    XRResult (*SetStateEyes)(XRInputDeviceState* state, uint32_t featureIndex, XREyes value);
    XRResult (*SetStateTime)(XRInputDeviceState* state, int64_t time);
};
// 28 pointers of 8 bytes each make 224.
static_assert(sizeof(XRInputPluginSDK) == 224);

void RegisterXRInputInterfaces();
/// Serves plug-ins that were built for older versions of the interface. Each version gets what it has in common with
/// the current one.
void RegisterOlderXRInputInterfaces(const XRInputPluginSDK& current);
