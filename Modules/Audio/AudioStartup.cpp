/*
 * Starts and shuts down the sound system for AudioManager. A start creates the kit's system if
 * there is none, opens an output, sets the clock, builds the channel groups and the sound manager,
 * and only then announces itself. Shutdown announces itself first, has the users of the kit let go
 * of their resources, and closes the system but keeps the object for the next start. If not even
 * the silent output opens, m_DisableAudio blocks further starts.
 */
#include "Host/Sound/ChannelGroup.h"
#include "Host/Sound/Memory.h"
#include "Host/Sound/System.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/AudioScriptingClasses.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Clip/ScriptSampleBuffers.h"
#include "Modules/Audio/Effects/AudioFilter.h"
#include "Modules/Audio/Effects/AudioReverbZone.h"
#include "Modules/Audio/Mixer/AudioMixer.h"
#include "Modules/Audio/Playables/AudioPlayableOutput.h"
#include "Modules/Audio/Providers/AudioSampleProviderChannel.h"
#include "Modules/Audio/Providers/SoundDecoder.h"
#include "Modules/Audio/Sound/SoundFileSystem.h"
#include "Modules/Audio/Sound/SoundManager.h"
#include "Modules/Audio/SoundErrors.h"
#include "Modules/Audio/Source/AudioListener.h"
#include "Modules/Audio/Source/AudioSource.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Core/BootConfigData.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/DSPGraphModuleInterface.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <cstring>
#include <utility>

namespace
{
ProfilerMarker s_Init("Init FMOD", kProfilerLoading);

constexpr char kSource[] = "./Modules/Audio/Public/AudioManager";

// Used both for allocating and for freeing, so a type has to map to the same label each time;
// otherwise a block would be freed under a label it wasn't allocated with.
MemLabelId GetMemoryLabelOfKit(uint32_t type)
{
    switch (type)
    {
    case SoundKit::kFileMemory:
        return kMemFMODStreamFile;
    case SoundKit::kDecodeMemory:
        return kMemFMODStreamDecode;
    case SoundKit::kSampleMemory:
        return kMemFMODSample;
    default:
        return kMemFMODOther;
    }
}

/// The kit's large blocks count as the engine's.
constexpr SoundKit::MemoryFunctions kMemoryFunctions = {
    [](size_t size, uint32_t type) { return AllocateWithLabel(size, 16, GetMemoryLabelOfKit(type)); },
    [](void* memory, uint32_t type) { FreeWithLabel(memory, GetMemoryLabelOfKit(type)); }};

/// Lets all pass, and counts it.
int32_t CountSamples(AudioEffectState* state, float* input, float* output, uint32_t length, int32_t channels, int32_t)
{
    // Counts frames, not floats: a block of 1024 adds 1024 whatever the number of channels.
    state->mixClock->currentTick += length;
    // The unit sits in the master's chain, so without the copy its input would not be passed on.
    // For 1024 stereo frames this is 1024 * 2 * 4 = 8192 bytes.
    std::memcpy(output, input, size_t(length) * size_t(channels) * sizeof(float));
    return 0;
}

// Takes a plain function pointer, so the lambdas given to it can't capture anything, and callers
// have to name T, which can't be deduced from a lambda.
template <class T>
void ForEachLoaded(void (*function)(T& object))
{
    for (T* object : FindAllObjects<T>())
        function(*object);
}

// Takes a pointer to the field rather than the method itself, so the table of script handles is
// read only once a MonoManager is known to exist.
void TellScripts(ScriptingMethodPtr AudioScriptingClasses::*method)
{
    if (GetMonoManager())
        ScriptingInvocation(GetAudioModuleScriptingClasses().*method).InvokeChecked();
}
} // namespace

// Only kOk counts as success. A failure is logged with its context and kept in m_LastError, which
// a later success doesn't clear.
bool AudioManager::CheckFMODResult(SoundKit::Result result, const char* context)
{
    if (result == SoundKit::kOk)
        return true;
    m_LastError = FMODErrorString(result);
    LogError("%s: \"%s\" (%d)", context, m_LastError.c_str(), result);
    return false;
}

