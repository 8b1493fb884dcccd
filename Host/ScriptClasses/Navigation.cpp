/*
 * Ties NavMeshData, an Object, to its script name and module.
 */
#include "Host/ScriptClasses/Navigation.h"

namespace QuarnEngine::AI
{

static const auto s_NavMeshData =
    Class<NavMeshData, Object>("QuarnEngine.AI.NavMeshData", "QuarnEngine.AIModule.dll").ConstructedAtBirth();

} // namespace QuarnEngine::AI
