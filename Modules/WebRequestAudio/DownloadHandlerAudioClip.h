#pragma once

#include "Modules/WebRequest/DownloadHandler.h"
#include "Runtime/Modules/AudioModuleInterface.h"

/// Makes a sound from the data that a handler has got, or is still getting. Returns null without sound, and when the
/// type can't be told. Main thread.
AudioClip* CreateAudioClipFromDownload(DownloadHandler& handler, core::string_ref url,
                                       const WebAudioClipOptions& options);

/// Makes a sound from the data that arrive.
class DownloadHandlerAudioClip final : public DownloadHandlerBuffer
{
public:
    DownloadHandlerAudioClip(MemLabelId label, core::string_ref url, int32_t audioType)
        : DownloadHandlerBuffer(label), options{.audioType = audioType}, m_URL(url, label)
    {
    }

    WebError OnStartDownload() override
    {
        m_HasStarted = true;
        return DownloadHandlerBuffer::OnStartDownload();
    }
    /// Asks for data without compression. A clip that plays while it arrives is as long as the server says, which must
    /// not be the length of compressed data.
    const char* GetAcceptedEncoding() const override { return "identity"; }
    bool HasStarted() const { return m_HasStarted; }

    bool HasAudioClip() const { return m_ClipID != 0; }
    /// The sound, which is made at the first call.
    AudioClip* GetAudioClip();

    WebAudioClipOptions options; ///< count when the clip is made

private:
    const core::string m_URL;
    int32_t m_ClipID = 0;
    std::atomic<bool> m_HasStarted{false};
};
