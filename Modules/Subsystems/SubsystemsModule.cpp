#include "Modules/Subsystems/Example/ExampleSubsystem.h"
#include "Modules/Subsystems/SubsystemCalls.h"
#include "Modules/Subsystems/SubsystemRegistry.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

static void DiscoverSubsystems()
{
    SubsystemRegistry::Get().DiscoverSubsystems();
}

void RegisterModule_Subsystems()
{
    static Module module{.registerInternalCalls =
                             []
                         {
                             BindSubsystems();
                             BindExampleSubsystem();
                         },
                         .initialize =
                             []
                         {
                             GlobalCallbacks::Get().gfxDeviceStarting.Register(&DiscoverSubsystems);
                             GlobalCallbacks::Get().playerCleanup.Register(&SubsystemRegistry::Destroy);
                             SubsystemRegistry::Get().RegisterSubsystemType(
                                 std::make_unique<ExampleSubsystemDescriptor>());
                         },
                         .cleanup =
                             []
                         {
                             GlobalCallbacks::Get().gfxDeviceStarting.Unregister(&DiscoverSubsystems);
                             GlobalCallbacks::Get().playerCleanup.Unregister(&SubsystemRegistry::Destroy);
                             SubsystemRegistry::Destroy(); // the player may not have come so far
                         }};
    ModuleCallbacks::Get().AddModule(module);
}
