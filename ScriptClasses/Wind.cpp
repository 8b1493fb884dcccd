/*
 * Registers the engine classes WindZone and Tree under their full names, base classes and
 * assemblies, both constructed at birth.
 */
#include "ScriptClasses/Wind.h"

namespace QuarnEngine
{

static const auto s_WindZone =
    Class<WindZone, Behaviour>("QuarnEngine.WindZone", "QuarnEngine.WindModule.dll").ConstructedAtBirth();
static const auto s_Tree =
    Class<Tree, Component>("QuarnEngine.Tree", "QuarnEngine.TerrainModule.dll").ConstructedAtBirth();

} // namespace QuarnEngine
