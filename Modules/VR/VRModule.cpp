/*
 * Adds a module whose callbacks tie the display manager's start and cleanup to the module's own.
 */
#include "Modules/VR/VRDeviceManager.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

void RegisterModule_VR()
{
    static Module module{.initialize = &VRDeviceManager::Initialize, .cleanup = &VRDeviceManager::Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}
