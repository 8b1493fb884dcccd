/*
 * Combines the module's state with the project's setting.
 */
#include "Runtime/Modules/VirtualTexturingModuleInterface.h"

#include "Runtime/Player/Settings/PlayerSettings.h"

bool IsVirtualTexturingEnabled()
{
    const VirtualTexturingModuleInterface* const module = GetVirtualTexturingModuleInterface();
    // The settings may not exist yet, so their pointer is tested first.
    return module && module->IsInitialized() && GetPlayerSettingsPtr() &&
           GetPlayerSettings().virtualTexturingSupportEnabled;
}
