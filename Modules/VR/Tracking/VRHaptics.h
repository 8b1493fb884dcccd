#pragma once

#include "Modules/XR/Input/XRInputEvents.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"

struct VRDeviceSDKTable;

/// Makes the controllers of a VR device vibrate. Samples wait here until the device has room for them. Main thread
/// only.
class VRHaptics
{
public:
    explicit VRHaptics(const VRDeviceSDKTable& table) : m_SDK(table) {}
    VRHaptics(const VRHaptics&) = delete;

    /// Sends the samples for which there is room. Call it once an update.
    void Update();

    /// Returns false when the device can't vibrate.
    bool RegisterHapticDevice(uint32_t deviceID);
    // These return false for devices that aren't registered, and for values that make no sense.

    /// Lets a controller vibrate for some time. The amplitude is 1 at most. Devices that don't know impulses get
    /// samples.
    bool SendHapticImpulse(uint32_t deviceID, uint32_t channel, float amplitude, float seconds);
    bool SendHapticBuffer(uint32_t deviceID, uint32_t channel, const uint8_t* samples, uint32_t count);
    bool GetHapticCapabilities(uint32_t deviceID, XRHapticCapabilities& capabilities) const;
    void StopHaptics(uint32_t deviceID);

private:
    struct Channel
    {
        dynamic_array<uint8_t> samples{kMemVR};
        uint32_t position = 0; // of the next one
    };
    struct Device
    {
        XRHapticCapabilities capabilities = {};
        dynamic_array<Channel> channels{kMemVR};
    };

    Channel* FindChannel(uint32_t deviceID, uint32_t channel);

    const VRDeviceSDKTable& m_SDK;
    core::hash_map<uint32_t, Device> m_Devices;
};
