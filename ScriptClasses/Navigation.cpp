/*
 * Ties the C++ navigation types to their engine names when the static objects are initialised.
 * Components and NavMeshData derive from engine classes and are ConstructedAtBirth; the plain
 * structs and NavMeshPath aren't.
 */
#include "ScriptClasses/Navigation.h"

#include "ScriptClasses/Events.h"

namespace QuarnEngine::AI
{

constexpr const char* kAssembly = "QuarnEngine.AIModule.dll";

// Class<void>, since NavMesh has static members alone and no instances. The engine calls this
// method by its name, and Tell passes the call on to onPreUpdate.
static const auto s_NavMesh = Class<void>("QuarnEngine.AI.NavMesh", kAssembly)
                                  .StaticMethod("Internal_CallOnNavMeshPreUpdate", [] { Tell(NavMesh::onPreUpdate); });
static const auto s_NavMeshData =
    Class<NavMeshData, Object>("QuarnEngine.AI.NavMeshData", kAssembly).ConstructedAtBirth();
static const auto s_NavMeshBuildSource = Class<NavMeshBuildSource>("QuarnEngine.AI.NavMeshBuildSource", kAssembly);
static const auto s_NavMeshBuildMarkup = Class<NavMeshBuildMarkup>("QuarnEngine.AI.NavMeshBuildMarkup", kAssembly);
static const auto s_NavMeshPath = Class<NavMeshPath>("QuarnEngine.AI.NavMeshPath", kAssembly);
static const auto s_NavMeshAgent =
    Class<NavMeshAgent, Behaviour>("QuarnEngine.AI.NavMeshAgent", kAssembly).ConstructedAtBirth();
static const auto s_NavMeshObstacle =
    Class<NavMeshObstacle, Behaviour>("QuarnEngine.AI.NavMeshObstacle", kAssembly).ConstructedAtBirth();
static const auto s_OffMeshLink =
    Class<OffMeshLink, Behaviour>("QuarnEngine.AI.OffMeshLink", kAssembly).ConstructedAtBirth();

} // namespace QuarnEngine::AI
