#pragma once

#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"

#include <cstdint>
#include <span>

/// One node of a player loop. The nodes of a loop lie in one array: each is followed by its whole subtree, and the
/// first is the root.
///
/// A node has a step, or else a script delegate, or else it is a group. What a group's condition allows runs again and
/// again, until the condition fails.
struct NativePlayerLoopSystem
{
    using LoopCondition = bool (*)();

    uint64_t numSubSystems = 0; ///< the nodes of the subtree, without this one
    ScriptingClassPtr type = nullptr;
    const PlayerLoopStep* updateFunction = nullptr; ///< its cell in the step table
    LoopCondition loopConditionFunction = nullptr;
    ScriptingMethodPtr updateDelegateInvoke = nullptr; ///< null: no delegate
    ScriptingGCHandle updateDelegate;
};

/// The record that scripts hand over and get for each node, in the same order. They know this layout.
struct PlayerLoopSystemInternal
{
    ScriptingObjectPtr type; ///< a type object
    ScriptingObjectPtr updateDelegate;
    const PlayerLoopStep* updateFunction;
    NativePlayerLoopSystem::LoopCondition loopConditionFunction;
    int32_t numSubSystems;
};
static_assert(sizeof(PlayerLoopSystemInternal) == 40);

/// The engine's own loop.
std::span<const NativePlayerLoopSystem> GetDefaultPlayerLoop();
/// The loop that was set last, even when it waits for the next frame.
std::span<const NativePlayerLoopSystem> GetCurrentPlayerLoop();
/// Lets the next frame run these nodes. Without any, the loop stays as it is.
void SetPlayerLoop(std::span<const PlayerLoopSystemInternal> systems);
