#include "Modules/Audio/Sound/SoundManager.h"

#include "Host/Sound/Sound.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/SoundErrors.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Files/FileSystemEntry.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Threads/CurrentThread.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <thread>

namespace
{
ProfilerMarker s_Update("SoundManager.Update", kProfilerAudio);
ProfilerMarker s_LoadFMODSound("SoundManager.LoadFMODSound", kProfilerAudio);
ProfilerMarker s_IntegrateFMODSound("SoundManager.IntegrateFMODSound", kProfilerAudio);
ProfilerMarker s_UpdateChannels("SoundManager.UpdateChannels", kProfilerAudio);
ProfilerMarker s_CreateSoundInternal("SoundManager.CreateSoundInternal", kProfilerAudio);
ProfilerMarker s_GetHandle("SoundManager.GetHandle", kProfilerAudio);
} // namespace

SoundKit::Result CreateSoundOfAnyType(SoundKit::System& system, const char* nameOrData, uint32_t mode,
                                      SoundKit::SoundDescription description, SoundKit::Sound** sound)
{
    const SoundKit::Result result = system.CreateSound(nameOrData, mode, description, sound);
    if (result != SoundKit::kWrongFormat)
        return result;
    description.suggestedType = SoundKit::kUnknownType;
    return system.CreateSound(nameOrData, mode, description, sound);
}

std::shared_mutex& GetSoundManagerMutex()
{
    static std::shared_mutex s_Mutex;
    return s_Mutex;
}

SoundManager::SoundManager(SoundKit::System& system) : m_System(system)
{
    GlobalCallbacks::Get().scriptsLoaded.Register(&ReloadClips);
    GlobalCallbacks::Get().scriptingRuntimeStopping.Register(&ReleaseScriptClips);
}

SoundManager::~SoundManager()
{
    GlobalCallbacks::Get().scriptingRuntimeStopping.Unregister(&ReleaseScriptClips);
    GlobalCallbacks::Get().scriptsLoaded.Unregister(&ReloadClips);
    while (!m_Loading.IsEmpty())
    {
        Update();
        m_System.Update();
    }
    while (Instance* instance = m_Ready.GetFirst())
        Dispose(*instance);
    WaitForDisposal();
}

void SoundManager::Dispose(Instance& instance)
{
    instance.m_IsDisposed = true;
    m_Disposed.PushBack(instance.m_ManagerNode);
}

void SoundManager::WaitForDisposal()
{
    for (bool isFirst = true; !m_Disposed.IsEmpty(); isFirst = false)
    {
        if (!isFirst)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        Update();
        m_System.Update();
    }
}

// --- Loading ---

SoundHandle SoundManager::GetHandle(const StreamedResource& source, int32_t subSoundIndex, uint32_t mode,
                                    uint32_t flags, AudioClip* owner, bool forceNew)
{
    ProfilerMarker::AutoSample sample(s_GetHandle);
    constexpr uint32_t kHowLoaded = SoundKit::kNonBlocking; // which no longer matters
    if (!forceNew)
        for (Instance& instance : m_Ready)
            if (instance.m_Source == source && instance.m_SubSoundIndex == subSoundIndex &&
                (instance.m_Mode | kHowLoaded) == (mode | kHowLoaded) && !(instance.m_Flags & Instance::kNotShareable))
                return SoundHandle(instance);
    Instance* instance = nullptr;
    if (LoadFMODSound(instance, source.m_Source.c_str(), mode, owner, uint32_t(source.m_Size),
                      uint64_t(source.m_Offset)) != SoundKit::kOk)
        return {};
    return IntegrateFMODSound(instance, source, flags, subSoundIndex, SoundHandle::kBankLoading);
}

SoundKit::Result SoundManager::CreateSoundInternal(const char* name, uint32_t mode,
                                                   SoundKit::SoundDescription description, SoundHandle& handle,
                                                   uint32_t flags, AudioClip* owner)
{
    ProfilerMarker::AutoSample sample(s_CreateSoundInternal);
    handle.Reset();
    Instance* instance = nullptr;
    const SoundKit::Result result = LoadFMODSound(instance, name, mode, owner, 0, 0, &description);
    if (result != SoundKit::kOk)
        return result;
    instance->m_Sound = instance->m_FSB.exchange(nullptr);
    handle = IntegrateFMODSound(instance, {}, flags, -1, SoundHandle::kReady);
    return result;
}

/// How much of the wanted length the file really has.
static uint32_t FindLengthInFile(const char* path, uint64_t offset, uint32_t length, const char* ownerName)
{
    const uint64_t size = FileSystemEntry(path).GetSize();
    const uint64_t available = size - std::min(size, offset);
    if (available > 0 && available < length)
        LogWarning("The file '%s' has been cut short: audio clip \"%s\" ends early.", path, ownerName);
    return uint32_t(std::min<uint64_t>(length, available));
}

