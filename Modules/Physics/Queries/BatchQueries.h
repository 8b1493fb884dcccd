#pragma once

#include "Runtime/Jobs/ScriptJobs/ScriptJobs.h"
#include "Runtime/Math/Quaternionf.h"

struct RaycastHit;
enum QueryTriggerInteraction : int32_t;

// Many queries at once, answered by jobs. Scripts fill the commands and read the results, byte for byte; both must last
// until the job is done. Every command has `maxHits` places for its results: behind the last hit one is cleared, if
// there is room, and what lies behind that stays as it was. With one place, casts tell the closest hit.
//
// Nothing in the physics may change meanwhile: wait for the job before you change something.

struct ColliderHit
{
    int32_t colliderID;
};

struct QueryParameters
{
    int32_t layerMask;
    bool hitMultipleFaces; ///< of a mesh; for rays alone
    QueryTriggerInteraction hitTriggers;
    bool hitBackfaces;
};
static_assert(sizeof(QueryParameters) == 16);

struct RaycastCommand
{
    using Result = RaycastHit;

    Vector3f from;
    Vector3f direction;
    uint32_t physicsScene;
    float distance;
    QueryParameters parameters;
};
static_assert(sizeof(RaycastCommand) == 48);

struct SpherecastCommand
{
    using Result = RaycastHit;

    Vector3f origin;
    float radius;
    Vector3f direction;
    float distance;
    uint32_t physicsScene;
    QueryParameters parameters;
};
static_assert(sizeof(SpherecastCommand) == 52);

struct CapsulecastCommand
{
    using Result = RaycastHit;

    Vector3f point1;
    Vector3f point2;
    float radius;
    Vector3f direction;
    float distance;
    uint32_t physicsScene;
    QueryParameters parameters;
};
static_assert(sizeof(CapsulecastCommand) == 64);

struct BoxcastCommand
{
    using Result = RaycastHit;

    Vector3f center;
    Vector3f halfExtents;
    Quaternionf orientation;
    Vector3f direction;
    float distance;
    uint32_t physicsScene;
    QueryParameters parameters;
};
static_assert(sizeof(BoxcastCommand) == 76);

struct OverlapSphereCommand
{
    using Result = ColliderHit;

    Vector3f point;
    float radius; ///< one that is too large is made smaller
    uint32_t physicsScene;
    QueryParameters parameters;
};
static_assert(sizeof(OverlapSphereCommand) == 36);

struct OverlapBoxCommand
{
    using Result = ColliderHit;

    Vector3f center;
    Vector3f halfExtents;
    Quaternionf orientation;
    uint32_t physicsScene;
    QueryParameters parameters;
};
static_assert(sizeof(OverlapBoxCommand) == 60);

struct OverlapCapsuleCommand
{
    using Result = ColliderHit;

    Vector3f point0;
    Vector3f point1;
    float radius;
    uint32_t physicsScene;
    QueryParameters parameters;
};
static_assert(sizeof(OverlapCapsuleCommand) == 48);

struct ClosestPointCommand
{
    using Result = Vector3f;

    Vector3f point;
    int32_t colliderID;
    Vector3f position; ///< where the collider is thought to be
    Quaternionf rotation;
    Vector3f scale;
};
static_assert(sizeof(ClosestPointCommand) == 56);

template <class Command>
JobFence ScheduleBatchQueries(const ScriptJobParameters& parameters, Command* commands, int32_t commandCount,
                              typename Command::Result* results, int32_t minimumCommandsPerJob, int32_t maxHits,
                              ScriptingExceptionPtr* exception);
