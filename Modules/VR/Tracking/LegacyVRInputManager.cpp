/*
 * Polls a VR plug-in through its SDK table for nodes and joysticks, hands both to
 * LegacyVRInputProvider, and places cameras by the center eye's pose. Node states stay in m_Nodes
 * until the next update, where the pose lookups read them. m_CameraPoses holds the poses that the
 * scene gave; each head pose is composed with them, and transforms return to them. In each update,
 * nodes must come before controllers, since the provider removes silent devices in the controller
 * step.
 */
#include "Modules/VR/Tracking/LegacyVRInputManager.h"

#include "Modules/VR/Tracking/LegacyVRInputProvider.h"
#include "Modules/VR/Tracking/VRJoystickState.h"
#include "Modules/VR/VRDevice.h"
#include "Modules/XR/Tracking/InputTrackingFacade.h"
#include "Modules/XR/Tracking/XRNodeTracker.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <iterator>

LegacyVRInputManager::LegacyVRInputManager(VRDevice& device) : m_Device(device), m_Haptics(device.GetSDKTable())
{
    ResetNodes();
    InputTrackingFacade::Get().SetTrackingProvider(this);
    LegacyVRInputProvider::Get().CreateHMDDevice(device.GetSDKTable(), m_Haptics);
}

LegacyVRInputManager::~LegacyVRInputManager()
{
    // The provider holds a pointer to m_Haptics, so it must let go before that member is
    // destroyed.
    LegacyVRInputProvider::Get().ClearDevices();
    InputTrackingFacade::Get().ClearTrackingProvider(this);
}

// --- Nodes ---

void LegacyVRInputManager::ResetNodes()
{
    // UpdateNodes gives the plug-in this count as the room it may fill.
    constexpr size_t kNodeCount = 20;
    m_Nodes.clear();
    m_Nodes.resize(kNodeCount);
    if (const auto reset = m_Device.GetSDKTable().OnTrackingReset)
        reset();
}

void LegacyVRInputManager::UpdateNodes()
{
    const auto getNodeStates = m_Device.GetSDKTable().GetNodeStates;
    if (!getNodeStates)
        return;
    // Entries that the plug-in doesn't fill must count as empty; otherwise a node that has gone
    // would keep its last pose.
    for (VRNodeState& node : m_Nodes)
        node.nodeType = kXRNodeNone;
    getNodeStates(m_Nodes.data(), uint32_t(m_Nodes.size()));
    LegacyVRInputProvider::Get().UpdateNodes(m_Nodes);
}

void LegacyVRInputManager::UpdateActiveControllers()
{
    constexpr uint32_t kMostJoysticks = 12;
    const auto getJoystickStates = m_Device.GetSDKTable().GetJoystickStates;
    VRJoystickState joysticks[kMostJoysticks];
    if (getJoystickStates)
        getJoystickStates(joysticks, kMostJoysticks);
    LegacyVRInputProvider::Get().UpdateControllers(joysticks); // without any, too: nodes may have gone
}

const VRNodeState* LegacyVRInputManager::FindNode(uint32_t node) const
{
    const auto found = std::ranges::find(m_Nodes, node, &VRNodeState::nodeType);
    return found != m_Nodes.end() ? &*found : nullptr;
}

TrackedPose LegacyVRInputManager::GetSavedPose(int32_t transformID) const
{
    // An ID without an entry gives zero and no rotation, which leaves a node's pose unchanged when
    // the two are combined.
    const auto saved = m_CameraPoses.find(transformID);
    return saved != m_CameraPoses.end() ? TrackedPose(saved->second) : TrackedPose();
}

Vector3f LegacyVRInputManager::GetNodeLocalPosition(uint32_t node, int32_t transformID) const
{
    if (node >= kXRNodeGameController)
    {
        LogWarning("Calling InputTracking.GetLocalPosition(XRNode) with a non-singleton node.  Please use "
                   "InputTracking.GetNodeStates to retrieve variable quantity XRNode types.");
        return Vector3f::kZero;
    }
    const VRNodeState* const state = FindNode(node);
    const TrackedPose saved = GetSavedPose(transformID);
    // The saved pose acts as a parent. With a saved position of (0, 1, 0), a saved turn of 90
    // degrees about Y and a node at (0, 0, 1), the offset turns to (1, 0, 0) and the result is (1,
    // 1, 0).
    return saved.position + RotateVectorByQuat(saved.rotation, state ? state->position : Vector3f::kZero);
}

Quaternionf LegacyVRInputManager::GetNodeLocalRotation(uint32_t node, int32_t transformID) const
{
    if (node >= kXRNodeGameController)
    {
        LogWarning("Calling InputTracking.GetLocalRotation(XRNode) with a non-singleton node.  Please use "
                   "InputTracking.GetNodeStates to retrieve variable quantity XRNode types.");
        return Quaternionf::kIdentity;
    }
    const VRNodeState* const state = FindNode(node);
    // The saved rotation must stand on the left, so that the node's turn happens within the saved
    // frame.
    return GetSavedPose(transformID).rotation * (state ? state->rotation : Quaternionf::kIdentity);
}

TrackedPose LegacyVRInputManager::GetTrackedPose(uint32_t node) const
{
    TrackedPose pose;
    const XRNodeTracker& tracker = XRNodeTracker::Get();
    // Position and rotation fall back separately, so one may come from an XR device and the other
    // from the plug-in.
    if (!tracker.TryGetPosition(node, &pose.position))
        pose.position = GetNodeLocalPosition(node);
    if (!tracker.TryGetRotation(node, &pose.rotation))
        pose.rotation = GetNodeLocalRotation(node);
    return pose;
}

// --- For scripts ---

