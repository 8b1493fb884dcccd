#include "Modules/Physics/Vehicles/PulledVehicles.h"

#include "Modules/Physics/Bodies/Rigidbody.h"

#include <limits>

namespace
{
const Rigidbody& GetBody(const PxRigidDynamic& actor)
{
    return *static_cast<const Rigidbody*>(static_cast<const Object*>(actor.userData));
}

bool IsDriven(const PxVehicleNoDrive& vehicle)
{
    for (uint32_t i = 0; i < vehicle.mWheelsSimData.getNbWheels(); ++i)
        if (vehicle.getDriveTorque(i) != 0)
            return true;
    return false;
}

bool IsBraked(const PxVehicleNoDrive& vehicle)
{
    for (uint32_t i = 0; i < vehicle.mWheelsSimData.getNbWheels(); ++i)
        if (vehicle.getBrakeTorque(i) != 0)
            return true;
    return false;
}

/// Calls function(other, force) for each body on a joint.
template <class Function>
void ForEachJoint(const PxRigidDynamic& actor, Function function)
{
    PxConstraint* joint;
    for (uint32_t i = 0; actor.getConstraints(&joint, 1, i) != 0; ++i)
    {
        PxRigidActor* actors[2];
        joint->getActors(actors[0], actors[1]);
        const PxRigidActor* other = actors[actors[0] == &actor];
        if (!other) // where wheels hold on to the ground
            continue;
        PxVec3 force, torque;
        joint->getForce(force, torque);
        function(*other, force);
    }
}

float GetMass(const PxArticulationBase& articulation)
{
    float mass = 0;
    PxArticulationLink* link;
    for (uint32_t i = 0; articulation.getLinks(&link, 1, i) != 0; ++i)
        mass += link->getMass();
    return mass;
}

/// Of what may rest on the vehicle or hang from it, like its doors. None for those who stand by themselves.
float GetMassOfLoad(const PxRigidActor& actor, const PxRigidDynamic& vehicle)
{
    constexpr float kPullsNever = std::numeric_limits<float>::infinity();
    if (const auto* link = actor.is<PxArticulationLink>())
        return GetMass(link->getArticulation());
    const Rigidbody& body = GetBody(static_cast<const PxRigidDynamic&>(actor));
    if (body.GetIsKinematic())
        return body.GetParentBody() == &GetBody(vehicle) ? kPullsNever : 0; // a closed door
    return body.m_Vehicle ? kPullsNever : body.GetMass();                   // trailers follow later
}

class PullFinder
{
public:
    PullFinder(float step, const PxVec3& gravity) : m_Step(step), m_Gravity(gravity) {}

    bool IsStrong(const PxRigidDynamic& vehicle, const PxVec3& force, float massOfLoad = 0) const
    {
        const float mass = std::max(0.005f * vehicle.getMass(), massOfLoad);
        return std::abs(force.dot(vehicle.getGlobalPose().q.getBasisVector2())) > mass * m_Gravity.magnitude();
    }

    /// As aeroplanes are. What only presses the vehicle to the ground doesn't count.
    bool IsPulledByScripts(const PxRigidDynamic& vehicle) const
    {
        const PxVec3 force = ToPx(GetBody(vehicle).GetAccumulatedForce(m_Step));
        const PxVec3 down = m_Gravity.getNormalized();
        return IsStrong(vehicle, force) && IsStrong(vehicle, force - down * down.dot(force));
    }

    /// While it rolls, its load may jolt it.
    bool IsPulledByJoint(const PxRigidDynamic& vehicle, bool isParked) const
    {
        bool isPulled = false;
        ForEachJoint(vehicle,
                     [&](const PxRigidActor& other, const PxVec3& force)
                     {
                         const float load = GetMassOfLoad(other, vehicle);
                         isPulled |= (isParked || load == 0) && IsStrong(vehicle, force, load);
                     });
        return isPulled;
    }

private:
    float m_Step;
    PxVec3 m_Gravity;
};
} // namespace

dynamic_array<uint8_t> FindPulledVehicles(std::span<PxVehicleWheels* const> vehicles, std::span<const float> speeds,
                                          float step, const PxVec3& gravity)
{
    constexpr float kParkingSpeed = 0.2f; // PhysX nails those that are slower
    const PullFinder finder(step, gravity);
    dynamic_array<uint8_t> isPulled(vehicles.size(), 0, kMemTempAlloc);
    dynamic_array<const PxRigidDynamic*> pullers(kMemTempAlloc);
    for (size_t i = 0; i < vehicles.size(); ++i)
    {
        const auto& vehicle = static_cast<const PxVehicleNoDrive&>(*vehicles[i]);
        const PxRigidDynamic& actor = *vehicle.getRigidDynamicActor();
        const bool isParked = speeds[i] < kParkingSpeed;
        const bool isDriven = IsDriven(vehicle);
        isPulled[i] = !isDriven && !IsBraked(vehicle) &&
                      ((isParked && finder.IsPulledByScripts(actor)) || finder.IsPulledByJoint(actor, isParked));
        if (isDriven || isPulled[i])
            pullers.push_back(&actor);
    }
    while (!pullers.empty()) // a trailer pulls the next one
    {
        const PxRigidDynamic& puller = *pullers.back();
        pullers.pop_back();
        ForEachJoint(puller,
                     [&](const PxRigidActor& other, const PxVec3& force)
                     {
                         const auto* actor = other.is<PxRigidDynamic>();
                         const int32_t index = actor ? GetBody(*actor).m_VehicleIndex : -1;
                         if (index < 0 || isPulled[index] || !finder.IsStrong(*actor, force))
                             return;
                         const auto& trailer = static_cast<const PxVehicleNoDrive&>(*vehicles[index]);
                         isPulled[index] = !IsDriven(trailer) && !IsBraked(trailer);
                         if (isPulled[index])
                             pullers.push_back(actor);
                     });
    }
    return isPulled;
}
