/*
 * Ties the terrain types to their script classes, passes news of changed heights and textures to
 * listeners, and links terrains that lie side by side. The engine reports a change for a
 * TerrainData, and the callbacks here turn it into one call for each terrain that uses the data.
 * AutoConnect can be called from scripts as well as from C++, and keeps nothing between calls.
 */
#include "ScriptClasses/Terrain.h"

#include "ScriptClasses/Events.h"

#include <cmath>
#include <map>
#include <tuple>

namespace QuarnEngine
{

static const auto s_TerrainData =
    Class<TerrainData, Object>("QuarnEngine.TerrainData", "QuarnEngine.TerrainModule.dll");
static const auto s_TreePrototype = Class<TreePrototype>("QuarnEngine.TreePrototype", "QuarnEngine.TerrainModule.dll");
static const auto s_DetailPrototype =
    Class<DetailPrototype>("QuarnEngine.DetailPrototype", "QuarnEngine.TerrainModule.dll");
static const auto s_SplatPrototype =
    Class<SplatPrototype>("QuarnEngine.SplatPrototype", "QuarnEngine.TerrainModule.dll");
static const auto s_TreeInstance = Class<TreeInstance>("QuarnEngine.TreeInstance", "QuarnEngine.TerrainModule.dll");
static const auto s_PatchExtents = Class<PatchExtents>("QuarnEngine.PatchExtents", "QuarnEngine.TerrainModule.dll");
static const auto s_DetailInstanceTransform =
    Class<DetailInstanceTransform>("QuarnEngine.DetailInstanceTransform", "QuarnEngine.TerrainModule.dll");
static const auto s_TerrainUtility =
    Class<TerrainUtility>("QuarnEngine.TerrainUtils.TerrainUtility", "QuarnEngine.TerrainModule.dll")
        .StaticMethod("AutoConnect", &TerrainUtility::AutoConnect);
static const auto s_TerrainCallbacks =
    Class<void>("QuarnEngine.TerrainCallbacks", "QuarnEngine.TerrainModule.dll")
        .StaticMethod("InvokeHeightmapChangedCallback",
                      [](TerrainData* data, RectInt samples, bool isSynched)
                      {
                          // Tested first, so that the users are not gathered when nobody listens.
                          if (TerrainCallbacks::heightmapChanged)
                              for (Terrain* terrain : *data->GetUsers())
                                  Tell(TerrainCallbacks::heightmapChanged, terrain, samples, isSynched);
                      })
        .StaticMethod("InvokeTextureChangedCallback",
                      [](TerrainData* data, System::String* texture, RectInt texels, bool isSynched)
                      {
                          if (TerrainCallbacks::textureChanged)
                              for (Terrain* terrain : *data->GetUsers())
                                  Tell(TerrainCallbacks::textureChanged, terrain, texture->Utf8(), texels, isSynched);
                      });
static const auto s_TerrainLayer =
    Class<TerrainLayer, Object>("QuarnEngine.TerrainLayer", "QuarnEngine.TerrainModule.dll");
static const auto s_Terrain =
    Class<Terrain, Behaviour>("QuarnEngine.Terrain", "QuarnEngine.TerrainModule.dll").ConstructedAtBirth();
static const auto s_TerrainCollider =
    Class<TerrainCollider, Collider>("QuarnEngine.TerrainCollider", "QuarnEngine.TerrainPhysicsModule.dll")
        .ConstructedAtBirth();

// Works in two passes: the first gives each fitting terrain a column and a row in the grid of its
// group, and the second looks up the four places around it. They can't be merged, because a
// neighbour may come later in the list.
void TerrainUtility::AutoConnect()
{
    using Place = std::tuple<int32_t, int32_t, int32_t>; // the group, then the column and the row
    struct Grid
    {
        Vector3 origin, size;
    };
    std::map<int32_t, Grid> grids; // each begins at its group's first terrain
    std::map<Place, Terrain*> terrains;
    for (Terrain* terrain : *Terrain::GetActiveTerrains())
    {
        if (!terrain->AllowsAutoConnect())
            continue;
        // Old links go before the tests below, so a terrain that fails one of them ends up with no
        // neighbours. Terrains that don't allow automatic connection keep the links they have.
        terrain->SetNeighbors(nullptr, nullptr, nullptr, nullptr);
        TerrainData* const data = terrain->GetTerrainData();
        if (!Object::Exists(data))
            continue;
        const Vector3 size = data->GetSize(), position = terrain->GetPosition();
        const int32_t group = terrain->GetGroupingID();
        // The first terrain with data sets the origin and size for its group; for later ones
        // try_emplace returns the grid that is already there.
        const Grid& grid = grids.try_emplace(group, Grid{position, size}).first->second;
        // Only width and length must match, as height plays no part in the grid. Sizes that aren't
        // above zero are dropped before the division below.
        if (size.x != grid.size.x || size.z != grid.size.z || !(size.x > 0) || !(size.z > 0))
            continue;
        const float column = (position.x - grid.origin.x) / size.x, row = (position.z - grid.origin.z) / size.z;
        constexpr float kTolerance = 0.01F;
        // The tolerance is a hundredth of a terrain's size. With the origin at 0 and a size of
        // 1000, a terrain at 2005 has column 2.005 and goes to 2, while one at 2015 is off by
        // 0.015 and is left out. If two terrains claim one place, the first keeps it and the other
        // stays unlinked.
        if (std::fabs(column - std::round(column)) < kTolerance && std::fabs(row - std::round(row)) < kTolerance)
            terrains.try_emplace({group, int32_t(std::round(column)), int32_t(std::round(row))}, terrain);
    }
    for (const auto& [place, terrain] : terrains)
    {
        const auto find = [&, place = place](int32_t right, int32_t up)
        {
            // The group is part of the key, so terrains of different groups are never linked.
            const auto& [group, column, row] = place;
            const auto found = terrains.find({group, column + right, row + up});
            return found != terrains.end() ? found->second : nullptr;
        };
        // The order is left, top, right, bottom, where up means a larger z. For column 2 and row 0
        // the left neighbour is at column 1, row 0; an empty place gives null.
        terrain->SetNeighbors(find(-1, 0), find(0, 1), find(1, 0), find(0, -1));
    }
}

} // namespace QuarnEngine
