#include "Modules/Audio/Playables/AudioPlayable.h"

#include "Host/Sound/ChannelGroup.h"
#include "Host/Sound/System.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/AudioScriptingClasses.h"
#include "Modules/Audio/Playables/AudioPlayableWalk.h"

AudioPlayable::AudioPlayable() : Playable(kPlayableAudio)
{
    SetJobSafe(false); // the sound kit's channels are the main thread's
}

void AudioPlayable::ReleaseChannelGroup()
{
    if (m_OwnsChannelGroup && GetAudioManagerPtr())
        m_ChannelGroup->Release();
    m_ChannelGroup = nullptr;
    m_OwnsChannelGroup = m_HasGroupsBehind = false;
}

void AudioPlayable::OnDestroy()
{
    Stop();
    ReleaseChannelGroup();
    Playable::OnDestroy();
}

void AudioPlayable::DisconnectOutput(int32_t port)
{
    Playable::DisconnectOutput(port);
    if (m_ChannelGroup)
        AudioPlayableWalk::TearDown(*this, -1);
}

// --- Mixers ---

ScriptingClassPtr AudioMixerPlayable::GetScriptingType() const
{
    return GetAudioModuleScriptingClasses().AudioMixerPlayable;
}

void AudioMixerPlayable::Attach(SoundKit::System& system)
{
    if (!m_DSP)
        CheckSoundCall(system.CreateDSPByType(SoundKit::kMixerUnit, &m_DSP), kAudioPlayableSource,
                       "fmodSystem->createDSPByType(FMOD_DSP_TYPE_MIXER, &m_DSP)");
    if (m_DSP && m_ChannelGroup)
        CheckSoundCall(m_ChannelGroup->AddDSP(*m_DSP), kAudioPlayableSource, "m_ChannelGroup->addDSP(m_DSP, NULL)");
}

void AudioMixerPlayable::Stop()
{
    if (m_DSP && GetAudioManagerPtr())
    {
        ApplyWeight(1); // the chain closes behind it: what comes next is as loud as before
        m_DSP->Release();
    }
    m_DSP = nullptr;
}

void AudioMixerPlayable::ApplyWeight(float weight)
{
    SoundKit::DSPConnection* connection = nullptr;
    if (!m_DSP || !m_DSP->GetOutput(0, &connection) || !connection)
        return;
    connection->SetMix(weight);
    connection->SetRelativeAudibility(weight);
}
