#include "Host/Sound/Sound.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/AudioScriptingClasses.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Clip/LegacyClipData.h"
#include "Modules/Audio/Clip/ScriptSampleBuffers.h"
#include "Modules/Audio/Sound/SoundManager.h"
#include "Modules/Audio/SoundErrors.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Mono/ScriptingWrappers.h"

#include <algorithm>

LegacyClipData& AudioClip::EnsureLegacyRecord()
{
    if (!m_Legacy)
        m_Legacy = std::make_unique<LegacyClipData>();
    return *m_Legacy;
}

SoundHandle AudioClip::CreateLegacySound()
{
    return m_Legacy->isUserSound ? CreateScriptSound() : m_Legacy->isWebClip ? CreateWebSound() : m_Sound;
}

bool AudioClip::CreateUserSound(core::string_ref name, uint32_t frames, int32_t channels, int32_t frequency,
                                bool stream)
{
    constexpr int32_t kLowestFrequency = 1000;
    if (IsAudioDisabled())
        return false;
    if (uint32_t(frequency) < uint32_t(kLowestFrequency))
    {
        LogErrorObject(GetInstanceID(),
                       "Cannot create an AudioClip with a sample frequency less than 1000 Hz (input: %d); frequency "
                       "capped to 1000 Hz",
                       frequency);
        frequency = kLowestFrequency;
    }
    LegacyClipData& legacy = EnsureLegacyRecord();
    Reset();
    UnloadSound();
    m_Channels = channels;
    m_Frequency = frequency;
    m_BitsPerSample = 32;
    legacy.isUserSound = true;
    legacy.frames = frames;
    legacy.isStream = stream;
    SetName(core::string(name).c_str());
    m_Sound = CreateScriptSound();
    return true;
}

/// The sound's functions find the clip's script object, and call it.
void AudioClip::BindScriptCallbacks()
{
    GetAudioManager().GetScriptSampleBuffers(); // other threads find them made
    m_OwnerRef->SetScriptObject(GetOrCreateScriptingWrapper(this));
}

SoundHandle AudioClip::CreateScriptSound()
{
    BindScriptCallbacks();
    const double bytes = double(m_Channels) * m_Legacy->frames * sizeof(float);
    const SoundKit::SoundDescription description = {.length = bytes > 0 && bytes <= UINT32_MAX ? uint32_t(bytes)
                                                                                               : 0, // refused
                                                    .format = SoundKit::kPCMFloat,
                                                    .channels = m_Channels,
                                                    .frequency = m_Frequency,
                                                    .readSamples = &ScriptPCMReadCallback,
                                                    .setSamplePosition = &ScriptPCMSetPositionCallback};
    const uint32_t mode = SoundKit::kOpenUser | SoundKit::k3D | SoundKit::kLoopNormal |
                          (m_Legacy->isStream ? SoundKit::kCreateStream : SoundKit::kCreateSample);
    SoundHandle sound;
    if (SoundManager* manager = GetSoundManager())
        CheckSoundCall(manager->CreateSoundInternal(GetName(), mode, description, sound, 0, this),
                       "./Modules/Audio/Public/AudioClip.cpp",
                       "GetSoundManager() ? GetSoundManager()->CreateSoundInternal(GetName(), mode, &exinfo, m_Sound, "
                       "0, this) : FMOD_OK");
    return sound;
}

bool AudioClip::AdoptRecordingSound(const SoundHandle& sound)
{
    if (IsAudioDisabled() || !GetSoundManager())
        return false;
    EnsureLegacyRecord().hasSound = true;
    UnloadSound();
    m_Sound = sound;
    return true;
}

void AudioClip::ScriptReleaseHook()
{
    if (!m_Legacy)
        return;
    m_OwnerRef->SetScriptObject(nullptr);
    if (!m_Legacy->isUserSound)
        return;
    UnloadSound();
    DeleteObjectInternal(this);
}

// --- On the sound kit's threads ---

/// Returns null when the clip is gone, or has no script object.
static ScriptingObjectPtr GetClipOfSound(const SoundKit::Sound& sound)
{
    const SoundHandle::Instance* instance = SoundUserData<SoundHandle::Instance>::GetOwner(sound.GetUserData());
    return instance ? instance->GetOwnersScriptObject() : nullptr;
}

/// Long reads are served in pieces: the script sees arrays of exactly the length that it has to fill. What it doesn't
/// fill is silent.
SoundKit::Result AudioClip::ScriptPCMReadCallback(SoundKit::Sound& sound, void* data, uint32_t size)
{
    const ScopedThreadAttach attach;
    const ScriptingObjectPtr clip = GetClipOfSound(sound);
    if (!clip)
        return SoundKit::kEndOfFile;
    ScriptSampleBuffers& buffers = GetAudioManager().GetScriptSampleBuffers();
    Mutex::AutoLock lock(buffers.pcmLock);
    auto* samples = static_cast<float*>(data);
    for (size_t left = size / sizeof(float); left > 0;)
    {
        const size_t count = std::min(left, ScriptSampleBuffers::kPCMCapacity);
        const ScriptingArrayPtr array = buffers.PreparePCMArray(count);
        auto* const filled = GetScriptingArrayElements<float>(array);
        std::fill_n(filled, count, 0.0F); // the array still holds the samples of another clip
        ScriptingInvocation invocation(clip,
                                       GetAudioModuleScriptingClasses().AudioClip_InvokePCMReaderCallback_Internal);
        invocation.AddArray(array);
        ScriptingExceptionPtr exception = nullptr;
        invocation.Invoke(&exception);
        if (!exception)
            std::copy_n(filled, count, samples);
        samples += count;
        left -= count;
    }
    return SoundKit::kOk;
}

SoundKit::Result AudioClip::ScriptPCMSetPositionCallback(SoundKit::Sound& sound, uint32_t frame)
{
    const ScopedThreadAttach attach;
    const ScriptingObjectPtr clip = GetClipOfSound(sound);
    if (!clip)
        return SoundKit::kCannotSeek;
    ScriptingInvocation invocation(clip,
                                   GetAudioModuleScriptingClasses().AudioClip_InvokePCMSetPositionCallback_Internal);
    invocation.AddInt(int32_t(frame));
    invocation.Invoke();
    return SoundKit::kOk;
}
