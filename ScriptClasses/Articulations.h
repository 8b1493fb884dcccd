#pragma once

#include "ScriptClasses/Physics.h"

namespace QuarnEngine
{

enum class ArticulationJointType : int32_t
{
    kFixed,
    kPrismatic, ///< the joint slides
    kRevolute,  ///< the joint turns
    kSpherical,
};

enum class ArticulationDofLock : int32_t
{
    kLocked,
    kLimited, ///< the drive's limits hold
    kFree,
};

enum class ArticulationDriveAxis : int32_t
{
    kX,
    kY,
    kZ,
};

/// Angles are in degrees.
struct ArticulationDrive
{
    float lowerLimit = 0;
    float upperLimit = 0;
    float stiffness = 0;
    float damping = 0;
    float forceLimit = 3.4028235e38F;
    float target = 0;
    float targetVelocity = 0; ///< sliding joints go the other way: -1 is a metre a second along the axis
    int32_t driveType = 0;
};

/// One value for each way in which a joint can move. Angles are in radians.
struct ArticulationReducedSpace
{
    float values[3] = {};
    int32_t dofCount = 0;
};

/// A link of a robot arm, a crane or another chain of bodies whose joints never give way. Its joint ties it to the next
/// one up the hierarchy.
///
///     body->SetJointType(ArticulationJointType::kRevolute);
///     body->SetXDrive({.stiffness = 1000, .damping = 100, .target = 90});
struct ArticulationBody : Behaviour
{
    ArticulationBody() {}

    bool IsRoot() { return CallEngine<"QuarnEngine.ArticulationBody::get_isRoot", bool>(this); }
    int32_t GetIndex() { return CallEngine<"QuarnEngine.ArticulationBody::get_index", int32_t>(this); }
    /// Keeps the body where it is. This is for roots only.
    void SetImmovable(bool immovable) { CallEngine<"QuarnEngine.ArticulationBody::set_immovable">(this, immovable); }
    /// Moves the root with all that hangs on it. Transforms don't move it: a crane on a ship needs this in each
    /// FixedUpdate, or a FixedJoint instead of being immovable.
    void TeleportRoot(const Vector3& position, const Quaternion& rotation)
    {
        CallEngine<"QuarnEngine.ArticulationBody::TeleportRoot_Injected">(this, position, rotation);
    }

    void SetJointType(ArticulationJointType type)
    {
        CallEngine<"QuarnEngine.ArticulationBody::set_jointType">(this, type);
    }
    void SetTwistLock(ArticulationDofLock lock)
    {
        CallEngine<"QuarnEngine.ArticulationBody::set_twistLock">(this, lock);
    }
    /// Sets the place of the joint, in the body's own space.
    void SetAnchorPosition(const Vector3& position)
    {
        CallEngine<"QuarnEngine.ArticulationBody::set_anchorPosition_Injected">(this, position);
    }
    void SetAnchorRotation(const Quaternion& rotation)
    {
        CallEngine<"QuarnEngine.ArticulationBody::set_anchorRotation_Injected">(this, rotation);
    }
    /// Returns the drive that turns the joint about x, or moves it along x.
    ArticulationDrive GetXDrive()
    {
        return CallEngine<"QuarnEngine.ArticulationBody::get_xDrive_Injected", ArticulationDrive>(this);
    }
    void SetXDrive(const ArticulationDrive& drive)
    {
        CallEngine<"QuarnEngine.ArticulationBody::set_xDrive_Injected">(this, drive);
    }
    void SetDriveTarget(ArticulationDriveAxis axis, float target)
    {
        CallEngine<"QuarnEngine.ArticulationBody::SetDriveTarget">(this, axis, target);
    }

    void SetMass(float mass) { CallEngine<"QuarnEngine.ArticulationBody::set_mass">(this, mass); }
    void AddForce(const Vector3& force, ForceMode mode = ForceMode::kForce)
    {
        CallEngine<"QuarnEngine.ArticulationBody::AddForce_Injected">(this, force, mode);
    }

    int32_t GetDofCount() { return CallEngine<"QuarnEngine.ArticulationBody::get_dofCount", int32_t>(this); }
    ArticulationReducedSpace GetJointPosition()
    {
        return CallEngine<"QuarnEngine.ArticulationBody::get_jointPosition_Injected", ArticulationReducedSpace>(this);
    }
    /// Gets the positions of all joints; 6 zeros for the root come first, if it can move. Returns how many numbers
    /// there are.
    int32_t GetJointPositions(List<float>* positions)
    {
        return CallEngine<"QuarnEngine.ArticulationBody::GetJointPositions", int32_t>(this, positions);
    }
    void SetJointPositions(List<float>* positions)
    {
        CallEngine<"QuarnEngine.ArticulationBody::SetJointPositions">(this, positions);
    }
};

} // namespace QuarnEngine
