/*
 * Gives scripts the engine's navigation: most methods hand their arguments to the engine function
 * named in CallEngine, and the state stays in the engine. Ground starts as sources, which
 * NavMeshBuilder builds into NavMeshData by the settings of an agent type. NavMesh adds the data
 * and returns a handle, which is needed to remove them; from then on agents and path searches can
 * use the ground. The experimental part lets jobs search in steps, with a query that has to be
 * disposed of by hand. Structs cross to the engine whole, so the order and types of their fields
 * have to stay.
 */
#pragma once

#include "ScriptClasses/PhysicsCommands.h"

#include <span>

namespace QuarnEngine::AI
{

/// Says how a navigation mesh is built for one type of agents.
struct NavMeshBuildSettings
{
    // Asks the engine what is wrong with these settings for ground of the given bounds. There is
    // one text for each message, and none if the engine has nothing to say.
    std::vector<std::string> GetValidationReport(const Bounds& bounds) const
    {
        // The texts are copied into std::strings, so the report doesn't depend on the engine's
        // string objects after the call.
        std::vector<std::string> report;
        for (System::String* message :
             *CallEngine<"QuarnEngine.AI.NavMeshBuildSettings::InternalValidationReport_Injected",
                         Array<System::String*>*>(*this, bounds))
            report.push_back(message->Utf8());
        return report;
    }

    // Ties the settings to agents: NavMeshAgent::SetAgentTypeID, the NavMeshData constructor and
    // the searches for one type take this same number. It isn't the index that GetSettingsByIndex
    // takes.
    int32_t agentTypeID = 0;
    float agentRadius = 0, agentHeight = 0, agentSlope = 0, agentClimb = 0;
    float ledgeDropHeight = 0, maxJumpAcrossDistance = 0, minRegionArea = 0;
    // Flags are int32_t with 0 or 1 and not bool, as the engine has four bytes for each. A size
    // counts only with the flag before it: voxelSize = 0.1 does nothing while overridesVoxelSize
    // is 0.
    int32_t overridesVoxelSize = 0;
    float voxelSize = 0;
    int32_t overridesTileSize = 0;
    int32_t tileSize = 0;
    int32_t buildsHeightMesh = 0;
    uint32_t maxJobWorkers = 0;
    int32_t preservesTilesOutsideBounds = 0; ///< also those that lie only partly within
    uint8_t debugFlags = 0;
};

/// A navigation mesh as an asset.
struct NavMeshData : Object
{
    // Doesn't call Internal_Create, so no data come into being in the engine. Scripts that want
    // new data use the constructor with the agent type.
    NavMeshData() {}
    // The new data have no ground yet. NavMeshBuilder has to fill them, and
    // NavMesh::AddNavMeshData has to add them, before agents can walk there.
    explicit NavMeshData(int32_t agentTypeID)
    {
        CallEngine<"QuarnEngine.AI.NavMeshData::Internal_Create">(this, agentTypeID);
    }

    Bounds GetSourceBounds()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshData::get_sourceBounds_Injected", Bounds>(this);
    }
    Vector3 GetPosition() { return CallEngine<"QuarnEngine.AI.NavMeshData::get_position_Injected", Vector3>(this); }
    void SetPosition(const Vector3& position)
    {
        CallEngine<"QuarnEngine.AI.NavMeshData::set_position_Injected">(this, position);
    }
    Quaternion GetRotation()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshData::get_rotation_Injected", Quaternion>(this);
    }
    void SetRotation(const Quaternion& rotation)
    {
        CallEngine<"QuarnEngine.AI.NavMeshData::set_rotation_Injected">(this, rotation);
    }
    bool HasHeightMeshData() { return CallEngine<"QuarnEngine.AI.NavMeshData::get_hasHeightMeshData", bool>(this); }
    // The result is a copy. Changes to it reach the data only when it is passed to NavMeshBuilder
    // for another build.
    NavMeshBuildSettings GetBuildSettings()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshData::get_buildSettings_Injected", NavMeshBuildSettings>(this);
    }
};

// The answer of rays, edge searches and samples, which the engine writes through a pointer. The
// mask has a bit for the area at the position, in the form that areaMask parameters have. Look at
// what the method returned before using the position.
struct NavMeshHit
{
    Vector3 position, normal;
    float distance = 0;
    int32_t mask = 0;
    int32_t hit = 0;
};

// A mask has one bit for each area, and -1 has all 32 of them set. Area 3 alone is 1 << 3 = 8, and
// everything but area 3 is kAllAreas & ~8.
constexpr int32_t kAllAreas = -1;

// The engine returns these as plain numbers from 0 to 2, so their order has to stay.
enum class NavMeshPathStatus : int32_t
{
    PathComplete,
    PathPartial, ///< the path leads as near as one can get
    PathInvalid
};

/// A way over the ground, from corner to corner.
struct NavMeshPath final : System::Object
{
    // Makes the engine's path, which this object owns until its destructor gives it back. The path
    // has no corners until a search such as NavMesh::CalculatePath fills it, and it can be used
    // for many searches.
    NavMeshPath() : m_Ptr(CallEngine<"QuarnEngine.AI.NavMeshPath::InitializeNavMeshPath", void*>()) {}
    // Destructors are noexcept unless they say otherwise, and an exception from the engine call
    // would then end the program. noexcept(false) lets it through to the caller.
    ~NavMeshPath() noexcept(false) { CallEngine<"QuarnEngine.AI.NavMeshPath::DestroyNavMeshPath">(m_Ptr); }

    // This and the methods below pass the object, not m_Ptr, and the engine gets the pointer out
    // of it. Check the status after a search, as a path that was found can still be partial.
    NavMeshPathStatus GetStatus()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshPath::get_status", NavMeshPathStatus>(this);
    }
    // Makes a new array with each call. Code that runs every frame does better to keep an array
    // and use GetCornersNonAlloc.
    Array<Vector3>* GetCorners()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshPath::CalculateCornersInternal", Array<Vector3>*>(this);
    }
    /// Gets the corners, and returns how many there are. It needs room for at least two.
    int32_t GetCornersNonAlloc(Array<Vector3>* results)
    {
        return CallEngine<"QuarnEngine.AI.NavMeshPath::GetCornersNonAlloc", int32_t>(this, results);
    }
    void ClearCorners() { CallEngine<"QuarnEngine.AI.NavMeshPath::ClearCornersInternal">(this); }

private:
    // The engine's path, which the engine also reads from this object. So the field has to keep
    // its type and its place.
    void* m_Ptr;
};

