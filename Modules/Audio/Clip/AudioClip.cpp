#include "Modules/Audio/Clip/AudioClip.h"

#include "Host/Sound/Channel.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Clip/LegacyClipData.h"
#include "Modules/Audio/Sound/SoundManager.h"
#include "Modules/WebRequest/IWWWStream.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Threads/CurrentThread.h"

REGISTER_NATIVE_CLASS(SampleClip, "Audio")
REGISTER_NATIVE_CLASS(AudioClip, "Audio")

template <class TransferFunction>
void AudioClip::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_LoadType, "m_LoadType");
    transfer.Transfer(m_Channels, "m_Channels");
    transfer.Transfer(m_Frequency, "m_Frequency");
    transfer.Transfer(m_BitsPerSample, "m_BitsPerSample");
    transfer.Transfer(m_Length, "m_Length");
    transfer.Transfer(m_IsTrackerFormat, "m_IsTrackerFormat");
    transfer.Transfer(m_Ambisonic, "m_Ambisonic");
    transfer.Align();
    transfer.Transfer(m_SubsoundIndex, "m_SubsoundIndex");
    transfer.Transfer(m_PreloadAudioData, "m_PreloadAudioData");
    transfer.Transfer(m_LoadInBackground, "m_LoadInBackground");
    transfer.Transfer(m_Legacy3D, "m_Legacy3D");
    transfer.Align();
    transfer.Transfer(m_Resource, "m_Resource");
    transfer.Transfer(m_CompressionFormat, "m_CompressionFormat");
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(AudioClip)

AudioClip::AudioClip(MemLabelId label, ObjectCreationMode mode) : Super(label, mode), m_ID(GetNextSoundID())
{
    m_OwnerRef = Adopt(NewWithLabel<ClipOwnerRef>(kMemAudio, kMemAudio, this));
}

AudioClip::~AudioClip() = default;

AudioClip* AudioClip::Create()
{
    auto* clip = NewWithLabel<AudioClip>(kMemBaseObject, kMemBaseObject, kCreateObjectDefault);
    clip->AllocateAndAssignInstanceID();
    return clip;
}

void AudioClip::MainThreadCleanup()
{
    GetSoundDestroyedCallbacks().Invoke(m_ID);
    UnloadSound();
    if (m_Legacy && m_Legacy->stream)
        std::exchange(m_Legacy->stream, nullptr)->Release();
    m_ClipListNode.Unlink();
    m_OwnerRef->SetScriptObject(nullptr);
    m_OwnerRef->clip = nullptr;
    Super::MainThreadCleanup();
}

// --- How it is opened ---

uint32_t AudioClip::GetMode() const
{
    // What the kit does not need to know any more: it mixes all itself, and counts all files to their end.
    constexpr uint32_t kHardware = 0x20, kSoftware = 0x40, kAccurateTime = 0x4000;
    const bool isForHardware = m_CompressionFormat == 4 || m_CompressionFormat == 5 || m_CompressionFormat == 8;
    uint32_t mode = (isForHardware ? kHardware : kSoftware) | SoundKit::k3D | SoundKit::kLoopNormal;
    if (m_IsTrackerFormat)
    {
        mode |= kAccurateTime;
        if (m_LoadInBackground)
            LogErrorObject(GetInstanceID(),
                           "At present background loading of tracked music files is not supported and will therefore "
                           "block the system. Consider changing the load type of the AudioClip such that it is loaded "
                           "when the scene is initialized.");
    }
    else if (m_LoadInBackground)
    {
        mode |= SoundKit::kNonBlocking;
    }

    constexpr float kShortestStream = 0.5F;
    const bool hasManyChannels = m_Channels >= 3;
    if (hasManyChannels && m_LoadType == kCompressedInMemory && m_CompressionFormat != 0)
        return mode | SoundKit::kCreateStream;
    if (!hasManyChannels && m_LoadType == kStreaming && m_Length < kShortestStream)
        return mode | SoundKit::kCreateCompressedSample;
    switch (m_LoadType)
    {
    case kDecompressOnLoad:
        return mode | SoundKit::kCreateSample;
    case kCompressedInMemory:
        return mode | SoundKit::kCreateCompressedSample;
    case kStreaming:
        return mode | SoundKit::kCreateStream;
    default:
        return mode;
    }
}

