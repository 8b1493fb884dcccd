#include "Modules/PerformanceReporting/PerformanceReporting.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

static void BindCalls()
{
    constexpr char kClass[] = "QuarnEngine.Analytics.PerformanceReporting";
    BindProperty<[]
                 {
                     const PerformanceReporting* const reporting = PerformanceReporting::Get();
                     return reporting && reporting->IsActive();
                 },
                 [](bool isEnabled)
                 {
                     if (PerformanceReporting* const reporting = PerformanceReporting::Get())
                         reporting->SetEnabled(isEnabled);
                 }>(kClass, "enabled");
    BindProperty<[]
                 {
                     const PerformanceReporting* const reporting = PerformanceReporting::Get();
                     return reporting ? int64_t(reporting->GetGraphicsInitializationFinishTime()) : 0;
                 }>(kClass, "graphicsInitializationFinishTime");
}

void RegisterModule_PerformanceReporting()
{
    static Module module{.registerInternalCalls = &BindCalls,
                         .initialize = &PerformanceReporting::Create,
                         .cleanup = &PerformanceReporting::Destroy};
    ModuleCallbacks::Get().AddModule(module);
}
