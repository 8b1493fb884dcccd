/*
 * Connects the script class DownloadHandlerAudioClip with its native handler: creation, the clip
 * and the options streamAudio and compressed. The options are plain fields that count when the
 * clip is made, so setting them later doesn't change a clip that exists. The clip is made by the
 * first successful read of audioClip, which first checks the state of the download.
 */
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/WebRequestAudio/DownloadHandlerAudioClip.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

#define HANDLER "QuarnEngine.Networking.DownloadHandlerAudioClip::"

using Handler = NativeReceiver<DownloadHandlerAudioClip>;

static AudioClip* GetAudioClip(Handler self, ScriptingExceptionPtr* exception)
{
    // A clip that exists is handed out without the checks below, so it can still be had if the
    // download is aborted later.
    if (self->HasAudioClip())
        return self->GetAudioClip();
    if (!self->HasStarted())
        *exception =
            CreateInvalidOperationException("Cannot access the .audioClip property of DownloadHandlerAudioClip "
                                            "before the download is initiated");
    else if (self->IsAborted())
        *exception = CreateInvalidOperationException(
            "Cannot access the .audioClip property of an aborted DownloadHandlerAudioClip");
    // The out parameter tells whether a check failed, so it must be null when the call comes in. A
    // download that has started but isn't done passes.
    return *exception ? nullptr : self->GetAudioClip();
}

static void SetOption(bool& option, bool value, bool other)
{
    // The warning doesn't stop the change: the value is stored all the same.
    if (other)
        LogWarning("Audio compression is not valid as streamAudio is set to true");
    option = value;
}

static void BindCalls()
{
    BindInternalCall(HANDLER "Create",
                     [](ScriptingObjectPtr object, core::string_ref url, int32_t audioType)
                     {
                         auto* const handler =
                             NewWithLabel<DownloadHandlerAudioClip>(kMemWebRequest, kMemWebRequest, url, audioType);
                         handler->BindScriptingObject(object);
                         return handler;
                     });
    BindInternalCall<&GetAudioClip>(HANDLER "get_audioClip");
    BindInternalCall(HANDLER "get_streamAudio", [](Handler self) { return self->options.streamsInRealtime; });
    BindInternalCall(HANDLER "set_streamAudio", [](Handler self, bool streams)
                     { SetOption(self->options.streamsInRealtime, streams, self->options.isCompressed); });
    BindInternalCall(HANDLER "get_compressed", [](Handler self) { return self->options.isCompressed; });
    BindInternalCall(HANDLER "set_compressed", [](Handler self, bool isCompressed)
                     { SetOption(self->options.isCompressed, isCompressed, self->options.streamsInRealtime); });
}

void RegisterModule_WebRequestAudio()
{
    static Module module{.registerInternalCalls = &BindCalls};
    ModuleCallbacks::Get().AddModule(module);
}
