#pragma once

#include "Runtime/Math/Quaternionf.h"

class Rigidbody;

/// How a body with interpolation is seen. The last step has taken it from a pose to where its actor is; between steps,
/// its transform is somewhere on that way, or ahead of it. A script that moves the transform says where the body is at
/// that moment: from there, it goes on by itself.
///
/// The transform leads a kinematic body, unless a script moves the body itself. Such a transform has its home below its
/// parent, where scripts and animations put it, and is back there when the next step begins.
struct InterpolationEntry
{
    Rigidbody* body;
    // Where the last step began
    Vector3f position = Vector3f::kZero;
    Quaternionf rotation = Quaternionf::kIdentity;
    Quaternionf turnByAnimation = Quaternionf::kIdentity; ///< in the last step
    /// Whether the body has jumped. Its transform is not moved then before the next step has begun.
    bool isRestarted = true;

    // The place to which the physics has brought the transform, if it was the last to do so
    bool isShown = false;
    Vector3f shownPosition = Vector3f::kZero;
    Quaternionf shownRotation = Quaternionf::kIdentity;
    Vector3f localPosition = Vector3f::kZero; ///< the same, below its parent: there it stays when that is moved
    Quaternionf localRotation = Quaternionf::kIdentity;
    float lag = 0; ///< in seconds, behind the end of the last step; below 0 when it is ahead
    /// Whether a script has turned it since. Until the next frame begins, the body is just there.
    bool isTurned = false;

    bool isAway = false; ///< from this home
    Vector3f homePosition = Vector3f::kZero;
    Quaternionf homeRotation = Quaternionf::kIdentity;
};
