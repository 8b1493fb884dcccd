#include "Modules/Physics/Vehicles/VehicleSceneData.h"

#include "Modules/Physics/ActorOperations.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/CollisionFilterWords.h"
#include "Modules/Physics/Contacts/PairFiltering.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/Vehicles/VehicleUpdate.h"
#include "Modules/Physics/Vehicles/WheelCollider.h"
#include "Runtime/Math/Rounding.h"

using namespace CollisionFilterWords;

namespace
{
uint32_t GetVehicleOfWords(const PxFilterData& words)
{
    return words.word2 >> 16;
}

/// Decides whether a wheel can stand on a shape.
PxQueryHitType::Enum VehicleRaycastPreFilter(PxFilterData wheelWords, PxFilterData shapeWords, const void*, uint32_t,
                                             PxHitFlags&)
{
    const bool isOwnCar =
        GetVehicleOfWords(wheelWords) != 0 && GetVehicleOfWords(wheelWords) == GetVehicleOfWords(shapeWords);
    const Collider* wheel = GetCollider(wheelWords);
    const Collider* ground = GetCollider(shapeWords);
    if (isOwnCar || !wheel || !ground || (ground->SupportsIsTrigger() && ground->GetIsTrigger()) ||
        IgnoresLayerPair(GetLayer(wheelWords), GetLayer(shapeWords), wheelWords, shapeWords) ||
        IgnoresColliderPair(wheelWords, shapeWords))
        return PxQueryHitType::eNONE;
    // Only the words for contacts tell whether a body collides at all.
    const bool isGroundSolid = !(ground->GetShape()->getSimulationFilterData().word2 & kCollisionsDisabled);
    return isGroundSolid && wheel->GetRigidbody()->GetDetectCollisions() ? PxQueryHitType::eBLOCK
                                                                         : PxQueryHitType::eNONE;
}

void MarkShapes(const PxRigidActor& actor, int32_t index)
{
    PxShape* shapes[8];
    uint32_t count;
    for (uint32_t start = 0; (count = actor.getShapes(shapes, 8, start)) != 0; start += count)
        for (uint32_t i = 0; i < count; ++i)
        {
            PxFilterData words = shapes[i]->getQueryFilterData();
            SetVehicleOfWords(words, index);
            shapes[i]->setQueryFilterData(words);
        }
}

void MarkVehicle(PxVehicleWheels& vehicle, int32_t index)
{
    MarkShapes(*vehicle.getRigidDynamicActor(), index);
    for (uint32_t i = 0; i < vehicle.mWheelsSimData.getNbWheels(); ++i)
    {
        PxFilterData words = vehicle.mWheelsSimData.getSceneQueryFilterData(i);
        SetVehicleOfWords(words, index);
        vehicle.mWheelsSimData.setSceneQueryFilterData(i, words);
        if (auto* wheel = static_cast<WheelCollider*>(vehicle.mWheelsDynData.getUserData(i)))
            wheel->LayerOverridesChanged(); // the body's may have
    }
}

uint32_t CountByFours(const PxVehicleWheels& vehicle)
{
    return RoundUp(vehicle.mWheelsSimData.getNbWheels(), 4);
}
} // namespace

VehicleSceneData::VehicleSceneData(const PhysicsSceneRecord& scene)
    : m_Scene(scene), m_FrictionPairs(PxVehicleDrivableSurfaceToTireFrictionPairs::allocate(1, 1))
{
    // PhysX wants a table of tyres and grounds. The wheels' own tyres don't look at it.
    const PxMaterial* material = nullptr;
    PxVehicleDrivableSurfaceType surface;
    surface.mType = 0;
    m_FrictionPairs->setup(1, 1, &material, &surface);
    CreateRaycasts(128);
}

VehicleSceneData::~VehicleSceneData()
{
    ReleaseAndForget(m_Raycasts);
    ReleaseAndForget(m_FrictionPairs);
    for (PxRigidDynamic* body : m_BodiesInPlaceOfGround)
        body->release();
}

void VehicleSceneData::CreateRaycasts(uint32_t capacity)
{
    ReleaseAndForget(m_Raycasts);
    m_RaycastResults.resize(capacity);
    m_RaycastHits.resize(capacity);
    PxBatchQueryDesc description(capacity, 0, 0);
    description.preFilterShader = &VehicleRaycastPreFilter;
    description.queryMemory.userRaycastResultBuffer = m_RaycastResults.data();
    description.queryMemory.userRaycastTouchBuffer = m_RaycastHits.data();
    description.queryMemory.raycastTouchBufferSize = capacity;
    m_Raycasts = m_Scene.GetPxScene()->createBatchQuery(description);
}

uint32_t VehicleSceneData::Add(PxVehicleWheels& vehicle, uint32_t resultCount, PxWheelQueryResult* results)
{
    m_WheelCount += CountByFours(vehicle);
    m_Vehicles.push_back(&vehicle);
    m_Results.push_back({results, resultCount});
    m_IsDirty.push_back(true);
    return uint32_t(m_Vehicles.size() - 1);
}

