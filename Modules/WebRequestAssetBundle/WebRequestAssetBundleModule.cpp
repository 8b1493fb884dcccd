/*
 * Connects the script class DownloadHandlerAssetBundle with its native handler. The module that is
 * registered here has BindCalls as its hook, and BindCalls ties each script name to a function.
 * Both ways to make a handler end in Create, which binds the new native object to the script
 * object that asked for it. The other calls get that handler back as self.
 */
#include "Modules/WebRequestAssetBundle/DownloadHandlerAssetBundle.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

#define HANDLER "QuarnEngine.Networking.DownloadHandlerAssetBundle::"

static DownloadHandlerAssetBundle* Create(ScriptingObjectPtr object, core::string_ref url, core::string_ref name,
                                          const Hash128& version, uint32_t crc)
{
    auto* const handler =
        NewWithLabel<DownloadHandlerAssetBundle>(kMemWebRequest, kMemWebRequest, url, name, version, crc);
    handler->BindScriptingObject(object);
    return handler;
}

static void BindCalls()
{
    using Handler = NativeReceiver<DownloadHandlerAssetBundle>;

    // Takes no name or version from the script and fills in defaults, so that one Create serves
    // both calls.
    BindInternalCall(HANDLER "Create", [](ScriptingObjectPtr object, core::string_ref url, uint32_t crc)
                     { return Create(object, url, "", Hash128(), crc); });
    BindInternalCall<&Create>(HANDLER "CreateCached_Injected");
    BindInternalCall(HANDLER "get_assetBundle", [](Handler self) { return self->GetAssetBundle(); });
    BindInternalCall(HANDLER "get_autoLoadAssetBundle", [](Handler self) { return self->LoadsAutomatically(); });
    BindInternalCall(HANDLER "set_autoLoadAssetBundle",
                     [](Handler self, bool load, ScriptingExceptionPtr* exception)
                     {
                         // A refusal reaches the script through the out parameter, and the lambda
                         // itself returns normally.
                         if (!self->SetLoadsAutomatically(load))
                             *exception = CreateInvalidOperationException(
                                 "Cannot set the value of DownloadHandlerAssetBundle.autoLoadAssetBundle");
                     });
    BindInternalCall(HANDLER "get_isDownloadComplete", [](Handler self) { return self->IsDownloadComplete(); });
}

void RegisterModule_WebRequestAssetBundle()
{
    static Module module{.registerInternalCalls = &BindCalls};
    ModuleCallbacks::Get().AddModule(module);
}
