#include "Host/Sound/Sound.h"
#include "Host/Sound/System.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Providers/SoundDecoder.h"
#include "Runtime/Mono/ScriptingException.h"

// Clips whose samples go to a sample provider, for others than sources.

static bool IsPCM(SoundKit::SampleFormat format)
{
    return format >= SoundKit::kPCM8 && format <= SoundKit::kPCMFloat;
}

/// The clip's name goes into the message when a step fails.
static uint32_t CreateFromStream(const char* nameOrData, uint32_t mode, const SoundKit::SoundDescription& description,
                                 uint32_t soundID, const SoundStretch& stretch, const char* clip,
                                 ScriptingExceptionPtr* exception)
{
    const bool isFile = !(mode & SoundKit::kOpenMemoryPoint);
    SoundKit::System* system = GetAudioManager().GetFMODSystem();
    SoundKit::Sound* sound = nullptr;
    if (!system || system->CreateSound(nameOrData, mode, description, &sound) != SoundKit::kOk)
    {
        *exception = CreateArgumentException(isFile ? "Cannot open sound %s" : "Cannot open FSB sound %s", clip);
        return 0;
    }
    SoundKit::Sound* sub = nullptr;
    if (sound->GetSubSound(0, &sub) != SoundKit::kOk)
    {
        sound->Release();
        *exception = CreateArgumentException(isFile ? "Cannot open sound %s" : "Cannot open FSB sub sound %s", clip);
        return 0;
    }

    int32_t channels = 0, bits = 0;
    SoundKit::SampleFormat format = sub->GetFormat(&channels, &bits);
    if (!IsPCM(format))
        format = SoundKit::SampleFormat(bits / 8); // as which it is decoded
    return SoundDecoder::CreateInMemoryAudioSampleProvider(
        soundID, {format, uint16_t(channels), uint32_t(sub->GetDefaultFrequency()), sub->GetLength()}, stretch, *sound);
}

uint32_t AudioClip::CreateAudioClipSampleProvider(const SoundStretch& stretch, ScriptingExceptionPtr* exception)
{
    uint32_t id = 0;
    if (m_Legacy)
        *exception = CreateArgumentException("AudioClip.GetAudioSampleProviderId can only be used with AudioClips that "
                                             "represent persistent assets.");
    else if (m_LoadType == kStreaming)
        id = CreateFromStream(m_Resource.m_Source.c_str(), SoundKit::kCreateStream,
                              {.fileOffset = uint64_t(m_Resource.m_Offset),
                               .length = uint32_t(m_Resource.m_Size),
                               .suggestedType = SoundKit::kBank},
                              m_ID, stretch, GetName(), exception);
    else
        id = CreateLoadedSampleProvider(stretch, exception);
    if (const SharedObjectRef<AudioSampleProvider> provider = AudioSampleProvider::Acquire(id))
        provider->SetEnableSilencePadding(stretch.alwaysOnJob);
    return id;
}

uint32_t AudioClip::CreateLoadedSampleProvider(const SoundStretch& stretch, ScriptingExceptionPtr* exception)
{
    EnsureLoaded();
    if (GetLoadState() != SoundHandle::kReady)
    {
        *exception = CreateArgumentException(
            "AudioClip.GetAudioSampleProviderId needs a loaded AudioClip. Clip: %s, Current state: %d", GetName(),
            int32_t(GetLoadState()));
        return 0;
    }
    uint32_t bankSize = 0;
    const void* bank = m_Sound.GetBankData(bankSize);
    const void* samples = m_Sound.GetPCMData();
    const SoundKit::SampleFormat format = m_Sound.GetSampleFormat();
    const int32_t bits = m_Sound.GetBitsPerSample();
    if (!IsPCM(format) && (!bank || bits < 8 || bits > 31))
    {
        *exception = CreateArgumentException(bank ? "Unsupported fsb sound format %d for sound %s"
                                                  : "Unsupported streaming sound format %d for sound %s",
                                             format, GetName());
        return 0;
    }
    if (!samples)
        return CreateFromStream(static_cast<const char*>(bank), SoundKit::kOpenMemoryPoint | SoundKit::kCreateStream,
                                {.length = bankSize, .suggestedType = SoundKit::kBank}, m_Sound.GetID(), stretch,
                                GetName(), exception);
    // As the sound has it, whatever the clip's own fields say: the samples are read to that end.
    const uint32_t id = SoundDecoder::CreateMemoryAudioSampleProvider(
        m_Sound.GetID(),
        {format, uint16_t(m_Sound.GetChannels()), uint32_t(m_Sound.GetFrequency()), m_Sound.GetLengthPCM()}, stretch,
        samples);
    if (id == 0)
        *exception = CreateArgumentException("Unable to create sample provider for sound %s", GetName());
    return id;
}
