#include "Modules/Audio/Sound/SoundInstance.h"

#include "Host/Sound/Sound.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Sound/SoundManager.h"
#include "Modules/Audio/SoundErrors.h"
#include "Runtime/Files/AsyncReadManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <utility>

namespace
{
ProfilerMarker s_Destructor("SoundHandle.Instance.Destructor", kProfilerAudio);
ProfilerMarker s_CreateChannel("SoundHandle.Instance.CreateChannel", kProfilerAudio);
ProfilerMarker s_Dispose("SoundHandle.Instance.Dispose", kProfilerAudio);
ProfilerMarker s_LoadInBackground("SoundHandle.Instance.LoadCompressedBackground", kProfilerAudio);
ProfilerMarker s_UpdateLoadState("SoundHandle.Instance.UpdateLoadState", kProfilerAudio);
ProfilerMarker s_FinalizeLoading("SoundHandle.Instance.FinalizeLoading", kProfilerAudio);
ProfilerMarker s_AsyncRead("SoundHandle.Instance.AsyncReadCallbackStatic", kProfilerAudio);

std::atomic<uint32_t> s_LastSoundID{0};
std::atomic<uint32_t> s_BackgroundLoadCount{0};
CallbackArray<uint32_t> s_SoundDestroyed;

/// What the reading thread needs to open the sound.
struct BackgroundLoad
{
    AsyncReadCommand command;
    SoundHandle::Instance* instance;
    SoundKit::System* system;
    SoundKit::SoundDescription description;
};
} // namespace

uint32_t GetNextSoundID()
{
    uint32_t id;
    do
        id = ++s_LastSoundID;
    while (id == 0);
    return id;
}

CallbackArray<uint32_t>& GetSoundDestroyedCallbacks()
{
    return s_SoundDestroyed;
}

SoundHandle::Instance::Instance(uint32_t mode, const AudioClip* owner)
    : m_Target(WeakTarget<Instance>::Create(this))
    , m_Mode(mode)
    , m_LoadState(mode & SoundKit::kNonBlocking ? kBankLoading : kSubSoundLoading)
{
    if (!owner)
        return;
    m_Owner = owner->GetOwnerRef();
    m_OwnerName = owner->GetName();
}

SoundHandle::Instance::~Instance()
{
    ProfilerMarker::AutoSample sample(s_Destructor);
    while (SoundChannelInstance* channel = m_Channels.GetFirst())
        channel->Stop();
    s_SoundDestroyed.Invoke(m_ID);
    m_Target->target = nullptr;
    if (SoundKit::Sound* sound = GetAnySound())
        sound->Release();
    FreeWithLabel(m_BankBuffer, kMemAudio);
}

const char* SoundHandle::Instance::GetOwnerName() const
{
    return m_Owner && m_Owner->clip ? m_OwnerName.c_str() : "Unknown";
}

void SoundHandle::Instance::QueueForDisposal()
{
    SoundManager* manager = GetSoundManager();
    if (manager && !m_IsDisposed)
        manager->Dispose(*this);
}

bool SoundHandle::Instance::IsSharedWithOthers(const AudioClip& clip) const
{
    const size_t ownHandles = clip.GetSound().Get() == this;
    return size_t(m_Target->GetRefCount()) > 1 + m_Channels.Count() + ownHandles;
}

void SoundHandle::Instance::Dispose()
{
    ProfilerMarker::AutoSample sample(s_Dispose);
    while (SoundChannelInstance* channel = m_Channels.GetFirst())
        channel->Stop();
    m_Target->target = nullptr;
    QueueForDisposal();
}

// --- Loading ---

bool SoundHandle::Instance::AllocateBankBuffer(uint32_t size)
{
    m_BankBuffer = AllocateWithLabel(size, 16, kMemAudio);
    m_BankBufferSize = m_BankBuffer ? size : 0;
    return m_BankBuffer != nullptr;
}

