/*
 * Makes the navigation agent reachable from scripts by tying names in the script class to native
 * code. Plain settings and update flags go through two small templates that build a getter and a
 * setter, while computed state is bound to agent methods, with a lambda where the script's
 * signature differs. It keeps no state: one call of the bind function registers everything, and
 * script calls then land in the bound functions.
 */
#include "Modules/AI/AICalls.h"
#include "Modules/AI/Components/NavMeshAgent.h"
#include "Runtime/Export/InternalCalls.h"

// A macro rather than a constant, because adjacent string literals join at compile time: AGENT
// "::Stop" becomes "QuarnEngine.AI.NavMeshAgent::Stop".
#define AGENT "QuarnEngine.AI.NavMeshAgent"

using Agent = NavMeshAgent;
using Path = Required<NavMeshPath, "path">;

// The member pointer is a template argument, so the lambdas can use it without a capture, which in
// turn lets them be template arguments themselves. T is the member's own type without const or
// reference, so the setter takes just what the field stores.
template <auto kSetting>
static void BindSetting(const char* property)
{
    using T = std::remove_cvref_t<decltype(std::declval<Agent::Settings>().*kSetting)>;
    BindProperty<[](Agent& self) { return self.GetSettings().*kSetting; },
                 [](Agent& self, T value) { self.Set(kSetting, value); }>(AGENT, property);
}

template <Agent::TransformUpdate kFlag>
static void BindUpdateFlag(const char* property)
{
    BindProperty<[](Agent& self) { return self.Updates(kFlag); },
                 [](Agent& self, bool updates) { self.SetUpdates(kFlag, updates); }>(AGENT, property);
}

void BindNavMeshAgentCalls()
{
    using Settings = Agent::Settings;
    BindSetting<&Settings::stoppingDistance>("stoppingDistance");
    BindSetting<&Settings::autoTraverseOffMeshLink>("autoTraverseOffMeshLink");
    BindSetting<&Settings::autoBraking>("autoBraking");
    BindSetting<&Settings::autoRepath>("autoRepath");
    BindSetting<&Settings::walkableMask>("areaMask");
    BindSetting<&Settings::speed>("speed");
    BindSetting<&Settings::angularSpeed>("angularSpeed");
    BindSetting<&Settings::acceleration>("acceleration");
    BindSetting<&Settings::radius>("radius");
    BindSetting<&Settings::height>("height");
    BindSetting<&Settings::obstacleAvoidanceType>("obstacleAvoidanceType");
    BindSetting<&Settings::avoidancePriority>("avoidancePriority");
    // These two are read like the settings above but written through setters of their own instead
    // of the generic Set.
    BindProperty<[](Agent& self) { return self.GetSettings().baseOffset; }, &Agent::SetBaseOffset>(AGENT, "baseOffset");
    BindProperty<[](Agent& self) { return self.GetSettings().agentTypeID; }, &Agent::SetAgentTypeID>(AGENT,
                                                                                                     "agentTypeID");
    BindUpdateFlag<Agent::kUpdatePosition>("updatePosition");
    BindUpdateFlag<Agent::kUpdateRotation>("updateRotation");
    BindUpdateFlag<Agent::kUpdateUpAxis>("updateUpAxis");

    // The lambda drops the bool that SetDestination returns, since assigning to a property can't
    // report it. A script that needs the outcome calls the method bound below.
    BindProperty<&Agent::GetDestination, [](Agent& self, const Vector3f& target) { self.SetDestination(target); }>(
        AGENT, "destination");
    BindProperty<&Agent::GetVelocity, &Agent::SetVelocity>(AGENT, "velocity");
    BindProperty<&Agent::GetNextPosition, &Agent::SetNextPosition>(AGENT, "nextPosition");
    // Bound with a getter alone, so scripts can read these but not assign them.
    BindProperty<&Agent::GetSteeringTarget>(AGENT, "steeringTarget");
    BindProperty<&Agent::GetDesiredVelocity>(AGENT, "desiredVelocity");
    BindProperty<&Agent::GetRemainingDistance>(AGENT, "remainingDistance");
    BindProperty<&Agent::IsOnOffMeshLink>(AGENT, "isOnOffMeshLink");
    BindProperty<&Agent::HasPath>(AGENT, "hasPath");
    BindProperty<&Agent::IsPathPending>(AGENT, "pathPending");
    BindProperty<&Agent::IsPathStale>(AGENT, "isPathStale");
    BindProperty<&Agent::GetPathStatus>(AGENT, "pathStatus");
    BindProperty<&Agent::GetPathEndPosition>(AGENT, "pathEndPosition");
    // Assigning true stops the agent and false resumes it, through the same native method as Stop
    // and Resume below.
    BindProperty<&Agent::IsStopped, &Agent::Stop>(AGENT, "isStopped");
    BindProperty<&Agent::IsOnNavMesh>(AGENT, "isOnNavMesh");

    BindInternalCall<&Agent::SetDestination>(AGENT "::SetDestination_Injected");
    BindInternalCall<&Agent::Warp>(AGENT "::Warp_Injected");
    BindInternalCall<&Agent::Move>(AGENT "::Move_Injected");
    BindInternalCall(AGENT "::Stop", [](Agent& self) { self.Stop(true); });
    BindInternalCall(AGENT "::Resume", [](Agent& self) { self.Stop(false); });
    BindInternalCall<&Agent::ResetPath>(AGENT "::ResetPath");
    BindInternalCall(AGENT "::SetPath", [](Agent& self, Path path) { return self.SetPath(path); });
    BindInternalCall(AGENT "::CopyPathTo", [](Agent& self, Path path) { self.CopyPathTo(path); });
    // The native result is a number, 0 when nothing could be calculated, for instance off the mesh
    // or for a target that isn't finite. Scripts get it as a bool.
    BindInternalCall(AGENT "::CalculatePathInternal_Injected", [](Agent& self, const Vector3f& target, Path path)
                     { return self.CalculatePath(target, path) > 0; });

    BindInternalCall<&Agent::FindClosestEdge>(AGENT "::FindClosestEdge");
    BindInternalCall<&Agent::Raycast>(AGENT "::Raycast_Injected");
    BindInternalCall<&Agent::SamplePathPosition>(AGENT "::SamplePathPosition");
    // Both script names lead to one native function, so a cost set by area is also the one read by
    // layer.
    for (const char* name : {AGENT "::SetAreaCost", AGENT "::SetLayerCost"})
        BindInternalCall<&Agent::SetAreaCost>(name);
    for (const char* name : {AGENT "::GetAreaCost", AGENT "::GetLayerCost"})
        BindInternalCall<&Agent::GetAreaCost>(name);
    BindInternalCall<&Agent::GetOwner>(AGENT "::GetOwnerInternal");

    BindInternalCall<&Agent::ActivateCurrentOffMeshLink>(AGENT "::ActivateCurrentOffMeshLink");
    BindInternalCall<&Agent::CompleteOffMeshLink>(AGENT "::CompleteOffMeshLink");
    BindInternalCall<&Agent::GetCurrentOffMeshLinkData>(AGENT "::GetCurrentOffMeshLinkDataInternal_Injected");
    BindInternalCall<&Agent::GetNextOffMeshLinkData>(AGENT "::GetNextOffMeshLinkDataInternal_Injected");
}