/// A link that a script adds, and its ground.
struct NavMeshLinkData
{
    // Both ends are relative to the position and rotation given to NavMesh::AddLink. With ends {0,
    // 0, 0} and {0, 0, 4}, a position of {10, 0, 0} and no rotation, the link goes from {10, 0, 0}
    // to {10, 0, 4}.
    Vector3 startPosition, endPosition;
    // Negative means that the cost of the area counts, as with OffMeshLink::GetCostOverride.
    float costModifier = -1;
    int32_t bidirectional = 0;
    float width = 0;
    int32_t area = 0;
    int32_t agentTypeID = 0;
};

// The ground as triangles. Triangle t has its corners at vertices[indices[3 * t]] and the two that
// follow in indices, and its area is areas[t]. So 6 indices make 2 triangles, and there are 2
// areas.
struct NavMeshTriangulation
{
    Array<Vector3>* vertices = nullptr;
    Array<int32_t>* indices = nullptr;
    Array<int32_t>* areas = nullptr;
};

/// The ground of all scenes. Handles are 0 for nothing.
///
///     int32_t ground = NavMesh::AddNavMeshData(data);
///     auto* path = New<NavMeshPath>();
///     if (NavMesh::CalculatePath(here, there, kAllAreas, path))
///         path->GetCorners() ...
struct NavMesh
{
    /// Called before agents move.
    static inline std::function<void()> onPreUpdate;

    /// Returns true if something is in the way.
    static bool Raycast(const Vector3& source, const Vector3& target, NavMeshHit* hit, int32_t areaMask)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::Raycast_Injected", bool>(source, target, hit, areaMask);
    }
    // The methods ending in For ask about the ground of one agent type; their namesakes don't name
    // a type. The type comes before the mask, and both are int32_t, so the compiler won't notice
    // if they are swapped.
    static bool RaycastFor(const Vector3& source, const Vector3& target, NavMeshHit* hit, int32_t agentTypeID,
                           int32_t areaMask)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::RaycastFilter_Injected", bool>(source, target, hit, agentTypeID,
                                                                                  areaMask);
    }
    // Finds the nearest border of the ground, for instance to keep away from it or to take cover.
    // The source should be on the ground: use SamplePosition first if it may not be.
    static bool FindClosestEdge(const Vector3& source, NavMeshHit* hit, int32_t areaMask)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::FindClosestEdge_Injected", bool>(source, hit, areaMask);
    }
    static bool FindClosestEdgeFor(const Vector3& source, NavMeshHit* hit, int32_t agentTypeID, int32_t areaMask)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::FindClosestEdgeFilter_Injected", bool>(source, hit, agentTypeID,
                                                                                          areaMask);
    }
    // Finds the ground nearest to the source, at most maxDistance away. Use it to bring a free
    // position, such as that of a click, onto the ground before a path is searched. If it returns
    // false, no ground was near enough, and the hit has no position to go to.
    static bool SamplePosition(const Vector3& source, NavMeshHit* hit, float maxDistance, int32_t areaMask)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::SamplePosition_Injected", bool>(source, hit, maxDistance, areaMask);
    }
    static bool SamplePositionFor(const Vector3& source, NavMeshHit* hit, float maxDistance, int32_t agentTypeID,
                                  int32_t areaMask)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::SamplePositionFilter_Injected", bool>(source, hit, maxDistance,
                                                                                         agentTypeID, areaMask);
    }
    // Searches the whole way before it returns, unlike NavMeshAgent::SetDestination, which may
    // leave the path pending. What the path held before is replaced. True covers partial paths
    // too, so ask GetStatus whether the target can be reached.
    static bool CalculatePath(const Vector3& source, const Vector3& target, int32_t areaMask, NavMeshPath* path)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::CalculatePathInternal_Injected", bool>(source, target, areaMask,
                                                                                          path);
    }
    // The costs are indexed by area and count for this search alone; those set with SetAreaCost
    // stay as they are. The path comes before the type and the mask here, while CalculatePath has
    // it last.
    static bool CalculatePathFor(const Vector3& source, const Vector3& target, NavMeshPath* path, int32_t agentTypeID,
                                 int32_t areaMask, Array<float>* costs)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::CalculatePathFilterInternal_Injected", bool>(
            source, target, path, agentTypeID, areaMask, costs);
    }
    static NavMeshTriangulation CalculateTriangulation()
    {
        NavMeshTriangulation triangulation;
        // The engine fills the struct through this pointer, whereas the other getters name their
        // struct as the result type of CallEngine. The struct lives in this frame, which is
        // enough, as it is filled when the call returns.
        CallEngine<"QuarnEngine.AI.NavMesh::CalculateTriangulation_Injected">(&triangulation);
        return triangulation;
    }

    // Takes the number of an area, from 0 to 31, not a mask. NavMeshAgent::SetAreaCost sets the
    // cost for a single agent instead.
    static void SetAreaCost(int32_t area, float cost) { CallEngine<"QuarnEngine.AI.NavMesh::SetAreaCost">(area, cost); }
    static float GetAreaCost(int32_t area) { return CallEngine<"QuarnEngine.AI.NavMesh::GetAreaCost", float>(area); }
    // Returns the number of the area. Methods with an areaMask need the bit: for area 3 pass 1 <<
    // 3, which is 8, since 3 itself would mean areas 0 and 1.
    static int32_t GetAreaFromName(std::string_view name)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::GetAreaFromName", int32_t>(name);
    }
    static float GetAvoidancePredictionTime()
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::get_avoidancePredictionTime", float>();
    }
    static void SetAvoidancePredictionTime(float seconds)
    {
        CallEngine<"QuarnEngine.AI.NavMesh::set_avoidancePredictionTime">(seconds);
    }
    /// Returns the limit for all agents together. At first it is 100, which is little for hundreds of agents: most
    /// stand and wait for a path.
    static int32_t GetPathfindingIterationsPerFrame()
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::get_pathfindingIterationsPerFrame", int32_t>();
    }
    // All agents share this limit. A higher one gives waiting agents their paths sooner, but lets
    // path searches take more time from each frame.
    static void SetPathfindingIterationsPerFrame(int32_t iterations)
    {
        CallEngine<"QuarnEngine.AI.NavMesh::set_pathfindingIterationsPerFrame">(iterations);
    }

    /// Adds ground, and returns the handle for RemoveNavMeshData. The ground stays until then, or until its data are
    /// destroyed, even if the scene is gone whose script has added it.
    static int32_t AddNavMeshData(NavMeshData* data)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::AddNavMeshDataInternal", int32_t>(data);
    }
    // Puts the ground at a place other than where it was built. The same data can be added again
    // and again this way, say for equal rooms, and each copy has a handle of its own.
    static int32_t AddNavMeshData(NavMeshData* data, const Vector3& position, const Quaternion& rotation)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::AddNavMeshDataTransformedInternal_Injected", int32_t>(data, position,
                                                                                                         rotation);
    }
    static void RemoveNavMeshData(int32_t handle)
    {
        CallEngine<"QuarnEngine.AI.NavMesh::RemoveNavMeshDataInternal">(handle);
    }
    // Also removes ground that other scripts or the scenes have brought along. Handles kept from
    // before then name nothing, so RemoveNavMeshData has no more to do for them.
    static void RemoveAllNavMeshData() { CallEngine<"QuarnEngine.AI.NavMesh::RemoveAllNavMeshData">(); }
    static bool IsValidNavMeshData(int32_t handle)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::IsValidNavMeshDataHandle", bool>(handle);
    }
    // Notes which object the ground belongs to, by what Object::GetInstanceID returns. GetOwner
    // and NavMeshAgent::GetNavMeshOwner find it again from there, so a script can tell on whose
    // ground an agent stands. Returns whether the engine took it.
    static bool SetOwner(int32_t handle, int32_t instanceID)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::InternalSetOwner", bool>(handle, instanceID);
    }
    static Object* GetOwner(int32_t handle)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::InternalGetOwner", Object*>(handle);
    }

    // Returns a handle for the methods with Link in their names. Handles of links and of ground
    // are both int32_t, but they aren't interchangeable: RemoveNavMeshData doesn't remove a link.
    static int32_t AddLink(const NavMeshLinkData& link, const Vector3& position, const Quaternion& rotation)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::AddLinkInternal_Injected", int32_t>(link, position, rotation);
    }
    static void RemoveLink(int32_t handle) { CallEngine<"QuarnEngine.AI.NavMesh::RemoveLinkInternal">(handle); }
    static bool IsValidLink(int32_t handle)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::IsValidLinkHandle", bool>(handle);
    }
    static bool SetLinkOwner(int32_t handle, int32_t instanceID)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::InternalSetLinkOwner", bool>(handle, instanceID);
    }
    static Object* GetLinkOwner(int32_t handle)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::InternalGetLinkOwner", Object*>(handle);
    }

    // Adds settings for a new agent type and returns a copy with its agentTypeID. Keep that
    // number: RemoveSettings needs it. Changing the copy doesn't change what the engine keeps, so
    // pass it to NavMeshBuilder yourself.
    static NavMeshBuildSettings CreateSettings()
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::CreateSettings_Injected", NavMeshBuildSettings>();
    }
    static void RemoveSettings(int32_t agentTypeID)
    {
        CallEngine<"QuarnEngine.AI.NavMesh::RemoveSettings">(agentTypeID);
    }
    static int32_t GetSettingsCount() { return CallEngine<"QuarnEngine.AI.NavMesh::GetSettingsCount", int32_t>(); }
    static NavMeshBuildSettings GetSettingsByID(int32_t agentTypeID)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::GetSettingsByID_Injected", NavMeshBuildSettings>(agentTypeID);
    }
    // Goes through the settings with indices from 0 up to GetSettingsCount() - 1. An index isn't
    // an agent type: take agentTypeID from the result for GetSettingsByID and the rest.
    static NavMeshBuildSettings GetSettingsByIndex(int32_t index)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::GetSettingsByIndex_Injected", NavMeshBuildSettings>(index);
    }
    static System::String* GetSettingsNameFromID(int32_t agentTypeID)
    {
        return CallEngine<"QuarnEngine.AI.NavMesh::GetSettingsNameFromID", System::String*>(agentTypeID);
    }
};

