#pragma once

#include "Modules/AI/NavMesh/NavMesh.h"

#include <memory>

class NavMeshData;

/// The one navigation world of the game.
// Provisional: it has a mesh, but nobody fills it, and no crowd.
class NavMeshManager
{
public:
    void CreateWorld() { m_NavMesh = std::make_unique<NavMesh>(); }
    void DestroyWorld() { m_NavMesh.reset(); }
    /// Null without a world.
    NavMesh* GetNavMesh() const { return m_NavMesh.get(); }

    void SetAreaCost(uint32_t area, float cost) {}
    void OnNavMeshDataDestroyed(NavMeshData& data) {}

private:
    std::unique_ptr<NavMesh> m_NavMesh;
};

inline NavMeshManager& GetNavMeshManager()
{
    static NavMeshManager s_Manager;
    return s_Manager;
}
