#pragma once

#include "Modules/XR/Input/XRInputDevice.h"
#include "Modules/XR/Input/XRInputManager.h"
#include "Modules/XR/Input/XRInputSubsystemInterface.h"

#include <memory>
#include <span>

class VRHaptics;
struct VRDeviceSDKTable;
struct VRJoystickState;
struct VRNodeState;

/// Makes input devices of XR from everything that the VR device tracks: its headset, its controllers, and whatever else
/// moves. Scripts see no difference to those of plug-ins for XR. There is one device for each number that the plug-in
/// gives.
///
/// XRInputManager drives it while there is a VR device. Main thread only.
class LegacyVRInputProvider final : public XRInputSubsystemInterface
{
public:
    static LegacyVRInputProvider& Get();

    LegacyVRInputProvider() = default;
    LegacyVRInputProvider(const LegacyVRInputProvider&) = delete;

    /// Makes the headset's device. Call it when the VR device is there. Both arguments must stay until ClearDevices.
    void CreateHMDDevice(const VRDeviceSDKTable& table, VRHaptics& haptics);
    void ClearDevices();

    // Call these in each update of the VR device: first the nodes, then the controllers. Devices that neither mentions
    // are removed.
    void UpdateNodes(std::span<const VRNodeState> nodes);
    void UpdateControllers(std::span<const VRJoystickState> joysticks);

    void Update(uint32_t updateType) override;
    bool IsActive() override { return true; }
    void SetSuspended(bool) override {}
    XRResult HandleEvent(uint32_t code, uint32_t localDeviceId, void* buffer, uint32_t size) override;
    XRInputDevice* GetDevice(uint64_t deviceId) override { return FindDevice(LocalIdOf(deviceId)); }
    dynamic_array<uint64_t> GetDeviceIds() override;
    XRInputDevice* FindDevice(uint32_t localDeviceId) override;
    const char* GetId() override { return nullptr; }
    XRResult QueryDeviceStateAtTime(uint64_t, int64_t) override { return kXRNotSupported; }

private:
    /// Indices of features, by VRNodeState's quantities: position, rotation and so on.
    using PoseFeatures = std::array<uint32_t, 6>;

    struct LegacyVRInputDevice
    {
        explicit LegacyVRInputDevice(const XRInputDeviceDefinition& definition);

        void WriteNode(const VRNodeState& node);
        void WriteJoystick(const VRJoystickState& joystick);

        uint32_t GetLocalId() const { return LocalIdOf(device.definition.deviceId); }
        uint32_t FindFeature(const char* usage) const;
        PoseFeatures FindPose(const char* prefix) const;

        XRInputDevice device;
        bool updated = false; ///< since the last controllers
        PoseFeatures devicePose;
        PoseFeatures eyePoses[3]; ///< left, right, center
        uint32_t trackingState;
        uint32_t isTracked;
    };

    LegacyVRInputDevice* FindRecord(uint32_t localId);
    /// Makes a device. The plug-in may describe it; otherwise `describe` does.
    template <class Describe>
    LegacyVRInputDevice& AddDevice(uint32_t localId, Describe describe);

    bool m_Connected = true; // the manager hears of the devices
    uint32_t m_ManagerIndex = XRInputManager::kInvalidSlot;
    bool m_NodesUpdated = false;
    dynamic_array<std::unique_ptr<LegacyVRInputDevice>> m_Devices{kMemVR};
    VRHaptics* m_Haptics = nullptr;
    const VRDeviceSDKTable* m_SDK = nullptr;
};
