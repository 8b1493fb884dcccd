#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/CollisionFilterWords.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/Vehicles/VehicleSceneData.h"
#include "Modules/Physics/Vehicles/WheelCollider.h"
#include "Modules/Physics/VehiclesModuleInterface.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Transform/Transform.h"

// How a wheel joins the vehicle of its body, and leaves it.

namespace
{
const PxVec3 kDown(0, -1, 0); // in the space of the body

/// PhysX's entry into the tyre model, with the wheel's friction.
void ComputeTireForce(const void* friction, float, float forwardSlip, float sidewaysSlip, float, float, float radius,
                      float, float, float, float load, float, float, float& wheelTorque, float& forwardForce,
                      float& sidewaysForce, float& aligningMoment)
{
    const TireForces forces =
        ComputeTireForces(*static_cast<const WheelFriction*>(friction), forwardSlip, sidewaysSlip, load);
    forwardForce = forces.forward;
    sidewaysForce = forces.sideways;
    wheelTorque = -forces.forward * radius;
    aligningMoment = 0;
}

/// Finds a slot that is in use, or a free one. Returns the number of wheels when there is none.
uint32_t FindSlot(const PxVehicleWheelsSimData& wheels, bool isInUse)
{
    uint32_t i = 0;
    while (i < wheels.getNbWheels() && wheels.getIsWheelDisabled(i) == isInUse)
        ++i;
    return i;
}
} // namespace

PxVehicleNoDrive& WheelCollider::GetVehicle() const
{
    return *m_Rigidbody->m_Vehicle;
}

const PxWheelQueryResult& WheelCollider::GetQueryResult() const
{
    return m_Rigidbody->m_VehicleData[m_WheelIndex];
}

// --- Joining and leaving ---

void WheelCollider::Create(const Component* ignoredBody)
{
    Cleanup();
    if (!GetPhysicsSDK() || !GetVehiclesModuleInterface())
        return;
    Rigidbody* body = FindRigidbody(ignoredBody);
    if (!body)
    {
        LogWarningObject(GetInstanceID(), "WheelCollider requires an attached Rigidbody to function.");
        return;
    }
    body->Create(true);
    if (!body->GetActor())
        LogErrorObject(GetInstanceID(), "%s", kCouldNotCreateActor);
    else if ((m_PhysicsScene = body->GetPhysicsScene()))
        JoinVehicle(*body);
}

void WheelCollider::JoinVehicle(Rigidbody& body)
{
    SyncBatchQueries();
    const uint32_t count = body.m_Vehicle ? body.m_Vehicle->mWheelsSimData.getNbWheels() : 0;
    const uint32_t slot = body.m_Vehicle ? FindSlot(body.m_Vehicle->mWheelsSimData, false) : 0;
    if (slot == PX_MAX_NB_WHEELS)
    {
        LogErrorObject(GetInstanceID(), "Could not create wheel collider.  Maximum number of wheels per actor is 20.");
        return;
    }
    m_Rigidbody = &body;
    if (slot == count)
    {
        GrowVehicle(body);
    }
    else
    {
        SetupWheel(slot);
        body.NotifyVehicleShapesChanged();
    }
    LayerOverridesChanged();
}

/// PhysX's vehicles keep their size: a larger one takes over.
void WheelCollider::GrowVehicle(Rigidbody& body)
{
    VehiclesModuleInterface& vehicles = *GetVehiclesModuleInterface();
    const uint32_t scene = m_PhysicsScene->GetHandle();
    PxVehicleNoDrive* old = body.m_Vehicle;
    const int32_t oldIndex = body.m_VehicleIndex;
    const uint32_t oldCount = old ? old->mWheelsSimData.getNbWheels() : 0;
    if (!old)
        body.m_VehicleData = new PxWheelQueryResult[PX_MAX_NB_WHEELS];

    PxVehicleNoDrive* vehicle = PxVehicleNoDrive::allocate(oldCount + 1);
    PxVehicleWheelsSimData& wheels = vehicle->mWheelsSimData;
    PxVehicleWheelsDynData& motion = vehicle->mWheelsDynData;
    body.m_Vehicle = vehicle;
    body.m_VehicleIndex = int32_t(vehicles.AddVehicle(scene, *vehicle, oldCount + 1, body.m_VehicleData));
    wheels.setMinLongSlipDenominator(4);
    if (old)
    {
        wheels.setTireLoadFilterData(old->mWheelsSimData.getTireLoadFilterData());
        wheels.setFlags(old->mWheelsSimData.getFlags());
    }
    for (uint32_t i = 0; i < oldCount; ++i)
    {
        wheels.copy(old->mWheelsSimData, i, i);
        motion.setUserData(i, old->mWheelsDynData.getUserData(i));
    }
    SetupWheel(oldCount);

    vehicle->setup(GetPhysicsSDK(), body.GetActor(), wheels);
    vehicle->setToRestState(); // stops the body, too
    for (uint32_t i = 0; i < oldCount; ++i)
    {
        motion.setWheelRotationSpeed(i, old->mWheelsDynData.getWheelRotationSpeed(i));
        motion.setWheelRotationAngle(i, old->mWheelsDynData.getWheelRotationAngle(i));
        motion.setTireForceShaderData(i, old->mWheelsDynData.getTireForceShaderData(i));
    }
    motion.setTireForceShaderData(oldCount, &m_Friction);
    motion.setTireForceShaderFunction(&ComputeTireForce);
    if (old)
    {
        vehicles.RemoveVehicle(scene, *old, uint32_t(oldIndex));
        old->free();
    }
}

