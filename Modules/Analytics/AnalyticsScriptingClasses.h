#pragma once

#include "Runtime/Mono/ScriptingInvocation.h"

/// The classes and methods of scripts that the statistics use. Those that a game lacks are null.
struct AnalyticsScriptingClasses
{
    void Find();

    ScriptingClassPtr AnalyticsSessionInfo;
    ScriptingClassPtr AnalyticsSessionState;
    ScriptingClassPtr ContinuousEvent;
    ScriptingClassPtr RemoteConfigSettingsHelper_Tag;

    ScriptingMethodPtr AnalyticsSessionInfo_CallIdentityTokenChanged;
    ScriptingMethodPtr AnalyticsSessionInfo_CallSessionStateChanged;
    ScriptingMethodPtr RemoteConfigSettings_RemoteConfigSettingsUpdated;
    ScriptingMethodPtr RemoteSettings_RemoteSettingsBeforeFetchFromServer;
    ScriptingMethodPtr RemoteSettings_RemoteSettingsUpdateCompleted;
    ScriptingMethodPtr RemoteSettings_RemoteSettingsUpdated;
};

/// Returns the classes. All are null while there are no scripts. Any thread may call it.
const AnalyticsScriptingClasses& GetAnalyticsModuleScriptingClasses();

/// Calls a static method, unless the game lacks it. An exception goes to the log.
///
///     CallAnalyticsScript(&AnalyticsScriptingClasses::RemoteSettings_RemoteSettingsUpdated,
///                         [&](ScriptingInvocation& call) { call.AddBoolean(fromServer); });
template <class AddArguments>
void CallAnalyticsScript(ScriptingMethodPtr AnalyticsScriptingClasses::*method, AddArguments addArguments)
{
    if (const ScriptingMethodPtr found = GetAnalyticsModuleScriptingClasses().*method)
    {
        ScriptingInvocation call(found);
        addArguments(call);
        call.Invoke();
    }
}
