#include "Modules/Physics/Colliders/Collider.h"
#include "Modules/Physics/PhysicsCalls.h"
#include "Modules/Physics/PhysicsScriptingClasses.h"
#include "Modules/Physics/Queries/BatchQueries.h"
#include "Modules/Physics/Queries/HitTextureCoord.h"
#include "Modules/Physics/Queries/SceneQuery.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Ray.h"

#define PHYSICS "QuarnEngine.Physics"
#define SCENE "QuarnEngine.PhysicsScene"

template <>
ScriptingClassPtr GetScriptingClassOf<RaycastHit>()
{
    return GetPhysicsScriptingClasses().raycastHit;
}

namespace
{
using Scene = const PhysicsSceneHandle&;
using Vector = const Vector3f&;
using Rotation = const Quaternionf&;
using Triggers = QueryTriggerInteraction;
using Hits = std::span<RaycastHit>;

QueryMask Mask(int32_t layers, Triggers triggers)
{
    return {.layers = uint32_t(layers), .triggers = triggers};
}

/// Fills a script's array with as many colliders as it has room for.
int32_t OverlapInto(Scene scene, const QueryShape& shape, ScriptingArrayPtr results, int32_t layers, Triggers triggers)
{
    dynamic_array<Collider*> colliders(results ? GetScriptingArrayLength(results) : 0, kMemTempAlloc);
    const int32_t count = SceneQuery::OverlapInto(scene.handle, shape, Mask(layers, triggers), colliders);
    return CopyToScriptingArray<Collider>(results, colliders.data(), size_t(count));
}

void BindRays()
{
    BindInternalCall(SCENE "::Internal_RaycastTest_Injected",
                     [](Scene scene, const Ray& ray, float distance, int32_t layers, Triggers triggers)
                     { return SceneQuery::RaycastTest(scene.handle, ray, distance, Mask(layers, triggers)); });
    BindInternalCall(SCENE "::Internal_Raycast_Injected",
                     [](Scene scene, const Ray& ray, float distance, RaycastHit& hit, int32_t layers, Triggers triggers)
                     { return SceneQuery::Raycast(scene.handle, ray, distance, Mask(layers, triggers), hit); });
    BindInternalCall(SCENE "::Internal_RaycastNonAlloc_Injected",
                     [](Scene scene, const Ray& ray, Hits hits, float distance, int32_t layers, Triggers triggers)
                     { return SceneQuery::RaycastInto(scene.handle, ray, distance, Mask(layers, triggers), hits); });
    BindInternalCall(PHYSICS "::Internal_RaycastAll_Injected",
                     [](Scene scene, const Ray& ray, float distance, int32_t layers, Triggers triggers)
                     { return SceneQuery::RaycastAll(scene.handle, ray, distance, Mask(layers, triggers)); });
    BindInternalCall("QuarnEngine.RaycastHit::CalculateRaycastTexCoord_Injected",
                     [](int32_t colliderID, const Vector2f& uv, Vector, uint32_t triangle, int32_t channel)
                     { return CalculateRaycastHitTexCoord(colliderID, uv, triangle, channel); });
}

bool QuerySphereCast(Scene scene, Vector origin, float radius, Vector direction, float distance, RaycastHit& hit,
                     int32_t layers, Triggers triggers)
{
    return SceneQuery::Cast(scene.handle, QueryShape::Sphere(origin, radius), direction, distance,
                            Mask(layers, triggers), hit);
}

int32_t SphereCastNonAlloc(Scene scene, Vector origin, float radius, Vector direction, Hits hits, float distance,
                           int32_t layers, Triggers triggers)
{
    return SceneQuery::CastInto(scene.handle, QueryShape::Sphere(origin, radius), direction, distance,
                                Mask(layers, triggers), hits);
}

dynamic_array<RaycastHit> QuerySphereCastAll(Scene scene, Vector origin, float radius, Vector direction, float distance,
                                             int32_t layers, Triggers triggers)
{
    return SceneQuery::CastAll(scene.handle, QueryShape::Sphere(origin, radius), direction, distance,
                               Mask(layers, triggers));
}

int32_t OverlapSphereNonAlloc(Scene scene, Vector position, float radius, ScriptingArrayPtr results, int32_t layers,
                              Triggers triggers)
{
    return OverlapInto(scene, QueryShape::Sphere(position, radius), results, layers, triggers);
}

dynamic_array<Collider*> OverlapSphere(Scene scene, Vector position, float radius, int32_t layers, Triggers triggers)
{
    return SceneQuery::Overlap(scene.handle, QueryShape::Sphere(position, radius), Mask(layers, triggers));
}

bool CheckSphere(Scene scene, Vector position, float radius, int32_t layers, Triggers triggers)
{
    return SceneQuery::Check(scene.handle, QueryShape::Sphere(position, radius), Mask(layers, triggers));
}

void BindSpheres()
{
    BindInternalCall<&QuerySphereCast>(SCENE "::Query_SphereCast_Injected");
    BindInternalCall<&SphereCastNonAlloc>(SCENE "::Internal_SphereCastNonAlloc_Injected");
    BindInternalCall<&QuerySphereCastAll>(PHYSICS "::Query_SphereCastAll_Injected");
    BindInternalCall<&OverlapSphereNonAlloc>(SCENE "::OverlapSphereNonAlloc_Internal_Injected");
    BindInternalCall<&OverlapSphere>(PHYSICS "::OverlapSphere_Internal_Injected");
    BindInternalCall<&CheckSphere>(PHYSICS "::CheckSphere_Internal_Injected");
}

bool QueryCapsuleCast(Scene scene, Vector point1, Vector point2, float radius, Vector direction, float distance,
                      RaycastHit& hit, int32_t layers, Triggers triggers)
{
    return SceneQuery::Cast(scene.handle, QueryShape::Capsule(point1, point2, radius), direction, distance,
                            Mask(layers, triggers), hit);
}

int32_t CapsuleCastNonAlloc(Scene scene, Vector point1, Vector point2, float radius, Vector direction, Hits hits,
                            float distance, int32_t layers, Triggers triggers)
{
    return SceneQuery::CastInto(scene.handle, QueryShape::Capsule(point1, point2, radius), direction, distance,
                                Mask(layers, triggers), hits);
}

dynamic_array<RaycastHit> QueryCapsuleCastAll(Scene scene, Vector point1, Vector point2, float radius, Vector direction,
                                              float distance, int32_t layers, Triggers triggers)
{
    return SceneQuery::CastAll(scene.handle, QueryShape::Capsule(point1, point2, radius), direction, distance,
                               Mask(layers, triggers));
}

int32_t OverlapCapsuleNonAlloc(Scene scene, Vector point0, Vector point1, float radius, ScriptingArrayPtr results,
                               int32_t layers, Triggers triggers)
{
    return OverlapInto(scene, QueryShape::Capsule(point0, point1, radius), results, layers, triggers);
}

dynamic_array<Collider*> OverlapCapsule(Scene scene, Vector point0, Vector point1, float radius, int32_t layers,
                                        Triggers triggers)
{
    return SceneQuery::Overlap(scene.handle, QueryShape::Capsule(point0, point1, radius), Mask(layers, triggers));
}

bool CheckCapsule(Scene scene, Vector start, Vector end, float radius, int32_t layers, Triggers triggers)
{
    return SceneQuery::Check(scene.handle, QueryShape::Capsule(start, end, radius), Mask(layers, triggers));
}

void BindCapsules()
{
    BindInternalCall<&QueryCapsuleCast>(SCENE "::Query_CapsuleCast_Injected");
    BindInternalCall<&CapsuleCastNonAlloc>(SCENE "::Internal_CapsuleCastNonAlloc_Injected");
    BindInternalCall<&QueryCapsuleCastAll>(PHYSICS "::Query_CapsuleCastAll_Injected");
    BindInternalCall<&OverlapCapsuleNonAlloc>(SCENE "::OverlapCapsuleNonAlloc_Internal_Injected");
    BindInternalCall<&OverlapCapsule>(PHYSICS "::OverlapCapsule_Internal_Injected");
    BindInternalCall<&CheckCapsule>(PHYSICS "::CheckCapsule_Internal_Injected");
}

bool QueryBoxCast(Scene scene, Vector center, Vector halfExtents, Vector direction, Rotation orientation,
                  float distance, RaycastHit& hit, int32_t layers, Triggers triggers)
{
    return SceneQuery::Cast(scene.handle, QueryShape::Box(center, halfExtents, orientation), direction, distance,
                            Mask(layers, triggers), hit);
}

int32_t BoxCastNonAlloc(Scene scene, Vector center, Vector halfExtents, Vector direction, Hits hits,
                        Rotation orientation, float distance, int32_t layers, Triggers triggers)
{
    return SceneQuery::CastInto(scene.handle, QueryShape::Box(center, halfExtents, orientation), direction, distance,
                                Mask(layers, triggers), hits);
}

dynamic_array<RaycastHit> BoxCastAll(Scene scene, Vector center, Vector halfExtents, Vector direction,
                                     Rotation orientation, float distance, int32_t layers, Triggers triggers)
{
    return SceneQuery::CastAll(scene.handle, QueryShape::Box(center, halfExtents, orientation), direction, distance,
                               Mask(layers, triggers));
}

int32_t OverlapBoxNonAlloc(Scene scene, Vector center, Vector halfExtents, ScriptingArrayPtr results,
                           Rotation orientation, int32_t layers, Triggers triggers)
{
    return OverlapInto(scene, QueryShape::Box(center, halfExtents, orientation), results, layers, triggers);
}

dynamic_array<Collider*> OverlapBox(Scene scene, Vector center, Vector halfExtents, Rotation orientation,
                                    int32_t layers, Triggers triggers)
{
    return SceneQuery::Overlap(scene.handle, QueryShape::Box(center, halfExtents, orientation), Mask(layers, triggers));
}

bool CheckBox(Scene scene, Vector center, Vector halfExtents, Rotation orientation, int32_t layers, Triggers triggers)
{
    return SceneQuery::Check(scene.handle, QueryShape::Box(center, halfExtents, orientation), Mask(layers, triggers));
}

void BindBoxes()
{
    BindInternalCall<&QueryBoxCast>(SCENE "::Query_BoxCast_Injected");
    BindInternalCall<&BoxCastNonAlloc>(SCENE "::Internal_BoxCastNonAlloc_Injected");
    BindInternalCall<&BoxCastAll>(PHYSICS "::Internal_BoxCastAll_Injected");
    BindInternalCall<&OverlapBoxNonAlloc>(SCENE "::OverlapBoxNonAlloc_Internal_Injected");
    BindInternalCall<&OverlapBox>(PHYSICS "::OverlapBox_Internal_Injected");
    BindInternalCall<&CheckBox>(PHYSICS "::CheckBox_Internal_Injected");
}

void BakeMesh(int32_t meshID, bool convex, int32_t options)
{
    Object* object = Object::IDToPointerThreadSafe(meshID);
    if (meshID == 0)
        LogWarning("Null mesh instance id is not allowed.");
    else if (!object)
        LogWarning("Failed to resolve instance id: %d", meshID);
    else if (!object->Is<Mesh>())
        LogWarning("Resolved the instance id to a valid object, but that object is not a Mesh: %d", meshID);
    else
    {
        auto& mesh = static_cast<Mesh&>(*object);
        mesh.GetCollisionMeshData().BakeCollisionMesh(mesh, convex, uint32_t(options));
    }
}

bool QueryComputePenetration(Required<const Collider, "colliderA"> colliderA, Vector positionA, Rotation rotationA,
                             Required<const Collider, "colliderB"> colliderB, Vector positionB, Rotation rotationB,
                             Vector3f& direction, float& distance)
{
    return SceneQuery::ComputePenetration(*colliderA, positionA, rotationA, *colliderB, positionB, rotationB, direction,
                                          distance);
}

void BindSingleColliders()
{
    BindInternalCall<&QueryComputePenetration>(PHYSICS "::Query_ComputePenetration_Injected");
    BindInternalCall(PHYSICS "::Query_ClosestPoint_Injected",
                     [](Required<const Collider, "collider"> collider, Vector position, Rotation rotation, Vector point)
                     { return SceneQuery::ClosestPoint(point, *collider, position, rotation); });
    BindInternalCall<&BakeMesh>(PHYSICS "::BakeMesh");
}

template <class Command>
void BindBatch(const char* name)
{
    BindInternalCall(name,
                     [](const ScriptJobParameters& parameters, Command* commands, int32_t commandCount,
                        typename Command::Result* results, int32_t, int32_t minimumCommandsPerJob, int32_t maxHits,
                        JobFence& fence, ScriptingExceptionPtr* exception)
                     {
                         fence = ScheduleBatchQueries(parameters, commands, commandCount, results,
                                                      minimumCommandsPerJob, maxHits, exception);
                     });
}

void ScheduleClosestPointCommandBatch(const ScriptJobParameters& parameters, ClosestPointCommand* commands,
                                      int32_t commandCount, Vector3f* results, int32_t, int32_t minimumCommandsPerJob,
                                      JobFence& fence, ScriptingExceptionPtr* exception)
{
    fence = ScheduleBatchQueries(parameters, commands, commandCount, results, minimumCommandsPerJob, 1, exception);
}

void BindBatches()
{
    BindBatch<RaycastCommand>("QuarnEngine.RaycastCommand::ScheduleRaycastBatch_Injected");
    BindBatch<SpherecastCommand>("QuarnEngine.SpherecastCommand::ScheduleSpherecastBatch_Injected");
    BindBatch<CapsulecastCommand>("QuarnEngine.CapsulecastCommand::ScheduleCapsulecastBatch_Injected");
    BindBatch<BoxcastCommand>("QuarnEngine.BoxcastCommand::ScheduleBoxcastBatch_Injected");
    BindBatch<OverlapSphereCommand>("QuarnEngine.OverlapSphereCommand::ScheduleOverlapSphereBatch_Injected");
    BindBatch<OverlapBoxCommand>("QuarnEngine.OverlapBoxCommand::ScheduleOverlapBoxBatch_Injected");
    BindBatch<OverlapCapsuleCommand>("QuarnEngine.OverlapCapsuleCommand::ScheduleOverlapCapsuleBatch_Injected");
    BindInternalCall<&ScheduleClosestPointCommandBatch>(
        "QuarnEngine.ClosestPointCommand::ScheduleClosestPointCommandBatch_Injected");
}
} // namespace

void BindQueryCalls()
{
    BindRays();
    BindSpheres();
    BindCapsules();
    BindBoxes();
    BindSingleColliders();
    BindBatches();
}
