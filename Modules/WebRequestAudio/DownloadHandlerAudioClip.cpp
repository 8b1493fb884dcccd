/*
 * Makes an audio clip from a handler's data through the audio module, and keeps the clip's
 * instance ID, by which each later call looks it up.
 */
#include "Modules/WebRequestAudio/DownloadHandlerAudioClip.h"

#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/WebRequest/DownloadStream.h"

AudioClip* CreateAudioClipFromDownload(DownloadHandler& handler, core::string_ref url,
                                       const WebAudioClipOptions& options)
{
    AudioModuleInterface* const audio = GetAudioModuleInterface();
    if (!audio)
        return nullptr;
    auto* const stream = NewWithLabel<DownloadStream>(kMemWebRequest, handler);
    AudioClip* const clip = audio->CreateAudioClip(*stream, url, options);
    stream->Release(); // the clip has it, as long as it needs it
    return clip;
}

AudioClip* DownloadHandlerAudioClip::GetAudioClip()
{
    // A failed try leaves the ID at 0, so the next call tries again.
    if (m_ClipID == 0)
        if (const AudioClip* const clip = CreateAudioClipFromDownload(*this, m_URL, options))
            m_ClipID = clip->GetInstanceID();
    return static_cast<AudioClip*>(Object::FindLoaded(m_ClipID));
}
