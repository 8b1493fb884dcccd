#pragma once

#include "Runtime/Camera/UpdateAllRenderers.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"

#include <functional>

inline void RunClothStep()
{
    g_PlayerLoopStepTable[size_t(PlayerLoopSystem::FixedUpdate_PhysicsClothFixedUpdate)]();
}

/// What the player loop does for cloth in a frame, until cameras may draw it. `meanwhile`: while its jobs run, scripts
/// place what is on canvases, and hear of films.
inline void RunClothFrame(
    int fixedSteps, const std::function<void()>& meanwhile = [] {})
{
    const auto run = [](PlayerLoopSystem system) { g_PlayerLoopStepTable[size_t(system)](); };
    for (int step = 0; step < fixedSteps; ++step)
        RunClothStep();
    run(PlayerLoopSystem::PostLateUpdate_PhysicsSkinnedClothBeginUpdate);
    meanwhile();
    UpdateAllRenderers();
    run(PlayerLoopSystem::PostLateUpdate_UpdateAllSkinnedMeshes);
    run(PlayerLoopSystem::PostLateUpdate_PhysicsSkinnedClothFinishUpdate);
}