// --- Start ---

bool AudioManager::StartSoundSystem(int32_t outputType)
{
    ProfilerMarker::AutoSample sample(s_Init);
    // OpenOutput sets this too, after even the silent output has failed, so later starts end here.
    if (m_DisableAudio)
        return false;
    // After a shutdown the closed system is still there and is opened again with the callbacks it
    // already has.
    if (!m_FMODSystem)
        CreateSoundSystem();
    if (!OpenOutput(outputType))
        return false;
    // Needs the open output, as it reads the rate and block size that were really obtained.
    StartClock();

    if (m_ScriptSampleBuffers)
        m_ScriptSampleBuffers->Allocate(); // blocks may have got longer
    if (!CreateChannelGroups())
        return false;
    // Notes what this start ran with. The buffer size is the one that InitOutput read back from
    // the kit, not the one requested.
    m_Running = {m_DefaultSpeakerMode, m_DSPBufferSize, m_SampleRate, m_RealVoiceCount, m_VirtualVoiceCount};
    if (DSPGraphModuleInterface* graph = GetDSPGraphModuleInterface())
        graph->SetOutputFormat(uint32_t(m_FMODSystem->GetSoftwareFormat().outputChannels),
                               uint32_t(m_RunningSpeakerMode), uint64_t(m_DSPBufferSize), uint32_t(m_ClockRate));
    {
        // ShutdownSoundSystem destroys the manager under the same mutex, so whoever holds it
        // doesn't see the pointer change.
        const std::unique_lock lock(GetSoundManagerMutex());
        m_SoundManager = std::make_unique<SoundManager>(*m_FMODSystem);
    }
    // Comes last, so that handlers find the groups and the sound manager in place. Engine
    // callbacks hear of it before scripts.
    GlobalCallbacks::Get().audioSystemStartedUp.Invoke();
    TellScripts(&AudioScriptingClasses::AudioSettings_InvokeOnAudioSystemStartedUp);
    return true;
}

void AudioManager::CreateSoundSystem()
{
    // Has to come before the system is made, so that the kit's memory is allocated and freed by
    // the same pair of functions.
    SoundKit::SetMemoryFunctions(kMemoryFunctions);
    m_FMODSystem = std::make_unique<SoundKit::System>();
    m_FMODSystem->SetFileSystem(kSoundFileFunctions);
    m_FMODSystem->SetCallback(&FMODSystemCallback, this);
    // How far sounds carry is for sources to say.
    m_FMODSystem->Set3DRolloffCallback([](SoundKit::Channel&, float) { return 1.0F; });
}

/// Takes the silent output when no device can be had. Returns false if not even that works: there is no audio then.
bool AudioManager::OpenOutput(int32_t outputType)
{
    // The second try, with the driver's own rate, runs only if the first one failed. The flag is
    // thus true only when both did, and it stays true on the silent output below.
    m_HasNoDevice = !InitOutput(false, outputType) && !InitOutput(true, outputType);
    if (!m_HasNoDevice)
        return true;
    if (!InitOutput(false, SoundKit::kNoSound))
    {
        LogError("Unable to initalize any audio device (even FMOD nosound device), please check your audio drivers "
                 "and/or hardware for malfunction");
        // With the system gone and audio disabled, StartSoundSystem returns false from now on
        // without trying again.
        m_FMODSystem.reset();
        m_DisableAudio = true;
        return false;
    }
    PrintfConsole(IsInteractiveSession()
                      ? "FMOD failed to initialize any audio devices, running on emulated software output with no "
                        "sound. Please check your audio drivers and/or hardware for malfunction.\n"
                      : "FMOD initialized on nosound output\n");
    return true;
}

