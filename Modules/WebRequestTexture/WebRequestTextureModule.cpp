/*
 * Connects the script class DownloadHandlerTexture with its native handler: one call makes the
 * handler and binds it to the script object, the other hands out the texture.
 */
#include "Modules/WebRequestTexture/DownloadHandlerTexture.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

static void BindCalls()
{
    BindInternalCall("QuarnEngine.Networking.DownloadHandlerTexture::Create",
                     [](ScriptingObjectPtr object, bool isReadable)
                     {
                         auto* const handler =
                             NewWithLabel<DownloadHandlerTexture>(kMemWebRequest, kMemWebRequest, isReadable);
                         handler->BindScriptingObject(object);
                         return handler;
                     });
    BindInternalCall("QuarnEngine.Networking.DownloadHandlerTexture::InternalGetTextureNative",
                     [](NativeReceiver<DownloadHandlerTexture> self, ScriptingExceptionPtr* exception) -> Texture2D*
                     {
                         // TakeTexture passes the texture to the script for good, after which the
                         // handler's destructor leaves it alone. A file that couldn't be decoded
                         // gives null without an exception here, and the handler's error code
                         // tells of it.
                         if (self->IsDone())
                             return self->TakeTexture();
                         *exception = CreateInvalidOperationException("Texture has not yet finished downloading");
                         return nullptr;
                     });
}

void RegisterModule_WebRequestTexture()
{
    static Module module{.registerInternalCalls = &BindCalls};
    ModuleCallbacks::Get().AddModule(module);
}
