#pragma once

#include "Modules/Physics/PhysX.h"
#include "Runtime/Core/DynamicArray.h"

class Collider;
class PhysicsSceneRecord;

/// The vehicles of one physics scene. PhysX wants them side by side, and casts the rays of all their wheels at once.
///
/// A vehicle's index marks whatever belongs to it, so that its wheels don't stand on their own car. When one goes, the
/// last one takes over its index. Main thread only.
class VehicleSceneData
{
public:
    explicit VehicleSceneData(const PhysicsSceneRecord& scene);
    VehicleSceneData(const VehicleSceneData&) = delete;
    ~VehicleSceneData();

    uint32_t Add(PxVehicleWheels& vehicle, uint32_t resultCount, PxWheelQueryResult* results);
    void Remove(uint32_t index);
    bool IsEmpty() const { return m_Vehicles.empty(); }

    /// Called when the actor has other shapes than before. They get their mark at the next update.
    void MarkDirty(uint32_t index) { m_IsDirty[index] = true; }
    void Update(float step);
    /// Called when a collider goes or changes. Wheels that stand on it are in the air then.
    void ForgetGround(const Collider& collider);

private:
    void CreateRaycasts(uint32_t capacity);

    const PhysicsSceneRecord& m_Scene;
    uint32_t m_WheelCount = 0; // PhysX takes them by fours

    // These go by the index of the vehicle.
    dynamic_array<PxVehicleWheels*> m_Vehicles{kMemPhysics};
    dynamic_array<PxVehicleWheelQueryResult> m_Results{kMemPhysics};
    dynamic_array<uint8_t> m_IsDirty{kMemPhysics};

    // These hold what the rays have found, until the next ones.
    PxBatchQuery* m_Raycasts = nullptr;
    dynamic_array<PxRaycastQueryResult> m_RaycastResults{kMemPhysics};
    dynamic_array<PxRaycastHit> m_RaycastHits{kMemPhysics};
    PxVehicleDrivableSurfaceToTireFrictionPairs* m_FrictionPairs;
};

/// Marks the words of a shape that belongs to the vehicle with that index. -1 stands for none.
inline void SetVehicleOfWords(PxFilterData& words, int32_t index)
{
    words.word2 = (words.word2 & 0xFFFF) | uint32_t(index + 1) << 16;
}
