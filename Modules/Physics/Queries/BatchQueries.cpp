#include "Modules/Physics/Queries/BatchQueries.h"

#include "Modules/Physics/Colliders/Collider.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/Queries/SceneQuery.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cmath>

namespace
{
/// The places for the results of a command.
template <class Result>
struct Slots
{
    bool Add(const Result& result)
    {
        results[count++] = result;
        return count < capacity;
    }
    /// Marks the end of the results behind the last hit.
    void Close()
    {
        if (count < capacity)
            results[count] = Result{};
    }
    void ClearAll() { std::fill_n(results, capacity, Result{}); }

    Result* results;
    int32_t capacity;
    int32_t count = 0;
};

QueryMask GetMask(const QueryParameters& parameters)
{
    return {.layers = uint32_t(parameters.layerMask), .triggers = parameters.hitTriggers};
}

PxHitFlags GetHitFlags(const QueryParameters& parameters)
{
    PxHitFlags flags = kDescribeHit;
    if (parameters.hitBackfaces)
        flags |= PxHitFlag::eMESH_BOTH_SIDES;
    return flags;
}

const PxScene* FindScene(uint32_t handle)
{
    const PhysicsSceneRecord* scene = GetPhysicsSceneRecord(handle);
    return scene ? scene->GetPxScene() : nullptr;
}

bool HasDirection(const Vector3f& direction)
{
    return SqrMagnitude(direction) >= 0.00001F;
}

/// Runs a query. With one place it takes the closest hit, and with several it takes any. `run` gets the callback and
/// the filter.
template <class Hit, class Run>
void Collect(const QueryParameters& parameters, Slots<RaycastHit>& slots, Run run)
{
    if (slots.capacity == 1)
    {
        PxHitBuffer<Hit> buffer;
        QueryFilter filter(GetMask(parameters), PxQueryHitType::eBLOCK);
        run(buffer, filter);
        if (buffer.hasBlock)
            slots.Add(ConvertHit(buffer.block));
    }
    else
    {
        const auto add = [&](const Hit& hit) { return slots.Add(ConvertHit(hit)); };
        HitVisitor<Hit, decltype(add)> visitor(add);
        QueryFilter filter(GetMask(parameters), PxQueryHitType::eTOUCH);
        run(visitor, filter);
    }
    slots.Close();
}

void Execute(const RaycastCommand& command, Slots<RaycastHit> slots)
{
    if (!HasDirection(command.direction))
        return slots.ClearAll();
    const PxScene* scene = FindScene(command.physicsScene);
    if (!scene)
        return slots.Close();
    PxHitFlags flags = GetHitFlags(command.parameters);
    if (command.parameters.hitMultipleFaces)
        flags |= PxHitFlag::eMESH_MULTIPLE;
    Collect<PxRaycastHit>(command.parameters, slots,
                          [&](PxRaycastCallback& callback, QueryFilter& filter)
                          {
                              scene->raycast(ToPx(command.from), ToPx(command.direction),
                                             std::min(command.distance, PX_MAX_F32), callback, flags,
                                             PxQueryFilterData(kQueryWithPostFilter), &filter);
                          });
}

template <class Command>
void ExecuteCast(const Command& command, const QueryShape& shape, Slots<RaycastHit> slots)
{
    const PxScene* scene = HasDirection(command.direction) ? FindScene(command.physicsScene) : nullptr;
    if (!scene)
        return slots.ClearAll();
    Collect<PxSweepHit>(command.parameters, slots,
                        [&](PxSweepCallback& callback, QueryFilter& filter)
                        {
                            scene->sweep(shape.geometry.any(), shape.pose, ToPx(command.direction),
                                         std::min(command.distance, PX_MAX_F32), callback,
                                         GetHitFlags(command.parameters), PxQueryFilterData(kQueryWithPostFilter),
                                         &filter);
                        });
}

void Execute(const SpherecastCommand& command, Slots<RaycastHit> slots)
{
    ExecuteCast(command, QueryShape::Sphere(command.origin, command.radius), slots);
}

void Execute(const CapsulecastCommand& command, Slots<RaycastHit> slots)
{
    ExecuteCast(command, QueryShape::Capsule(command.point1, command.point2, command.radius), slots);
}

void Execute(const BoxcastCommand& command, Slots<RaycastHit> slots)
{
    ExecuteCast(command, QueryShape::Box(command.center, command.halfExtents, command.orientation), slots);
}

/// `complaint` says what is wrong with the shape, if anything is.
template <class Command>
void ExecuteOverlap(const Command& command, const QueryShape& shape, const char* complaint, Slots<ColliderHit> slots)
{
    const PxScene* scene = FindScene(command.physicsScene);
    if (!scene)
    {
        LogWarning("Physics scene was not found!");
        return;
    }
    if (complaint)
    {
        LogWarning("%s", complaint);
        return slots.ClearAll();
    }
    const auto add = [&](const PxOverlapHit& hit)
    {
        const Collider* collider = GetCollider(*hit.shape);
        return !collider || slots.Add({collider->GetInstanceID()});
    };
    HitVisitor<PxOverlapHit, decltype(add)> visitor(add);
    QueryFilter filter(GetMask(command.parameters), PxQueryHitType::eTOUCH);
    scene->overlap(shape.geometry.any(), shape.pose, visitor, PxQueryFilterData(kQueryWithoutPostFilter), &filter);
    slots.Close();
}

bool IsSize(float size)
{
    return std::isfinite(size) && size > 0;
}

void Execute(OverlapSphereCommand& command, Slots<ColliderHit> slots)
{
    command.radius = std::min(command.radius, kLargestOverlapRadius);
    ExecuteOverlap(command, QueryShape::Sphere(command.point, command.radius),
                   command.radius >= 0 ? nullptr : "Cannot create a sphere from provided input!", slots);
}

void Execute(const OverlapBoxCommand& command, Slots<ColliderHit> slots)
{
    const Vector3f& size = command.halfExtents;
    const bool isBox = IsSize(size.x) && IsSize(size.y) && IsSize(size.z);
    ExecuteOverlap(command, QueryShape::Box(command.center, size, command.orientation),
                   isBox ? nullptr : "Box half extents should consist of finite floating-point numbers!", slots);
}

void Execute(const OverlapCapsuleCommand& command, Slots<ColliderHit> slots)
{
    const bool isCapsule = IsSize(command.radius) && IsSize(Magnitude(command.point1 - command.point0) * 0.5F);
    ExecuteOverlap(command, QueryShape::Capsule(command.point0, command.point1, command.radius),
                   isCapsule ? nullptr : "Cannot create a capsule from provided input!", slots);
}

void Execute(const ClosestPointCommand& command, Slots<Vector3f> slots)
{
    Object* object = Object::IDToPointerThreadSafe(command.colliderID);
    const auto* collider = dynamic_object_cast<Collider>(object);
    if (!object)
        LogWarning("Failed to resolve instance id: %d", command.colliderID);
    else if (!collider)
        LogWarning("Resolved the instance id to a valid object, but that object doesn't have Collider attached: %d",
                   command.colliderID);
    slots.Add(
        collider ? SceneQuery::ClosestPoint(command.point, *collider, command.position, command.rotation, command.scale)
                 : command.point);
}

template <class Command>
void RunBatch(void* userData, uint32_t participant)
{
    using Result = typename Command::Result;
    auto& job = *static_cast<BatchQueryJobData*>(userData);
    auto* commands = static_cast<Command*>(job.commands);
    auto* results = static_cast<Result*>(job.results);
    const auto maxHits = int32_t(job.value);
    for (int32_t begin, end; GetWorkStealingRange(job.ranges, int32_t(participant), begin, end);)
        for (int32_t i = begin; i < end; ++i)
            Execute(commands[i], Slots<Result>{results + size_t(i) * maxHits, maxHits});
}
} // namespace

