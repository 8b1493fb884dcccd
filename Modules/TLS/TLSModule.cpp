#include "Modules/TLS/Client/TLSClient.h"
#include "Modules/TLS/quarntls.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/TrenoxFunctions.h"

static void GiveInterfaceToScripts()
{
    trenox_quarn_install_quarntls_interface(quarntls_get_scripting_interface(), 0, 0);
}

static void Initialize()
{
    GlobalCallbacks::Get().scriptingRuntimeLoaded.Register(&GiveInterfaceToScripts);
    if (trenox_quarn_install_quarntls_interface) // loaded already
        GiveInterfaceToScripts();
}

static void Cleanup()
{
    GlobalCallbacks::Get().scriptingRuntimeLoaded.Unregister(&GiveInterfaceToScripts);
}

void RegisterModule_TLS()
{
    static Module module{.registerInternalCalls = &BindTLSClients, .initialize = &Initialize, .cleanup = &Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}
