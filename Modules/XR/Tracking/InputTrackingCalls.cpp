/*
 * Lets scripts ask where nodes are and which devices stand at them. BindInputTracking ties script
 * names to small functions, which pass positions, rotations, recentering and the
 * positional-tracking switch to InputTrackingFacade, and device IDs to XRNodeTracker. Lists go
 * back through ListResults, with node states first turned into a struct of fixed layout.
 */
#include "Modules/XR/Tracking/InputTrackingFacade.h"
#include "Modules/XR/Tracking/TrackingCalls.h"
#include "Modules/XR/Tracking/XRNodeTracker.h"
#include "Runtime/Export/InternalCalls.h"

#include <algorithm>

// A macro, not a constant, because the compiler joins it with the literal after it: TRACKING
// "Recenter" becomes "QuarnEngine.XR.InputTracking::Recenter".
#define TRACKING "QuarnEngine.XR.InputTracking::"

static InputTrackingFacade& GetTracking()
{
    return InputTrackingFacade::Get();
}

/// A node's state as scripts have it.
struct XRNodeState
{
    uint32_t node;
    uint32_t available;
    Vector3f position;
    Quaternionf rotation;
    Vector3f velocity, angularVelocity, acceleration, angularAcceleration;
    int32_t tracked;
    uint64_t uniqueId;
};
// Scripts rely on this layout. Two integers take 8 bytes, position 12, rotation 16 and the four
// vectors 48, so tracked is at 84 and uniqueId at 88, with no padding.
static_assert(sizeof(XRNodeState) == 96 && offsetof(XRNodeState, tracked) == 84);

static XRNodeState ToScript(const VRNodeState& state)
{
    // The values follow the order of the fields. The ID given out is the combined one, which
    // GetNodeName takes back.
    return {state.nodeType, state.available,       state.position,     state.rotation,
            state.velocity, state.angularVelocity, state.acceleration, state.angularAcceleration,
            state.tracked,  GetScriptNodeId(state)};
}

static const char* GetNodeName(uint64_t uniqueId)
{
    const VRNodeState* const state = GetTracking().FindNodeState(uniqueId);
    return state ? state->name : nullptr;
}

static void GetNodeStates(ListResults<XRNodeState, "nodeStates"> nodeStates)
{
    dynamic_array<XRNodeState> states(kMemTempAlloc);
    for (const VRNodeState& state : GetTracking().GetNodeStates())
        states.push_back(ToScript(state));
    nodeStates.Fill(states);
}

static void GetDeviceIdsAtXRNode(uint32_t node, ListResults<uint64_t, "deviceIds"> deviceIds)
{
    const dynamic_array<uint64_t> ids = XRNodeTracker::Get().GetDeviceIdsAtNode(node);
    // Without a device at the node, Fill isn't called at all, while GetNodeStates calls it for an
    // empty list, too.
    if (!ids.empty())
        deviceIds.Fill(ids);
}

void BindInputTracking()
{
    BindInternalCall(TRACKING "GetLocalPosition_Injected",
                     [](uint32_t node) { return GetTracking().GetLocalPosition(node); });
    BindInternalCall(TRACKING "GetLocalRotation_Injected",
                     [](uint32_t node) { return GetTracking().GetLocalRotation(node); });
    BindInternalCall(TRACKING "Recenter", [] { GetTracking().Recenter(); });
    BindInternalCall<&GetNodeName>(TRACKING "GetNodeName");
    BindInternalCall<&GetNodeStates>(TRACKING "GetNodeStates_Internal");
    BindProperty<[] { return GetTracking().GetDisablePositionalTracking(); }, [](bool isDisabled)
                 { GetTracking().SetDisablePositionalTracking(isDisabled); }>("QuarnEngine.XR.InputTracking",
                                                                              "disablePositionalTracking");
    BindInternalCall(TRACKING "GetDeviceIdAtXRNode",
                     [](uint32_t node) { return XRNodeTracker::Get().GetDeviceIdAtNode(node); });
    BindInternalCall<&GetDeviceIdsAtXRNode>(TRACKING "GetDeviceIdsAtXRNode_Internal");
}