/// Connects two places over something that isn't ground.
struct OffMeshLink : Behaviour
{
    // Has nothing to do, as components are added to a game object with AddComponent, and their
    // values are in the engine.
    OffMeshLink() {}

    bool GetActivated() { return CallEngine<"QuarnEngine.AI.OffMeshLink::get_activated", bool>(this); }
    void SetActivated(bool value) { CallEngine<"QuarnEngine.AI.OffMeshLink::set_activated">(this, value); }
    /// Returns whether somebody is on the link.
    bool GetOccupied() { return CallEngine<"QuarnEngine.AI.OffMeshLink::get_occupied", bool>(this); }
    /// Returns the cost of the link. If it is negative, the area's cost counts.
    float GetCostOverride() { return CallEngine<"QuarnEngine.AI.OffMeshLink::get_costOverride", float>(this); }
    // Any negative value gives the decision back to the area. A value of 0 or more replaces the
    // area's cost for this link alone.
    void SetCostOverride(float value) { CallEngine<"QuarnEngine.AI.OffMeshLink::set_costOverride">(this, value); }
    bool GetBiDirectional() { return CallEngine<"QuarnEngine.AI.OffMeshLink::get_biDirectional", bool>(this); }
    void SetBiDirectional(bool value) { CallEngine<"QuarnEngine.AI.OffMeshLink::set_biDirectional">(this, value); }
    int32_t GetArea() { return CallEngine<"QuarnEngine.AI.OffMeshLink::get_area", int32_t>(this); }
    // Takes the number of one area, not a mask. Whether an agent may use the link depends on that
    // area's bit in the agent's mask.
    void SetArea(int32_t value) { CallEngine<"QuarnEngine.AI.OffMeshLink::set_area">(this, value); }
    bool GetAutoUpdatePositions()
    {
        return CallEngine<"QuarnEngine.AI.OffMeshLink::get_autoUpdatePositions", bool>(this);
    }
    // If this is on, the link follows its two transforms by itself. If it is off, moving them has
    // no effect until UpdatePositions is called, which saves work for links that seldom move.
    void SetAutoUpdatePositions(bool value)
    {
        CallEngine<"QuarnEngine.AI.OffMeshLink::set_autoUpdatePositions">(this, value);
    }
    Transform* GetStartTransform()
    {
        return CallEngine<"QuarnEngine.AI.OffMeshLink::get_startTransform", Transform*>(this);
    }
    void SetStartTransform(Transform* value)
    {
        CallEngine<"QuarnEngine.AI.OffMeshLink::set_startTransform">(this, value);
    }
    Transform* GetEndTransform()
    {
        return CallEngine<"QuarnEngine.AI.OffMeshLink::get_endTransform", Transform*>(this);
    }
    void SetEndTransform(Transform* value) { CallEngine<"QuarnEngine.AI.OffMeshLink::set_endTransform">(this, value); }
    /// Tells the link that its ends have moved.
    void UpdatePositions() { CallEngine<"QuarnEngine.AI.OffMeshLink::UpdatePositions">(this); }
};

/// Tells of a link that an agent is on, or comes to.
struct OffMeshLinkData
{
    // The struct has just the instance ID, so the link is looked up with each call. Keep the
    // result if you need it several times in a row.
    OffMeshLink* GetOffMeshLink() const
    {
        return CallEngine<"QuarnEngine.AI.OffMeshLinkData::GetOffMeshLinkInternal", OffMeshLink*>(instanceID);
    }

