#pragma once

#include "GameData/Navigation.h"
#include "Modules/AI/Data/NavMeshData.h"
#include "Modules/AI/Data/NavMeshProjectSettings.h"
#include "Modules/AI/World/NavMeshManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/PhysicsSystem.h"

#include <vector>

/// What navigation needs besides: the settings of a new project, and frames.
///
///     struct WalkTest : testing::Test, NavigationSystem {};
///     ...
///     manager.AddNavMeshData(MakeData({GameData::FloorTile(0, 0, 8)}));
///     RunFrames(20);
struct NavigationSystem : PhysicsSystem
{
    NavigationSystem()
    {
        settings.Reset();
        SetManagerPtrInContext(kNavMeshProjectSettings, &settings);
        GetTimeManager().SetCaptureDeltaTime(kFrameSeconds);
    }
    /// Components take their leave, as they do in the player.
    ~NavigationSystem()
    {
        dynamic_array<int32_t> gameObjects;
        Object::FindAllDerivedObjectIDs(GameObject::GetClassType(), gameObjects, false);
        for (const int32_t gameObject : gameObjects)
            if (Object* object = Object::FindLoaded(gameObject))
                DestroyObjectImmediate(object);
    }

    /// All tiles are of one size.
    static NavMeshData& MakeData(const std::vector<GameData::GroundTile>& tiles)
    {
        auto& data = *MakeObject<NavMeshData>();
        data.Reset();
        data.m_NavMeshBuildSettings.cellSize = tiles[0].cellSize;
        data.m_NavMeshBuildSettings.tileSize = int32_t((tiles[0].max[0] - tiles[0].min[0]) / tiles[0].cellSize);
        for (const GameData::GroundTile& tile : tiles)
        {
            const std::string bytes = tile.Bytes();
            data.m_NavMeshTiles.emplace_back().m_MeshData.assign(bytes.begin(), bytes.end());
        }
        return data;
    }

    void RunFrames(int count = 1)
    {
        for (; count > 0; --count)
        {
            GetTimeManager().Update(m_Now += kFrameSeconds);
            manager.AIUpdate();
            manager.AIUpdatePostScript();
        }
    }

    static constexpr float kFrameSeconds = 0.05F;
    NavMeshProjectSettings& settings = *MakeObject<NavMeshProjectSettings>();
    NavMeshManager& manager = GetNavMeshManager();

private:
    double m_Now = 0;
};
