#include "Modules/Analytics/Identity/PlayerSessionInfo.h"
#include "Modules/Analytics/Session/AnalyticsCalls.h"
#include "Modules/Analytics/Session/AnalyticsService.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

void RegisterModule_Analytics()
{
    static Module module{.registerInternalCalls =
                             []
                         {
                             BindRemoteSettings();
                             BindContinuousEvents();
                             BindAnalyticsSessionInfo();
                             BindCustomEventData();
                             BindAnalytics();
                         },
                         .initialize =
                             []
                         {
                             CreatePlayerSessionInfo();
                             CreateAnalyticsService();
                         },
                         .cleanup =
                             []
                         {
                             DestroyAnalyticsService();
                             DestroyPlayerSessionInfo();
                         }};
    ModuleCallbacks::Get().AddModule(module);
}