SoundKit::Result SoundManager::LoadFMODSound(Instance*& out, const char* nameOrData, uint32_t mode, AudioClip* owner,
                                             uint32_t length, uint64_t fileOffset,
                                             const SoundKit::SoundDescription* given)
{
    ProfilerMarker::AutoSample sample(s_LoadFMODSound);
    auto* instance = out = NewWithLabel<Instance>(kMemAudio, mode, owner);
    const bool isFromFile = !given && !(mode & SoundKit::kCreateStream);
    SoundKit::SoundDescription description;
    if (given)
    {
        description = *given;
    }
    else
    {
        const uint32_t available = FindLengthInFile(nameOrData, fileOffset, length, instance->GetOwnerName());
        if (isFromFile)
            length = available;
        description = {.fileOffset = fileOffset, .length = length, .suggestedType = SoundKit::kBank};
    }
    description.userData = &instance->m_UserData;

    if (isFromFile && mode & SoundKit::kNonBlocking && !(mode & SoundKit::kCreateSample))
    {
        instance->LoadCompressedBackground(m_System, description, nameOrData, fileOffset, length);
        return SoundKit::kOk;
    }
    const char* data = nameOrData;
    if (isFromFile && mode & SoundKit::kCreateCompressedSample)
    {
        if (!instance->ReadBank(nameOrData, fileOffset, length))
        {
            LogError("Failed reading FSB data for audio clip \"%s\".\nIt lies in %s", instance->GetOwnerName(),
                     nameOrData);
            return FailLoading(out, SoundKit::kBadFile);
        }
        data = static_cast<const char*>(instance->m_BankBuffer);
        mode |= SoundKit::kOpenMemoryPoint;
        description.fileOffset = 0;
    }

    SoundKit::Sound* sound = nullptr;
    const SoundKit::Result result = CreateSoundOfAnyType(m_System, data, mode, description, &sound);
    if (result != SoundKit::kOk)
    {
        const core::string place = given ? core::string() : core::Format("\nIt lies in %s", nameOrData);
        LogError("Error: Cannot create FMOD::Sound instance for clip \"%s\" (FMOD error: %s)%s",
                 instance->GetOwnerName(), FMODErrorString(result), place.c_str());
        return FailLoading(out, result);
    }
    instance->m_FSB = sound;
    return SoundKit::kOk;
}

/// Fails a load. Off the main thread, the instance stays: the main thread hears of the failure when the clip is there.
SoundKit::Result SoundManager::FailLoading(Instance*& instance, SoundKit::Result result)
{
    if (CurrentThread::IsMainThread())
    {
        DeleteWithLabel(instance, kMemAudio);
        instance = nullptr;
    }
    else
    {
        instance->m_LoadState = SoundHandle::kFailed;
    }
    return result;
}

SoundHandle SoundManager::IntegrateFMODSound(Instance* instance, const StreamedResource& source, uint32_t flags,
                                             int32_t subSoundIndex, SoundHandle::LoadState state)
{
    ProfilerMarker::AutoSample sample(s_IntegrateFMODSound);
    if (instance->GetLoadState() == SoundHandle::kFailed)
    {
        LogError("Error: Cannot load audio data for audio clip \"%s\"", instance->GetOwnerName());
        DeleteWithLabel(instance, kMemAudio);
        return {};
    }
    instance->m_Flags = flags;
    instance->m_SubSoundIndex = subSoundIndex;
    instance->m_Source = source;
    const bool isBlocking = !(instance->m_Mode & SoundKit::kNonBlocking);
    if (state == SoundHandle::kBankLoading && isBlocking &&
        instance->m_FSB.load()->GetSubSound(subSoundIndex, &instance->m_Sound) != SoundKit::kOk)
        instance->m_Sound = instance->m_FSB.exchange(nullptr);

    // Encoders fill up the last part of some files: the clip knows where the sound ends.
    constexpr int32_t kPaddedFormat = 7;
    const AudioClip* owner = instance->GetOwner();
    if (SoundKit::Sound* sound = instance->GetAnySound();
        sound && owner && owner->GetCompressionFormat() == kPaddedFormat)
        sound->SetLoopPoints(0, uint32_t(float(owner->GetStoredFrequency()) * owner->GetStoredLength()));

    if (isBlocking || state == SoundHandle::kReady)
    {
        instance->FinalizeLoading();
        m_Ready.PushFront(instance->m_ManagerNode);
    }
    else
    {
        m_Loading.PushFront(instance->m_ManagerNode);
    }
    return SoundHandle(*instance);
}

// --- Every frame ---

void SoundManager::Update()
{
    AssertMainThread();
    ProfilerMarker::AutoSample sample(s_Update);
    RetryPositions();
    UpdateLoadingSounds();
    DestroyDisposedSounds();
}

