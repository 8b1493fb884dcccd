#pragma once

#include "Runtime/Math/Vector3f.h"
#include "Runtime/Serialize/TransferFlags.h"

#include <algorithm>
#include <cmath>
#include <limits>

// The settings of joints, and their ranges. Scripts have the same structs. Angles are in degrees.

constexpr float kLargestFloat = std::numeric_limits<float>::max();
/// The limit of most settings: the largest number that PhysX doesn't take for endless.
constexpr float kLargestJointSetting = 3.40282326e38F;

/// Clamps a value. NaN counts as 0.
inline float ClampJointSetting(float value, float smallest = 0, float largest = kLargestJointSetting)
{
    return std::clamp(std::isnan(value) ? 0.0F : value, smallest, largest);
}
/// Of springs and dampers. The solver multiplies them by lengths and speeds: a product that is endless would take both
/// bodies to nowhere.
inline float ClampStiffness(float value)
{
    return ClampJointSetting(value, 0, 1e30F);
}
inline Vector3f ClampJointSetting(const Vector3f& v)
{
    constexpr float kLimit = kLargestJointSetting;
    return Vector3f(ClampJointSetting(v.x, -kLimit), ClampJointSetting(v.y, -kLimit), ClampJointSetting(v.z, -kLimit));
}

/// Pulls a hinge, or holds up a wheel.
struct JointSpring
{
    static const char* GetTypeString() { return "JointSpring"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(spring, "spring");
        transfer.Transfer(damper, "damper");
        transfer.Transfer(targetPosition, "targetPosition");
    }
    bool operator==(const JointSpring&) const = default;

    float spring = 0;
    float damper = 0;
    float targetPosition = 0;
};

struct JointMotor
{
    static const char* GetTypeString() { return "JointMotor"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(targetVelocity, "targetVelocity");
        transfer.Transfer(force, "force");
        transfer.Transfer(freeSpin, "freeSpin", kMetaNotAnimatable | kMetaBool);
    }
    bool operator==(const JointMotor&) const = default;

    float targetVelocity = 0; ///< per second
    float force = 0;          ///< the most that it has
    int32_t freeSpin = 0;     ///< whether it never brakes
};

struct JointLimits
{
    static const char* GetTypeString() { return "JointLimits"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(min, "min");
        transfer.Transfer(max, "max");
        transfer.Transfer(bounciness, "bounciness");
        if constexpr (requires { transfer.DidReadLastField(); })
            if (!transfer.DidReadLastField())
            {
                minBounce = maxBounce = 0;
                transfer.Transfer(minBounce, "minBounce");
                transfer.Transfer(maxBounce, "maxBounce");
                bounciness = std::max(minBounce, maxBounce);
            }
        transfer.Transfer(bounceMinVelocity, "bounceMinVelocity");
        transfer.Transfer(contactDistance, "contactDistance");
    }
    bool operator==(const JointLimits&) const = default;

    float min = 0;
    float max = 0;
    float bounciness = 0;
    float bounceMinVelocity = 0.2F;
    float contactDistance = 0; ///< how near the limit begins to act; 0 finds one that fits

    // Only old data has them; scripts still read them.
    float minBounce = 0;
    float maxBounce = 0;
};
static_assert(sizeof(JointLimits) == 28); // as in scripts

struct SoftJointLimit
{
    static const char* GetTypeString() { return "SoftJointLimit"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(limit, "limit");
        transfer.Transfer(bounciness, "bounciness");
        transfer.Transfer(contactDistance, "contactDistance");
    }
    bool operator==(const SoftJointLimit&) const = default;

    float limit = 0;
    float bounciness = 0;
    float contactDistance = 0;
};

/// The spring of a limit, which makes it give way. If both are 0, the limit is hard; a damper alone holds nobody.
struct SoftJointLimitSpring
{
    static const char* GetTypeString() { return "SoftJointLimitSpring"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(spring, "spring");
        transfer.Transfer(damper, "damper");
    }
    bool operator==(const SoftJointLimitSpring&) const = default;

    float spring = 0;
    float damper = 0;
};

/// Pulls one way of moving to where the joint wants to have it.
struct JointDrive
{
    static const char* GetTypeString() { return "JointDrive"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(4);
        transfer.Transfer(positionSpring, "positionSpring");
        transfer.Transfer(positionDamper, "positionDamper");
        transfer.Transfer(maximumForce, "maximumForce");
        transfer.Transfer(useAcceleration, "useAcceleration", kMetaNotAnimatable | kMetaBool);
        if (TransferFunction::kIsReading && transfer.IsVersionSmallerOrEqual(1))
            maximumForce = kLargestFloat;
    }
    bool operator==(const JointDrive&) const = default;

    float positionSpring = 0;
    float positionDamper = 0;
    float maximumForce = kLargestFloat;
    int32_t useAcceleration = 0; ///< whether the mass doesn't matter
};

// --- Ranges ---

inline SoftJointLimit ClampJointLimit(const SoftJointLimit& limit, float smallest, float largest)
{
    return {ClampJointSetting(limit.limit, smallest, largest), ClampJointSetting(limit.bounciness, 0, 1),
            ClampJointSetting(limit.contactDistance)};
}
inline SoftJointLimit ClampTwistLimit(const SoftJointLimit& limit)
{
    return ClampJointLimit(limit, -177, 177);
}
/// Clamps a limit for swinging. 0 locks the joint, and anything else lets it swing.
inline SoftJointLimit ClampSwingLimit(const SoftJointLimit& limit)
{
    return ClampJointLimit(limit, limit.limit == 0 ? 0 : 3, 177);
}
inline SoftJointLimit ClampDistanceLimit(const SoftJointLimit& limit)
{
    return ClampJointLimit(limit, limit.limit == 0 ? 0 : 0.001F, kLargestJointSetting);
}
inline SoftJointLimitSpring ClampLimitSpring(const SoftJointLimitSpring& spring)
{
    return {ClampStiffness(spring.spring), ClampStiffness(spring.damper)};
}
inline JointDrive ClampDrive(const JointDrive& drive)
{
    return {ClampStiffness(drive.positionSpring), ClampStiffness(drive.positionDamper),
            ClampJointSetting(drive.maximumForce), drive.useAcceleration};
}

/// Exchanges two limits that were set the wrong way round. Each keeps its other settings.
inline void OrderLimits(SoftJointLimit& low, SoftJointLimit& high)
{
    if (low.limit > high.limit)
        std::swap(low.limit, high.limit);
}

// --- Old data ---

/// Joints of version 1 had springs in each of their limits, under the names of today.
struct OldSoftJointLimit
{
    static const char* GetTypeString() { return "SoftJointLimit_Quarn4"; }
    static constexpr bool kTakesAnyStoredType = true;
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(limit, "limit");
        transfer.Transfer(bounciness, "bounciness");
        transfer.Transfer(spring, "spring");
        transfer.Transfer(damper, "damper");
    }

    float limit = 0;
    float bounciness = 0;
    float spring = 0;
    float damper = 0;
};

/// Reads such limits. The strongest of their springs becomes the joint's.
template <class TransferFunction>
void TransferOldLimit(TransferFunction& transfer, SoftJointLimit& limit, SoftJointLimitSpring& spring, const char* name)
{
    OldSoftJointLimit old;
    transfer.Transfer(old, name);
    limit = {old.limit, old.bounciness, 0};
    spring = {std::max(spring.spring, old.spring), std::max(spring.damper, old.damper)};
}
