#pragma once

#include "Modules/XR/Device/VRDeviceOperations.h"

struct VRDeviceCallback
{
    void (*function)(); ///< in truth a VRDeviceOperation's
    void* userData;
    bool operator==(const VRDeviceCallback&) const = default;
};

/// Takes over single operations of the VR device, while the device stays what it is for the others:
///
///     float GetWiderFieldOfView(void* userData) { return 110; }
///
///     VRDeviceCallbacks::Get().SetCallback<VRDeviceOperation::GetFieldOfView>(&GetWiderFieldOfView, nullptr);
///     ...
///     VRDeviceCallbacks::Get().ResetCallback<VRDeviceOperation::GetFieldOfView>();
///
/// From the first callback to the last a stand-in is installed as the VR device. What isn't taken over goes to the
/// device itself. Without one it is as VRDeviceInterface.h has it.
///
/// Main thread only. The render thread may call the device at any time, so changes wait until it has caught up.
class VRDeviceCallbacks
{
public:
    static constexpr uint32_t kOperationCount = 141;

    static VRDeviceCallbacks& Get();

    template <class Operation>
    void SetCallback(typename Operation::Callback* callback, void* userData)
    {
        SetCallback(Operation::kIndex, {reinterpret_cast<void (*)()>(callback), userData});
    }
    template <class Operation>
    void ResetCallback()
    {
        ResetCallback(Operation::kIndex);
    }

    bool IsInstalled() const { return m_IsInstalled; }
    /// The device of which operations are taken over. Null when none is, or when there was no device.
    VRDeviceInterface* GetSavedDevice() const { return m_SavedDevice; }

private:
    friend class VRDeviceCallbackProxy;
    friend void SetUnderlyingVRDevice(VRDeviceInterface* device);

    void SetCallback(uint32_t index, const VRDeviceCallback& callback);
    void ResetCallback(uint32_t index);

    VRDeviceCallback m_Callbacks[kOperationCount] = {};
    VRDeviceInterface* m_SavedDevice = nullptr;
    bool m_IsInstalled = false;
};

// The VR device itself, even while operations of it are taken over. May be null. Both are for the device's own layer,
// which sets the device when one comes or goes.
VRDeviceInterface* GetUnderlyingVRDevice();
void SetUnderlyingVRDevice(VRDeviceInterface* device);
