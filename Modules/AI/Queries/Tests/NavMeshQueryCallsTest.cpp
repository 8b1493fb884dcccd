/*
 * Runs the script side of the navigation queries against a real world, in three stages: before
 * there is one, with one floor tile in it, and after it was destroyed. LeaveQuery has to run
 * before DestroyWorld, as the last check is about what is left then.
 */
#include "GameData/Navigation.h"
#include "Modules/AI/Data/NavMeshProjectSettings.h"
#include "Modules/AI/World/NavMeshManager.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

TEST(NavMeshQueryCallsTest, ScriptsAskTheWorldAndNoticeWhenItGoes)
{
    ScriptingSystem system;
    auto* settings = MakeObject<NavMeshProjectSettings>();
    settings->Reset();
    SetManagerPtrInContext(kNavMeshProjectSettings, settings);
    system.RunScript("Game.NavigationCalls", "CheckData");

    NavMeshManager& manager = GetNavMeshManager();
    manager.CreateWorld();
    std::string tile = GameData::FloorTile(0, 0, 4).Bytes();
    // The surface is given a quarter turn about the y axis, so local and world places differ.
    const int32_t surface =
        manager.GetNavMesh()->AddSurface(1, {}, Vector3f::kZero, EulerToQuaternion({0, 1.5707964F, 0}));
    ASSERT_EQ(manager.GetNavMesh()->AddTile(reinterpret_cast<uint8_t*>(tile.data()), tile.size(), 0, surface),
              kNavMeshSuccess);
    system.RunScript("Game.NavigationCalls", "CheckQueries");

    system.RunScript("Game.NavigationCalls", "LeaveQuery");
    manager.DestroyWorld();
    system.RunScript("Game.NavigationCalls", "CheckThatNothingIsFound");
    SetManagerPtrInContext(kNavMeshProjectSettings, nullptr);
}