bool SoundHandle::Instance::ReadBank(const char* path, uint64_t offset, uint32_t length)
{
    if (!AllocateBankBuffer(length))
        return false;
    AsyncReadCommand command;
    command.path = path;
    command.buffer = m_BankBuffer;
    command.offset = offset;
    command.size = length;
    GetAsyncReadManager().SyncRequest(command);
    return command.status == kReadComplete;
}

void SoundHandle::Instance::LoadCompressedBackground(SoundKit::System& system,
                                                     const SoundKit::SoundDescription& description, const char* path,
                                                     uint64_t offset, uint32_t length)
{
    ProfilerMarker::AutoSample sample(s_LoadInBackground);
    m_LoadState = kBankLoading;
    AllocateBankBuffer(length);
    auto* load = NewWithLabel<BackgroundLoad>(kMemAudio);
    load->instance = this;
    load->system = &system;
    load->description = description;
    load->description.fileOffset = 0;
    load->command.path = path;
    load->command.buffer = m_BankBuffer;
    load->command.offset = offset;
    load->command.size = length;
    load->command.callback = &AsyncReadCallbackStatic;
    load->command.userData = load;
    ++s_BackgroundLoadCount;
    GetAsyncReadManager().Request(load->command);
}

void SoundHandle::Instance::AsyncReadCallbackStatic(AsyncReadCommand& command, ReadStatus status)
{
    ProfilerMarker::AutoSample sample(s_AsyncRead);
    if (status == kReadInProgress)
        return;
    auto* load = static_cast<BackgroundLoad*>(command.userData);
    Instance& instance = *load->instance;
    if (status == kReadComplete)
    {
        SoundKit::Sound* sound = nullptr;
        const SoundKit::Result result =
            CreateSoundOfAnyType(*load->system, static_cast<const char*>(instance.m_BankBuffer),
                                 instance.m_Mode | SoundKit::kOpenMemoryPoint, load->description, &sound);
        if (result == SoundKit::kOk)
        {
            instance.m_FSB = sound;
        }
        else
        {
            LogError("Error: Cannot create FMOD::Sound instance for audio clip \"%s\" (FMOD error: %s)\nIt lies in %s",
                     instance.GetOwnerName(), FMODErrorString(result), command.path.c_str());
            instance.m_LoadState = kFailed;
        }
    }
    else
    {
        LogError("Failed loading FSB data for audio clip \"%s\".\nIt lies in %s", instance.GetOwnerName(),
                 command.path.c_str());
        instance.m_LoadState = kFailed;
    }
    DeleteWithLabel(load, kMemAudio);
    --s_BackgroundLoadCount;
    s_BackgroundLoadCount.notify_all();
}

void SoundHandle::Instance::WaitForBackgroundLoads()
{
    while (const uint32_t count = s_BackgroundLoadCount)
        s_BackgroundLoadCount.wait(count);
}

void SoundHandle::Instance::UpdateLoadState()
{
    ProfilerMarker::AutoSample sample(s_UpdateLoadState);
    if (GetLoadState() == kBankLoading && m_FSB)
    {
        switch (m_FSB.load()->GetOpenState())
        {
        case SoundKit::Sound::kOpening:
            return;
        case SoundKit::Sound::kOpenFailed:
            m_LoadState = kFailed;
            LogError("Loading FSB failed for audio clip \"%s\".", GetOwnerName());
            return;
        case SoundKit::Sound::kOpened:
            break;
        }
        if (m_FSB.load()->GetSubSound(m_SubSoundIndex, &m_Sound) != SoundKit::kOk)
            m_Sound = m_FSB.exchange(nullptr);
        m_LoadState = kSubSoundLoading;
    }
    if (GetLoadState() == kSubSoundLoading && m_Sound)
    {
        if (m_Sound->GetOpenState() == SoundKit::Sound::kOpened)
            FinalizeLoading();
        else if (m_Sound->GetOpenState() == SoundKit::Sound::kOpenFailed)
            m_LoadState = kFailed;
    }
}

