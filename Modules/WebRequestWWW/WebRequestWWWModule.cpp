/*
 * Lets a script make an audio clip from a DownloadHandler that need not be one for audio.
 */
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/WebRequestAudio/DownloadHandlerAudioClip.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

static void BindCalls()
{
    BindInternalCall("QuarnEngine.Networking.WebRequestWWW::InternalCreateAudioClipUsingDH",
                     [](Required<DownloadHandler, "dh"> handler, core::string_ref url, bool streams, bool isCompressed,
                        int32_t audioType)
                     {
                         // Nothing here remembers the clip, unlike in DownloadHandlerAudioClip, so
                         // each call asks the audio module for a new one. Without that module the
                         // result is null.
                         return CreateAudioClipFromDownload(
                             *handler, url,
                             {.audioType = audioType, .streamsInRealtime = streams, .isCompressed = isCompressed});
                     });
}

void RegisterModule_WebRequestWWW()
{
    static Module module{.registerInternalCalls = &BindCalls};
    ModuleCallbacks::Get().AddModule(module);
}