void LegacyVRInputManager::Recenter()
{
    m_Device.Recenter();
}

void LegacyVRInputManager::GetNodeStates(dynamic_array<VRNodeState>& states)
{
    // Appends, so what the caller's array already holds stays.
    std::ranges::copy_if(m_Nodes, std::back_inserter(states),
                         [](const VRNodeState& node) { return node.nodeType != kXRNodeNone; });
}

bool LegacyVRInputManager::GetDisablePositionalTracking()
{
    return m_Device.IsPositionalTrackingDisabled();
}

void LegacyVRInputManager::SetDisablePositionalTracking(bool isDisabled)
{
    m_Device.SetPositionalTrackingDisabled(isDisabled);
}

// --- Cameras ---

static Transform* FindTransform(int32_t instanceID)
{
    return dynamic_object_cast<Transform>(Object::FindLoaded(instanceID));
}

static void RestorePose(int32_t transformID, const TrackedPose& pose)
{
    // Poses are kept by ID, not by pointer, so a transform that can't be found any more is passed
    // over.
    if (Transform* const transform = FindTransform(transformID))
        transform->SetLocalPositionAndRotation(pose.position, pose.rotation);
}

void LegacyVRInputManager::SavePose(const Transform& transform)
{
    const TrackedPose pose = {transform.GetLocalPosition(), transform.GetLocalRotation()};
    // Replaces the whole entry, so isReplaced is false again.
    m_CameraPoses[transform.GetInstanceID()] = {pose};
    if (const auto tell = m_Device.GetSDKTable().OnTransformTracked)
        tell(transform.GetInstanceID(), &pose.position, &pose.rotation);
}

void LegacyVRInputManager::TrackTransform(int32_t transformID)
{
    const Transform* const transform = FindTransform(transformID);
    // An existing entry is kept: once the head has moved the transform, its current pose is no
    // longer the scene's.
    if (transform && !m_CameraPoses.contains(transformID))
        SavePose(*transform);
}

void LegacyVRInputManager::UntrackTransform(int32_t transformID)
{
    const auto saved = m_CameraPoses.find(transformID);
    if (saved == m_CameraPoses.end())
        return;
    // Otherwise the transform is where the scene or a script put it, and must stay there.
    if (saved->second.isReplaced)
        RestorePose(transformID, saved->second);
    m_CameraPoses.erase(saved);
}

void LegacyVRInputManager::ForgetTrackedTransforms()
{
    for (const auto& [transformID, pose] : m_CameraPoses)
        if (pose.isReplaced)
            RestorePose(transformID, pose);
    m_CameraPoses.clear();
    ResetNodes();
}

void LegacyVRInputManager::ApplyHeadPose(const Camera& camera)
{
    if (camera.m_StereoViewMatrixMode != kStereoViewsFromDisplay)
        return; // a script says where the eyes are
    Transform& transform = camera.GetTransform();
    TrackTransform(transform.GetInstanceID());
    SavedPose& saved = m_CameraPoses.at(transform.GetInstanceID());
    const bool hasMoved =
        transform.GetLocalPosition() != saved.position || transform.GetLocalRotation() != saved.rotation;
    // Until the head first moves it, a script may place the transform, and that place becomes the
    // new origin. SavePose assigns to the same map entry, so the reference sees the new values,
    // but it also clears isReplaced, which therefore has to be set afterwards.
    if (!saved.isReplaced && hasMoved)
        SavePose(transform);
    saved.isReplaced = true;
    const TrackedPose head = GetTrackedPose(kXRNodeCenterEye);
    // Starting from the saved pose, not the current one, keeps head motion from adding up. With a
    // saved height of 1.5, no saved turn and head heights of 0.1 and then 0.2, the camera goes to
    // 1.6 and then 1.7, not 1.8.
    if (!m_Device.IsPositionalTrackingDisabled())
        transform.SetLocalPosition(saved.position + RotateVectorByQuat(saved.rotation, head.position));
    transform.SetLocalRotation(saved.rotation * head.rotation);
    // Read back from the transform, because LeaveToScripts compares with what the transform
    // returns.
    saved.replacement = {transform.GetLocalPosition(), transform.GetLocalRotation()};
}

/// A camera that a script has moved away from the head's place stays there when the headset comes off.
void LegacyVRInputManager::LeaveToScripts(const Transform& transform)
{
    TrackTransform(transform.GetInstanceID());
    SavedPose& saved = m_CameraPoses.at(transform.GetInstanceID());
    // Once cleared, the flag stays so until ApplyHeadPose runs again, which then saves the
    // script's place as the new origin.
    saved.isReplaced &= transform.GetLocalPosition() == saved.replacement.position &&
                        transform.GetLocalRotation() == saved.replacement.rotation;
}

void LegacyVRInputManager::UpdateTrackedCameras(const core::hash_set<int32_t>& untrackedCameras)
{
    const auto setClipPlanes = m_Device.GetSDKTable().SetClipPlanes;
    for (const int32_t cameraID : GetRenderManager().GetOnscreenCameras())
    {
        const Camera* const camera = PPtr<Camera>(cameraID);
        if (!camera || camera->m_TargetEye == kStereoTargetNone)
            continue;
        if (!camera->m_TargetColorBufferTextures[0].IsNull()) // a texture's, not the screen's
            continue;
        if (untrackedCameras.contains(cameraID))
            LeaveToScripts(camera->GetTransform());
        else if (IsPlayingThisFrame())
            ApplyHeadPose(*camera);
        // Clip planes are sent for untracked cameras, too.
        if (IsPlayingThisFrame() && setClipPlanes)
            setClipPlanes(camera->m_NearClip, camera->m_FarClip, GetGraphicsCaps().m_UsesReversedZBuffer);
    }
}