void VehicleSceneData::Remove(uint32_t index)
{
    MarkShapes(*m_Vehicles[index]->getRigidDynamicActor(), -1); // others will have the index
    m_WheelCount -= CountByFours(*m_Vehicles[index]);
    if (index != m_Vehicles.size() - 1)
    {
        m_Vehicles[index] = m_Vehicles.back();
        m_Results[index] = m_Results.back();
        m_IsDirty[index] = true;
        const void* body = m_Vehicles[index]->getRigidDynamicActor()->userData;
        static_cast<Rigidbody*>(static_cast<Object*>(const_cast<void*>(body)))->m_VehicleIndex = int32_t(index);
    }
    m_Vehicles.pop_back();
    m_Results.pop_back();
    m_IsDirty.pop_back();
}

/// PhysX has wheels carried along by bodies alone, and takes the links of robots for firm ground. Kinematic bodies
/// still have the speed of the last step when they are already told where to go. In place of both it gets a body that
/// is in no scene and as fast as they are in this step.
void VehicleSceneData::PutBodiesInPlaceOfGround(float step)
{
    constexpr float kAtRest = 0.005F; // a drive that holds something up tells of such speeds
    size_t count = 0;
    for (PxRaycastQueryResult& wheel : m_RaycastResults)
    {
        if (!wheel.hasBlock)
            continue;
        const PxRigidActor& ground = *wheel.block.actor;
        const PxVec3 velocity = GetVelocityOfGround(ground, wheel.block.position, step);
        const auto* body = ground.is<PxRigidDynamic>();
        const PxVec3 known = body ? PxRigidBodyExt::getVelocityAtPos(*body, wheel.block.position) : PxVec3(0);
        if ((velocity - known).magnitude() < kAtRest)
            continue;
        if (count == m_BodiesInPlaceOfGround.size())
        {
            PxRigidDynamic* other = GetPhysicsSDK()->createRigidDynamic(PxTransform(PxIdentity));
            other->setRigidBodyFlag(PxRigidBodyFlag::eKINEMATIC, true); // or the car would push it
            m_BodiesInPlaceOfGround.push_back(other);
        }
        m_BodiesInPlaceOfGround[count]->setLinearVelocity(velocity);
        wheel.block.actor = m_BodiesInPlaceOfGround[count++];
    }
}

void VehicleSceneData::Update(float step)
{
    for (uint32_t i = 0; i < m_Vehicles.size(); ++i)
        if (std::exchange(m_IsDirty[i], false))
            MarkVehicle(*m_Vehicles[i], int32_t(i));
    if (m_RaycastResults.size() < m_WheelCount)
        CreateRaycasts(m_WheelCount + 32);

    const auto count = uint32_t(m_Vehicles.size());
    PxVehicleSuspensionRaycasts(m_Raycasts, count, m_Vehicles.data(), uint32_t(m_RaycastResults.size()),
                                m_RaycastResults.data());
    PutBodiesInPlaceOfGround(step);
    const PxVec3 gravity = m_Scene.GetPxScene()->getGravity();
    for (uint32_t i = 0; i < count; ++i)
        UpdateVehicle(*m_Vehicles[i], m_Results[i], step, gravity, *m_FrictionPairs);
}

/// Whether a wheel could touch something in the box.
static bool Reaches(const PxVehicleWheels& vehicle, const PxBounds3& box)
{
    const PxRigidDynamic& actor = *vehicle.getRigidDynamicActor();
    const PxVehicleWheelsSimData& wheels = vehicle.mWheelsSimData;
    for (uint32_t i = 0; i < wheels.getNbWheels(); ++i)
    {
        const PxVehicleSuspensionData& suspension = wheels.getSuspensionData(i);
        const float reach = wheels.getWheelData(i).mRadius + suspension.mMaxCompression + suspension.mMaxDroop;
        const PxVec3 center =
            actor.getGlobalPose().transform(actor.getCMassLocalPose().p + wheels.getWheelCentreOffset(i));
        const PxVec3 nearest = center.maximum(box.minimum).minimum(box.maximum);
        if (!wheels.getIsWheelDisabled(i) && (nearest - center).magnitude() <= reach)
            return true;
    }
    return false;
}

void VehicleSceneData::ForgetGround(const Collider& collider)
{
    const PxShape* shape = collider.GetShape();
    const PxBounds3 box = shape ? PxShapeExt::getWorldBounds(*shape, *shape->getActor(), 1) : PxBounds3::empty();
    for (PxVehicleWheels* vehicle : m_Vehicles)
        if (shape && vehicle->getRigidDynamicActor() != shape->getActor() && Reaches(*vehicle, box))
            WakeActor(vehicle->getRigidDynamicActor());
    for (size_t vehicle = 0; vehicle < m_Results.size(); ++vehicle)
        for (uint32_t i = 0; i < m_Results[vehicle].nbWheelQueryResults; ++i)
        {
            PxWheelQueryResult& wheel = m_Results[vehicle].wheelQueryResults[i];
            if (!wheel.tireContactShape || ::GetCollider(*wheel.tireContactShape) != &collider)
                continue;
            WakeActor(m_Vehicles[vehicle]->getRigidDynamicActor());
            wheel.tireContactShape = nullptr;
            wheel.tireContactActor = nullptr;
            wheel.isInAir = true;
        }
}