template <class Command>
JobFence ScheduleBatchQueries(const ScriptJobParameters& parameters, Command* commands, int32_t commandCount,
                              typename Command::Result* results, int32_t minimumCommandsPerJob, int32_t maxHits,
                              ScriptingExceptionPtr* exception)
{
    if (commandCount < 1 || maxHits < 1)
        return parameters.dependsOn;
    for (PhysicsSceneRecord* scene : GetPhysicsScenes())
        scene->GetPxScene()->flushQueryUpdates(); // or all jobs would wait for the first one to do it
    const JobFence fence = ScheduleBatchQueryJob(parameters, commands, commandCount, results, uint64_t(maxHits),
                                                 minimumCommandsPerJob, &RunBatch<Command>, exception);
    if (!fence.IsEmpty())
        GetPhysicsManager().AddPendingQueryFence(fence);
    return fence;
}

#define SCHEDULE_BATCH(Command)                                                                                        \
    template JobFence ScheduleBatchQueries(const ScriptJobParameters&, Command*, int32_t, Command::Result*, int32_t,   \
                                           int32_t, ScriptingExceptionPtr*);
SCHEDULE_BATCH(RaycastCommand)
SCHEDULE_BATCH(SpherecastCommand)
SCHEDULE_BATCH(CapsulecastCommand)
SCHEDULE_BATCH(BoxcastCommand)
SCHEDULE_BATCH(OverlapSphereCommand)
SCHEDULE_BATCH(OverlapBoxCommand)
SCHEDULE_BATCH(OverlapCapsuleCommand)
SCHEDULE_BATCH(ClosestPointCommand)
#undef SCHEDULE_BATCH