    // Look at valid first: if it is 0, as in a new struct, there is no such link and the other
    // fields mean nothing. Like activated, it is a flag in an int32_t.
    int32_t valid = 0, activated = 0, instanceID = 0, linkType = 0;
    Vector3 startPos, endPos;
};

/// Walks over the ground.
///
///     agent->SetDestination({8, 0, 0});
struct NavMeshAgent : Behaviour
{
    NavMeshAgent() {}

    // Asks for a path and returns before the agent has moved. True says that the request was
    // taken, not that the target can be reached: the path may come some frames later, and
    // GetPathStatus then tells how far it leads. The agent has to be on the ground.
    bool SetDestination(const Vector3& target)
    {
        return CallEngine<"QuarnEngine.AI.NavMeshAgent::SetDestination_Injected", bool>(this, target);
    }
    Vector3 GetDestination()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_destination_Injected", Vector3>(this);
    }
    // To see whether the agent has arrived, ask GetPathPending first, since the distance isn't
    // that of the new path until it is there. With a stopping distance of 0.5 and 0.4 remaining,
    // an agent with no pending path is there.
    float GetRemainingDistance()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_remainingDistance", float>(this);
    }
    Vector3 GetVelocity() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_velocity_Injected", Vector3>(this); }
    // Overrides the velocity that the agent has worked out itself. To learn where it wants to go,
    // use GetDesiredVelocity.
    void SetVelocity(const Vector3& value)
    {
        CallEngine<"QuarnEngine.AI.NavMeshAgent::set_velocity_Injected">(this, value);
    }
    Vector3 GetDesiredVelocity()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_desiredVelocity_Injected", Vector3>(this);
    }
    // The place of the agent in the engine's simulation. It is the place of the transform too
    // while GetUpdatePosition is true; otherwise the two can drift apart.
    Vector3 GetNextPosition()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_nextPosition_Injected", Vector3>(this);
    }
    // Use it when a script moves the transform itself, so that the simulated agent comes along and
    // doesn't walk ahead.
    void SetNextPosition(const Vector3& value)
    {
        CallEngine<"QuarnEngine.AI.NavMeshAgent::set_nextPosition_Injected">(this, value);
    }
    // The place the agent is heading for now, as a rule the next corner of its path.
    // GetPathEndPosition is where the path ends, and it differs from the destination if the path
    // is partial.
    Vector3 GetSteeringTarget()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_steeringTarget_Injected", Vector3>(this);
    }
    Vector3 GetPathEndPosition()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_pathEndPosition_Injected", Vector3>(this);
    }
    bool HasPath() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_hasPath", bool>(this); }
    bool GetPathPending() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_pathPending", bool>(this); }
    // Says whether the path may no longer fit, for instance because the ground under it has
    // changed. GetAutoRepath tells if the agent looks for a new one by itself.
    bool IsPathStale() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_isPathStale", bool>(this); }
    NavMeshPathStatus GetPathStatus()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_pathStatus", NavMeshPathStatus>(this);
    }
    bool IsStopped() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_isStopped", bool>(this); }
    // Halts the agent but leaves it its path, so that false lets it walk on. ResetPath takes the
    // path away, and a new destination is needed after it.
    void SetStopped(bool value) { CallEngine<"QuarnEngine.AI.NavMeshAgent::set_isStopped">(this, value); }
    // Agents that were created or moved away from the ground return false. Check it before
    // SetDestination, SetStopped or GetRemainingDistance, which need an agent on the ground.
    bool IsOnNavMesh() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_isOnNavMesh", bool>(this); }
    bool IsOnOffMeshLink() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_isOnOffMeshLink", bool>(this); }

    int32_t GetAgentTypeID() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_agentTypeID", int32_t>(this); }
    // The type decides which ground the agent can use: that of data built with settings of the
    // same agentTypeID.
    void SetAgentTypeID(int32_t value) { CallEngine<"QuarnEngine.AI.NavMeshAgent::set_agentTypeID">(this, value); }
    int32_t GetAreaMask() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_areaMask", int32_t>(this); }
    // Takes bits and not a number: 1 << 0 | 1 << 3 = 9 lets the agent onto areas 0 and 3 alone.
    void SetAreaMask(int32_t value) { CallEngine<"QuarnEngine.AI.NavMeshAgent::set_areaMask">(this, value); }
    float GetSpeed() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_speed", float>(this); }
    void SetSpeed(float value) { CallEngine<"QuarnEngine.AI.NavMeshAgent::set_speed">(this, value); }
    float GetAngularSpeed() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_angularSpeed", float>(this); }
    void SetAngularSpeed(float value) { CallEngine<"QuarnEngine.AI.NavMeshAgent::set_angularSpeed">(this, value); }
    float GetAcceleration() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_acceleration", float>(this); }
    void SetAcceleration(float value) { CallEngine<"QuarnEngine.AI.NavMeshAgent::set_acceleration">(this, value); }
    float GetStoppingDistance() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_stoppingDistance", float>(this); }
    // How far before the destination the agent stops. An agent that several others crowd around
    // may not get to a distance of 0, so leave it some room.
    void SetStoppingDistance(float value)
    {
        CallEngine<"QuarnEngine.AI.NavMeshAgent::set_stoppingDistance">(this, value);
    }
    float GetRadius() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_radius", float>(this); }
    // This is for the agent's own size when it avoids others. How far the ground keeps from walls
    // was settled by agentRadius when it was built, and doesn't change with this.
    void SetRadius(float value) { CallEngine<"QuarnEngine.AI.NavMeshAgent::set_radius">(this, value); }
    float GetHeight() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_height", float>(this); }
    void SetHeight(float value) { CallEngine<"QuarnEngine.AI.NavMeshAgent::set_height">(this, value); }
    float GetBaseOffset() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_baseOffset", float>(this); }
    void SetBaseOffset(float value) { CallEngine<"QuarnEngine.AI.NavMeshAgent::set_baseOffset">(this, value); }
    int32_t GetObstacleAvoidanceType()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_obstacleAvoidanceType", int32_t>(this);
    }
    void SetObstacleAvoidanceType(int32_t value)
    {
        CallEngine<"QuarnEngine.AI.NavMeshAgent::set_obstacleAvoidanceType">(this, value);
    }
    int32_t GetAvoidancePriority()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_avoidancePriority", int32_t>(this);
    }
    // A lower number is more important: an agent with 10 doesn't give way to one with 50, which
    // has to go around it.
    void SetAvoidancePriority(int32_t value)
    {
        CallEngine<"QuarnEngine.AI.NavMeshAgent::set_avoidancePriority">(this, value);
    }
    bool GetAutoTraverseOffMeshLink()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_autoTraverseOffMeshLink", bool>(this);
    }
    // If this is off, the agent waits at the start of a link. A script then moves it over, say
    // with a jump, and calls CompleteOffMeshLink at the end.
    void SetAutoTraverseOffMeshLink(bool value)
    {
        CallEngine<"QuarnEngine.AI.NavMeshAgent::set_autoTraverseOffMeshLink">(this, value);
    }
    bool GetAutoBraking() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_autoBraking", bool>(this); }
    void SetAutoBraking(bool value) { CallEngine<"QuarnEngine.AI.NavMeshAgent::set_autoBraking">(this, value); }
    bool GetAutoRepath() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_autoRepath", bool>(this); }
    void SetAutoRepath(bool value) { CallEngine<"QuarnEngine.AI.NavMeshAgent::set_autoRepath">(this, value); }
    bool GetUpdatePosition() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_updatePosition", bool>(this); }
    // Turn this off when something else moves the transform, such as an animation. The agent goes
    // on in the simulation, and GetNextPosition tells where it is.
    void SetUpdatePosition(bool value) { CallEngine<"QuarnEngine.AI.NavMeshAgent::set_updatePosition">(this, value); }
    bool GetUpdateRotation() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_updateRotation", bool>(this); }
    void SetUpdateRotation(bool value) { CallEngine<"QuarnEngine.AI.NavMeshAgent::set_updateRotation">(this, value); }
    bool GetUpdateUpAxis() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::get_updateUpAxis", bool>(this); }
    void SetUpdateUpAxis(bool value) { CallEngine<"QuarnEngine.AI.NavMeshAgent::set_updateUpAxis">(this, value); }

    // Puts the agent somewhere else at once, without walking there. Setting the transform instead
    // would leave the simulated agent behind. Returns false if it couldn't be put there.
    bool Warp(const Vector3& position)
    {
        return CallEngine<"QuarnEngine.AI.NavMeshAgent::Warp_Injected", bool>(this, position);
    }
    // Takes a step relative to where the agent is, and keeps it on the ground. It doesn't need a
    // path.
    void Move(const Vector3& offset) { CallEngine<"QuarnEngine.AI.NavMeshAgent::Move_Injected">(this, offset); }
    void ResetPath() { CallEngine<"QuarnEngine.AI.NavMeshAgent::ResetPath">(this); }
    // Gives the agent a path that was searched before, so it needn't wait for its own search.
    // Together with CalculatePath it lets a script look at a path and then decide whether to go.
    bool SetPath(NavMeshPath* path) { return CallEngine<"QuarnEngine.AI.NavMeshAgent::SetPath", bool>(this, path); }
    void CopyPathTo(NavMeshPath* path) { CallEngine<"QuarnEngine.AI.NavMeshAgent::CopyPathTo">(this, path); }
    // Searches from where the agent is, and writes into the given path. The agent itself doesn't
    // set out: that takes SetPath or SetDestination.
    bool CalculatePath(const Vector3& target, NavMeshPath* path)
    {
        return CallEngine<"QuarnEngine.AI.NavMeshAgent::CalculatePathInternal_Injected", bool>(this, target, path);
    }
    bool FindClosestEdge(NavMeshHit* hit)
    {
        return CallEngine<"QuarnEngine.AI.NavMeshAgent::FindClosestEdge", bool>(this, hit);
    }
    bool Raycast(const Vector3& target, NavMeshHit* hit)
    {
        return CallEngine<"QuarnEngine.AI.NavMeshAgent::Raycast_Injected", bool>(this, target, hit);
    }
    // Looks ahead along the present path, up to maxDistance, without moving the agent. It can
    // tell, for instance, that water comes within the next 2 units. The mask comes first here,
    // whereas NavMesh::SamplePosition has it last.
    bool SamplePathPosition(int32_t areaMask, float maxDistance, NavMeshHit* hit)
    {
        return CallEngine<"QuarnEngine.AI.NavMeshAgent::SamplePathPosition", bool>(this, areaMask, maxDistance, hit);
    }
    // Changes the cost for this agent alone. NavMesh::SetAreaCost is for all of them, and it
    // replaces what was set here.
    void SetAreaCost(int32_t area, float cost)
    {
        CallEngine<"QuarnEngine.AI.NavMeshAgent::SetAreaCost">(this, area, cost);
    }
    float GetAreaCost(int32_t area)
    {
        return CallEngine<"QuarnEngine.AI.NavMeshAgent::GetAreaCost", float>(this, area);
    }
    Object* GetNavMeshOwner() { return CallEngine<"QuarnEngine.AI.NavMeshAgent::GetOwnerInternal", Object*>(this); }
    // Tells of the link that the agent is on now, while GetNextOffMeshLinkData tells of the next
    // one on its path. Check valid in both, as there may be none.
    OffMeshLinkData GetCurrentOffMeshLinkData()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshAgent::GetCurrentOffMeshLinkDataInternal_Injected", OffMeshLinkData>(
            this);
    }
    OffMeshLinkData GetNextOffMeshLinkData()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshAgent::GetNextOffMeshLinkDataInternal_Injected", OffMeshLinkData>(
            this);
    }
    // Opens or closes the link that the agent is on, for other agents as well. A script can thus
    // keep a second one from stepping on it.
    void ActivateCurrentOffMeshLink(bool activated)
    {
        CallEngine<"QuarnEngine.AI.NavMeshAgent::ActivateCurrentOffMeshLink">(this, activated);
    }
    // Ends the crossing, so that the agent goes on along its path from the other end. A script
    // calls it when it has moved the agent itself.
    void CompleteOffMeshLink() { CallEngine<"QuarnEngine.AI.NavMeshAgent::CompleteOffMeshLink">(this); }
};

