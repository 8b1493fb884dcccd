/*
 * Plugs web requests into the engine as a module. RegisterModule_WebRequest just hands over three
 * callbacks: BindCalls connects the script functions, Initialize starts the manager with its
 * update step and quit callback, and Cleanup undoes what Initialize did.
 */
#include "Modules/WebRequest/WebRequestCalls.h"
#include "Modules/WebRequest/WebRequestManager.h"
#include "Modules/WebRequest/WebRequestScriptingClasses.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"

// Classes and methods are looked up by name at run time, so a rename on the script side has to be
// followed here.
void WebRequestScriptingClasses::Find()
{
    constexpr char kAssembly[] = "QuarnEngine.QuarnWebRequestModule.dll";
    QuarnWebRequestAsyncOperation =
        FindScriptingClassOrError(kAssembly, "QuarnEngine.Networking", "QuarnWebRequestAsyncOperation");
    WebRequestUtils_RedirectTo =
        FindScriptingMethodOrError(kAssembly, "QuarnEngineInternal", "WebRequestUtils", "RedirectTo");
    CertificateHandler_ValidateCertificateNative = FindScriptingMethodOrError(
        kAssembly, "QuarnEngine.Networking", "CertificateHandler", "ValidateCertificateNative");
}

/// When the player quits, others wait for all jobs.
static void AbortAll()
{
    WebRequestManager::Get().AbortAll();
}

static void BindCalls()
{
    BindWebRequests();
    BindDownloadHandlers();
    BindUploadHandlers();
    BindCertificateHandlers();
}

static void Initialize()
{
    WebRequestManager::Get().Initialize();
    SetPlayerLoopStep(PlayerLoopSystem::EarlyUpdate_QuarnWebRequestUpdate,
                      [] { WebRequestManager::Get().UpdateHandlers(); });
    GlobalCallbacks::Get().quitConfirmed.Register(&AbortAll);
}

// The loop step and the quit callback go first, so neither can reach the manager after Shutdown
// has released the library.
static void Cleanup()
{
    SetPlayerLoopStep(PlayerLoopSystem::EarlyUpdate_QuarnWebRequestUpdate, nullptr);
    GlobalCallbacks::Get().quitConfirmed.Unregister(&AbortAll);
    WebRequestManager::Get().Shutdown();
}

void RegisterModule_WebRequest()
{
    // Static, so that the module outlives this call.
    static Module module{.registerInternalCalls = &BindCalls, .initialize = &Initialize, .cleanup = &Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}
