#include "Modules/Analytics/Identity/PlayerSessionInfo.h"
#include "Modules/Analytics/Session/AnalyticsCalls.h"
#include "Modules/Analytics/Session/AnalyticsService.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

static void BindCalls()
{
    BindRemoteSettings();
    BindContinuousEvents();
    BindAnalyticsSessionInfo();
    BindCustomEventData();
    BindAnalytics();
}

static void Initialize()
{
    CreatePlayerSessionInfo();
    CreateAnalyticsService();
}

static void Cleanup()
{
    DestroyAnalyticsService();
    DestroyPlayerSessionInfo();
}

void RegisterModule_Analytics()
{
    static Module module{.registerInternalCalls = &BindCalls, .initialize = &Initialize, .cleanup = &Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}
