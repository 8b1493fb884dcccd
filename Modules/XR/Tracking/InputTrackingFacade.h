#pragma once

#include "Modules/XR/Tracking/VRInputTracking.h"
#include "Runtime/Core/DynamicArray.h"

/// Finds out where eyes, head and hands are: from a tracked input device, or else from the old VR device. Main thread
/// only.
class InputTrackingFacade
{
public:
    static InputTrackingFacade& Get();

    /// Sets the old VR device's tracking, as long as that is there.
    void SetTrackingProvider(VRInputTracking* provider) { m_TrackingProvider = provider; }
    /// Removes the tracking of the old VR device. Nothing happens when another one has taken its place.
    void ClearTrackingProvider(VRInputTracking* provider);

    // These are only for nodes of which there is one at most. Unknown values are zero, or no rotation.
    Vector3f GetLocalPosition(uint32_t node);
    Quaternionf GetLocalRotation(uint32_t node);
    void Recenter();

    /// The states of all tracked devices, sorted by node.
    const dynamic_array<VRNodeState>& GetNodeStates();
    /// Finds the state of a node. Returns null when there is none. The ID is the one that scripts know: see
    /// GetScriptNodeId.
    const VRNodeState* FindNodeState(uint64_t uniqueId);

    bool GetDisablePositionalTracking();
    void SetDisablePositionalTracking(bool isDisabled);

private:
    VRInputTracking* m_TrackingProvider = nullptr;
    dynamic_array<VRNodeState> m_NodeStates;
    uint32_t m_StatesUpdateCount = 0xFFFFFFFF; // of the tracker, when they were built
};

inline uint64_t GetScriptNodeId(const VRNodeState& state)
{
    return uint64_t(state.nodeType) << 32 | state.uniqueId;
}
