#pragma once

#include "Modules/XR/Input/XRInputDevice.h"
#include "Modules/XR/Input/XRInputSubsystemInterface.h"

class XRInputDeviceListener;

enum XRInputUpdateType : uint32_t
{
    kXRInputUpdateFrame = 0,       ///< early in each frame: all of a device
    kXRInputUpdateBeforeRender = 1 ///< once more before the frame is drawn: where things are by then
};

/// Knows all who bring XR input devices, and tells everybody else of the devices. Main thread only.
///
///     if (const XRInputDevice* device = XRInputManager::Get().GetDevice(deviceId))
///         device->TryGetAxis3D(position, &value);
class XRInputManager
{
public:
    static constexpr uint32_t kInvalidSlot = 0xFFFFFFFF;

    static XRInputManager& Get();

    XRInputManager();
    XRInputManager(const XRInputManager&) = delete;
    ~XRInputManager();

    /// Adds a subsystem. Returns its slot, which is part of its devices' IDs, or kInvalidSlot for null.
    uint32_t RegisterSubsystem(XRInputSubsystemInterface* subsystem);
    /// Removes a subsystem. All others keep their slots.
    void UnregisterSubsystem(uint32_t slot);
    /// The subsystem in a slot. Null when there is none.
    XRInputSubsystemInterface* GetSubsystem(uint32_t slot) const;
    /// Appends all subsystems.
    void GetSubsystems(dynamic_array<XRInputSubsystemInterface*>& subsystems) const;

    XRInputDevice* GetDevice(uint64_t deviceId) const; ///< null when it isn't connected
    /// Sends an event to a device, which need not be connected: see XRInputEvents.h.
    XRResult HandleEvent(uint32_t code, uint64_t deviceId, void* buffer, uint32_t size) const;

    // Called by those who bring devices
    void OnDeviceConnected(const XRInputDevice& device);
    void OnDeviceDisconnected(const XRInputDevice& device); ///< called while the device is still there
    void OnDeviceConfigurationChanged(const XRInputDevice& device);
    const dynamic_array<uint64_t>& GetConnectedDeviceIds() const { return m_ConnectedDeviceIds; }

    /// Whether the old VR device's input devices are seen. Subsystems may take their place.
    bool IsLegacyInputEnabled() const { return m_LegacyInputEnabled; }
    void SetLegacyInputEnabled(bool isEnabled) { m_LegacyInputEnabled = isEnabled; }

    // Called by the player loop, and when the player pauses and starts over
    void UpdateAll(uint32_t updateType); ///< an XRInputUpdateType
    void SuspendAll(bool isPaused);
    void ResetListeners();

private:
    friend XRInputDeviceListener;

    dynamic_array<XRInputSubsystemInterface*> m_Subsystems{kMemVR}; // null: a free slot
    dynamic_array<uint64_t> m_ConnectedDeviceIds{kMemVR};           // in the order of their connection
    dynamic_array<XRInputDeviceListener*> m_Listeners{kMemVR};
    bool m_LegacyInputEnabled = true;
};