/// Blocks the way of agents.
struct NavMeshObstacle : Behaviour
{
    NavMeshObstacle() {}

    /// The shape is 0 for a capsule, and 1 for a box.
    int32_t GetShape() { return CallEngine<"QuarnEngine.AI.NavMeshObstacle::get_shape", int32_t>(this); }
    // Decides which measures count: a capsule goes by its radius and height, a box by its size.
    // The centre counts for both.
    void SetShape(int32_t value) { CallEngine<"QuarnEngine.AI.NavMeshObstacle::set_shape">(this, value); }
    Vector3 GetCenter() { return CallEngine<"QuarnEngine.AI.NavMeshObstacle::get_center_Injected", Vector3>(this); }
    void SetCenter(const Vector3& value)
    {
        CallEngine<"QuarnEngine.AI.NavMeshObstacle::set_center_Injected">(this, value);
    }
    Vector3 GetSize() { return CallEngine<"QuarnEngine.AI.NavMeshObstacle::get_size_Injected", Vector3>(this); }
    void SetSize(const Vector3& value) { CallEngine<"QuarnEngine.AI.NavMeshObstacle::set_size_Injected">(this, value); }
    float GetRadius() { return CallEngine<"QuarnEngine.AI.NavMeshObstacle::get_radius", float>(this); }
    void SetRadius(float value) { CallEngine<"QuarnEngine.AI.NavMeshObstacle::set_radius">(this, value); }
    float GetHeight() { return CallEngine<"QuarnEngine.AI.NavMeshObstacle::get_height", float>(this); }
    void SetHeight(float value) { CallEngine<"QuarnEngine.AI.NavMeshObstacle::set_height">(this, value); }
    Vector3 GetVelocity() { return CallEngine<"QuarnEngine.AI.NavMeshObstacle::get_velocity_Injected", Vector3>(this); }
    // Agents use this to foresee where the obstacle will be. Set it if a script moves the
    // obstacle, so that they steer around its way and not just around its present place.
    void SetVelocity(const Vector3& value)
    {
        CallEngine<"QuarnEngine.AI.NavMeshObstacle::set_velocity_Injected">(this, value);
    }
    bool GetCarving() { return CallEngine<"QuarnEngine.AI.NavMeshObstacle::get_carving", bool>(this); }
    // An obstacle that carves cuts a hole into the ground, so paths lead around it. Without
    // carving, agents merely steer aside when they are near, and may get stuck at a wide one. Each
    // cut costs time.
    void SetCarving(bool value) { CallEngine<"QuarnEngine.AI.NavMeshObstacle::set_carving">(this, value); }
    bool GetCarveOnlyStationary()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshObstacle::get_carveOnlyStationary", bool>(this);
    }
    // If this is on, the hole is cut when the obstacle has come to rest, and not over and over as
    // it moves. The two settings below say what rest is.
    void SetCarveOnlyStationary(bool value)
    {
        CallEngine<"QuarnEngine.AI.NavMeshObstacle::set_carveOnlyStationary">(this, value);
    }
    float GetCarvingMoveThreshold()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshObstacle::get_carvingMoveThreshold", float>(this);
    }
    // The obstacle counts as moving once it has gone farther than this. With 0.1, shaking by 0.05
    // doesn't make it cut anew.
    void SetCarvingMoveThreshold(float value)
    {
        CallEngine<"QuarnEngine.AI.NavMeshObstacle::set_carvingMoveThreshold">(this, value);
    }
    float GetCarvingTimeToStationary()
    {
        return CallEngine<"QuarnEngine.AI.NavMeshObstacle::get_carvingTimeToStationary", float>(this);
    }
    // How many seconds the obstacle has to keep still before it counts as stationary and may cut
    // its hole again.
    void SetCarvingTimeToStationary(float value)
    {
        CallEngine<"QuarnEngine.AI.NavMeshObstacle::set_carvingTimeToStationary">(this, value);
    }
    /// Makes the obstacle as large as what is seen of its game object.
    void FitExtents() { CallEngine<"QuarnEngine.AI.NavMeshObstacle::FitExtents">(this); }
};

