#include "Modules/Physics/Vehicles/VehicleUpdate.h"

namespace
{
/// The motion of what a vehicle's wheels stand on, such as a train, a lift or a ship. When they stand on several
/// things, it is the motion of these together.
struct GroundMotion
{
    /// How the surface rises and turns at the vehicle's centre of mass, without the motion along the surface.
    PxVec3 velocity = PxVec3(0);
    PxVec3 angularVelocity = PxVec3(0);
    /// How fast the vehicle goes over the ground, forwards or backwards. It is the speed of its slowest wheel.
    float vehicleSpeed;
};

/// How fast the ground rises, by place: a plane through what is below each wheel. Elsewhere these things may do what
/// they like, as rollers do that turn.
class RisingPlane
{
public:
    void Add(float x, float z, float speed)
    {
        ++m_Count, m_X += x, m_Z += z, m_Speed += speed;
        m_XX += x * x, m_ZZ += z * z, m_XZ += x * z;
        m_XSpeed += x * speed, m_ZSpeed += z * speed;
    }

    /// Fits a plane through the speeds. Returns the speed at 0, and by how much it grows with each metre along x and
    /// along z.
    PxVec3 Fit() const
    {
        constexpr float kLeastSpread = 0.001F; // the wheels of a bicycle lie in one line
        const float xx = m_XX - m_X * m_X / m_Count + kLeastSpread, zz = m_ZZ - m_Z * m_Z / m_Count + kLeastSpread;
        const float xz = m_XZ - m_X * m_Z / m_Count, determinant = xx * zz - xz * xz;
        const float xSpeed = m_XSpeed - m_X * m_Speed / m_Count, zSpeed = m_ZSpeed - m_Z * m_Speed / m_Count;
        const float alongX = (xSpeed * zz - zSpeed * xz) / determinant;
        const float alongZ = (zSpeed * xx - xSpeed * xz) / determinant;
        return {(m_Speed - alongX * m_X - alongZ * m_Z) / m_Count, alongX, alongZ};
    }

private:
    // Sums
    float m_Count = 0, m_X = 0, m_Z = 0, m_Speed = 0;
    float m_XX = 0, m_ZZ = 0, m_XZ = 0, m_XSpeed = 0, m_ZSpeed = 0;
};

GroundMotion FindGroundMotion(const PxRigidDynamic& vehicle, const PxVehicleWheelQueryResult& wheels, float step)
{
    const PxTransform pose = vehicle.getGlobalPose();
    const PxVec3 center = pose.transform(vehicle.getCMassLocalPose().p);
    const PxVec3 right = pose.q.getBasisVector0(), up = pose.q.getBasisVector1(), forward = pose.q.getBasisVector2();
    const float speed = vehicle.getLinearVelocity().dot(forward);
    GroundMotion motion{.vehicleSpeed = std::abs(speed)};
    RisingPlane plane;
    bool moves = false;
    for (uint32_t i = 0; i < wheels.nbWheelQueryResults; ++i)
    {
        const PxWheelQueryResult& wheel = wheels.wheelQueryResults[i];
        if (wheel.isInAir || !wheel.tireContactShape)
            continue;
        const PxVec3 velocity = GetVelocityOfGround(*wheel.tireContactShape->getActor(), wheel.tireContactPoint, step);
        const PxVec3 place = wheel.tireContactPoint - center;
        plane.Add(place.dot(right), place.dot(forward), wheel.tireContactNormal.dot(velocity));
        motion.vehicleSpeed = std::min(motion.vehicleSpeed, std::abs(speed - velocity.dot(forward)));
        moves |= !velocity.isZero();
    }
    if (moves)
    {
        const PxVec3 rise = plane.Fit();
        motion.velocity = up * rise.x;
        motion.angularVelocity = (right * rise.y + forward * rise.z).cross(up);
    }
    return motion;
}

/// While it lives, the suspension is only as stiff as the body can bear: dampers, and in the end springs, would shake a
/// light one more with each step, until it overturns.
class BearableSuspension
{
public:
    /// A step is cut into `count`.
    BearableSuspension(const PxRigidDynamic& actor, PxVehicleWheelsSimData& wheels, float step, uint32_t count)
        : m_Wheels(wheels)
    {
        // How much of a movement is undone within a step, as the body rises, pitches and rolls. From 4 on, it moves
        // farther back than it has come. Smaller steps have gravity between them: there, a car that stands may creep or
        // jump from 1 on.
        constexpr float kMostOfWhole = 3.6F, kCalm = 1, kMostOfSprings = 0.5F;
        const float most = std::max(kMostOfWhole / float(count), kCalm);
        step /= float(count);
        PxVec3 dampers(0), springs(0);
        const PxVec3 answer(actor.getInvMass(), GetAnswerToTorque(actor, PxVec3(1, 0, 0)),
                            GetAnswerToTorque(actor, PxVec3(0, 0, 1)));
        for (uint32_t i = 0; i < wheels.getNbWheels(); ++i)
        {
            if (wheels.getIsWheelDisabled(i))
                continue;
            const PxVehicleSuspensionData& suspension = wheels.getSuspensionData(i);
            const PxVec3& place = wheels.getWheelCentreOffset(i);
            const PxVec3 share = answer.multiply(PxVec3(1, place.z * place.z, place.x * place.x));
            dampers += share * (2 * suspension.mSpringDamperRate * step);
            springs += share * (suspension.mSpringStrength * step * step);
        }
        if ((dampers + springs).maxElement() <= most)
            return;
        const float springScale = std::min(1.0F, kMostOfSprings / springs.maxElement());
        float damperScale = 1;
        for (int i = 0; i < 3; ++i)
            if (dampers[i] > 0)
                damperScale = std::min(damperScale, (kCalm - springs[i] * springScale) / dampers[i]);
        Scale(springScale, damperScale);
    }
    BearableSuspension(const BearableSuspension&) = delete;
    ~BearableSuspension()
    {
        for (uint32_t i = 0; i < m_ChangedCount; ++i)
            m_Wheels.setSuspensionData(i, m_Stored[i]);
    }

private:
    static float GetAnswerToTorque(const PxRigidDynamic& actor, const PxVec3& axis)
    {
        const PxVec3 inMassSpace = actor.getCMassLocalPose().q.rotateInv(axis);
        return inMassSpace.multiply(inMassSpace).dot(actor.getMassSpaceInvInertiaTensor());
    }

