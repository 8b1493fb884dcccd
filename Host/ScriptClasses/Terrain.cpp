#include "Host/ScriptClasses/Terrain.h"

namespace QuarnEngine
{

static const auto s_TerrainData =
    Class<TerrainData, Object>("QuarnEngine.TerrainData", "QuarnEngine.TerrainModule.dll").ConstructedAtBirth();
static const auto s_TerrainLayer =
    Class<TerrainLayer, Object>("QuarnEngine.TerrainLayer", "QuarnEngine.TerrainModule.dll");
static const auto s_Terrain =
    Class<Terrain, Behaviour>("QuarnEngine.Terrain", "QuarnEngine.TerrainModule.dll").ConstructedAtBirth();
static const auto s_TerrainCollider =
    Class<TerrainCollider, Collider>("QuarnEngine.TerrainCollider", "QuarnEngine.TerrainPhysicsModule.dll")
        .ConstructedAtBirth();

} // namespace QuarnEngine