// Says how to read a NavMeshBuildSource. Mesh and Terrain take their form from sourceObject, the
// others from size. ModifierBox adds no ground: it gives its area to what lies within it. The
// engine gets the numbers from 0 to 5, so the order has to stay.
enum class NavMeshBuildSourceShape : int32_t
{
    Mesh,
    Terrain,
    Box,
    Sphere,
    Capsule,
    ModifierBox
};

/// Something that ground is built from. A box or a hollow shape has ground inside if it is higher than an agent: agents
/// on whom a house is built are caught there. A box of area 1 has none.
struct NavMeshBuildSource
{
    /// Returns the component to which the source belongs.
    Component* GetComponent() const
    {
        return CallEngine<"QuarnEngine.AI.NavMeshBuildSource::InternalGetComponent", Component*>(component);
    }
    /// Returns the mesh, or the data of the terrain.
    Object* GetSourceObject() const
    {
        return CallEngine<"QuarnEngine.AI.NavMeshBuildSource::InternalGetObject", Object*>(sourceObject);
    }

    // Takes the source from its own space into the world. A box or another simple shape lies
    // around the origin of that space, so its place goes in here.
    Matrix4x4 transform;
    Vector3 size;
    NavMeshBuildSourceShape shape = NavMeshBuildSourceShape::Mesh;
    int32_t area = 0;
    // Instance IDs, not pointers: assign object->GetInstanceID(). The objects have to be there
    // when the ground is built, as the source doesn't contain their geometry.
    int32_t sourceObject = 0, component = 0;
    int32_t generateLinks = 0;
};

/// Settings of an object and, unless they say otherwise, of those below it.
struct NavMeshBuildMarkup
{
    // Looks the object up by its ID. Although the engine's function has GO in its name, it gives a
    // Transform.
    Transform* GetRoot() const
    {
        return CallEngine<"QuarnEngine.AI.NavMeshBuildMarkup::InternalGetRootGO", Transform*>(root);
    }

    // The area counts only if overrideArea is set: with overrideArea = 1 and area = 3 everything
    // below the root gets area 3, and with overrideArea = 0 the 3 is ignored. generateLinks and
    // its flag work likewise.
    int32_t overrideArea = 0, area = 0;
    // This pair is the other way round. At 0, inheritIgnoreFromBuild lets ignoreFromBuild decide;
    // at 1 the object follows what is set above it.
    int32_t inheritIgnoreFromBuild = 0, ignoreFromBuild = 0;
    int32_t overrideGenerateLinks = 0, generateLinks = 0;
    // The instance ID of the transform that the markup is for. Set it from GetInstanceID().
    int32_t root = 0;
    int32_t excludesChildren = 0;
};

// What the sources come from: the meshes one sees, or the colliders that physics uses. Colliders
// are often simpler and so faster to build from.
enum class NavMeshCollectGeometry : int32_t
{
    RenderMeshes,
    PhysicsColliders
};

