/*
 * Runs the sound system for the main thread: chooses devices, opens and plays sounds, ends
 * channels, records and captures. Init builds the mixer, the stream thread, the output with its
 * mixer thread, and the loading thread; Close takes them down. A channel goes from the free list
 * to the playing list in TakeFreeChannel, and comes back through FinishChannel, which Update calls
 * for those that have ended. The playing list changes under the mixer's lock. Device events from
 * SDL merely set flags, which Update passes on to the event function.
 */
#include "Host/Sound/System.h"

#include "Host/Sound/Channel.h"
#include "Host/Sound/CustomDSP.h"
#include "Host/Sound/Decoding/SoundContent.h"
#include "Host/Sound/Decoding/Stream.h"
#include "Host/Sound/Effects/Effects.h"
#include "Host/Sound/Mixer.h"
#include "Host/Sound/Output/Output.h"
#include "Host/Sound/Recorder.h"
#include "Host/Sound/Sound.h"
#include "Host/Sound/Threads.h"
#include "Host/Sound/VoiceSource.h"

#include <SDL2/SDL.h>
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <unistd.h>
#include <utility>

namespace SoundKit
{
namespace
{
constexpr int32_t kDefaultSampleRate = 48000;
constexpr int32_t kSlowestRate = 8000;
constexpr int32_t kFastestRate = 192000;

/// Reads files with the functions of the C library, until the caller sets other ones.
constexpr FileFunctions kPlainFiles = {
    [](const char* name, uint64_t* size, void** handle)
    {
        std::FILE* file = std::fopen(name, "rb");
        if (!file)
            return kFileNotFound;
        // The size is found by going to the end, and the file is then put back to its start for
        // the first read.
        std::fseek(file, 0, SEEK_END);
        *size = uint64_t(std::ftell(file));
        std::rewind(file);
        *handle = file;
        return kOk;
    },
    [](void* handle)
    {
        std::fclose(static_cast<std::FILE*>(handle));
        return kOk;
    },
    [](void* handle, void* buffer, uint32_t size, uint32_t* read)
    {
        *read = uint32_t(std::fread(buffer, 1, size, static_cast<std::FILE*>(handle)));
        // A short read is reported as the end of the file, but the count is set all the same, so
        // the caller can use the bytes that did come.
        return *read == size ? kOk : kEndOfFile;
    },
    [](void* handle, uint64_t position)
    { return std::fseek(static_cast<std::FILE*>(handle), long(position), SEEK_SET) == 0 ? kOk : kCannotSeek; }};

/// Makes an identifier from the name of a device, so that the device has the same one each time.
void MakeGUID(const std::string& name, uint8_t (&guid)[16])
{
    // This is the 64-bit FNV-1a hash. The second half goes on from the first over the same name,
    // and the number mixed in after each pass sets the halves apart. Devices of the same name get
    // the same identifier.
    uint64_t hash = 0xCBF29CE484222325;
    for (int half = 0; half < 2; ++half)
    {
        for (const char c : name)
            hash = (hash ^ uint8_t(c)) * 0x100000001B3;
        hash = (hash ^ uint8_t(half + 1)) * 0x100000001B3;
        std::memcpy(guid + 8 * half, &hash, 8);
    }
}

void GetDeviceInfo(int32_t driver, bool isForRecording, DriverInfo* info)
{
    info->name = GetDeviceName(driver, isForRecording);
    MakeGUID(info->name, info->guid);
}
} // namespace

System::System() : m_Files(kPlainFiles) {}

System::~System()
{
    // The output and the recorders use the devices, so they have to go before SDL's audio is shut
    // down.
    Close();
    LeaveDevices();
}

void System::LeaveDevices()
{
    // The exchange makes a second call do nothing, so that each start of SDL's audio is matched by
    // one end.
    if (!std::exchange(m_UsesDevices, false))
        return;
    // The watch holds a pointer to this object and must be gone before the object is.
    SDL_DelEventWatch(&OnDeviceEvent, this);
    SDL_QuitSubSystem(SDL_INIT_AUDIO);
}

/// Counts the machine's devices. It begins to look for them when somebody asks, since that takes time.
int32_t System::CountDevices(bool isForRecording) const
{
    // When SDL cannot start its audio, the flag stays false and the next call tries again.
    if (!m_UsesDevices && SDL_InitSubSystem(SDL_INIT_AUDIO) == 0)
    {
        m_UsesDevices = true;
        SDL_AddEventWatch(&OnDeviceEvent, const_cast<System*>(this));
    }
    return SoundKit::CountDevices(isForRecording);
}

void System::SetCallback(EventFunction function, void* userData)
{
    m_Event = function;
    m_EventData = userData;
}

void System::SendEvent(int32_t event, void* data, uint32_t size)
{
    if (m_Event)
        m_Event(*this, event, data, size, m_EventData);
}

int System::OnDeviceEvent(void* self, SDL_Event* event)
{
    // SDL may call this on another thread, so it just sets a flag and leaves the event function to
    // Update.
    System& system = *static_cast<System*>(self);
    if (event->type == SDL_AUDIODEVICEADDED || event->type == SDL_AUDIODEVICEREMOVED)
        (event->adevice.iscapture ? system.m_MicrophonesChanged : system.m_DevicesChanged) = true;
    return 0;
}

// --- Before Init ---

/// SDL chooses its way to the devices once. Where it found none, there may be a sound server by now.
void System::LookForSoundServer()
{
    // A sound server that speaks PulseAudio's protocol has its socket at this place.
    const char* folder = std::getenv("XDG_RUNTIME_DIR");
    const bool isThere = folder && access((std::string(folder) + "/pulse/native").c_str(), F_OK) == 0;
    const bool wasThere = std::exchange(m_HasSoundServer, isThere);
    // Shutting SDL's audio down makes the next CountDevices start it anew, and then it chooses
    // again. This is done just when the server has newly appeared, no device was found and nothing
    // records, since recorders need the subsystem.
    if (isThere && !wasThere && m_Recorders.empty() && CountDevices(false) == 0)
        LeaveDevices();
}

Result System::SetOutput(int32_t type)
{
    if (type != kAutomaticOutput && type != kNoSound)
        return kUnsupported;
    // The old values are kept so that they can be put back on failure. Without a mixer thread, as
    // before Init or during a capture, the choice is merely stored for the next StartOutput.
    const int32_t typeBefore = std::exchange(m_OutputType, type), driverBefore = std::exchange(m_Driver, 0);
    if (!m_MixerThread)
        return kOk;
    if (type == kAutomaticOutput)
        LookForSoundServer();
    // StartOutput opens the new output before it ends the old one, so after a failure the old one
    // still runs and fits the values put back below.
    if (GetNumDrivers() > 0 && StartOutput(false) == kOk)
        return kOk;
    m_OutputType = typeBefore;
    m_Driver = driverBefore;
    return kOutputFailed;
}

int32_t System::GetNumDrivers() const
{
    return m_OutputType == kNoSound ? 1 : CountDevices(false);
}

Result System::GetDriverInfo(int32_t driver, DriverInfo* info) const
{
    if (driver < 0 || driver >= GetNumDrivers())
        return kInvalidParameter;
    if (m_OutputType != kNoSound)
    {
        GetDeviceInfo(driver, false, info);
        return kOk;
    }
    info->name = "No sound";
    MakeGUID(info->name, info->guid);
    return kOk;
}

Result System::GetDriverCaps(int32_t driver, DriverCaps* caps) const
{
    if (driver < 0 || driver >= GetNumDrivers())
        return kInvalidParameter;
    caps->sampleRate = kDefaultSampleRate;
    int32_t channels = 2;
    if (m_OutputType != kNoSound)
        GetDeviceFormat(driver, false, caps->sampleRate, channels);
    // Stereo stands for channel counts that no listed mode has: 6 channels become k5Point1, 3 stay
    // kStereo.
    caps->speakerMode = kStereo;
    for (const SpeakerMode mode : {kMono, kQuad, kSurround, k5Point1, k7Point1})
        if (GetSpeakerCount(mode) == channels)
            caps->speakerMode = mode;
    return kOk;
}

Result System::SetDriver(int32_t driver)
{
    if (driver < 0 || driver >= GetNumDrivers())
        return kInvalidParameter;
    m_Driver = driver;
    if (!m_MixerThread)
        return kOk;
    // Unlike SetOutput, this ends the old output before the new one is opened. Just driver 0 may
    // come later.
    StopOutput();
    return StartOutput(driver == 0);
}

Result System::SetSpeakerMode(int32_t mode)
{
    // The mode is fixed once the system is initialized. A count of 0 also rules out kRawSpeakers.
    if (IsInitialized() || GetSpeakerCount(mode) == 0)
        return kInvalidParameter;
    m_SpeakerMode = mode;
    return kOk;
}

void System::GetDSPBufferSize(uint32_t* frames, int32_t* count) const
{
    if (frames)
        *frames = m_BlockFrames;
    if (count)
        *count = m_BlockCount;
}

Result System::SetDSPBufferSize(uint32_t frames, int32_t count)
{
    if (IsInitialized() || frames == 0 || count < 1)
        return kInvalidParameter;
    constexpr uint32_t kSmallest = 64;
    // Smaller blocks are raised without an error, so 16 becomes 64. GetDSPBufferSize tells the
    // size that is really used.
    m_BlockFrames = std::max(frames, kSmallest);
    m_BlockCount = count;
    return kOk;
}

SoftwareFormat System::GetSoftwareFormat() const
{
    // A rate of 0 means that none was set or settled by Init yet. The chosen device is asked then,
    // and the default serves when it cannot be.
    int32_t rate = m_SampleRate;
    if (rate == 0)
    {
        DriverCaps caps;
        rate = GetDriverCaps(m_Driver, &caps) == kOk ? caps.sampleRate : kDefaultSampleRate;
    }
    return {rate, GetSpeakerCount(m_SpeakerMode), kMaxChannels};
}

Result System::SetSampleRate(int32_t rate)
{
    if (IsInitialized() || rate < kSlowestRate || rate > kFastestRate)
        return kInvalidParameter;
    m_SampleRate = rate;
    return kOk;
}

Result System::Init(int32_t maxChannels)
{
    if (IsInitialized() || maxChannels < 1)
        return kInvalidParameter;
    m_SampleRate = GetSoftwareFormat().sampleRate; // it stays from now on
    // The clock counts frames and survives a Close. After an Init with another rate it is
    // converted to keep its time: 480000 frames at 48000 are 10 seconds, which are 441000 frames
    // at 44100.
    if (m_ClockRate != 0 && m_ClockRate != m_SampleRate)
        m_Clock = uint64_t(double(m_Clock) / m_ClockRate * m_SampleRate);
    m_ClockRate = m_SampleRate;

    // The mixer and its graph come before the output, whose thread works on them. The loading
    // thread comes last, so when the output fails, Close finds it empty and takes down the rest.
    m_Mixer = std::make_unique<Mixer>(*this, maxChannels);
    m_Mixer->CreateGraph();
    m_Streams = std::make_unique<StreamThread>(*this);
    const Result result = StartOutput(false);
    if (result == kOk)
        m_Loading = std::make_unique<LoadingThread>(*this);
    else
        Close();
    return result;
}

Result System::StartOutput(bool mayComeLater)
{
    const SoftwareFormat format = GetSoftwareFormat();
    std::unique_ptr<Output> output = m_OutputType == kNoSound
                                         ? Output::CreateSilent(format.sampleRate)
                                         : Output::CreateForDevice(m_Driver, format.sampleRate, format.outputChannels,
                                                                   m_BlockFrames, m_BlockCount, mayComeLater);
    // Returning before StopOutput leaves a running output as it is when the new one cannot be
    // opened.
    if (!output)
        return kOutputFailed;
    StopOutput();
    m_MixerThread = std::make_unique<MixerThread>(*this, std::move(output));
    return kOk;
}

void System::StopOutput()
{
    m_MixerThread.reset();
}

void System::Close()
{
    if (!m_Mixer)
        return;
    // The mixer thread ends first, so that it does not touch what is destroyed after it. The
    // loading thread ends before the stream thread, because the function it runs adds streams to
    // that one.
    StopOutput();
    m_Loading.reset();
    m_Recorders.clear();
    m_Streams.reset();
    // Goes through a copy, so that channels can leave m_Playing while they are being stopped.
    for (Channel* channel : std::vector(m_Mixer->m_Playing))
        channel->Stop();
    m_Mixer.reset();
}

// --- While it runs ---

Result System::Update()
{
    if (!m_Mixer)
        return kNotInitialized;
    // The ended channels are collected under the lock and finished without it. Their callbacks may
    // start or stop sounds, which would change m_Playing in the middle of a loop over it.
    std::vector<Channel*> ended;
    {
        MixerLock lock(m_Mixer.get());
        for (Channel* channel : m_Mixer->m_Playing)
        {
            channel->UpdateOffset();
            if (channel->m_State == Channel::kEnded)
                ended.push_back(channel);
        }
    }
    for (Channel* channel : ended)
        if (channel->m_State == Channel::kEnded) // others may have stopped it meanwhile
            FinishChannel(*channel);
    ApplyReverbs();
    // Reading and clearing in one step turns several events since the last update into one call.
    // Because the exchange stands first, the flag is also cleared when the output is not
    // automatic, and the change is not reported later.
    if (m_DevicesChanged.exchange(false) && m_OutputType == kAutomaticOutput)
        SendEvent(kDevicesChanged);
    if (m_MicrophonesChanged.exchange(false))
        SendEvent(kMicrophonesChanged);
    return kOk;
}

std::unique_lock<std::recursive_mutex> System::LockMix()
{
    // Before Init and after Close the caller gets a lock that holds nothing. The mutex is
    // recursive, so the thread that has it can still call functions that lock it again.
    return m_Mixer ? std::unique_lock(m_Mixer->GetLock()) : std::unique_lock<std::recursive_mutex>();
}

ChannelGroup* System::GetMasterChannelGroup() const
{
    return m_Mixer ? &m_Mixer->GetMaster() : nullptr;
}

Result System::CreateChannelGroup(const char* name, ChannelGroup** group)
{
    *group = nullptr;
    if (!m_Mixer)
        return kNotInitialized;
    *group = new ChannelGroup(*this, name);
    ++m_ObjectCount;
    return m_Mixer->GetMaster().AddGroup(**group);
}

Result System::CreateDSP(const DSPDescription& description, DSP** unit)
{
    *unit = nullptr;
    if (!m_Mixer)
        return kNotInitialized;
    // A unit with more channels than the mix can have is refused before anything is made.
    if (description.channels > kMaxChannels)
        return kTooManyChannels;
    auto* created = new CustomDSP(*this, description);
    if (const Result result = created->Create())
        return result;
    *unit = created;
    ++m_ObjectCount;
    return kOk;
}

Result System::CreateDSPByType(int32_t type, DSP** unit)
{
    *unit = m_Mixer ? CreateEffect(*this, type) : nullptr;
    if (!*unit)
        return m_Mixer ? kUnsupported : kNotInitialized;
    ++m_ObjectCount;
    return kOk;
}

Result System::CreateSound(const char* nameOrData, uint32_t mode, const SoundDescription& description, Sound** sound)
{
    *sound = nullptr;
    if (!m_Mixer)
        return kNotInitialized;
    auto* created = new Sound(*this);
    created->m_UserData = description.userData;
    created->m_Content = std::make_shared<SoundContent>(mode, description);
    ++m_ObjectCount;

    // This runs either right here or on the loading thread, which is why it works on the created
    // sound and not on the caller's `sound`.
    const auto open = [this, created](const char* name)
    {
        SoundContent& content = *created->m_Content;
        const Result result = content.Open(*this, *created, name);
        if (result == kOk && content.m_Stream)
            m_Streams->Add(*content.m_Stream);
        if (result == kOk && content.m_Description.suggestedType == kBank)
        {
            // The sub-sound shares the content of its bank. It is not added to m_ObjectCount,
            // since the bank's destructor deletes it without a Release of its own.
            created->m_SubSound = new Sound(*this);
            created->m_SubSound->m_Content = created->m_Content;
        }
        // The state is stored last, with release order: another thread that sees kOpened may use
        // the sub-sound and the content at once.
        content.m_State.store(result == kOk ? Sound::kOpened : Sound::kOpenFailed, std::memory_order_release);
        return result;
    };
    if (mode & kNonBlocking)
    {
        // The caller's string may be gone when the loading thread gets to it, so the name is
        // copied. Data in memory is passed as the pointer itself, as it has to outlive the sound
        // anyway. CreateSound then returns kOk, and a failure shows up later as kOpenFailed.
        const std::string name = mode & kOpenMemoryPoint || !nameOrData ? "" : nameOrData;
        m_Loading->Add(*created, [=] { open(mode & kOpenMemoryPoint ? nameOrData : name.c_str()); });
    }
    else if (const Result result = open(nameOrData))
    {
        // Release also takes back the count from above, which a plain delete would not.
        created->Release();
        return result;
    }
    *sound = created;
    return kOk;
}

Channel* System::TakeFreeChannel()
{
    Mixer& mixer = *m_Mixer;
    // Channels are made when they are needed, up to the limit given to Init, and used again
    // afterwards. The caller holds the mixer's lock, and has to call Begin before letting go of
    // it, because the channel is already in m_Playing.
    if (mixer.m_Free.empty() && mixer.m_Pool.size() < size_t(mixer.m_MaxChannels))
    {
        mixer.m_Pool.push_back(new Channel(*this));
        mixer.m_Free.push_back(mixer.m_Pool.back());
    }
    if (mixer.m_Free.empty())
        return nullptr;
    Channel* channel = mixer.m_Free.back();
    mixer.m_Free.pop_back();
    mixer.m_Playing.push_back(channel);
    return channel;
}

Result System::PlaySound(Sound& sound, bool isPaused, Channel** channel)
{
    *channel = nullptr;
    if (!m_Mixer)
        return kNotInitialized;
    if (sound.GetOpenState() != Sound::kOpened)
        return kNotReady;
    // For a bank the channel gets the sub-sound, so StopSound finds it under that one and not
    // under the bank.
    Sound& playable = const_cast<Sound&>(sound.GetPlayable());
    SoundContent& content = *playable.m_Content;
    if (content.m_Stream)
    {
        StopSound(playable); // it can play once at a time
        // A stream that has been read from must first go back to its start. The stream thread is
        // woken to do so, and the caller tries again after kNotReady.
        if (!content.m_Stream->IsAtBeginning())
        {
            m_Streams->Wake();
            return kNotReady;
        }
    }
    // The source is made before the lock is taken, so that this work does not hold up the mixer.
    std::unique_ptr<VoiceSource> source = VoiceSource::Create(content);
    MixerLock lock(m_Mixer.get());
    *channel = TakeFreeChannel();
    if (!*channel)
        return kNoFreeChannel;
    (*channel)->Begin(std::move(source), &playable, nullptr, content.m_Mode, float(content.m_Frequency), isPaused);
    return kOk;
}

Result System::PlayDSP(DSP& unit, bool isPaused, Channel** channel)
{
    *channel = nullptr;
    if (!m_Mixer)
        return kNotInitialized;
    unit.Remove();
    MixerLock lock(m_Mixer.get());
    *channel = TakeFreeChannel();
    if (!*channel)
        return kNoFreeChannel;
    // A unit plays much like a sound, but the channel gets the unit in place of a sound, runs at
    // the mixer's rate and is 2D.
    unit.m_IsActive = true;
    (*channel)->Begin(VoiceSource::Create(unit, *m_Mixer), nullptr, &unit, k2D, float(m_Mixer->GetSampleRate()),
                      isPaused);
    unit.m_Channel = *channel;
    return kOk;
}

void System::StopSound(const Sound& sound)
{
    if (!m_Mixer)
        return;
    // Channels are gathered under the lock and stopped outside of it. The second test is needed
    // because stopping one may have consequences for the others: by then, a channel could be
    // playing something else.
    std::vector<Channel*> channels;
    {
        MixerLock lock(m_Mixer.get());
        for (Channel* channel : m_Mixer->m_Playing)
            if (channel->m_Sound == &sound)
                channels.push_back(channel);
    }
    for (Channel* channel : channels)
        if (channel->m_Sound == &sound)
            channel->Stop();
}

/// Tells the channel's owner that the sound has ended. Nothing is locked while that callback runs.
void System::FinishChannel(Channel& channel)
{
    {
        MixerLock lock(m_Mixer.get());
        std::erase(m_Mixer->m_Playing, &channel);
        channel.End();
    }
    // The function is taken out before it is called, so it cannot run twice for one sound. The
    // user data is cleared after the call, so the function can still use it.
    if (const Channel::EndFunction ended = std::exchange(channel.m_Ended, nullptr))
        ended(channel);
    channel.m_UserData = nullptr;
    // The channel becomes free after the callback, so that a sound started in there cannot be
    // given this same channel while it is being finished.
    channel.m_State = Channel::kFree;
    m_Mixer->m_Free.push_back(&channel);
}

// --- The listener ---

static Vector Normalize(const Vector& v)
{
    const float length = std::sqrt(v.x * v.x + v.y * v.y + v.z * v.z);
    // A vector without length stays zero instead of being divided by zero.
    return length > 0 ? Vector{v.x / length, v.y / length, v.z / length} : Vector();
}

void System::Set3DListenerAttributes(const Vector& position, const Vector& velocity, const Vector& forward,
                                     const Vector& up)
{
    MixerLock lock(m_Mixer.get());
    m_Listener.position = position;
    m_Listener.velocity = velocity;
    m_Listener.forward = Normalize(forward);
    m_Listener.up = Normalize(up);
    const Vector &u = m_Listener.up, &f = m_Listener.forward;
    // This is the cross product of up and forward: up (0, 1, 0) and forward (0, 0, 1) give right
    // (1, 0, 0). It has length 1 when the two are at right angles.
    m_Listener.right = {u.y * f.z - u.z * f.y, u.z * f.x - u.x * f.z, u.x * f.y - u.y * f.x};
}

void System::Set3DSettings(float dopplerScale, float distanceFactor, float rolloffScale)
{
    MixerLock lock(m_Mixer.get());
    m_Listener.dopplerScale = dopplerScale;
    m_Listener.distanceFactor = distanceFactor;
    m_Listener.rolloffScale = rolloffScale;
}

// --- Recording ---

int32_t System::GetRecordNumDrivers() const
{
    const int32_t count = CountDevices(true);
    // A driver number is an index into this list of names, not the device's present number. While
    // something records, names are added but not removed, so the numbers that callers hold stay
    // valid. If A and B are there and A is pulled out, B is still driver 1, though it is device 0
    // now. Microphones of the same name share one entry.
    if (m_Recorders.empty())
        m_RecordDrivers.clear();
    for (int32_t device = 0; device < count; ++device)
        if (std::string name = GetDeviceName(device, true); !std::ranges::count(m_RecordDrivers, name))
            m_RecordDrivers.push_back(std::move(name));
    return int32_t(m_RecordDrivers.size());
}

/// The present number of a microphone, or -1 when it has been pulled out.
int32_t System::FindRecordDevice(int32_t driver) const
{
    // GetRecordNumDrivers also brings the list up to date, so the index below fits it.
    if (driver < 0 || driver >= GetRecordNumDrivers())
        return -1;
    int32_t device = CountDevices(true) - 1;
    while (device >= 0 && GetDeviceName(device, true) != m_RecordDrivers[size_t(driver)])
        --device;
    return device;
}

Result System::GetRecordDriverInfo(int32_t driver, DriverInfo* info) const
{
    const int32_t device = FindRecordDevice(driver);
    if (device < 0)
        return kInvalidParameter;
    GetDeviceInfo(device, true, info);
    return kOk;
}

Result System::GetRecordDriverCaps(int32_t driver, RecordDriverCaps* caps) const
{
    const int32_t device = FindRecordDevice(driver);
    if (device < 0)
        return kInvalidParameter;
    int32_t channels = 1;
    // One bit per format, at the place of its number: 1 << 2 and 1 << 5 make 36.
    caps->formats = 1 << kPCM16 | 1 << kPCMFloat;
    caps->minimumFrequency = kSlowestRate;
    caps->maximumFrequency = kDefaultSampleRate;
    GetDeviceFormat(device, true, caps->maximumFrequency, channels);
    return kOk;
}

Result System::RecordStart(int32_t driver, Sound& sound, bool loops)
{
    const int32_t device = FindRecordDevice(driver);
    // Recording needs samples in memory to write into, so a sound without them is refused.
    if (device < 0 || !sound.m_Content->m_Samples.Data())
        return kInvalidParameter;
    // There is at most one recorder per driver, since the earlier one is removed before another is
    // opened. It stays removed when opening fails.
    RecordStop(driver);
    std::unique_ptr<Recorder> recorder = Recorder::Open(driver, device, sound.m_Content, loops);
    if (!recorder)
        return kOutputFailed;
    m_Recorders.push_back(std::move(recorder));
    return kOk;
}

const Recorder* System::FindRecorder(int32_t driver) const
{
    for (const std::unique_ptr<Recorder>& recorder : m_Recorders)
        if (recorder->GetDriver() == driver)
            return recorder.get();
    return nullptr;
}

void System::RecordStop(int32_t driver)
{
    std::erase_if(m_Recorders, [&](const std::unique_ptr<Recorder>& each) { return each->GetDriver() == driver; });
}

void System::StopRecordingInto(const SoundContent& content)
{
    // Compares contents, not sounds. A recorder shares ownership of its content and would go on
    // writing into it after the sound is gone.
    std::erase_if(m_Recorders, [&](const std::unique_ptr<Recorder>& recorder) { return recorder->IsInto(content); });
}

bool System::IsRecording(int32_t driver) const
{
    const Recorder* recorder = FindRecorder(driver);
    return recorder && recorder->IsRecording();
}

uint32_t System::GetRecordPosition(int32_t driver) const
{
    const Recorder* recorder = FindRecorder(driver);
    return recorder ? recorder->GetPosition() : 0;
}

// --- Capture ---

Result System::StartCapture()
{
    if (!m_Mixer)
        return kNotInitialized;
    // Ends the mixer thread, so that from now on the mix advances just when the caller asks Render
    // for a block.
    StopOutput();
    return kOk;
}

Result System::StopCapture()
{
    if (!m_Mixer)
        return kNotInitialized;
    // Without a capture in progress there is nothing to do. Otherwise the output starts again, and
    // its device may come later.
    return m_MixerThread ? kOk : StartOutput(true);
}

Result System::Render(float* samples)
{
    // Refused while the mixer thread runs, because two threads would then advance the same mix.
    if (!m_Mixer || m_MixerThread)
        return kNotInitialized;
    for (Channel* channel : m_Mixer->m_Playing)
        if (channel->m_Source)
            channel->m_Source->Prepare(); // the caller may be faster than any device
    m_Mixer->MixBlock(samples);
    return kOk;
}
} // namespace SoundKit