uint32_t AudioClip::GetSoundFlags(uint32_t mode) const
{
    const bool playsOnce = mode & SoundKit::kCreateStream || (m_IsTrackerFormat && m_LoadType == kCompressedInMemory);
    return playsOnce ? uint32_t(SoundHandle::Instance::kNotShareable) : 0;
}

// --- Loading ---

void AudioClip::AwakeFromLoadThreaded()
{
    std::shared_lock lock(GetSoundManagerMutex(), std::defer_lock);
    if (!CurrentThread::IsMainThread())
        lock.lock();
    SoundManager* manager = IsAudioDisabled() ? nullptr : GetSoundManager();
    m_IsPreloadMissed = !manager;
    if (manager && m_PreloadAudioData && m_LoadType != kStreaming && !m_Resource.m_Source.empty())
        manager->LoadFMODSound(m_PendingPreload, m_Resource.m_Source.c_str(), GetMode(), this,
                               uint32_t(m_Resource.m_Size), uint64_t(m_Resource.m_Offset));
}

void AudioClip::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (IsAudioDisabled())
        return;
    if (mode & kAwakeInstantiated && m_Channels != 0 && !m_Legacy && m_Resource.m_Source.empty())
        LogErrorObject(GetInstanceID(), "No audio data available. Clips that scripts or downloads have made can't be "
                                        "instantiated.");
    constexpr int32_t kLoadedByThread = 2;
    SoundManager* manager = GetSoundManager();
    const bool wasMissed = std::exchange(m_IsPreloadMissed, false);
    if ((!(mode & kLoadedByThread) || wasMissed) && m_PreloadAudioData && m_LoadType != kStreaming)
        ReloadSound();
    else if (SoundHandle::Instance* loaded = std::exchange(m_PendingPreload, nullptr); loaded && manager)
        m_Sound = manager->IntegrateFMODSound(loaded, m_Resource, GetSoundFlags(GetMode()), m_SubsoundIndex,
                                              SoundHandle::kBankLoading);
}

void AudioClip::LoadSound(bool waits)
{
    SoundManager* manager = IsAudioDisabled() ? nullptr : GetSoundManager();
    if (!manager || m_Resource.m_Source.empty())
        return;
    uint32_t mode = GetMode();
    if (waits)
        mode &= ~uint32_t(SoundKit::kNonBlocking);
    m_Sound = manager->GetHandle(m_Resource, m_SubsoundIndex, mode, GetSoundFlags(mode), this);
}

bool AudioClip::ReloadSound()
{
    UnloadSound();
    if (m_Legacy)
        m_Sound = CreateLegacySound();
    else
        LoadSound(!m_KeptSamples.empty());
    if (const int32_t channels = m_Sound.GetChannels(); channels > 0 && !m_KeptSamples.empty())
        m_Sound->SetData(m_KeptSamples.data(), uint32_t(m_KeptSamples.size() / size_t(channels)), 0);
    m_KeptSamples.clear_dealloc();
    return bool(m_Sound);
}

void AudioClip::KeepSamples()
{
    if (!m_Sound)
        return;
    const bool isReadAgain = m_Legacy ? m_Legacy->isStream || m_Legacy->stream // a download
                                      : !(m_Sound->m_Flags & SoundHandle::Instance::kChanged);
    if (isReadAgain)
        return;
    const uint32_t frames = m_Sound.GetLengthPCM();
    const int32_t channels = m_Sound.GetChannels(), frequency = GetFrequency();
    m_KeptSamples.resize(size_t(frames) * size_t(channels));
    if (!m_Sound->GetData(m_KeptSamples.data(), frames, 0))
        return m_KeptSamples.clear_dealloc();
    if (!m_Legacy)
        return;
    m_Legacy->isUserSound = true; // also what a microphone has recorded, or was downloaded
    m_Legacy->frames = frames;
    m_Channels = channels;
    m_Frequency = frequency;
    m_BitsPerSample = 32;
}

void AudioClip::UnloadSound()
{
    if (IsAudioDisabled())
        return;
    SoundManager* manager = GetSoundManager();
    if (manager && !m_Resource.m_Source.empty())
        manager->UnloadClipSounds(*this);
    m_Sound.Reset();
    m_OwnerRef->SetScriptObject(nullptr);
}

