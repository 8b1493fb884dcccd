#pragma once

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/PPtr.h"

class NavMeshData;

/// Names the navigation mesh that a scene brings along. The NavMeshManager loads and unloads it with the scene.
class NavMeshSettings final : public LevelGameManager
{
    DECLARE_NATIVE_CLASS(NavMeshSettings, LevelGameManager, 196)
    DECLARE_OBJECT_TRANSFER()

public:
    using LevelGameManager::LevelGameManager;

    NavMeshData* GetNavMeshData() const { return m_NavMeshData; }

    static void InitializeClass();
    static void CleanupClass();

private:
    PPtr<NavMeshData> m_NavMeshData;
};
