#pragma once

#include <cstdint>

class NavMeshData;

/// The one navigation world of the game.
// Provisional: there is no world yet, so nobody has to be told.
class NavMeshManager
{
public:
    void SetAreaCost(uint32_t area, float cost) {}
    void OnNavMeshDataDestroyed(NavMeshData& data) {}
};

inline NavMeshManager& GetNavMeshManager()
{
    static NavMeshManager s_Manager;
    return s_Manager;
}
