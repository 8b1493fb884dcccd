/*
 * Looks up the managed classes and methods that the analytics code calls, and keeps them in one
 * table. Find fills it, and GetAnalyticsModuleScriptingClasses hands it out once there is a
 * MonoManager.
 */
#include "Modules/Analytics/AnalyticsScriptingClasses.h"

#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/ScriptingClassTable.h"

void AnalyticsScriptingClasses::Find()
{
    constexpr char kAssembly[] = "QuarnEngine.QuarnAnalyticsModule.dll";
    constexpr char kAnalytics[] = "QuarnEngine.Analytics";
    constexpr char kEngine[] = "QuarnEngine";
    AnalyticsSessionInfo = FindScriptingClass(kAssembly, kAnalytics, "AnalyticsSessionInfo");
    AnalyticsSessionState = FindScriptingClass(kAssembly, kAnalytics, "AnalyticsSessionState");
    ContinuousEvent = FindScriptingClass(kAssembly, kAnalytics, "ContinuousEvent");
    // The slash names a nested class, here Tag inside RemoteConfigSettingsHelper.
    RemoteConfigSettingsHelper_Tag = FindScriptingClass(kAssembly, kEngine, "RemoteConfigSettingsHelper/Tag");

    // These two classes are needed only to find their methods, so they stay local.
    // AnalyticsSessionInfo must already be set above, as its methods are looked up through it.
    const ScriptingClassPtr configSettings = FindScriptingClass(kAssembly, kEngine, "RemoteConfigSettings");
    const ScriptingClassPtr settings = FindScriptingClass(kAssembly, kEngine, "RemoteSettings");
    AnalyticsSessionInfo_CallIdentityTokenChanged =
        FindScriptingMethodByName(AnalyticsSessionInfo, "CallIdentityTokenChanged");
    AnalyticsSessionInfo_CallSessionStateChanged =
        FindScriptingMethodByName(AnalyticsSessionInfo, "CallSessionStateChanged");
    RemoteConfigSettings_RemoteConfigSettingsUpdated =
        FindScriptingMethodByName(configSettings, "RemoteConfigSettingsUpdated");
    RemoteSettings_RemoteSettingsBeforeFetchFromServer =
        FindScriptingMethodByName(settings, "RemoteSettingsBeforeFetchFromServer");
    RemoteSettings_RemoteSettingsUpdateCompleted = FindScriptingMethodByName(settings, "RemoteSettingsUpdateCompleted");
    RemoteSettings_RemoteSettingsUpdated = FindScriptingMethodByName(settings, "RemoteSettingsUpdated");
}

const AnalyticsScriptingClasses& GetAnalyticsModuleScriptingClasses()
{
    // Without a MonoManager callers get a table of null pointers instead of a failed lookup, so
    // they must test an entry before using it.
    static constexpr AnalyticsScriptingClasses kNone = {};
    return GetMonoManager() ? ScriptingClassTable<AnalyticsScriptingClasses>::Get() : kNone;
}
