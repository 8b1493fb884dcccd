#include "ScriptClasses/Services.h"

#include "ScriptClasses/Events.h"

namespace QuarnEngine
{

static constexpr char kAssembly[] = "QuarnEngine.QuarnAnalyticsModule.dll";

static const auto s_AnalyticsSessionState =
    Class<Analytics::AnalyticsSessionState>("QuarnEngine.Analytics.AnalyticsSessionState", kAssembly);
static const auto s_RemoteConfigSettingsHelper =
    Class<void, System::Object>("QuarnEngine.RemoteConfigSettingsHelper", kAssembly);
static const auto s_Tag =
    Class<RemoteConfigSettingsHelper::Tag>("QuarnEngine.RemoteConfigSettingsHelper/Tag", kAssembly);
static const auto s_ContinuousEvent = Class<void, System::Object>("QuarnEngine.Analytics.ContinuousEvent", kAssembly);
static const auto s_CustomEventData =
    Class<Analytics::CustomEventData, System::Object>("QuarnEngine.Analytics.CustomEventData", kAssembly);
static const auto s_AnalyticsSessionInfo =
    Class<void, System::Object>("QuarnEngine.Analytics.AnalyticsSessionInfo", kAssembly)
        .StaticMethod(
            "CallSessionStateChanged",
            [](Analytics::AnalyticsSessionState state, int64_t sessionId, int64_t elapsedTime, bool isNew)
            { Tell(Analytics::AnalyticsSessionInfo::sessionStateChanged, state, sessionId, elapsedTime, isNew); })
        .StaticMethod("CallIdentityTokenChanged",
                      [](std::string token) { Tell(Analytics::AnalyticsSessionInfo::identityTokenChanged, token); });

static const auto s_RemoteSettings =
    Class<void, System::Object>("QuarnEngine.RemoteSettings", kAssembly)
        .StaticMethod("RemoteSettingsUpdated", [](bool) { Tell(RemoteSettings::Updated); })
        .StaticMethod("RemoteSettingsBeforeFetchFromServer", [] { Tell(RemoteSettings::BeforeFetchFromServer); })
        .StaticMethod("RemoteSettingsUpdateCompleted", [](bool wasUpdated, bool hasChanged, int32_t response)
                      { Tell(RemoteSettings::Completed, wasUpdated, hasChanged, response); });
static const auto s_RemoteConfigSettings =
    Class<RemoteConfigSettings, System::Object>("QuarnEngine.RemoteConfigSettings", kAssembly)
        .StaticMethod("RemoteConfigSettingsUpdated",
                      [](RemoteConfigSettings* settings, bool wasUpdated) { Tell(settings->Updated, wasUpdated); });

} // namespace QuarnEngine