    void Scale(float springScale, float damperScale)
    {
        for (; m_ChangedCount < m_Wheels.getNbWheels(); ++m_ChangedCount)
        {
            PxVehicleSuspensionData suspension = m_Stored[m_ChangedCount] = m_Wheels.getSuspensionData(m_ChangedCount);
            suspension.mSpringStrength *= springScale;
            suspension.mSpringDamperRate *= damperScale;
            m_Wheels.setSuspensionData(m_ChangedCount, suspension);
        }
    }

    PxVehicleWheelsSimData& m_Wheels;
    PxVehicleSuspensionData m_Stored[PX_MAX_NB_WHEELS];
    uint32_t m_ChangedCount = 0;
};

void AddVelocity(PxRigidDynamic& actor, const PxVec3& velocity, const PxVec3& angularVelocity)
{
    if (velocity.isZero() && angularVelocity.isZero())
        return;
    actor.setLinearVelocity(actor.getLinearVelocity() + velocity, false);
    actor.setAngularVelocity(actor.getAngularVelocity() + angularVelocity, false);
}
} // namespace

PxVec3 GetVelocityOfGround(const PxRigidActor& ground, const PxVec3& place, float step)
{
    const auto* body = ground.is<PxRigidBody>();
    if (!body || !(body->getRigidBodyFlags() & PxRigidBodyFlag::eKINEMATIC))
        return body ? PxRigidBodyExt::getVelocityAtPos(*body, place) : PxVec3(0);
    PxTransform target;
    const bool moves = ground.is<PxRigidDynamic>()->getKinematicTarget(target);
    return moves ? (target.transform(ground.getGlobalPose().transformInv(place)) - place) / step : PxVec3(0);
}

void UpdateVehicle(PxVehicleWheels& vehicle, PxVehicleWheelQueryResult& results, float step, const PxVec3& gravity,
                   const PxVehicleDrivableSurfaceToTireFrictionPairs& frictionPairs)
{
    PxVehicleWheels* vehicles[] = {&vehicle};
    PxRigidDynamic& actor = *vehicle.getRigidDynamicActor();
    PxVehicleWheelsSimData& wheels = vehicle.mWheelsSimData;
    if (actor.isSleeping() || (actor.getRigidBodyFlags() & PxRigidBodyFlag::eKINEMATIC))
    {
        const BearableSuspension suspension(actor, wheels, step, wheels.getLowForwardSpeedSubStepCount());
        PxVehicleUpdates(step, gravity, frictionPairs, 1, vehicles, &results);
        return;
    }
    const GroundMotion ground = FindGroundMotion(actor, results, step);

    // PhysX cuts the steps of slow vehicles into smaller ones, or they would tremble and slide. But it asks how fast
    // they are in the world.
    const uint32_t countWhenFast = wheels.getHighForwardSpeedSubStepCount();
    if (ground.vehicleSpeed < wheels.getThresholdLongSpeed())
        wheels.setHighForwardSpeedSubStepCount(wheels.getLowForwardSpeedSubStepCount());
    const BearableSuspension suspension(actor, wheels, step, wheels.getHighForwardSpeedSubStepCount());

    // It has the ground rest through all of the smaller steps.
    AddVelocity(actor, -ground.velocity, -ground.angularVelocity);
    PxVehicleUpdates(step, gravity, frictionPairs, 1, vehicles, &results);
    AddVelocity(actor, ground.velocity, ground.angularVelocity);
    wheels.setHighForwardSpeedSubStepCount(countWhenFast);
}