void AudioClip::ReleaseSoundIfCurrent(const SoundHandle& sound)
{
    if (m_Sound == sound)
        m_Sound.Reset();
}

/// Tells the sound manager of the clip, so that all clips can be unloaded at the end.
void AudioClip::JoinClipList()
{
    if (SoundManager* manager = GetSoundManager())
        manager->RegisterClip(m_ClipListNode);
}

bool AudioClip::LoadAudioData()
{
    if (IsAudioDisabled())
        return true;
    if (!m_Sound) // scripts call it in each frame until the sound is there
        LoadSound();
    if (!m_PreloadAudioData)
        JoinClipList();
    return true;
}

bool AudioClip::UnloadAudioData()
{
    if (IsAudioDisabled())
        return true;
    const SoundHandle::LoadState state = m_Sound.GetLoadState();
    if (m_Sound && state != SoundHandle::kReady && state != SoundHandle::kFailed)
        LogWarningObject(GetInstanceID(),
                         "Dynamically unloading a sound that hasn't finished loading yet. If you see this message a "
                         "lot, some scripts may be doing too many dynamic load/unload operations which will negatively "
                         "affect performance.");
    if (SoundManager* manager = GetSoundManager())
    {
        manager->UnloadClipSounds(*this);
        m_Sound.Reset(); // others may share it
        if (m_PreloadAudioData)
            JoinClipList();
    }
    return true;
}

void AudioClip::EnsureLoaded()
{
    if (!m_Sound && !IsAudioDisabled())
        LoadAudioData();
}

void AudioClip::ReloadFromDisk()
{
    m_ClipListNode.Unlink();
    if (IsPersistent())
        GetPersistentManager()->ReloadFromDisk(*this);
}

SoundChannel AudioClip::CreateChannel(bool paused, uint64_t startTime)
{
    if (IsAudioDisabled())
        return {};
    if (!m_Sound)
        LoadSound();
    const SoundChannel channel = m_Sound.CreateChannel(paused);
    if (channel && startTime != 0)
        channel->SetDelay(SoundChannelInstance::kDSPClockStart, startTime);
    return channel;
}

// --- Its samples ---

bool AudioClip::GetData(float* samples, uint32_t frameCount, uint32_t frameOffset)
{
    EnsureLoaded();
    return !IsAudioDisabled() && m_Sound && m_Sound->GetData(samples, frameCount, frameOffset);
}

bool AudioClip::SetData(const float* samples, uint32_t frameCount, uint32_t frameOffset)
{
    EnsureLoaded();
    if (IsAudioDisabled() || !m_Sound || !m_Sound->SetData(samples, frameCount, frameOffset))
        return false;
    JoinClipList();
    return true;
}

// --- What it is like ---

uint32_t AudioClip::GetLoadState() const
{
    return IsAudioDisabled() ? uint32_t(SoundHandle::kNoSound) : m_Sound.GetLoadState();
}

bool AudioClip::IsReadyToPlay()
{
    if (IsAudioDisabled())
        return false;
    if (!m_Legacy)
        return m_Sound.GetLoadState() == SoundHandle::kReady;
    if (!m_Legacy->stream || m_Legacy->isUserSound || m_Legacy->hasSound)
        return true;
    return m_Legacy->hasSound = ReloadSound();
}

uint32_t AudioClip::GetSampleCount() const
{
    return m_Legacy && !IsAudioDisabled() ? m_Sound.GetLengthPCM() : uint32_t(float(m_Frequency) * m_Length + 0.5F);
}

int32_t AudioClip::GetChannelCount() const
{
    return m_Legacy ? m_Sound.GetChannels() : m_Channels;
}

int32_t AudioClip::GetBitsPerSample() const
{
    return m_Legacy ? m_Sound.GetBitsPerSample() : m_BitsPerSample;
}

int32_t AudioClip::GetFrequency() const
{
    return m_Legacy && m_Sound ? int32_t(m_Sound.GetFrequency()) : m_Frequency;
}

float AudioClip::GetLength() const
{
    return m_Legacy ? m_Sound.GetLengthMS() / 1000 : m_Length;
}

bool AudioClip::CanPlayBackwards() const
{
    return m_LoadType == kDecompressOnLoad || m_CompressionFormat == 0;
}