void SoundHandle::Instance::FinalizeLoading()
{
    ProfilerMarker::AutoSample sample(s_FinalizeLoading);
    m_Sound->SetUserData(&m_UserData);
    int32_t channels, bits;
    m_SampleFormat = m_Sound->GetFormat(&channels, &bits);
    if (!(m_Mode & SoundKit::kCreateStream) && m_SampleFormat != SoundKit::kCompressed)
    {
        void *samples, *rest;
        uint32_t size, restSize;
        if (CheckSoundCall(m_Sound->Lock(0, m_Sound->GetLength() * uint32_t(channels * bits / 8), &samples, &rest,
                                         &size, &restSize),
                           "./Modules/Audio/Public/sound/SoundManager.cpp",
                           "m_Sound->lock(0, lengthBytes, &ptr1, &ptr2, &len1, &len2)"))
            m_PCMData = samples;
        FreeWithLabel(std::exchange(m_BankBuffer, nullptr), kMemAudio); // the kit has the samples
        m_BankBufferSize = 0;
    }
    m_LoadState = kReady;
}

// --- Playing ---

SoundChannel SoundHandle::Instance::CreateChannel(SoundHandle& handle, bool paused)
{
    ProfilerMarker::AutoSample sample(s_CreateChannel);
    Instance& instance = *handle.Get();
    if (instance.m_IsDisposed)
    {
        LogError("Error: Trying to play disposed sound for audio clip \"%s\"", instance.GetOwnerName());
        return {};
    }
    SoundManager* manager = GetSoundManager();
    if (!manager)
    {
        LogError("Error: Trying to play sound for audio clip \"%s\" without a sound manager instantiated.",
                 instance.GetOwnerName());
        return {};
    }

    if (instance.m_Flags & kNotShareable && !instance.m_Channels.IsEmpty())
    {
        const StreamedResource source = instance.m_Source;
        Instance* fresh = nullptr;
        manager->LoadFMODSound(fresh, source.m_Source.c_str(), instance.m_Mode, instance.GetOwner(),
                               uint32_t(source.m_Size), uint64_t(source.m_Offset));
        SoundHandle opened =
            fresh ? manager->IntegrateFMODSound(fresh, source, instance.m_Flags, instance.m_SubSoundIndex, kBankLoading)
                  : SoundHandle();
        if (!opened || opened.GetLoadState() == kFailed)
            return {}; // the last handle disposes of it
        handle = opened;
        return CreateChannel(handle, paused);
    }

    auto* channel = NewWithLabel<SoundChannelInstance>(kMemAudio, handle, paused);
    const SoundChannel playing(*channel);
    instance.m_Channels.PushFront(channel->m_SoundNode);
    if (instance.GetLoadState() != kReady)
    {
        instance.m_PendingChannels.PushFront(channel->m_PendingNode);
        return playing;
    }
    const SoundKit::Result result = manager->PlayChannel(instance, *channel);
    if (result == SoundKit::kOk)
        return playing;
    if (result == SoundKit::kNotReady)
    {
        LogWarning("Streaming system overload while playing audio clip \"%s\" -- deferring playback. FMOD Error: %s",
                   instance.GetOwnerName(), FMODErrorString(result));
        instance.m_PendingChannels.PushFront(channel->m_PendingNode);
        return playing;
    }
    if (result == SoundKit::kNoFreeChannel)
        LogWarning("Ran out of virtual channels. Audio clip \"%s\" will not be played.", instance.GetOwnerName());
    else
        LogError("Audio clip \"%s\" could not be played. FMOD Error: %s", instance.GetOwnerName(),
                 FMODErrorString(result));
    channel->Stop();
    return {};
}

SoundKit::Result RecordStart(SoundKit::System& system, int32_t driver, SoundHandle& sound, bool loops)
{
    return system.RecordStart(driver, *sound->GetAnySound(), loops);
}