void SoundManager::RetryPositions()
{
    if (!std::exchange(m_HasPositionsToRetry, false))
        return;
    ProfilerMarker::AutoSample sample(s_UpdateChannels);
    for (SoundChannelInstance& channel : m_Channels)
        channel.RetryPosition();
}

void SoundManager::UpdateLoadingSounds()
{
    IntrusiveList<Instance> loading;
    loading.Append(m_Loading);
    while (Instance* instance = loading.GetFirst())
    {
        m_Loading.PushBack(instance->m_ManagerNode);
        instance->UpdateLoadState();
        if (instance->GetLoadState() == SoundHandle::kFailed)
            instance->QueueForDisposal();
        else if (instance->GetLoadState() == SoundHandle::kReady)
            m_Ready.PushFront(instance->m_ManagerNode);
    }
    dynamic_array<SoundHandle> awaited(kMemTempAlloc);
    for (Instance& instance : m_Ready)
        if (!instance.m_PendingChannels.IsEmpty()) // also those of streams that were late
            awaited.emplace_back(instance);
    for (const SoundHandle& sound : awaited)
        StartPendingChannels(*sound.Get());
}

SoundKit::Result SoundManager::PlayChannel(Instance& instance, SoundChannelInstance& channel)
{
    SoundKit::Channel* playing = nullptr;
    const SoundKit::Result result = m_System.PlaySound(*instance.m_Sound, true, &playing);
    if (result == SoundKit::kOk)
        channel.SetFMODChannel(playing);
    return result;
}

/// A channel whose stream is late waits on. One that can't play for any other reason ends.
void SoundManager::StartPendingChannels(Instance& instance)
{
    IntrusiveList<SoundChannelInstance> pending;
    pending.Append(instance.m_PendingChannels);
    while (SoundChannelInstance* channel = pending.GetFirst())
    {
        channel->m_PendingNode.Unlink();
        const SoundKit::Result result = PlayChannel(instance, *channel);
        if (result == SoundKit::kOk)
            continue;
        if (result == SoundKit::kNotReady)
        {
            instance.m_PendingChannels.PushBack(channel->m_PendingNode);
            continue;
        }
        if (result == SoundKit::kNoFreeChannel)
            LogWarning("Ran out of virtual channels when playing audio clip \"%s\". Sound will not be played.",
                       instance.GetOwnerName());
        else
            LogError("Audio clip \"%s\" could not be played. FMOD Error: %s", instance.GetOwnerName(),
                     FMODErrorString(result));
        channel->Stop();
    }
}

void SoundManager::DestroyDisposedSounds()
{
    IntrusiveList<Instance> disposed;
    disposed.Append(m_Disposed);
    while (Instance* instance = disposed.GetFirst())
    {
        m_Disposed.PushBack(instance->m_ManagerNode);
        if (instance->GetLoadState() == SoundHandle::kReady || instance->GetLoadState() == SoundHandle::kFailed)
            DeleteWithLabel(instance, kMemAudio);
        else
            instance->UpdateLoadState();
    }
}

// --- Clips ---

void SoundManager::UnloadClipSounds(AudioClip& clip)
{
    for (IntrusiveList<Instance>* list : {&m_Loading, &m_Ready})
    {
        IntrusiveList<Instance> remaining;
        remaining.Append(*list);
        while (Instance* instance = remaining.GetFirst())
        {
            list->PushBack(instance->m_ManagerNode);
            const AudioClip* owner = instance->GetOwner();
            const bool isOrphan =
                !owner && !instance->m_Source.m_Source.empty() && instance->m_Source == clip.GetResource();
            const bool isOwn = owner == &clip || isOrphan || clip.GetSound().Get() == instance;
            if (isOwn && !instance->IsSharedWithOthers(clip))
                instance->Dispose();
        }
    }
    WaitForDisposal();
    clip.LeaveClipList();
}

void SoundManager::ReloadClips()
{
    SoundManager* manager = GetSoundManager();
    IntrusiveList<AudioClip> clips;
    if (manager)
        clips.Append(manager->m_Clips);
    while (AudioClip* clip = clips.GetFirst())
    {
        clip->LeaveClipList();
        if (clip->GetPreloadAudioData())
            clip->ReloadFromDisk();
        else
            clip->UnloadAudioData();
    }
}

void SoundManager::ReleaseScriptClips()
{
    SoundManager* manager = GetSoundManager();
    IntrusiveList<Instance> ready;
    if (manager)
        ready.Append(manager->m_Ready);
    while (Instance* instance = ready.GetFirst())
    {
        manager->m_Ready.PushBack(instance->m_ManagerNode);
        if (AudioClip* owner = instance->GetOwner())
            owner->ScriptReleaseHook();
    }
}