/// The clock goes on in the seconds that it had.
void AudioManager::StartClock()
{
    // The two stored times are in samples, so a new rate would change their meaning. At 48000 Hz,
    // 96000 stands for 2 s; at 44100 Hz it becomes 88200. A former rate of 0 means that there is
    // nothing to convert yet.
    const int32_t rateBefore = std::exchange(m_ClockRate, GetOutputSampleRate());
    if (rateBefore != 0 && rateBefore != m_ClockRate)
        for (uint64_t* clock : {&m_TimeBase, &m_PauseStart})
            *clock = uint64_t(double(*clock) / rateBefore * m_ClockRate);
    AudioMixClock& mixClock = AudioMixClock::Get();
    mixClock.sampleRate = uint32_t(m_ClockRate);
    mixClock.dspBufferSize = GetDSPBufferSize();
    // Sets the starting point; from here CountSamples moves the tick on with each block.
    mixClock.currentTick = GetDSPClock();
}

bool AudioManager::CreateChannelGroups()
{
    // This group is the kit's own, so shutdown only forgets the pointer and doesn't release it.
    m_ChannelGroup_FMODMaster = m_FMODSystem->GetMasterChannelGroup();
    m_MasterDSP = AudioPluginEffectEntry(AudioEffectDefinition{.name = "MasterDSP", .process = &CountSamples})
                      .CreateDSP(*m_FMODSystem);
    CheckSoundCall(m_ChannelGroup_FMODMaster->AddDSP(*m_MasterDSP), kSource,
                   "m_ChannelGroup_FMODMaster->addDSP(m_MasterDSP, NULL)");

    // The rows hold references to the member pointers, so a parent is read only when its row's
    // turn comes. A group must therefore stand above its children: FX_IgnoreVol is created before
    // FX_UseVol is put into it.
    const struct
    {
        const char* name;
        SoundKit::ChannelGroup*& group;
        SoundKit::ChannelGroup*& parent;
    } groups[] = {{"FX_IgnoreVol", m_ChannelGroup_FX_IgnoreVol, m_ChannelGroup_FMODMaster},
                  {"FX_UseVol", m_ChannelGroup_FX_UseVol, m_ChannelGroup_FX_IgnoreVol},
                  {"NoFX_IgnoreVol", m_ChannelGroup_NoFX_IgnoreVol, m_ChannelGroup_FMODMaster},
                  {"NoFX_UseVol", m_ChannelGroup_NoFX_UseVol, m_ChannelGroup_NoFX_IgnoreVol}};
    for (const auto& [name, group, parent] : groups)
        if (!CheckFMODResult(m_FMODSystem->CreateChannelGroup(name, &group),
                             "FMOD failed to setup channel groups ... ") ||
            !CheckFMODResult(parent->AddGroup(*group), "FMOD failed to setup channel groups ... "))
            return false;
    // The groups have just been made and don't have the listener's volume yet.
    ApplyListenerVolume();
    // Relies on the master unit added above, since it looks for its target behind that unit.
    RerouteMasterReverb();
    return true;
}

