#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"

// Game Center, as it is on a machine without GameKit: nobody is signed in, and requests to it are never answered.

#define PLATFORM "QuarnEngine.SocialPlatforms.GameCenter.GameCenterPlatform::"
#define LEADERBOARD "QuarnEngine.SocialPlatforms.GameCenter.GcLeaderboard::"

namespace
{
/// Answers to scripts that wait for the end of a frame, one in each.
dynamic_array<ScriptingGCHandle> s_LoadedUsers;

ScriptingInvocation CallToPlatform(const char* method)
{
    return ScriptingInvocation(FindScriptingMethodInClass(
        "QuarnEngine.GameCenterModule.dll", "QuarnEngine.SocialPlatforms.GameCenter", "GameCenterPlatform", method));
}

void Authenticate()
{
    ScriptingInvocation callback = CallToPlatform("AuthenticateCallbackWrapper");
    callback.AddInt(0);
    callback.AddString("GameCenter is not supported");
    callback.InvokeChecked();
}

/// Nobody is easily loaded.
void LoadUsers(ScriptingArrayPtr ids, ScriptingObjectPtr callback)
{
    if (GetScriptingArrayLength(ids) == 0)
        s_LoadedUsers.emplace_back().AcquireStrong(callback);
}

void ExecuteGameCenterCallbacks()
{
    if (s_LoadedUsers.empty())
        return;
    ScriptingGCHandle callback = s_LoadedUsers.front();
    s_LoadedUsers.erase(s_LoadedUsers.begin());
    ScriptingInvocation trigger = CallToPlatform("TriggerUsersCallbackWrapper");
    trigger.AddObject(callback.Resolve());
    trigger.InvokeChecked();
    callback.Release();
}

void BindCalls()
{
    BindInternalCall<&Authenticate>(PLATFORM "Authenticate");
    BindInternalCall<&LoadUsers>(PLATFORM "Internal_LoadUsers");
    for (const char* name : {PLATFORM "GetAuthenticated", PLATFORM "GetIsUnderage"})
        BindInternalCall(name, [] { return false; });
    for (const char* name : {PLATFORM "Internal_UserName", PLATFORM "Internal_UserID", PLATFORM "Internal_UserGameID",
                             PLATFORM "Internal_LegacyUserID"})
        BindInternalCall(name, [] { return ""; });
    // Provisional: there are no textures yet, of which this would be an empty one.
    BindInternalCall(PLATFORM "GetUserImage", [] { return ScriptingObjectPtr(nullptr); });

    for (const char* name :
         {PLATFORM "LoadFriends", PLATFORM "InternalLoadAchievementDescriptions", PLATFORM "InternalLoadAchievements"})
        BindInternalCall(name, [](ScriptingObjectPtr) {});
    BindInternalCall(PLATFORM "InternalReportProgress", [](ScriptingStringPtr, double, ScriptingObjectPtr) {});
    BindInternalCall(PLATFORM "InternalReportScore", [](int64_t, ScriptingStringPtr, ScriptingObjectPtr) {});
    BindInternalCall(PLATFORM "InternalLoadScores", [](ScriptingStringPtr, ScriptingObjectPtr) {});
    for (const char* name : {PLATFORM "Internal_ShowAchievementsUI", PLATFORM "Internal_ShowLeaderboardUI",
                             PLATFORM "ResetAllAchievements"})
        BindInternalCall(name, [] {});
    BindInternalCall(PLATFORM "ShowDefaultAchievementBanner", [](bool) {});
    BindInternalCall(PLATFORM "ShowSpecificLeaderboardUI", [](ScriptingStringPtr, int32_t) {});

    BindInternalCall(LEADERBOARD "GcLeaderboard_LoadScores",
                     [](ScriptingObjectPtr, ScriptingArrayPtr, ScriptingStringPtr, int32_t, int32_t, int32_t, int32_t,
                        ScriptingObjectPtr) { return static_cast<void*>(nullptr); });
    BindInternalCall(LEADERBOARD "GcLeaderboard_Loading", [](void*) { return false; });
    BindInternalCall(LEADERBOARD "GcLeaderboard_Dispose", [](void*) {});
}

void ForgetCallbacks()
{
    for (ScriptingGCHandle& callback : s_LoadedUsers)
        callback.Release();
    s_LoadedUsers.clear_dealloc();
}
} // namespace

void RegisterModule_GameCenter()
{
    static Module module{.registerInternalCalls = &BindCalls,
                         .initialize =
                             []
                         {
                             SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_ExecuteGameCenterCallbacks,
                                               &ExecuteGameCenterCallbacks);
                             GlobalCallbacks::Get().scriptingRuntimeStopping.Register(&ForgetCallbacks);
                         },
                         .cleanup =
                             []
                         {
                             SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_ExecuteGameCenterCallbacks, nullptr);
                             GlobalCallbacks::Get().scriptingRuntimeStopping.Unregister(&ForgetCallbacks);
                         }};
    ModuleCallbacks::Get().AddModule(module);
}
