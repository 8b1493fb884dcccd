#pragma once

#include "Modules/XR/Input/XRInputEvents.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"

struct VRDeviceSDKTable;

/// Has controllers of a VR device vibrate. Samples wait here until the device has room for them. Main thread only.
class VRHaptics
{
public:
    explicit VRHaptics(const VRDeviceSDKTable& table) : m_SDK(table) {}
    VRHaptics(const VRHaptics&) = delete;

    /// Once an update.
    void Update();

    /// False when the device can't vibrate.
    bool RegisterHapticDevice(uint32_t deviceID);
    // False for what is not registered, or makes no sense

    /// The amplitude is 1 at most. Devices that don't know impulses get samples.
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