/// Tries once to open the output, with the settings as far as the driver can do them.
bool AudioManager::InitOutput(bool forceDriverRate, int32_t outputType)
{
    CheckConsistency();
    // This key overrules whatever was asked for, so each try then opens the silent output.
    if (BootConfig::GetGlobalData()->HasKey("disableaudio"))
        outputType = SoundKit::kNoSound;
    const core::string context = core::Format("FMOD was unable to select requested output: %d", outputType);
    if (!CheckFMODResult(m_FMODSystem->SetOutput(outputType), context.c_str()))
        return false;
    // Fails without a message, which lets OpenOutput go on to its next try.
    if (m_FMODSystem->GetNumDrivers() == 0)
        return false;
    SoundKit::DriverCaps caps;
    if (!CheckFMODResult(m_FMODSystem->GetDriverCaps(m_FMODSystem->GetDriver(), &caps),
                         "FMOD failed to get driver capabilities ... "))
        return false;
    m_DriverSpeakerMode = caps.speakerMode;

    m_DSPBufferSize = m_RequestedDSPBufferSizeAtStart = m_RequestedDSPBufferSize;
    // Takes the lower of the project's and the driver's mode, except that kPrologic is kept
    // without comparing.
    m_RunningSpeakerMode = m_DefaultSpeakerMode == SoundKit::kPrologic
                               ? m_DefaultSpeakerMode
                               : std::min(m_DefaultSpeakerMode, m_DriverSpeakerMode);
    if (m_FMODSystem->SetSpeakerMode(m_RunningSpeakerMode) != SoundKit::kOk)
    {
        LogWarning("FMOD could not set speaker mode to the one specified in the project settings (%d). Falling back to "
                   "stereo.",
                   m_DefaultSpeakerMode);
        if (!CheckFMODResult(m_FMODSystem->SetSpeakerMode(SoundKit::kStereo), "FMOD failed to set speaker mode ... "))
            return false;
    }

    uint32_t bufferSize;
    int32_t bufferCount;
    m_FMODSystem->GetDSPBufferSize(&bufferSize, &bufferCount);
    // Noted once, before a size is ever set. On later starts the kit could report a size set by an
    // earlier one, and its own default would be lost.
    if (m_DefaultDSPBufferSize == 0)
        m_DefaultDSPBufferSize = bufferSize;
    // A requested size of 0 stands for the kit's default. Size and rate are both settled before
    // Init opens the output.
    if (!CheckFMODResult(m_FMODSystem->SetDSPBufferSize(m_RequestedDSPBufferSize != 0
                                                            ? uint32_t(m_RequestedDSPBufferSize)
                                                            : m_DefaultDSPBufferSize,
                                                        bufferCount),
                         "FMOD failed to set DSP Buffer size ... ") ||
        !InitSampleRate(forceDriverRate, caps.sampleRate))
        return false;
    m_FMODSystem->SetSoftwareChannels(m_RealVoiceCount);
    if (!CheckFMODResult(m_FMODSystem->Init(m_VirtualVoiceCount), "FMOD failed to initialize the output device."))
        return false;
    // Replaces the request with the size that the kit really uses, as the clock and the script
    // buffers depend on it.
    m_DSPBufferSize = int32_t(GetDSPBufferSize());
    m_Microphone.ForgetRecordingDevices();
    return true;
}

/// The settings' own, else that which the system had, else the driver's.
bool AudioManager::InitSampleRate(bool forceDriverRate, int32_t driverRate)
{
    // Read before any rate is tried, so it is still the kit's former rate when a custom one is
    // refused. With 96000 in the settings, 48000 in the kit and 44100 in the driver, they are
    // tried in that order; with forceDriverRate, only 44100 is.
    const int32_t kitRate = m_FMODSystem->GetSoftwareFormat().sampleRate;
    if (!forceDriverRate)
    {
        if (m_SampleRate != 0)
        {
            if (m_FMODSystem->SetSampleRate(m_SampleRate) == SoundKit::kOk)
                return true;
            LogWarning("FMOD failed to set the software format to the custom sample rate %d, trying software fallback "
                       "rate %d",
                       m_SampleRate, kitRate);
        }
        if (m_FMODSystem->SetSampleRate(kitRate) == SoundKit::kOk)
            return true;
        LogWarning("FMOD failed to set the software format to the previously acquired software sample rate %d, trying "
                   "device driver's system output rate %d",
                   kitRate, driverRate);
    }
    LogWarning("Forced to initialize FMOD to to the device driver's system output rate %d, this may impact performance "
               "and/or give inconsistent experiences compared to selected sample rate %d",
               driverRate, m_SampleRate != 0 ? m_SampleRate : kitRate);
    return CheckFMODResult(m_FMODSystem->SetSampleRate(driverRate),
                           "FMOD failed to set the software format to the device driver's system output rate");
}

