#include "Modules/Physics/Vehicles/VehicleUpdate.h"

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
} // namespace

void UpdateVehicle(PxVehicleWheels& vehicle, PxVehicleWheelQueryResult& results, float step, const PxVec3& gravity,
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

    // It has the ground rest through all of the smaller steps.
    AddVelocity(actor, -ground.velocity, -ground.angularVelocity);
    PxVehicleUpdates(step, gravity, frictionPairs, 1, vehicles, &results);
    AddVelocity(actor, ground.velocity, ground.angularVelocity);
    wheels.setHighForwardSpeedSubStepCount(countWhenFast);
}
