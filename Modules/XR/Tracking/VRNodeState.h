#pragma once

#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Vector3f.h"

#include <cstddef>
#include <cstdint>

/// The parts of the body, and the things, that are tracked. Scripts know the numbers. Up to the right hand there is one
/// of each kind at most.
enum XRNode : uint32_t
{
    kXRNodeLeftEye = 0,
    kXRNodeRightEye = 1,
    kXRNodeCenterEye = 2,
    kXRNodeHead = 3,
    kXRNodeLeftHand = 4,
    kXRNodeRightHand = 5,
    kXRNodeGameController = 6,
    kXRNodeTrackingReference = 7,
    kXRNodeHardwareTracker = 8,
    kXRNodeNone = 9 ///< an entry that isn't in use
};

enum XRNodeStateFlags : uint32_t
{
    kXRNodeHasPosition = 1,
    kXRNodeHasRotation = 2,
    kXRNodeHasVelocity = 4,
    kXRNodeHasAngularVelocity = 8,
    kXRNodeHasAcceleration = 16,
    kXRNodeHasAngularAcceleration = 32
};

/// The pose of a tracked node in the form that plug-ins of head-mounted displays use.
struct VRNodeState
{
    char name[64] = {};
    uint32_t uniqueId = 0;
    uint32_t nodeType = kXRNodeNone;
    uint32_t available = 0; ///< XRNodeStateFlags: what of the following is known
    Vector3f position = Vector3f::kZero;
    Quaternionf rotation = Quaternionf::kIdentity;
    Vector3f velocity = Vector3f::kZero;
    Vector3f angularVelocity = Vector3f::kZero;
    Vector3f acceleration = Vector3f::kZero;
    Vector3f angularAcceleration = Vector3f::kZero;
    uint8_t tracked = 0;
};
static_assert(offsetof(VRNodeState, position) == 76 && offsetof(VRNodeState, rotation) == 88);
static_assert(sizeof(VRNodeState) == 156);