/// Builds ground while the game runs.
///
///     NavMeshBuilder::UpdateNavMeshData(data, NavMesh::GetSettingsByID(0), sources, {{}, {10, 5, 10}});
struct NavMeshBuilder
{
    /// Collects sources below a root, or in the whole scene if there is none. Markups may be null.
    static Array<NavMeshBuildSource>* CollectSources(const Bounds& worldBounds, int32_t layerMask,
                                                     NavMeshCollectGeometry geometry, int32_t defaultArea = 0,
                                                     Array<NavMeshBuildMarkup>* markups = nullptr,
                                                     Transform* root = nullptr, bool generateLinks = false,
                                                     bool includesOnlyMarked = false)
    {
        // The engine has the mask before the bounds, unlike this method. The fourth argument is
        // true exactly if there is no root, so the engine needn't judge that from the pointer. The
        // result is an Array, while the methods below take a List, so the sources have to be put
        // into one.
        return CallEngine<"QuarnEngine.AI.NavMeshBuilder::CollectSourcesInternal_Injected", Array<NavMeshBuildSource>*>(
            layerMask, worldBounds, root, root == nullptr, geometry, defaultArea, generateLinks, markups,
            includesOnlyMarked);
    }
    // Builds before it returns, so a large place can hold up the frame. Data that NavMesh already
    // has are changed in place and needn't be added again. The bounds are in the space of the
    // data, not of the world as in CollectSources.
    static bool UpdateNavMeshData(NavMeshData* data, const NavMeshBuildSettings& settings,
                                  List<NavMeshBuildSource>* sources, const Bounds& localBounds)
    {
        return CallEngine<"QuarnEngine.AI.NavMeshBuilder::UpdateNavMeshDataListInternal_Injected", bool>(
            data, settings, sources, localBounds);
    }
    // Returns at once and builds in the background. The new ground is there when the operation is
    // done. Cancel, with the same data, stops the build.
    static AsyncOperation* UpdateNavMeshDataAsync(NavMeshData* data, const NavMeshBuildSettings& settings,
                                                  List<NavMeshBuildSource>* sources, const Bounds& localBounds)
    {
        return CallEngine<"QuarnEngine.AI.NavMeshBuilder::UpdateNavMeshDataAsyncListInternal_Injected",
                          AsyncOperation*>(data, settings, sources, localBounds);
    }
    static void Cancel(NavMeshData* data) { CallEngine<"QuarnEngine.AI.NavMeshBuilder::Cancel">(data); }
};

} // namespace QuarnEngine::AI

namespace QuarnEngine::Experimental::AI
{

using QuarnEngine::AI::kAllAreas;
using QuarnEngine::AI::NavMeshHit;

// Names one polygon of the ground. 0 names none. A polygon may vanish when the ground is built
// anew, so ask NavMeshQuery::IsValid about one that was kept for a while.
struct PolygonId
{
    bool operator==(const PolygonId&) const = default;
    uint64_t polyRef = 0;
};

// A position together with the polygon it lies on, which spares a query the search for it. Get it
// from MapLocation or CreateLocation, since the two have to fit together. A new one has polygon 0
// and so is nowhere.
struct NavMeshLocation
{
    PolygonId polygon;
    Vector3 position;
};

/// The navigation mesh of the game, for jobs that ask it.
struct NavMeshWorld
{
    static NavMeshWorld GetDefaultWorld()
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshWorld::GetDefaultWorld_Injected", NavMeshWorld>();
    }
    /// Makes changes of the mesh wait for the job.
    void AddDependency(JobHandle job)
    {
        // Register each job that uses a query, before the ground can change. Without this the
        // engine could change polygons while the job reads them.
        CallEngine<"QuarnEngine.Experimental.AI.NavMeshWorld::AddDependencyInternal_Injected">(world, job);
    }

    // Belongs to the engine. Nothing here frees it, so copies of this struct are fine.
    void* world = nullptr;
};

// The three highest bits say how a call went, and the low ones below add why. A success that
// reaches only part of the way is kPathSuccess | kPathPartialResult = 0x40000040, so test with &
// and not with ==.
constexpr uint32_t kPathFailure = 1u << 31, kPathSuccess = 1u << 30, kPathInProgress = 1u << 29;
constexpr uint32_t kPathInvalidParam = 8, kPathBufferTooSmall = 16, kPathPartialResult = 64;

