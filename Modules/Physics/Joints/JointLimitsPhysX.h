#pragma once

#include "Modules/Physics/Joints/JointSettings.h"
#include "Modules/Physics/PhysX.h"

// These convert limits and drives to those of PhysX. Angles are in radians from here on.

constexpr float ToRadians(float degrees)
{
    return degrees / 360 * 2 * 3.1415927F;
}

/// The distance at which an angular limit begins to act. A limit that bounces must not act before it is reached. For
/// others it is the widest distance that fits, unless the user has chosen one.
inline float GetAngularContactDistance(float bounciness, float chosen, float range)
{
    if (bounciness > 0)
        return 1e-5F;
    return chosen > 0 ? chosen : std::min(0.1F, 0.49F * range);
}
/// Does the same, but makes a chosen distance fit.
inline float GetFittingContactDistance(float bounciness, float chosen, float range)
{
    return GetAngularContactDistance(bounciness, std::clamp(chosen, 0.0F, std::max(range, 0.0F)), range);
}

inline float GetLinearContactDistance(const SoftJointLimit& limit)
{
    if (limit.bounciness > 0)
        return 1e-5F;
    return limit.contactDistance > 0 ? limit.contactDistance : 0.01F;
}

inline PxD6JointDrive ToPx(const JointDrive& drive)
{
    return PxD6JointDrive(drive.positionSpring, drive.positionDamper, drive.maximumForce, drive.useAcceleration != 0);
}

/// The angle of a cone. With an angle of 0 the cone would be wide open, so that the joint is locked instead.
inline float GetConeAngle(const SoftJointLimit& limit)
{
    return limit.limit == 0 ? 1.5707964F : ToRadians(limit.limit);
}

/// Sets whether bodies are put right when they are further apart than that. The angle is in degrees.
inline void ApplyJointProjection(PxD6Joint& joint, bool enable, float distance, float angle)
{
    joint.setProjectionLinearTolerance(distance);
    joint.setProjectionAngularTolerance(ToRadians(angle));
    joint.setConstraintFlag(PxConstraintFlag::ePROJECTION, enable);
}
