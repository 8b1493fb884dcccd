#include "Host/Sound/ChannelGroup.h"
#include "Host/Sound/System.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Calls/AudioCalls.h"
#include "Modules/Audio/Calls/SampleArguments.h"
#include "Modules/Audio/Source/AudioListener.h"
#include "Runtime/Export/InternalCalls.h"

#define SETTINGS "QuarnEngine.AudioSettings"
#define LISTENER "QuarnEngine.AudioListener"

namespace
{
bool SetConfiguration(const AudioConfiguration& configuration, ScriptingExceptionPtr* exception)
{
    if (configuration.speakerMode != SoundKit::kRawSpeakers)
        return GetAudioManager().SetConfiguration(configuration);
    *exception = CreateArgumentException("Raw speaker mode is not supported.");
    return false;
}

void GetDSPBufferSize(int32_t& frames, int32_t& count)
{
    if (!HasSoundSystem("AudioSettings.GetDSPBufferSize cannot be called"))
        return;
    uint32_t size;
    GetAudioManager().GetFMODSystem()->GetDSPBufferSize(&size, &count);
    frames = int32_t(size);
}

void GetOutputData(std::span<float> samples, int32_t channel, ScriptingExceptionPtr* exception)
{
    if (HasSoundSystem("AudioSettings.GetOutputData cannot be called") &&
        CanReadChannel("AudioListener.GetOutputData", channel, exception))
        GetAudioManager().GetChannelGroup_FMODMaster()->GetWaveData(samples.data(), int32_t(samples.size()), channel);
}

void GetSpectrumData(std::span<float> levels, int32_t channel, int32_t window, ScriptingExceptionPtr* exception)
{
    if (CanReadSpectrum("AudioListener", levels) && CanReadChannel("AudioListener.GetSpectrumData", channel, exception))
        GetAudioManager().GetChannelGroup_FMODMaster()->GetSpectrum(levels.data(), int32_t(levels.size()), channel,
                                                                    window);
}
} // namespace

static int32_t GetSampleRate()
{
    HasSoundSystem("AudioSettings.outputSampleRate cannot be queried");
    return GetAudioManager().GetOutputSampleRate();
}

void BindAudioSettingsCalls()
{
    BindInternalCall(SETTINGS "::GetSpeakerMode", [] { return GetAudioManager().GetSpeakerMode(); });
    BindInternalCall<&SetConfiguration>(SETTINGS "::SetConfiguration_Injected");
    BindInternalCall(SETTINGS "::GetConfiguration_Injected", [] { return GetAudioManager().GetConfiguration(); });
    BindInternalCall<&GetSampleRate>(SETTINGS "::GetSampleRate");
    BindInternalCall<&GetDSPBufferSize>(SETTINGS "::GetDSPBufferSize");
    BindInternalCall(SETTINGS "::GetSpatializerPluginName",
                     [] { return GetAudioManager().GetSpatializerPluginName(); });
    BindInternalCall(SETTINGS "::GetAmbisonicDecoderPluginName",
                     [] { return GetAudioManager().GetAmbisonicDecoderPluginName(kEffectIsAmbisonicDecoder); });
    BindProperty<[] { return GetAudioManager().GetDriverSpeakerMode(); }>(SETTINGS, "driverCapabilities");
    BindProperty<[] { return 0; }>(SETTINGS, "profilerCaptureFlags");
    BindProperty<[] { return GetAudioManager().GetDSPTime(); }>(SETTINGS, "dspTime");
    BindProperty<&IsAudioDisabled>(SETTINGS, "quarnAudioDisabled");

    BindProperty<[] { return GetAudioManager().GetListenerVolume(); },
                 [](float volume) { GetAudioManager().SetListenerVolume(volume); }>(LISTENER, "volume");
    BindProperty<[] { return GetAudioManager().GetListenerPause(); },
                 [](bool paused) { GetAudioManager().SetListenerPause(paused); }>(LISTENER, "pause");
    BindProperty<&AudioListener::GetVelocityUpdateMode, &AudioListener::SetVelocityUpdateMode>(LISTENER,
                                                                                               "velocityUpdateMode");
    BindInternalCall<&GetOutputData>(LISTENER "::GetOutputDataHelper");
    BindInternalCall<&GetSpectrumData>(LISTENER "::GetSpectrumDataHelper");
}
