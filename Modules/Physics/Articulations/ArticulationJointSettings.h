#pragma once

#include "Runtime/Math/Vector3f.h"

#include <algorithm>
#include <cmath>
#include <limits>

// Data, scripts and PhysX know all of these by number.

enum ArticulationJointType : int32_t
{
    kFixedArticulation = 0,
    kPrismaticArticulation = 1, ///< slides along one axis
    kRevoluteArticulation = 2,  ///< turns about one axis
    kSphericalArticulation = 3
};

enum ArticulationDofLock : int32_t
{
    kDofLocked = 0,
    kDofLimited = 1, ///< by its drive's limits
    kDofFree = 2
};

enum ArticulationDriveType : int32_t
{
    kDriveByForce = 0,
    kDriveByAcceleration = 1, ///< whatever the mass
    kDriveToTarget = 2,       ///< as stiff as can be
    kDriveAtVelocity = 3
};

/// Drives a joint one way, and limits how far it may go there. Ways to turn are in degrees, up to 360 to either side.
struct ArticulationDrive
{
    static const char* GetTypeString() { return "ArticulationDrive"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(lowerLimit, "lowerLimit");
        transfer.Transfer(upperLimit, "upperLimit");
        transfer.Transfer(stiffness, "stiffness");
        transfer.Transfer(damping, "damping");
        transfer.Transfer(forceLimit, "forceLimit");
        transfer.Transfer(target, "target");
        transfer.Transfer(targetVelocity, "targetVelocity");
        transfer.Transfer(driveType, "driveType");
    }
    bool operator==(const ArticulationDrive&) const = default;

    void OrderLimits() { lowerLimit = std::min(lowerLimit, upperLimit); }
    /// Whether all settings are finite. Only the limits may be endless.
    bool IsFinite() const
    {
        return std::isfinite(stiffness) && std::isfinite(damping) && std::isfinite(target) &&
               std::isfinite(targetVelocity) && !std::isnan(lowerLimit) && !std::isnan(upperLimit) &&
               !std::isnan(forceLimit);
    }

    float lowerLimit = 0;
    float upperLimit = 0;
    float stiffness = 0;
    float damping = 0;
    float forceLimit = std::numeric_limits<float>::max();
    float target = 0;
    float targetVelocity = 0;
    int32_t driveType = kDriveByForce;
};
static_assert(sizeof(ArticulationDrive) == 32); // as in scripts

/// How a body may move against the one above it.
struct ArticulationJointSettings
{
    ArticulationJointType type = kFixedArticulation;

    // Only for prismatic joints, which slide along the first of these axes that is not locked
    ArticulationDofLock linearX = kDofFree;
    ArticulationDofLock linearY = kDofFree;
    ArticulationDofLock linearZ = kDofFree;
    // For all other joints. If all of them are locked, they are free instead.
    ArticulationDofLock swingY = kDofFree;
    ArticulationDofLock swingZ = kDofFree;
    ArticulationDofLock twist = kDofFree;

    ArticulationDrive xDrive; ///< or that of the twist
    ArticulationDrive yDrive; ///< or that of the first swing
    ArticulationDrive zDrive; ///< or that of the second swing
};
