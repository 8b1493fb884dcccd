#include "Modules/GameCenter/GameCenter.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"

void RegisterModule_GameCenter()
{
    static Module module{.registerInternalCalls =
                             []
                         {
                             BindGameCenterPlayers();
                             BindGameCenterAchievements();
                             BindGameCenterScores();
                         },
                         .initialize =
                             []
                         {
                             SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_ExecuteGameCenterCallbacks,
                                               &ExecuteGameCenterCallbacks);
                             GlobalCallbacks::Get().scriptingRuntimeStopping.Register(&ForgetGameCenterCallbacks);
                         },
                         .cleanup =
                             []
                         {
                             SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_ExecuteGameCenterCallbacks, nullptr);
                             GlobalCallbacks::Get().scriptingRuntimeStopping.Unregister(&ForgetGameCenterCallbacks);
                         }};
    ModuleCallbacks::Get().AddModule(module);
}
