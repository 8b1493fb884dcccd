#pragma once

#include "Modules/XR/Tracking/VRNodeState.h"

template <class T>
class dynamic_array;

/// The old way to find out where somebody's eyes, head and hands are. A VR device answers where no XR input device
/// does. Main thread only.
class VRInputTracking
{
public:
    virtual void Recenter() = 0; ///< where the head is now, and looks, is the middle
    virtual Vector3f GetLocalPosition(uint32_t node) = 0;
    virtual Quaternionf GetLocalRotation(uint32_t node) = 0;
    virtual void GetNodeStates(dynamic_array<VRNodeState>& states) = 0; ///< appends them
    /// Whether the camera turns with the head, but does not move.
    virtual bool GetDisablePositionalTracking() = 0;
    virtual void SetDisablePositionalTracking(bool isDisabled) = 0;

protected:
    ~VRInputTracking() = default;
};
