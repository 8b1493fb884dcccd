#include "Modules/Terrain/TerrainManager.h"

#include <algorithm>

void TerrainManager::AddTerrain(Terrain& terrain)
{
    if (std::find(s_ActiveTerrains.begin(), s_ActiveTerrains.end(), &terrain) == s_ActiveTerrains.end())
        s_ActiveTerrains.push_back(&terrain);
}

void TerrainManager::RemoveTerrain(Terrain& terrain)
{
    Terrain** place = std::find(s_ActiveTerrains.begin(), s_ActiveTerrains.end(), &terrain);
    if (place != s_ActiveTerrains.end())
        s_ActiveTerrains.erase(place);
}
