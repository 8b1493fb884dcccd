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

static void BindCalls()
{
    BindSubsystems();
    BindExampleSubsystem();
}

static void Initialize()
{
    GlobalCallbacks::Get().gfxDeviceStarting.Register(&DiscoverSubsystems);
    GlobalCallbacks::Get().playerCleanup.Register(&SubsystemRegistry::Destroy);
    SubsystemRegistry::Get().RegisterSubsystemType(std::make_unique<ExampleSubsystemDescriptor>());
}

static void Cleanup()
{
    GlobalCallbacks::Get().gfxDeviceStarting.Unregister(&DiscoverSubsystems);
    GlobalCallbacks::Get().playerCleanup.Unregister(&SubsystemRegistry::Destroy);
    SubsystemRegistry::Destroy(); // in case the player never came to its cleanup
}

void RegisterModule_Subsystems()
{
    static Module module{.registerInternalCalls = &BindCalls, .initialize = &Initialize, .cleanup = &Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}