/// Questions that jobs may ask, and searches in steps.
///
///     NavMeshQuery query(NavMeshWorld::GetDefaultWorld(), 1000);
///     query.BeginFindPath(query.MapLocation(here, reach, 0), query.MapLocation(there, reach, 0));
///     query.UpdateFindPath(100, &performed);
///     ...
///     query.Dispose();
struct NavMeshQuery
{
    // Makes a query without an engine object, to be assigned to later. Its methods need one made
    // by the other constructor.
    NavMeshQuery() {}
    // The pool limits how many nodes a path search can look at: a long way needs more than a short
    // one. The engine object lives until Dispose.
    NavMeshQuery(const NavMeshWorld& world, int32_t nodePoolSize)
        : query(CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::Create_Injected", void*>(world, nodePoolSize))
    {
    }
    // There is no destructor that would do this. Copies share one engine object, so call it for
    // one of them, after the jobs that use it have ended.
    void Dispose()
    {
        CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::Destroy">(query);
        // Keeps this query from holding a pointer to what has been destroyed. Copies keep theirs.
        query = nullptr;
    }

    // Starts a search and returns its status, without going any way yet. Repeat UpdateFindPath as
    // long as the status has kPathInProgress, then call EndFindPath and GetPathResult, in this
    // order. A query has one search at a time.
    uint32_t BeginFindPath(const NavMeshLocation& start, const NavMeshLocation& end, int32_t areaMask = kAllAreas,
                           std::span<const float> costs = {})
    {
        // A wrong number of costs throws here, before the engine has begun a search.
        const float* all = CheckCosts(costs);
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::BeginFindPath_Injected", uint32_t>(
            query, start, end, areaMask, all);
    }
    // Goes on for at most the given number of iterations and writes how many it took. A search
    // that needs 250 with a limit of 100 takes 100, 100 and 50, so it can be spread over three
    // frames.
    uint32_t UpdateFindPath(int32_t iterations, int32_t* performed)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::UpdateFindPath", uint32_t>(query, iterations,
                                                                                                performed);
    }
    // Call it once the search has succeeded. The size it writes is the number of polygons on the
    // way, and so the room that GetPathResult needs.
    uint32_t EndFindPath(int32_t* pathSize)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::EndFindPath", uint32_t>(query, pathSize);
    }
    // Copies the polygons from start to end, as many as fit, and returns their number. These are
    // polygons and not corners: GetPortalPoints gives the edges between them, from which a way can
    // be drawn.
    int32_t GetPathResult(std::span<PolygonId> path)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::GetPathResult", int32_t>(query, path.data(),
                                                                                              int32_t(path.size()));
    }

    bool IsValid(PolygonId polygon)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::IsValidPolygon_Injected", bool>(query, polygon);
    }
    int32_t GetAgentTypeId(PolygonId polygon)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::GetAgentTypeIdForPolygon_Injected", int32_t>(
            query, polygon);
    }
    /// Returns 0 for ground, and 1 for an off-mesh connection.
    int32_t GetPolygonType(PolygonId polygon)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::GetPolygonType_Injected", int32_t>(query, polygon);
    }
    /// Makes a location from a position that already lies in the polygon.
    bool CreateLocation(const Vector3& position, PolygonId polygon, NavMeshLocation& location)
    {
        // The position has to be tested first, as a location whose position lies outside its
        // polygon would mislead later queries.
        const bool isInside =
            CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::IsPositionInPolygon_Injected", bool>(query, position,
                                                                                                       polygon);
        // The location is written in both cases: outside, it becomes the empty one with polygon 0,
        // and doesn't keep an old value.
        location = isInside ? NavMeshLocation{polygon, position} : NavMeshLocation();
        return isInside;
    }
    // Returns status bits, not a bool: test kPathSuccess before using the nearest point.
    uint32_t GetClosestPointOnPoly(PolygonId polygon, const Vector3& position, Vector3* nearest)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::GetClosestPointOnPoly_Injected", uint32_t>(
            query, polygon, position, nearest);
    }
    // Searches a box that reaches by the extents to each side. At height 5 with extents of {1, 2,
    // 1} it finds ground between heights 3 and 7. If it finds none, the polygon of the result is
    // 0, so check it with IsValid.
    NavMeshLocation MapLocation(const Vector3& position, const Vector3& extents, int32_t agentTypeID,
                                int32_t areaMask = kAllAreas)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::MapLocation_Injected", NavMeshLocation>(
            query, position, extents, agentTypeID, areaMask);
    }

    // Moves many locations along the ground with one call. Entry i goes towards targets[i] over
    // the areas in areaMasks[i], and the new location replaces the old one in the span.
    void MoveLocations(std::span<NavMeshLocation> locations, std::span<const Vector3> targets,
                       std::span<const int32_t> areaMasks)
    {
        // The engine gets a single count for all three, so a shorter span would be read past its
        // end: 3 locations with 2 targets throw. Three empty spans are fine.
        if (locations.size() != targets.size() || locations.size() != areaMasks.size())
            Scripting::Throw<System::ArgumentException>("locations.Length, targets.Length and areaMasks.Length must be "
                                                        "equal");
        CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::MoveLocations">(
            query, locations.data(), targets.data(), areaMasks.data(), int32_t(locations.size()));
    }
    // Like MoveLocations, but with one mask for all, so just two lengths have to agree.
    void MoveLocationsInSameAreas(std::span<NavMeshLocation> locations, std::span<const Vector3> targets,
                                  int32_t areaMask = kAllAreas)
    {
        if (locations.size() != targets.size())
            Scripting::Throw<System::ArgumentException>("locations.Length and targets.Length must be equal");
        CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::MoveLocationsInSameAreas">(
            query, locations.data(), targets.data(), int32_t(locations.size()), areaMask);
    }
    // Returns where the move ends and leaves the given location alone, unlike the two methods
    // above. The result is short of the target if the ground ends before it.
    NavMeshLocation MoveLocation(const NavMeshLocation& location, const Vector3& target, int32_t areaMask = kAllAreas)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::MoveLocation_Injected", NavMeshLocation>(
            query, location, target, areaMask);
    }

    // Gives the two ends of the edge through which one gets from a polygon to its neighbour.
    // Returns false if they have no such edge; left and right are of no use then.
    bool GetPortalPoints(PolygonId polygon, PolygonId neighbor, Vector3* left, Vector3* right)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::GetPortalPoints_Injected", bool>(
            query, polygon, neighbor, left, right);
    }
    // Ground can be added with a position and rotation, so a polygon has a space of its own. This
    // matrix leads from there into the world, and the one below leads back.
    Matrix4x4 PolygonLocalToWorldMatrix(PolygonId polygon)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::PolygonLocalToWorldMatrix_Injected", Matrix4x4>(
            query, polygon);
    }
    Matrix4x4 PolygonWorldToLocalMatrix(PolygonId polygon)
    {
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::PolygonWorldToLocalMatrix_Injected", Matrix4x4>(
            query, polygon);
    }
    // Writes the polygons that the ray crosses into the path, at most as many as fit, and their
    // number into pathCount. With an empty path just the hit is of interest. Whether something was
    // in the way is in the hit, as the result holds status bits.
    uint32_t Raycast(NavMeshHit* hit, std::span<PolygonId> path, int32_t* pathCount, const NavMeshLocation& start,
                     const Vector3& target, int32_t areaMask = kAllAreas, std::span<const float> costs = {})
    {
        const float* all = CheckCosts(costs);
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::Raycast_Injected", uint32_t>(
            query, start, target, areaMask, all, hit, path.data(), pathCount, int32_t(path.size()));
    }
    // Tells of a polygon's corners and of what borders on it. neighbors[i] is reached over the
    // edge edgeIndices[i]. The two counts receive how many there are, and the status has
    // kPathBufferTooSmall if a span is too short.
    uint32_t GetEdgesAndNeighbors(PolygonId polygon, std::span<Vector3> vertices, std::span<PolygonId> neighbors,
                                  std::span<uint8_t> edgeIndices, int32_t* vertexCount, int32_t* neighborCount)
    {
        // Neighbours and edges share one capacity, so their sizes have to agree unless one is
        // empty, which means it isn't wanted. Sizes 6 and 0 give a capacity of 6, as std::max
        // takes the larger; 6 and 4 throw.
        if (!neighbors.empty() && !edgeIndices.empty() && neighbors.size() != edgeIndices.size())
            Scripting::Throw<System::ArgumentException>("neighbors.Length and edgeIndices.Length must be equal");
        return CallEngine<"QuarnEngine.Experimental.AI.NavMeshQuery::GetEdgesAndNeighbors_Injected", uint32_t>(
            query, polygon, int32_t(vertices.size()), int32_t(std::max(neighbors.size(), edgeIndices.size())),
            vertices.data(), neighbors.data(), edgeIndices.data(), vertexCount, neighborCount);
    }

    // The engine object, or null before creation and after Dispose.
    void* query = nullptr;

private:
    /// Returns the costs, or null if there are none. The engine takes exactly 32.
    static const float* CheckCosts(std::span<const float> costs)
    {
        // One cost for each of the 32 areas that a mask has bits for. 0 costs give null, 32 are
        // passed on, and 31 throw.
        if (!costs.empty() && costs.size() != 32)
            Scripting::Throw<System::ArgumentException>("The number of costs must be 32");
        // An empty span may still have a pointer, for instance one cut from an array. So null is
        // returned explicitly, and the engine then uses its own costs.
        return costs.empty() ? nullptr : costs.data();
    }
};

} // namespace QuarnEngine::Experimental::AI
