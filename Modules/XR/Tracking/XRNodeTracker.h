#pragma once

#include "Modules/XR/Input/XRInputDeviceListener.h"
#include "Modules/XR/Tracking/VRNodeState.h"

#include <optional>

/// Knows which parts of the body the tracked input devices stand for, and tells scripts when one is found or lost:
///
///     Vector3f position;
///     if (XRNodeTracker::Get().TryGetPosition(kXRNodeHead, &position)) ...
///
/// Main thread only.
class XRNodeTracker : public XRInputDeviceListener
{
public:
    static constexpr uint64_t kNoDevice = 0xFFFFFFFFFFFFFFFF;

    static XRNodeTracker& Get();

    XRNodeTracker() { ReplayConnectedDevices(); }

    // These ask the first device that is there for the node. They return false while it isn't tracked.
    bool TryGetPosition(uint32_t node, Vector3f* position) const;
    bool TryGetRotation(uint32_t node, Quaternionf* rotation) const;

    uint64_t GetDeviceIdAtNode(uint32_t node) const; ///< kNoDevice when there is none
    dynamic_array<uint64_t> GetDeviceIdsAtNode(uint32_t node) const;
    /// Appends the states of all nodes, in the form of old VR devices.
    void BuildNodeStates(dynamic_array<VRNodeState>& states) const;
    /// A number that changes whenever the states may have changed.
    uint32_t GetUpdateCount() const { return m_UpdateCount; }

    void OnDeviceConnected(const XRInputDevice& device) override;
    void OnDeviceDisconnected(const XRInputDevice& device) override;
    void OnUpdate(uint32_t updateType) override;

private:
    /// A thing that a device tracks. Some devices have several.
    struct XRTrackedNode
    {
        static constexpr uint32_t kPosition = 0, kRotation = 1; ///< places among the features

        bool IsTracked() const;
        std::optional<uint32_t> GetAvailable() const; ///< XRNodeStateFlags, if the device tells them

        core::string name;
        XRNode node;
        const XRInputDevice* device;
        uint32_t features[6]; ///< in the order of XRNodeStateFlags
        uint32_t trackingStateFeature;
        uint32_t isTrackedFeature;
        bool tracked = false; ///< as scripts know it
    };
    struct XRTrackingEvent
    {
        enum Kind : uint32_t
        {
            kNodeAdded,
            kNodeRemoved,
            kTrackingAcquired,
            kTrackingLost
        };

        Kind kind;
        XRNode node;
        uint64_t deviceId;
        bool tracked;
    };

    const XRTrackedNode* FindTracked(uint32_t node, uint32_t flag) const;
    void AddEvent(XRTrackingEvent::Kind kind, const XRTrackedNode& node)
    {
        m_Events.push_back({kind, node.node, node.device->definition.deviceId, node.tracked});
    }

    dynamic_array<XRTrackedNode> m_Nodes{kMemVR};
    dynamic_array<XRTrackingEvent> m_Events{kMemVR};
    uint32_t m_UpdateCount = 0;
};
