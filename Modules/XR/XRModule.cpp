#include "Modules/Subsystems/SubsystemRegistry.h"
#include "Modules/XR/Device/XRSettingsCalls.h"
#include "Modules/XR/Display/XRDisplayCalls.h"
#include "Modules/XR/Display/XRDisplaySubsystemDescriptor.h"
#include "Modules/XR/Input/XRInputCalls.h"
#include "Modules/XR/Input/XRInputSubsystemDescriptor.h"
#include "Modules/XR/Meshes/XRMeshSubsystemCalls.h"
#include "Modules/XR/Meshes/XRMeshSubsystemDescriptor.h"
#include "Modules/XR/Rendering/XRSplashScreen.h"
#include "Modules/XR/Tracking/TrackingCalls.h"
#include "Modules/XR/XRAudioDriverOverride.h"
#include "Modules/XR/XRModuleEvents.h"
#include "Modules/XR/XRPreInit.h"
#include "Modules/XR/XRProviderServices.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

#include <optional>

static std::optional<XRPreInit> s_PreInit;

static void BindCalls()
{
    BindXRInputSubsystem();
    BindInputTracking();
    BindInputDevices();
    BindXRSettings();
    BindXRMeshSubsystem();
    BindXRDisplays();
}

static void Initialize()
{
    SubsystemRegistry& registry = SubsystemRegistry::Get();
    registry.RegisterSubsystemType(std::make_unique<XRInputSubsystemDescriptor>());
    registry.RegisterSubsystemType(std::make_unique<XRDisplaySubsystemDescriptor>());
    registry.RegisterSubsystemType(std::make_unique<XRMeshSubsystemDescriptor>());
    s_PreInit.emplace(); // behind the subsystems, which are discovered first
    RegisterXRTrace();
    XRModuleEvents::Get();
    XRAudioDriverOverride::Get().Start();
    StartXRProviderMatrixHook();
}

static void Cleanup()
{
    StopXRProviderMatrixHook();
    XRAudioDriverOverride::Get().Stop();
    s_PreInit.reset();
}

void RegisterModule_XR()
{
    static Module module{.registerInternalCalls = &BindCalls, .initialize = &Initialize, .cleanup = &Cleanup};
    ModuleCallbacks::Get().AddModule(module);
    GlobalCallbacks::Get().playerCleanup.Register(&EndXRSplashScreenWithPlayer); // before the displays go
}
