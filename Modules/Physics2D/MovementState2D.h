#pragma once

#include "Runtime/BaseClasses/PPtr.h"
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
/// its transform is somewhere on that way, or ahead of it. What makes the transform differ from `shown` is a script's
/// doing: the body then goes there, or along with what it is on.
///
/// The scene lists the states of those that may move, so that jobs can go through them: each touches only its own body.
struct MovementState2D
{
    explicit MovementState2D(Rigidbody2D& body) : owner(body) {}

    Rigidbody2D& owner;

    Pose2D previous;              ///< the pose before the last step
    Pose2D current;               ///< the pose of the body
    Pose2D shown;                 ///< the last pose of the transform that the body knows of
    bool isPreviousValid = false; ///< the transform is at `shown`, the body on its way
    float lag = 0;                ///< in seconds, behind the end of the last step; below 0 when it is shown ahead
    bool isTurned = false;        ///< a script has turned it since. Until the next frame or step, it stays there

    // A move waits for the next step. There, it becomes the velocity that gets the body there within that step.
    std::optional<Vector2f> targetPosition;
    std::optional<float> targetAngle; ///< in radians
    // The velocities that the body has again after such a step
    std::optional<Vector2f> ownVelocity;
    std::optional<float> ownAngularVelocity;

    bool isAhead = false;    ///< a script has placed the body: its transform follows after the step, even if it sleeps
    bool isPlaced = true;    ///< placed by its transform since the last step
    bool isCarried = false;  ///< the last to move its transform was one above
    bool wasAwake = false;   ///< after the last step: who falls asleep in the next one has still moved in it
    bool isAnimated = false; ///< an animation turns the body in the next step
    float spinByAnimation = 0; ///< how fast an animation has turned it in the last step

    PPtr<Rigidbody2D> lastCarrier;          ///< the body that carried it until after the last step
    Vector3f placeInHand = Vector3f::kZero; ///< where it was let go
};

/// Called before a step. Keeps the last poses, and sets the velocities of the bodies that are to be moved.
void SetupMovementStates(PhysicsSceneWorld& scene, float step);

/// Finds what the transforms of interpolated bodies show between two steps. `part` is how much of a step has passed
/// since the last one, `elapsed` the same in seconds.
void ComputeShownPoses(PhysicsSceneWorld& scene, float part, float elapsed);

/// The pose at which an extrapolated body is seen by now, as fast as it is now. For others, it is the pose of the body.
Pose2D GetPoseAhead(const MovementState2D& state);

/// Whether the body's transform moves between steps.
bool IsInterpolatedNow(const MovementState2D& state);
