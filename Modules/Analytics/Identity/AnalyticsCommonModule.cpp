#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/AnalyticsInterface.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

// A package of the game may take the statistics over. It says so also in games where they don't run.

static void BindCalls()
{
    BindProperty<[]
                 {
                     AnalyticsInterface* const analytics = GetAnalyticsInterface();
                     return analytics && analytics->IsExternalAnalyticsEnabled();
                 },
                 [](bool isEnabled)
                 {
                     if (AnalyticsInterface* const analytics = GetAnalyticsInterface())
                         analytics->SetExternalAnalyticsEnabled(isEnabled);
                 }>("QuarnEngine.Analytics.AnalyticsCommon", "externalAnalyticsEnabled");
}

void RegisterModule_AnalyticsCommon()
{
    static Module module{.registerInternalCalls = &BindCalls};
    ModuleCallbacks::Get().AddModule(module);
}
