#pragma once

#include "ScriptClasses/Jobs.h"
#include "ScriptClasses/PhysicsQueries.h"

namespace QuarnEngine
{

/// Chooses the colliders that are found, and tells which of them count as a hit.
struct QueryParameters
{
    int32_t layers = kDefaultRaycastLayers;
    bool hitMultipleFaces = false; ///< finds several triangles of a mesh. Only rays do that.
    QueryTriggerInteraction triggers = QueryTriggerInteraction::kUseGlobal;
    bool hitBackfaces = false;
};

struct ColliderHit
{
    int32_t colliderInstanceID = 0;
};

// Many queries at once, answered by jobs:
//
//     std::vector<RaycastCommand> commands = ...;
//     std::vector<RaycastHit> hits(commands.size());
//     JobHandle job = ScheduleBatch<RaycastCommand>(commands, hits);
//     ...
//     job.Complete();
//
// The hits of a command end with one without a collider, if there is room. Commands and results must last until the job
// is done.

struct RaycastCommand
{
    using Result = RaycastHit;
    static constexpr CallName kCall = "QuarnEngine.RaycastCommand::ScheduleRaycastBatch_Injected";

    Vector3 from;
    Vector3 direction;
    PhysicsScene scene;
    float distance = kEndless;
    QueryParameters parameters;
};

struct SpherecastCommand
{
    using Result = RaycastHit;
    static constexpr CallName kCall = "QuarnEngine.SpherecastCommand::ScheduleSpherecastBatch_Injected";

    Vector3 origin;
    float radius = 0;
    Vector3 direction;
    float distance = kEndless;
    PhysicsScene scene;
    QueryParameters parameters;
};

struct CapsulecastCommand
{
    using Result = RaycastHit;
    static constexpr CallName kCall = "QuarnEngine.CapsulecastCommand::ScheduleCapsulecastBatch_Injected";

    Vector3 point1;
    Vector3 point2;
    float radius = 0;
    Vector3 direction;
    float distance = kEndless;
    PhysicsScene scene;
    QueryParameters parameters;
};

struct BoxcastCommand
{
    using Result = RaycastHit;
    static constexpr CallName kCall = "QuarnEngine.BoxcastCommand::ScheduleBoxcastBatch_Injected";

    Vector3 center;
    Vector3 halfExtents;
    Quaternion orientation;
    Vector3 direction;
    float distance = kEndless;
    PhysicsScene scene;
    QueryParameters parameters;
};

struct OverlapSphereCommand
{
    using Result = ColliderHit;
    static constexpr CallName kCall = "QuarnEngine.OverlapSphereCommand::ScheduleOverlapSphereBatch_Injected";

    Vector3 point;
    float radius = 0;
    PhysicsScene scene;
    QueryParameters parameters;
};

struct OverlapBoxCommand
{
    using Result = ColliderHit;
    static constexpr CallName kCall = "QuarnEngine.OverlapBoxCommand::ScheduleOverlapBoxBatch_Injected";

    Vector3 center;
    Vector3 halfExtents;
    Quaternion orientation;
    PhysicsScene scene;
    QueryParameters parameters;
};

struct OverlapCapsuleCommand
{
    using Result = ColliderHit;
    static constexpr CallName kCall = "QuarnEngine.OverlapCapsuleCommand::ScheduleOverlapCapsuleBatch_Injected";

    Vector3 point0;
    Vector3 point1;
    float radius = 0;
    PhysicsScene scene;
    QueryParameters parameters;
};

/// Asks for the closest point of a collider.
struct ClosestPointCommand
{
    using Result = Vector3;
    static constexpr CallName kCall = "QuarnEngine.ClosestPointCommand::ScheduleClosestPointCommandBatch_Injected";

    Vector3 point;
    int32_t colliderInstanceID = 0;
    Vector3 position; ///< the collider is treated as if it were here
    Quaternion rotation;
    Vector3 scale = {1, 1, 1};
};

JobScheduleParameters GetBatchQueryParameters(JobHandle dependsOn);

/// Throws a System.InvalidOperationException if there is no room for a command's hits.
void CheckBatchResults(size_t commandCount, size_t resultCount, int32_t maxHits);

template <class Command>
JobHandle ScheduleBatch(std::span<Command> commands, std::span<typename Command::Result> results, int32_t maxHits = 1,
                        int32_t minCommandsPerJob = 32, JobHandle dependsOn = {})
{
    CheckBatchResults(commands.size(), results.size(), maxHits);
    const JobScheduleParameters parameters = GetBatchQueryParameters(dependsOn);
    const auto commandCount = int32_t(commands.size()), resultCount = int32_t(results.size());
    if constexpr (std::is_same_v<Command, ClosestPointCommand>)
        return CallEngine<Command::kCall, JobHandle>(parameters, commands.data(), commandCount, results.data(),
                                                     resultCount, minCommandsPerJob);
    else
        return CallEngine<Command::kCall, JobHandle>(parameters, commands.data(), commandCount, results.data(),
                                                     resultCount, minCommandsPerJob, maxHits);
}

} // namespace QuarnEngine
