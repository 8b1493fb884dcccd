#include "Modules/Audio/Calls/AudioCalls.h"
#include "Modules/Audio/Calls/SampleArguments.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Mixer/AudioMixerGroup.h"
#include "Modules/Audio/Source/AudioSource.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Logging/LogEntry.h"

#include <cmath>

#define SOURCE "QuarnEngine.AudioSource"

namespace
{
using Source = Required<AudioSource, "source">; // of static methods

void SetPitch(Source source, float pitch)
{
    if (std::isfinite(pitch))
        source->SetPitch(pitch);
    else
        LogWarningObject(source->GetInstanceID(), "Attempt to set pitch to %s value from script ignored!",
                         std::isnan(pitch) ? "NaN" : "infinite");
}

/// The delay is in samples, of which there were once 44,100 in a second.
void PlayDelayed(Source source, uint64_t delay)
{
    if (delay != 0)
        LogWarningObject(source->GetInstanceID(),
                         "Delayed playback via the optional argument of Play is deprecated. Use "
                         "PlayDelayed instead!");
    source->Play(double(delay) / -44100);
}

bool IsCurve(int32_t type)
{
    return uint32_t(type) < AudioSource::kCurveTypeCount;
}

void SetCustomCurve(Source source, int32_t type, Required<AnimationCurve, "curve"> curve)
{
    if (curve->GetKeyCount() == 0)
        LogErrorObject(source->GetInstanceID(),
                       "AudioSource.SetCustomCurve must be passed an AnimationCurve with at least 1 element.");
    else if (!IsCurve(type))
        LogErrorObject(source->GetInstanceID(), "Unknown AudioSourceCurveType passed to AudioSource.SetCustomCurve.");
    else
        source->SetCustomCurve(AudioSource::CurveType(type), *curve);
}

ScriptingObjectPtr GetCustomCurve(Source source, int32_t type)
{
    if (IsCurve(type))
        return InternalCallDetail::ToScript(source->GetCustomCurve(AudioSource::CurveType(type)));
    LogErrorObject(source->GetInstanceID(), "Unknown AudioSourceCurveType passed to AudioSource.GetCustomCurve.");
    return nullptr;
}

void GetOutputData(Source source, std::span<float> samples, int32_t channel)
{
    if (samples.size() > 16384)
        LogError("AudioSource.GetOutputData failed; Length of sample buffer must be smaller than or equal to 16384.");
    else
        source->GetOutputData(samples.data(), int32_t(samples.size()), channel);
}

void GetSpectrumData(Source source, std::span<float> levels, int32_t channel, int32_t window,
                     ScriptingExceptionPtr* exception)
{
    if (CanReadSpectrum("AudioSource", levels) && CanReadChannel("AudioSource.GetSpectrumData", channel, exception))
        source->GetSpectrumData(levels.data(), int32_t(levels.size()), channel, window);
}

template <auto kGet, auto kSet>
void Bind(const char* property)
{
    BindProperty<kGet, kSet>(SOURCE, property);
}

void BindPlaying()
{
    BindInternalCall(SOURCE "::GetPitch", [](Source source) { return source->GetPitch(); });
    BindInternalCall<&SetPitch>(SOURCE "::SetPitch");
    BindInternalCall<&PlayDelayed>(SOURCE "::PlayHelper");
    BindInternalCall<&AudioSource::Play>(SOURCE "::Play");
    BindInternalCall(SOURCE "::PlayOneShotHelper", [](Source source, Required<AudioClip> clip, float volumeScale)
                     { source->PlayOneShot(*clip, volumeScale); });
    BindInternalCall<&AudioSource::Stop>(SOURCE "::Stop");
    BindInternalCall<&AudioSource::Pause>(SOURCE "::Pause");
    BindInternalCall<&AudioSource::UnPause>(SOURCE "::UnPause");
    BindInternalCall<&AudioSource::SetScheduledStartTime>(SOURCE "::SetScheduledStartTime");
    BindInternalCall<&AudioSource::SetScheduledEndTime>(SOURCE "::SetScheduledEndTime");
    BindProperty<&AudioSource::IsPlaying>(SOURCE, "isPlaying");
    BindProperty<&AudioSource::IsVirtual>(SOURCE, "isVirtual");
    Bind<&AudioSource::GetTime, &AudioSource::SetTime>("time");
    Bind<&AudioSource::GetTimeSamples, &AudioSource::SetTimeSamples>("timeSamples");
    BindInternalCall<&GetOutputData>(SOURCE "::GetOutputDataHelper");
    BindInternalCall<&GetSpectrumData>(SOURCE "::GetSpectrumDataHelper");
}

void BindSettings()
{
    Bind<&AudioSource::GetClip, &AudioSource::SetClip>("clip");
    Bind<&AudioSource::GetOutputAudioMixerGroup, &AudioSource::SetOutputAudioMixerGroup>("outputAudioMixerGroup");
    Bind<&AudioSource::GetVolume, &AudioSource::SetVolume>("volume");
    Bind<&AudioSource::GetLoop, &AudioSource::SetLoop>("loop");
    Bind<&AudioSource::GetMute, &AudioSource::SetMute>("mute");
    Bind<&AudioSource::GetPlayOnAwake, &AudioSource::SetPlayOnAwake>("playOnAwake");
    Bind<&AudioSource::GetPriority, &AudioSource::SetPriority>("priority");
    Bind<&AudioSource::GetStereoPan, &AudioSource::SetStereoPan>("panStereo");
    Bind<&AudioSource::GetIgnoreListenerVolume, &AudioSource::SetIgnoreListenerVolume>("ignoreListenerVolume");
    Bind<&AudioSource::GetIgnoreListenerPause, &AudioSource::SetIgnoreListenerPause>("ignoreListenerPause");
    Bind<&AudioSource::GetBypassEffects, &AudioSource::SetBypassEffects>("bypassEffects");
    Bind<&AudioSource::GetBypassListenerEffects, &AudioSource::SetBypassListenerEffects>("bypassListenerEffects");
    Bind<&AudioSource::GetBypassReverbZones, &AudioSource::SetBypassReverbZones>("bypassReverbZones");

    // In space
    Bind<&AudioSource::GetVelocityUpdateMode, &AudioSource::SetVelocityUpdateMode>("velocityUpdateMode");
    Bind<&AudioSource::GetDopplerLevel, &AudioSource::SetDopplerLevel>("dopplerLevel");
    Bind<&AudioSource::GetMinDistance, &AudioSource::SetMinDistance>("minDistance");
    Bind<&AudioSource::GetMaxDistance, &AudioSource::SetMaxDistance>("maxDistance");
    Bind<&AudioSource::GetRolloffMode, &AudioSource::SetRolloffMode>("rolloffMode");
    Bind<&AudioSource::GetSpatialBlend, &AudioSource::SetSpatialBlend>("spatialBlend");
    Bind<&AudioSource::GetReverbZoneMix, &AudioSource::SetReverbZoneMix>("reverbZoneMix");
    Bind<&AudioSource::GetSpread, &AudioSource::SetSpread>("spread");
    BindInternalCall<&SetCustomCurve>(SOURCE "::SetCustomCurveHelper");
    BindInternalCall<&GetCustomCurve>(SOURCE "::GetCustomCurveHelper");

    // Plug-ins
    Bind<&AudioSource::GetSpatialize, &AudioSource::SetSpatialize>("spatialize");
    Bind<&AudioSource::GetSpatializePostEffects, &AudioSource::SetSpatializePostEffects>("spatializePostEffects");
    BindInternalCall<&AudioSource::SetSpatializerFloat>(SOURCE "::SetSpatializerFloat");
    BindInternalCall<&AudioSource::GetSpatializerFloat>(SOURCE "::GetSpatializerFloat");
    BindInternalCall<&AudioSource::SetAmbisonicDecoderFloat>(SOURCE "::SetAmbisonicDecoderFloat");
    BindInternalCall<&AudioSource::GetAmbisonicDecoderFloat>(SOURCE "::GetAmbisonicDecoderFloat");
}
} // namespace

void BindAudioSourceCalls()
{
    BindPlaying();
    BindSettings();
}
