#include "Modules/Physics/Vehicles/VehicleSceneData.h"

#include "Modules/Physics/ActorOperations.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/CollisionFilterWords.h"
#include "Modules/Physics/Contacts/PairFiltering.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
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
    PxVehicleUpdates(step, m_Scene.GetPxScene()->getGravity(), *m_FrictionPairs, count, m_Vehicles.data(),
                     m_Results.data());
}

void VehicleSceneData::ForgetGround(const Collider& collider)
{
    for (size_t vehicle = 0; vehicle < m_Results.size(); ++vehicle)
        for (uint32_t i = 0; i < m_Results[vehicle].nbWheelQueryResults; ++i)
        {
            PxWheelQueryResult& wheel = m_Results[vehicle].wheelQueryResults[i];
            if (!wheel.tireContactShape || ::GetCollider(*wheel.tireContactShape) != &collider)
                continue;
            WakeActor(m_Vehicles[vehicle]->getRigidDynamicActor()); // or a parked car would hang in the air
            wheel.tireContactShape = nullptr;
            wheel.tireContactActor = nullptr;
            wheel.isInAir = true;
        }
}
