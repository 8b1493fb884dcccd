/*
 * Answers pose queries from XRNodeTracker first and from the old VR device's provider second, with
 * zero or no rotation when neither knows. The list of node states comes from the tracker alone and
 * is kept until the tracker's update count changes, so FindNodeState and GetNodeStates agree
 * within a frame. The provider is not owned: whoever sets it must clear it before it goes.
 */
#include "Modules/XR/Tracking/InputTrackingFacade.h"

#include "Modules/XR/Input/XRInputEvents.h"
#include "Modules/XR/Tracking/XRNodeTracker.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

void InputTrackingFacade::ClearTrackingProvider(VRInputTracking* provider)
{
    if (m_TrackingProvider == provider)
        m_TrackingProvider = nullptr;
}

static bool IsSingletonNode(uint32_t node, const char* call)
{
    // This depends on the order of the node numbers: those up to the right hand exist once at
    // most, higher ones may exist many times.
    if (node <= kXRNodeRightHand)
        return true;
    LogWarning("Calling InputTracking.%s(XRNode) with a non-singleton node.  Please use InputTracking.GetNodeStates to "
               "retrieve variable quantity XRNode types.",
               call);
    return false;
}

Vector3f InputTrackingFacade::GetLocalPosition(uint32_t node)
{
    Vector3f position = Vector3f::kZero;
    // The order matters: a non-singleton node is refused with a warning before anyone is asked,
    // and the provider is asked only if the tracker has no position. Rotation is looked up on its
    // own, so the two may come from different sources.
    if (IsSingletonNode(node, "GetLocalPosition") && !XRNodeTracker::Get().TryGetPosition(node, &position) &&
        m_TrackingProvider)
        position = m_TrackingProvider->GetLocalPosition(node);
    return position;
}

Quaternionf InputTrackingFacade::GetLocalRotation(uint32_t node)
{
    Quaternionf rotation = Quaternionf::kIdentity;
    if (IsSingletonNode(node, "GetLocalRotation") && !XRNodeTracker::Get().TryGetRotation(node, &rotation) &&
        m_TrackingProvider)
        rotation = m_TrackingProvider->GetLocalRotation(node);
    return rotation;
}

void InputTrackingFacade::Recenter()
{
    dynamic_array<XRInputSubsystemInterface*> subsystems(kMemTempAlloc);
    XRInputManager::Get().GetSubsystems(subsystems);
    // The results are ignored, so a subsystem that can't recenter doesn't keep the others from it.
    for (XRInputSubsystemInterface* subsystem : subsystems)
        subsystem->HandleEvent(kXREventRecenter, kNoXRDevice, nullptr, 0);
}

const dynamic_array<VRNodeState>& InputTrackingFacade::GetNodeStates()
{
    const XRNodeTracker& tracker = XRNodeTracker::Get();
    if (m_StatesUpdateCount != tracker.GetUpdateCount())
    {
        m_NodeStates.clear();
        tracker.BuildNodeStates(m_NodeStates);
        // Stable, so that several states of one node stay in the order in which the tracker gave
        // them.
        std::ranges::stable_sort(m_NodeStates, {}, &VRNodeState::nodeType);
        m_StatesUpdateCount = tracker.GetUpdateCount();
    }
    return m_NodeStates;
}

const VRNodeState* InputTrackingFacade::FindNodeState(uint64_t uniqueId)
{
    const auto& states = GetNodeStates();
    // Compares the combined ID: node 3 with uniqueId 1 is found by 3 << 32 | 1, not by 1. The
    // result points into the kept list and is good until that is rebuilt.
    const auto found = std::ranges::find(states, uniqueId, &GetScriptNodeId);
    return found != states.end() ? found : nullptr;
}

bool InputTrackingFacade::GetDisablePositionalTracking()
{
    return m_TrackingProvider && m_TrackingProvider->GetDisablePositionalTracking();
}

void InputTrackingFacade::SetDisablePositionalTracking(bool isDisabled)
{
    // Without a provider the value is dropped, not kept for a later one.
    if (m_TrackingProvider)
        m_TrackingProvider->SetDisablePositionalTracking(isDisabled);
}
