#pragma once

#include "Runtime/Math/Quaternionf.h"

class Rigidbody;

/// The pose of a body before the last step, so that it can be shown on its way.
struct InterpolationEntry
{
    Rigidbody* body;
    Vector3f position = Vector3f::kZero;
    Quaternionf rotation = Quaternionf::kIdentity;
    /// Whether the body has jumped. It is not moved then before the next step has begun.
    bool isRestarted = true;
    /// Whether the pose is that before the next step already: a script has moved the body since, in FixedUpdate.
    bool isStartKnown = false;
    /// What the last step has turned the body, and nobody has seen yet, when a script turns its transform meanwhile.
    /// The body is just there; if it still turns when the next frame begins, it makes up for this, too.
    Quaternionf unseenTurn = Quaternionf::kIdentity;
    /// What scripts have turned the body itself since it was shown. When they turn its transform, too, that counts
    /// alone.
    Quaternionf turnByScripts = Quaternionf::kIdentity;
    // Whether an animation turns the body in the next step, and whether one did in the last step
    bool isAnimated = false;
    bool wasAnimated = false;

    // The place to which the transform was brought between steps, if it was
    bool isShown = false;
    Vector3f shownPosition = Vector3f::kZero;
    Quaternionf shownRotation = Quaternionf::kIdentity;
    Vector3f localPosition = Vector3f::kZero; ///< the same, below its parent: there it stays when that is moved
    Quaternionf localRotation = Quaternionf::kIdentity;
    bool isOnItsWay = false; ///< else that is where the physics has it
    float lag = 0;           ///< in seconds, behind the end of the last step; below 0 when it is ahead
};
