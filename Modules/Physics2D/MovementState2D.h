#pragma once

#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector3f.h"

#include <optional>

class PhysicsSceneWorld;
class Rigidbody2D;

/// A place in the world, as transforms have it.
struct Pose2D
{
    Vector3f position = Vector3f::kZero;
    Quaternionf rotation = Quaternionf::kIdentity;
};

/// How a Rigidbody2D moves, and how it is seen. The last step has taken it from `previous` to `current`. Between steps,
/// its transform is somewhere on that way, or ahead of it.
///
/// The scene lists the states of those that may move, so that jobs can go through them: each touches only its own body.
struct MovementState2D
{
    explicit MovementState2D(Rigidbody2D& body) : owner(body) {}

    Rigidbody2D& owner;

    Pose2D previous;              ///< the pose before the last step
    Pose2D current;               ///< the pose after it
    Pose2D shown;                 ///< the pose that the physics has last given the transform
    bool isPreviousValid = false; ///< nobody has put the body elsewhere since

    // A move waits for the next step. There, it becomes the velocity that gets the body there within that step.
    std::optional<Vector2f> targetPosition;
    std::optional<float> targetAngle; ///< in radians
    // The velocities that the body has again after such a step
    std::optional<Vector2f> ownVelocity;
    std::optional<float> ownAngularVelocity;
};

/// Called before a step. Keeps the last poses, and sets the velocities of the bodies that are to be moved.
void SetupMovementStates(PhysicsSceneWorld& scene, float step);

/// Finds what the transforms of interpolated bodies show between two steps. `part` is how much of a step has passed
/// since the last one, `elapsed` the same in seconds.
void ComputeShownPoses(PhysicsSceneWorld& scene, float part, float elapsed);

/// Whether the body's transform moves between steps.
bool IsInterpolatedNow(const MovementState2D& state);
