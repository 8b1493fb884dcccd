#pragma once

#include "Modules/Physics/Joints/JointSettings.h"
#include "Modules/Physics/PhysX.h"

// Limits and drives as PhysX has them. Angles are in radians from here on.

constexpr float ToRadians(float degrees)
{
    return degrees / 360 * 2 * 3.1415927f;
}

/// How near an angular limit begins to act. One that bounces must not act before; the widest that fits otherwise,
/// unless the user has chosen one.
inline float GetAngularContactDistance(float bounciness, float chosen, float range)
{
    if (bounciness > 0)
        return 1e-5f;
    return chosen > 0 ? chosen : std::min(0.1f, 0.49f * range);
}
/// Does the same for a choice that must fit.
inline float GetFittingContactDistance(float bounciness, float chosen, float range)
{
    return GetAngularContactDistance(bounciness, std::clamp(chosen, 0.0f, std::max(range, 0.0f)), range);
}

inline float GetLinearContactDistance(const SoftJointLimit& limit)
{
    if (limit.bounciness > 0)
        return 1e-5f;
    return limit.contactDistance > 0 ? limit.contactDistance : 0.01f;
}

inline PxD6JointDrive ToPx(const JointDrive& drive)
{
    return PxD6JointDrive(drive.positionSpring, drive.positionDamper, drive.maximumForce, drive.useAcceleration != 0);
}

/// A cone with an angle of 0 is wide open: the joint is locked instead.
inline float GetConeAngle(const SoftJointLimit& limit)
{
    return limit.limit == 0 ? 1.5707964f : ToRadians(limit.limit);
}

/// Puts both bodies right when they are further apart than that. The angle is in degrees.
inline void ApplyJointProjection(PxD6Joint& joint, bool enable, float distance, float angle)
{
    joint.setProjectionLinearTolerance(distance);
    joint.setProjectionAngularTolerance(ToRadians(angle));
    joint.setConstraintFlag(PxConstraintFlag::ePROJECTION, enable);
}