/// The kit's unit for all zones begins beside the master group. Inside, the listener's effects change it as all else.
void AudioManager::RerouteMasterReverb()
{
    if (!m_FMODSystem)
        return;
    m_FMODSystem->Update();
    // The graph is walked from the master's head: its output is the parent where the reverb units
    // start, and its first input is taken as the counting unit. The target lies one step behind
    // that, so a reverb attached there passes through the counter and the head like other sound.
    const SoundKit::DSP* head = m_ChannelGroup_FMODMaster->GetDSPHead();
    const SoundKit::DSP* parent = head->GetOutput(0);
    const SoundKit::DSP* counter = head->GetInput(0);
    SoundKit::DSP* target = counter ? counter->GetInput(0) : nullptr;
    // If either end is missing, the reverb stays where it is.
    if (!parent || !target)
        return;
    for (int32_t i = 0; i < parent->GetNumInputs(); ++i)
    {
        SoundKit::DSP* reverb = parent->GetInput(i);
        if (std::strcmp(reverb->GetName(), "SFX Reverb") != 0)
            continue;
        reverb->DisconnectOutputs();
        CheckSoundCall(target->AddInput(*reverb), kSource, "dspTarget->addInput(dspToBeRerouted, NULL)");
        // Disconnecting takes the unit out of the parent's inputs, and the next one moves up to
        // its index. With reverbs at 1 and 2, the second is at 1 after the first has gone, and
        // would be skipped without this step back.
        --i;
    }
}

// --- End ---

void AudioManager::ShutdownSoundSystem()
{
    if (!m_FMODSystem)
        return;
    // Handlers are told before anything is torn down, while sounds and groups still exist.
    if (GetMonoManager())
        GlobalCallbacks::Get().audioSystemShuttingDown.Invoke();
    TellScripts(&AudioScriptingClasses::AudioSettings_InvokeOnAudioSystemShuttingDown);
    // Stop releases the mixers' sinks and calls the kit, so it has to run while both are still
    // alive.
    if (m_Renderer.IsRecording())
        m_Renderer.Stop();

    // From here on, whatever holds units, channels or streams of the kit lets go of them, ahead of
    // the groups and of the system itself.
    ForEachLoaded<AudioSource>([](AudioSource& source) { source.Cleanup(); });
    ForEachLoaded<AudioListener>([](AudioListener& listener) { ReleaseFilterDSPs(listener); });
    ForEachLoaded<AudioReverbZone>([](AudioReverbZone& zone) { zone.ReleaseReverb(); });
    for (AudioPlayableOutput& output : m_PlayableOutputs)
        output.TearDown();
    for (AudioMixer& mixer : m_Mixers)
        mixer.ReleaseRuntime();
    AudioSampleProviderChannel::ReleaseAllKitResources();
    SoundDecoder::StopStreams();

    // Each member is cleared before its group is released, so it never points to a released one.
    // Groups that were never created, as after a start that failed halfway, are null and skipped.
    for (SoundKit::ChannelGroup** group : {&m_ChannelGroup_FX_IgnoreVol, &m_ChannelGroup_NoFX_IgnoreVol,
                                           &m_ChannelGroup_FX_UseVol, &m_ChannelGroup_NoFX_UseVol})
        if (SoundKit::ChannelGroup* released = std::exchange(*group, nullptr))
            released->Release();
    if (SoundKit::DSP* released = std::exchange(m_MasterDSP, nullptr))
        released->Release();
    m_ChannelGroup_FMODMaster = nullptr;
    // Clips give up their sounds only after the sources that might play them have been cleaned up.
    ForEachLoaded<AudioClip>([](AudioClip& clip) { clip.UnloadSound(); });
    // Held to the end of the method, across the wait and the closing as well. Background loads
    // must therefore be able to finish without this mutex.
    const std::unique_lock lock(GetSoundManagerMutex());
    m_SoundManager.reset();
    // Loads still under way may use the system, so they have to end before it closes.
    SoundHandle::Instance::WaitForBackgroundLoads();
    m_FMODSystem->Close();
}
