#include "Modules/Physics/Vehicles/VehicleUpdate.h"

#include "Modules/Physics/Bodies/Rigidbody.h"

namespace
{
/// Of what the wheels of a vehicle stand on: a train, a lift, a ship. Where they stand on several things, of these
/// together.
struct GroundMotion
{
    /// How the surface itself moves, not what is along it. As the vehicle's centre of mass goes along.
    PxVec3 velocity = PxVec3(0);
    PxVec3 angularVelocity = PxVec3(0);
    /// Of the vehicle over the ground, forwards or backwards: that of its slowest wheel.
    float vehicleSpeed;
};

GroundMotion FindGroundMotion(const PxRigidDynamic& vehicle, const PxVehicleWheelQueryResult& wheels)
{
    const PxTransform pose = vehicle.getGlobalPose();
    const PxVec3 center = pose.transform(vehicle.getCMassLocalPose().p);
    const PxVec3 forward = pose.q.getBasisVector2();
    const float speed = vehicle.getLinearVelocity().dot(forward);
    GroundMotion motion{.vehicleSpeed = std::abs(speed)};
    int standingCount = 0;
    for (uint32_t i = 0; i < wheels.nbWheelQueryResults; ++i)
    {
        const PxWheelQueryResult& wheel = wheels.wheelQueryResults[i];
        if (wheel.isInAir || !wheel.tireContactShape)
            continue;
        ++standingCount;
        const auto* ground = wheel.tireContactShape->getActor()->is<PxRigidBody>();
        if (!ground)
            continue;
        const PxVec3 normal = wheel.tireContactNormal;
        const PxVec3 below = center - normal * normal.dot(center - wheel.tireContactPoint);
        const PxVec3 velocity = PxRigidBodyExt::getVelocityAtPos(*ground, below);
        const PxVec3 angularVelocity = ground->getAngularVelocity();
        const PxVec3 tilt = angularVelocity - normal * normal.dot(angularVelocity);
        motion.velocity += normal * normal.dot(velocity) + tilt.cross(center - below);
        motion.angularVelocity += tilt;
        motion.vehicleSpeed = std::min(motion.vehicleSpeed, std::abs(speed - velocity.dot(forward)));
    }
    if (standingCount > 0)
    {
        motion.velocity /= float(standingCount);
        motion.angularVelocity /= float(standingCount);
    }
    return motion;
}

void AddVelocity(PxRigidDynamic& actor, const PxVec3& velocity, const PxVec3& angularVelocity)
{
    if (velocity.isZero() && angularVelocity.isZero())
        return;
    actor.setLinearVelocity(actor.getLinearVelocity() + velocity, false);
    actor.setAngularVelocity(actor.getAngularVelocity() + angularVelocity, false);
}

const Rigidbody& GetBody(const PxRigidDynamic& actor)
{
    return *static_cast<const Rigidbody*>(static_cast<const Object*>(actor.userData));
}

/// Somebody else moves the vehicle, forwards or backwards: so hard that it must roll.
class Pull
{
public:
    Pull(const PxRigidDynamic& vehicle, const PxVec3& gravity)
        : m_Vehicle(vehicle)
        , m_Gravity(gravity)
        , m_Forward(vehicle.getGlobalPose().q.getBasisVector2())
        , m_Least(0.005f * vehicle.getMass() * gravity.magnitude())
    {
    }

    /// By scripts, as aeroplanes are. What only presses the vehicle to the ground doesn't count.
    bool ComesFromScripts(float step) const
    {
        const PxVec3 force = ToPx(GetBody(m_Vehicle).GetAccumulatedForce(step));
        const PxVec3 down = m_Gravity.getNormalized();
        return GetStrength(force) > m_Least && GetStrength(force - down * down.dot(force)) > m_Least;
    }

    /// By a joint, harder than the vehicle's own doors or its load could.
    bool ComesFromJoint() const
    {
        PxConstraint* joint;
        for (uint32_t i = 0; m_Vehicle.getConstraints(&joint, 1, i) != 0; ++i)
        {
            PxRigidActor *first, *second;
            joint->getActors(first, second);
            const PxRigidActor* other = first == &m_Vehicle ? second : first;
            const auto* body = other ? other->is<PxRigidDynamic>() : nullptr; // none for what the wheels hold on to
            if (!body)
                continue;
            PxVec3 force, torque;
            joint->getForce(force, torque);
            const float strength = GetStrength(force);
            const bool isStrong = strength > body->getMass() * m_Gravity.magnitude();
            if (strength > m_Least && (isStrong || GetBody(*body).m_Vehicle))
                return true;
        }
        return false;
    }

private:
    float GetStrength(const PxVec3& force) const { return std::abs(force.dot(m_Forward)); }

    const PxRigidDynamic& m_Vehicle;
    PxVec3 m_Gravity;
    PxVec3 m_Forward;
    float m_Least;
};

bool IsDrivenOrBraked(const PxVehicleNoDrive& vehicle)
{
    for (uint32_t i = 0; i < vehicle.mWheelsSimData.getNbWheels(); ++i)
        if (vehicle.getDriveTorque(i) != 0 || vehicle.getBrakeTorque(i) != 0)
            return true;
    return false;
}

void SetDriveTorques(PxVehicleNoDrive& vehicle, float torque)
{
    for (uint32_t i = 0; i < vehicle.mWheelsSimData.getNbWheels(); ++i)
        if (!vehicle.mWheelsSimData.getIsWheelDisabled(i))
            vehicle.setDriveTorque(i, torque);
}
} // namespace

void UpdateVehicle(PxVehicleNoDrive& vehicle, PxVehicleWheelQueryResult& results, float step, const PxVec3& gravity,
                   const PxVehicleDrivableSurfaceToTireFrictionPairs& frictionPairs)
{
    PxVehicleWheels* vehicles[] = {&vehicle};
    PxRigidDynamic& actor = *vehicle.getRigidDynamicActor();
    if (actor.isSleeping() || (actor.getRigidBodyFlags() & PxRigidBodyFlag::eKINEMATIC))
    {
        PxVehicleUpdates(step, gravity, frictionPairs, 1, vehicles, &results);
        return;
    }
    const GroundMotion ground = FindGroundMotion(actor, results);

    // PhysX cuts the steps of slow vehicles into smaller ones, or they would tremble and slide. But it asks how fast
    // they are in the world.
    PxVehicleWheelsSimData& wheels = vehicle.mWheelsSimData;
    const uint32_t countWhenFast = wheels.getHighForwardSpeedSubStepCount();
    if (ground.vehicleSpeed < wheels.getThresholdLongSpeed())
        wheels.setHighForwardSpeedSubStepCount(wheels.getLowForwardSpeedSubStepCount());

    // It nails those to the ground that are slower than this and aren't driven, be it ever so little.
    constexpr float kParkingSpeed = 0.2f;
    const Pull pull(actor, gravity);
    const bool isPulled = ground.vehicleSpeed < kParkingSpeed && !IsDrivenOrBraked(vehicle) &&
                          (pull.ComesFromScripts(step) || pull.ComesFromJoint());
    if (isPulled)
        SetDriveTorques(vehicle, 0.001f);

    // It has the ground rest through all of the smaller steps.
    AddVelocity(actor, -ground.velocity, -ground.angularVelocity);
    PxVehicleUpdates(step, gravity, frictionPairs, 1, vehicles, &results);
    AddVelocity(actor, ground.velocity, ground.angularVelocity);

    if (isPulled)
        SetDriveTorques(vehicle, 0);
    wheels.setHighForwardSpeedSubStepCount(countWhenFast);
}
