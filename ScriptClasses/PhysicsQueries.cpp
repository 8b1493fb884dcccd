/*
 * Sends ray, sweep, overlap and penetration queries to the engine by function name, and holds two
 * helpers for batched queries. The PhysicsScene methods pass their own handle, while RaycastAll
 * and the overlap queries ask for the default scene on each call. A QueryFilter travels as two
 * separate arguments, its layers and its trigger rule. CheckBatchResults throws if a batch can't
 * fit its results, and GetBatchQueryParameters builds the values to schedule one with.
 */
#include "ScriptClasses/PhysicsQueries.h"

#include "ScriptClasses/Physics.h"
#include "ScriptClasses/PhysicsCommands.h"

namespace QuarnEngine
{

namespace
{
constexpr const char* kAssembly = "QuarnEngine.PhysicsModule.dll";

const auto s_RaycastHit = Class<RaycastHit>("QuarnEngine.RaycastHit", kAssembly);

/// The player wants a type for every job. Nobody ever sees one of these.
struct BatchQueryJob
{
    void* commands;
    void* results;
};
const auto s_BatchQueryJob = Class<BatchQueryJob>("QuarnEngine.BatchQueryJob", kAssembly);
} // namespace

Collider* RaycastHit::GetCollider() const
{
    // The hit keeps an ID rather than a pointer, so each call looks the collider up anew. A hit
    // that is kept for a while can therefore lose its collider.
    return CallEngine<"QuarnEngine.Physics::GetColliderByInstanceID", Collider*>(colliderInstanceID);
}

Rigidbody* RaycastHit::GetRigidbody() const
{
    Collider* collider = GetCollider();
    // The collider may be gone by now, and then the answer is null instead of a call on a null
    // pointer.
    return collider ? collider->GetAttachedRigidbody() : nullptr;
}

Vector2 RaycastHit::GetTextureCoord() const
{
    return CallEngine<"QuarnEngine.RaycastHit::CalculateRaycastTexCoord_Injected", Vector2>(colliderInstanceID, uv,
                                                                                            point, faceIndex, 0);
}

bool PhysicsScene::Raycast(const Ray& ray, RaycastHit* hit, float maxDistance, QueryFilter filter) const
{
    // The engine takes the distance before the hit, the reverse of this method's own order.
    return CallEngine<"QuarnEngine.PhysicsScene::Internal_Raycast_Injected", bool>(*this, ray, maxDistance, hit,
                                                                                   filter.layers, filter.triggers);
}

bool PhysicsScene::SphereCast(const Vector3& center, float radius, const Vector3& direction, RaycastHit* hit,
                              float maxDistance, QueryFilter filter) const
{
    return CallEngine<"QuarnEngine.PhysicsScene::Query_SphereCast_Injected", bool>(
        *this, center, radius, direction, maxDistance, hit, filter.layers, filter.triggers);
}

bool PhysicsScene::CapsuleCast(const Vector3& point1, const Vector3& point2, float radius, const Vector3& direction,
                               RaycastHit* hit, float maxDistance, QueryFilter filter) const
{
    return CallEngine<"QuarnEngine.PhysicsScene::Query_CapsuleCast_Injected", bool>(
        *this, point1, point2, radius, direction, maxDistance, hit, filter.layers, filter.triggers);
}

bool PhysicsScene::BoxCast(const Vector3& center, const Vector3& halfExtents, const Vector3& direction, RaycastHit* hit,
                           const Quaternion& orientation, float maxDistance, QueryFilter filter) const
{
    // The order differs from the parameters here as well: the orientation and the distance come
    // first, then the hit.
    return CallEngine<"QuarnEngine.PhysicsScene::Query_BoxCast_Injected", bool>(
        *this, center, halfExtents, direction, orientation, maxDistance, hit, filter.layers, filter.triggers);
}

Array<RaycastHit>* PhysicsQueries::RaycastAll(const Ray& ray, float maxDistance, QueryFilter filter)
{
    return CallEngine<"QuarnEngine.Physics::Internal_RaycastAll_Injected", Array<RaycastHit>*>(
        GetDefaultScene(), ray, maxDistance, filter.layers, filter.triggers);
}

// The overlap queries default to kAllLayers, which is -1 with all bits set. RaycastAll defaults to
// ~(1 << 2), which is -5 and has bit 2 clear, so it passes over a layer that these include.
Array<Collider*>* PhysicsQueries::OverlapSphere(const Vector3& center, float radius, QueryFilter filter)
{
    return CallEngine<"QuarnEngine.Physics::OverlapSphere_Internal_Injected", Array<Collider*>*>(
        GetDefaultScene(), center, radius, filter.layers, filter.triggers);
}

Array<Collider*>* PhysicsQueries::OverlapBox(const Vector3& center, const Vector3& halfExtents,
                                             const Quaternion& orientation, QueryFilter filter)
{
    return CallEngine<"QuarnEngine.Physics::OverlapBox_Internal_Injected", Array<Collider*>*>(
        GetDefaultScene(), center, halfExtents, orientation, filter.layers, filter.triggers);
}

// Needs no scene, as the places come from the arguments. The engine writes its answer through
// direction and distance.
bool PhysicsQueries::ComputePenetration(Collider* a, const Vector3& positionA, const Quaternion& rotationA, Collider* b,
                                        const Vector3& positionB, const Quaternion& rotationB, Vector3* direction,
                                        float* distance)
{
    return CallEngine<"QuarnEngine.Physics::Query_ComputePenetration_Injected", bool>(
        a, positionA, rotationA, b, positionB, rotationB, direction, distance);
}

JobScheduleParameters GetBatchQueryParameters(JobHandle dependsOn)
{
    // Created on the first call and kept for all later ones. If the creation throws, the static
    // stays unset and the next call tries again.
    static void* const s_ReflectionData =
        CallEngine<"Quarn.Jobs.LowLevel.Unsafe.JobsUtility::CreateJobReflectionData", void*>(
            Type::Of<BatchQueryJob>(), Type::Of<BatchQueryJob>(), static_cast<System::Object*>(nullptr),
            static_cast<System::Object*>(nullptr), static_cast<System::Object*>(nullptr));
    constexpr int32_t kOnOtherThreads = 1;
    return {dependsOn, kOnOtherThreads, s_ReflectionData, nullptr};
}

void CheckBatchResults(size_t commandCount, size_t resultCount, int32_t maxHits)
{
    // This has to come first: 0 would divide by zero below, and a negative number would become a
    // huge size_t.
    if (maxHits < 1)
        Throw<System::ArgumentException>("maxHits must be greater than 0");
    // Dividing avoids the product commandCount * maxHits, which could overflow. Rounding down does
    // no harm: 3 commands with 4 hits each need 12 places, so 11 / 4 = 2 throws and 12 / 4 = 3
    // passes. Without commands, even an empty buffer will do.
    if (resultCount / size_t(maxHits) < commandCount)
        Throw<System::InvalidOperationException>("The supplied results buffer is too small, there should be at least "
                                                 "maxHits space per each command in the batch.");
}

} // namespace QuarnEngine