void WheelCollider::SetupWheel(uint32_t index)
{
    m_WheelIndex = int32_t(index);
    PxVehicleNoDrive& vehicle = GetVehicle();
    PxVehicleWheelsSimData& wheels = vehicle.mWheelsSimData;
    wheels.enableWheel(index);
    wheels.setSubStepCount(5, 5, 1);
    wheels.setTireData(index, PxVehicleTireData()); // for PhysX's notion of slip alone
    wheels.setSuspTravelDirection(index, kDown);
    wheels.setWheelShapeMapping(index, -1);

    PxFilterData words;
    CollisionFilterWords::SetLayer(words, GetGameObject().GetLayer());
    CollisionFilterWords::SetCollider(words, this);
    SetVehicleOfWords(words, m_Rigidbody->m_VehicleIndex);
    wheels.setSceneQueryFilterData(index, words);

    vehicle.mWheelsDynData.setUserData(index, this);
    vehicle.mWheelsDynData.setTireForceShaderData(index, &m_Friction);
    ApplySettings();
    UpdateSprungMasses(*m_Rigidbody);
}

void WheelCollider::Cleanup()
{
    if (IsAttached())
        LeaveVehicle();
    Super::Cleanup();
}

void WheelCollider::LeaveVehicle()
{
    SyncBatchQueries();
    PxVehicleNoDrive& vehicle = GetVehicle();
    Rigidbody& body = *std::exchange(m_Rigidbody, nullptr);
    const auto index = uint32_t(std::exchange(m_WheelIndex, -1));
    body.WakeUp();

    // The next wheel that gets the place finds it at rest.
    vehicle.setDriveTorque(index, 0);
    vehicle.setBrakeTorque(index, 0);
    vehicle.setSteerAngle(index, 0);
    vehicle.mWheelsDynData.setWheelRotationSpeed(index, 0);
    vehicle.mWheelsDynData.setWheelRotationAngle(index, 0);
    vehicle.mWheelsDynData.setUserData(index, nullptr);
    vehicle.mWheelsSimData.disableWheel(index);
    vehicle.mWheelsSimData.setSceneQueryFilterData(index, PxFilterData());
    body.m_VehicleData[index] = PxWheelQueryResult();
    if (FindSlot(vehicle.mWheelsSimData, true) < vehicle.mWheelsSimData.getNbWheels())
        return;

    GetVehiclesModuleInterface()->RemoveVehicle(m_PhysicsScene->GetHandle(), vehicle, uint32_t(body.m_VehicleIndex));
    vehicle.free();
    delete[] std::exchange(body.m_VehicleData, nullptr);
    body.m_Vehicle = nullptr;
    body.m_VehicleIndex = -1;
}

void WheelCollider::CreateIfNeeded()
{
    if (!IsAttached())
        RecreateIfActive(nullptr);
}

bool WheelCollider::ReattachIfBodyChanged()
{
    if (!IsActiveAndEnabled() || FindRigidbody(nullptr) == m_Rigidbody)
        return false;
    Create(nullptr);
    return true;
}

// --- What the vehicle knows of the wheel ---

void WheelCollider::PoseChanged(bool)
{
    if (!IsAttached())
        return;
    SettingsChanged();
    UpdateSprungMasses(*m_Rigidbody);
}

void WheelCollider::SettingsChanged()
{
    if (!IsAttached())
        return;
    ApplySettings();
    m_Rigidbody->WakeUp();
}

void WheelCollider::LayerOverridesChanged()
{
    if (!IsAttached())
        return;
    UpdateLayerOverrides(*m_Rigidbody->GetActor());
    m_Rigidbody->WakeUp();
}

void WheelCollider::OnLayersChanged()
{
    if (!IsAttached())
        return;
    PxVehicleWheelsSimData& wheels = GetVehicle().mWheelsSimData;
    PxFilterData words = wheels.getSceneQueryFilterData(uint32_t(m_WheelIndex));
    CollisionFilterWords::SetLayer(words, GetGameObject().GetLayer());
    wheels.setSceneQueryFilterData(uint32_t(m_WheelIndex), words);
    m_Rigidbody->WakeUp();
}

