#pragma once

#include "Modules/VR/Tracking/VRHaptics.h"
#include "Modules/XR/Tracking/VRInputTracking.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashSet.h"

#include <map>

class Camera;
class Transform;
class VRDevice;

struct TrackedPose
{
    Vector3f position = Vector3f::kZero;
    Quaternionf rotation = Quaternionf::kIdentity;
};

/// Knows where the wearer of a VR device is, as its plug-in told last. Cameras follow the head: their transforms move
/// and turn with it from where the scene had them, and go back there when the tracking ends. Main thread only.
///
/// The input devices that scripts see are LegacyVRInputProvider's.
class LegacyVRInputManager final : private VRInputTracking
{
public:
    explicit LegacyVRInputManager(VRDevice& device);
    LegacyVRInputManager(const LegacyVRInputManager&) = delete;
    ~LegacyVRInputManager();

    // --- What the plug-in tells ---

    void UpdateNodes();
    void UpdateActiveControllers();
    VRHaptics& GetHaptics() { return m_Haptics; }

    // These work only for nodes that exist at most once, such as the head and the hands. What the plug-in doesn't tell
    // is zero, or no rotation. Given a transform that follows the head, they are relative to its parent.
    Vector3f GetNodeLocalPosition(uint32_t node, int32_t transformID = 0) const;
    Quaternionf GetNodeLocalRotation(uint32_t node, int32_t transformID = 0) const;
    /// The pose of a node. If an input device of XR has that node, too, its pose counts.
    TrackedPose GetTrackedPose(uint32_t node) const;

    // --- What follows the head ---

    void UpdateTrackedCameras(const core::hash_set<int32_t>& untrackedCameras);
    /// Remembers where the scene had the transform, before the head moves it.
    void TrackTransform(int32_t transformID);
    void UntrackTransform(int32_t transformID);
    /// Puts all transforms back to where the scene had them, and forgets the poses of all nodes.
    void ForgetTrackedTransforms();

private:
    struct SavedPose : TrackedPose
    {
        bool isReplaced = false; // by the head's. Until then scripts may still place it
        TrackedPose replacement;
    };

    void Recenter() override;
    Vector3f GetLocalPosition(uint32_t node) override { return GetNodeLocalPosition(node); }
    Quaternionf GetLocalRotation(uint32_t node) override { return GetNodeLocalRotation(node); }
    void GetNodeStates(dynamic_array<VRNodeState>& states) override;
    bool GetDisablePositionalTracking() override;
    void SetDisablePositionalTracking(bool isDisabled) override;

    void ResetNodes();
    const VRNodeState* FindNode(uint32_t node) const;
    TrackedPose GetSavedPose(int32_t transformID) const;
    void SavePose(const Transform& transform);
    void ApplyHeadPose(const Camera& camera);
    void LeaveToScripts(const Transform& transform);

    VRDevice& m_Device;
    std::map<int32_t, SavedPose> m_CameraPoses; // by the transform's instance ID
    dynamic_array<VRNodeState> m_Nodes;
    VRHaptics m_Haptics;
};
