#pragma once

#include "Runtime/Core/DynamicArray.h"

class Terrain;

/// Knows the terrains that are active, from the one that came first on. Main thread only.
///
/// Provisional: cameras don't ask it for them yet.
class TerrainManager
{
public:
    static const dynamic_array<Terrain*>& GetActiveTerrains() { return s_ActiveTerrains; }
    static void AddTerrain(Terrain& terrain);
    static void RemoveTerrain(Terrain& terrain);

private:
    static inline dynamic_array<Terrain*> s_ActiveTerrains{kMemTerrain};
};
