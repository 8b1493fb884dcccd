/*
 * Registers the Game Center module: its callbacks bind the script calls, hook the queue of answers
 * into the player loop and tell it when the scripting runtime stops.
 */
#include "Modules/GameCenter/GameCenter.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"

static void BindCalls()
{
    BindGameCenterPlayers();
    BindGameCenterAchievements();
    BindGameCenterScores();
}

static void Initialize()
{
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_ExecuteGameCenterCallbacks, &ExecuteGameCenterCallbacks);
    GlobalCallbacks::Get().scriptingRuntimeStopping.Register(&ForgetGameCenterCallbacks);
}

// Undoes both steps of Initialize, so neither function is called after cleanup.
static void Cleanup()
{
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_ExecuteGameCenterCallbacks, nullptr);
    GlobalCallbacks::Get().scriptingRuntimeStopping.Unregister(&ForgetGameCenterCallbacks);
}

void RegisterModule_GameCenter()
{
    // Static, so it outlasts this call.
    static Module module{.registerInternalCalls = &BindCalls, .initialize = &Initialize, .cleanup = &Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}