namespace
{
/// PhysX takes no size of 0.
float ScaleSize(float size, float scale)
{
    return std::max(1e-5F, std::abs(size * scale));
}
} // namespace

/// Applies all settings but the sprung mass.
void WheelCollider::ApplySettings()
{
    const auto index = uint32_t(m_WheelIndex);
    PxVehicleWheelsSimData& wheels = GetVehicle().mWheelsSimData;
    const float scale = GetTransform().GetWorldScaleLossy().y;

    PxVehicleWheelData wheel;
    wheel.mRadius = ScaleSize(m_Radius, scale);
    wheel.mWidth = 0.1F;
    wheel.mMass = std::max(m_Mass, 1e-5F);
    wheel.mMOI = 0.5F * wheel.mMass * wheel.mRadius * wheel.mRadius;
    wheel.mDampingRate = m_WheelDampingRate;
    wheel.mMaxBrakeTorque = 1500;
    wheel.mMaxHandBrakeTorque = 0;
    wheel.mMaxSteer = 0;
    wheel.mToeAngle = 0;
    wheels.setWheelData(index, wheel);

    const float distance = ScaleSize(m_SuspensionDistance, scale);
    PxVehicleSuspensionData suspension = wheels.getSuspensionData(index);
    suspension.mSpringStrength = m_SuspensionSpring.spring;
    suspension.mSpringDamperRate = m_SuspensionSpring.damper;
    suspension.mMaxCompression = (1 - m_SuspensionSpring.targetPosition) * distance;
    suspension.mMaxDroop = m_SuspensionSpring.targetPosition * distance;
    wheels.setSuspensionData(index, suspension);
    UpdateOffsets();
}

/// Tells PhysX where the wheel is from the body's centre of mass. A transform with invalid numbers leaves the offsets
/// as they are.
void WheelCollider::UpdateOffsets()
{
    const auto index = uint32_t(m_WheelIndex);
    PxVehicleWheelsSimData& wheels = GetVehicle().mWheelsSimData;
    Vector3f position;
    Quaternionf rotation;
    m_Rigidbody->GetTransform().GetPositionAndRotation(position, rotation);
    const PxVec3 mount =
        ToPx(position, rotation).transformInv(ToPx(GetWorldCenter())) - m_Rigidbody->GetActor()->getCMassLocalPose().p;
    if (!mount.isFinite())
        return;
    const float scale = std::abs(GetTransform().GetWorldScaleLossy().y);
    const PxVec3 center = mount + kDown * wheels.getSuspensionData(index).mMaxCompression;
    const PxVec3 contact = center + kDown * (wheels.getWheelData(index).mRadius - scale * m_ForceAppPointDistance);
    wheels.setWheelCentreOffset(index, center);
    wheels.setSuspForceAppPointOffset(index, contact);
    wheels.setTireForceAppPointOffset(index, contact);
}

void WheelCollider::UpdateSprungMasses(const Rigidbody& body)
{
    PxVehicleWheelsSimData& wheels = body.m_Vehicle->mWheelsSimData;
    uint32_t indices[PX_MAX_NB_WHEELS];
    PxVec3 centers[PX_MAX_NB_WHEELS];
    float masses[PX_MAX_NB_WHEELS];
    uint32_t count = 0;
    for (uint32_t i = 0; i < wheels.getNbWheels(); ++i)
        if (auto* wheel = static_cast<WheelCollider*>(body.m_Vehicle->mWheelsDynData.getUserData(i)))
        {
            wheel->UpdateOffsets();
            indices[count] = i;
            centers[count] = wheels.getWheelCentreOffset(i);
            masses[count++] = wheel->m_SprungMass;
        }
    if (count == 0)
        return;
    if (body.m_HasAutomaticSprungMasses)
    {
        const float mass = body.GetActor()->getMass();
        constexpr uint32_t kAlongY = 1;
        PxVehicleComputeSprungMasses(count, centers, PxVec3(0), mass, kAlongY, masses);
        // PhysX finds nothing for wheels in a row or on one spot.
        const auto isWrong = [](float m) { return !(m >= 0); };
        const auto isZero = [](float m) { return m == 0; };
        if (std::any_of(masses, masses + count, isWrong) || std::all_of(masses, masses + count, isZero))
            std::fill_n(masses, count, mass / float(count));
        for (uint32_t i = 0; i < count; ++i)
            masses[i] = std::max(masses[i], 1e-5F);
    }
    for (uint32_t i = 0; i < count; ++i)
    {
        PxVehicleSuspensionData suspension = wheels.getSuspensionData(indices[i]);
        suspension.mSprungMass = masses[i];
        wheels.setSuspensionData(indices[i], suspension);
    }
}
