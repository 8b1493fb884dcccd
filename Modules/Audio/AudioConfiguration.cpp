#include "Modules/Audio/AudioConfiguration.h"

#include "Host/Sound/System.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/AudioScriptingClasses.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Effects/AudioReverbZone.h"
#include "Modules/Audio/Source/AudioListener.h"
#include "Modules/Audio/Source/AudioSource.h"
#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/DSPGraphModuleInterface.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <algorithm>
#include <cstring>

AudioConfiguration AudioManager::GetConfiguration() const
{
    if (!m_FMODSystem)
        return {};
    AudioConfiguration configuration = m_Running;
    configuration.sampleRate = GetOutputSampleRate();
    configuration.dspBufferSize = int32_t(GetDSPBufferSize());
    return configuration;
}

bool AudioManager::SetConfiguration(const AudioConfiguration& configuration)
{
    if (!m_FMODSystem)
        return false;
    m_SampleRate = configuration.sampleRate;
    m_DSPBufferSize = m_RequestedDSPBufferSize = configuration.dspBufferSize;
    m_DefaultSpeakerMode = configuration.speakerMode;
    m_VirtualVoiceCount = configuration.numVirtualVoices;
    m_RealVoiceCount = configuration.numRealVoices;
    CheckConsistency();
    ResetSoundSystem();
    return m_FMODSystem && m_FMODSystem->Update() != SoundKit::kNotInitialized;
}

void AudioManager::ResetSoundSystem()
{
    if (!m_FMODSystem)
        return;
    const dynamic_array<AudioClip*> clips = FindAllObjects<AudioClip>();
    for (AudioClip* clip : clips)
        clip->KeepSamples();
    ShutdownSoundSystem();
    StartSoundSystem(SoundKit::kAutomaticOutput);
    for (AudioClip* clip : clips)
        clip->ReloadSound();
    for (AudioSource* source : FindAllObjects<AudioSource>())
        source->AwakeFromLoad(kAwakeDefault);
    for (AudioListener& listener : m_Listeners)
        listener.ApplyFilters();
    for (AudioReverbZone& zone : m_ReverbZones)
        zone.Init();
    m_IsConfigurationChanged = true;
    DispatchConfigurationChanged();
}

/// Handlers may configure the system again, which calls them again: once.
void AudioManager::DispatchConfigurationChanged()
{
    if (!std::exchange(m_IsConfigurationChanged, false))
        return;
    const bool wasDeviceChanged = std::exchange(m_WasDeviceChanged, false);
    constexpr int32_t kMaxDepth = 2;
    if (m_ConfigurationCallbackDepth++ < kMaxDepth)
    {
        GlobalCallbacks::Get().audioConfigurationChanged.Invoke(wasDeviceChanged);
        if (GetMonoManager())
        {
            ScriptingInvocation invocation(
                GetAudioModuleScriptingClasses().AudioSettings_InvokeOnAudioConfigurationChanged);
            invocation.AddBoolean(wasDeviceChanged);
            invocation.InvokeChecked();
        }
    }
    else
    {
        LogError("It appears that OnAudioConfigurationChanged is being called recursively and therefore the calls have "
                 "been aborted after two recursions. Use the deviceWasChanged argument to only call "
                 "AudioSettings.SetConfiguration in response to device changes.");
    }
    --m_ConfigurationCallbackDepth;
}

// --- Devices ---

int32_t AudioManager::GetNumOutputDrivers() const
{
    return m_FMODSystem ? m_FMODSystem->GetNumDrivers() : 0;
}

void AudioManager::SetDefaultRecordingDevice(const GUID* device)
{
    m_DefaultRecordingDevice = device ? *device : GUID();
}

bool AudioManager::SelectOutputDriver(const GUID* device)
{
    if (!m_Renderer.IsRecording())
        return SwitchOutputDriver(device);
    m_IsDeviceChangePending = true;
    m_PendingDevice = device ? *device : GUID();
    return true;
}

static bool GetDriverGUID(const SoundKit::System& system, int32_t driver, GUID& guid)
{
    SoundKit::DriverInfo info;
    if (system.GetDriverInfo(driver, &info) != SoundKit::kOk)
        return false;
    std::memcpy(guid.data, info.guid, sizeof guid.data);
    return true;
}

bool AudioManager::SwitchOutputDriver(const GUID* device)
{
    if (!m_FMODSystem)
        return false;
    if (!device || *device == GUID())
    {
        m_OutputDevice = GUID();
        return m_FMODSystem->SetDriver(0) == SoundKit::kOk;
    }
    const GUID wanted = *device;
    const int32_t present = m_FMODSystem->GetDriver();
    GUID guid;
    if (!GetDriverGUID(*m_FMODSystem, present, guid))
        return false;
    if (guid == wanted)
        return true;
    for (int32_t driver = 0; driver < m_FMODSystem->GetNumDrivers(); ++driver)
    {
        if (!GetDriverGUID(*m_FMODSystem, driver, guid) || guid != wanted)
            continue;
        const SoundKit::Result result = m_FMODSystem->SetDriver(driver);
        if (result == SoundKit::kOk)
        {
            m_IsConfigurationChanged = m_WasDeviceChanged = true;
            m_OutputDevice = wanted;
            return true;
        }
        if (result == SoundKit::kOutputFailed)
            m_FMODSystem->SetDriver(present);
        return false;
    }
    return false;
}

void AudioManager::ApplyDeferredDeviceChange()
{
    if (!std::exchange(m_IsDeviceChangePending, false))
        return;
    if (SwitchOutputDriver(&m_PendingDevice))
    {
        m_IsConfigurationChanged = m_WasDeviceChanged = true;
        return;
    }
    LogWarning("Default audio device was changed while the system was recording, but the audio system failed to "
               "initialize it. Attempting to reset sound system.");
    m_IsResetRequested = true;
}

/// The game began without a device. All that plays silently is heard once there is one.
void AudioManager::LookForFirstDevice()
{
    const double start = GetTimeSinceStartup();
    if (!m_HasNoDevice || m_Renderer.IsRecording() || start < m_NextLookForDevice)
        return;
    m_HasNoDevice = m_FMODSystem->SetOutput(SoundKit::kAutomaticOutput) != SoundKit::kOk;
    const double end = GetTimeSinceStartup();
    m_NextLookForDevice = end + std::max(1.0, 1000 * (end - start)); // one that can't be opened may take long
    if (m_HasNoDevice)
        return;
    OutputDevicesChanged();
}

void AudioManager::OutputDevicesChanged()
{
    if (m_FMODSystem->GetNumDrivers() == 0)
        return;
    if (m_DefaultSpeakerMode > SoundKit::kStereo && m_DriverSpeakerMode <= SoundKit::kStereo)
    {
        m_IsResetRequested = true; // the new one may have more loudspeakers
        return;
    }
    const GUID device = m_OutputDevice;
    if (SelectOutputDriver(&device))
    {
        m_IsConfigurationChanged = m_WasDeviceChanged = true;
        return;
    }
    LogWarning("Default audio device was changed, but the audio system failed to initialize it. Attempting to reset "
               "sound system.");
    m_IsResetRequested = true;
}

SoundKit::Result AudioManager::FMODSystemCallback(SoundKit::System&, int32_t event, void* data, uint32_t size,
                                                  void* userData)
{
    auto& manager = *static_cast<AudioManager*>(userData);
    DSPGraphModuleInterface* graph = GetDSPGraphModuleInterface();
    switch (event)
    {
    case SoundKit::kDevicesChanged:
        manager.OutputDevicesChanged();
        break;
    case SoundKit::kMicrophonesChanged:
        manager.GetMicrophone().ForgetDevices();
        break;
    case SoundKit::kThreadEnds:
        GetMemoryManager().ThreadCleanup();
        break;
    case SoundKit::kMixBegins:
        manager.m_IsMixing = graph && !manager.m_ApplicationPause;
        if (manager.m_IsMixing)
            graph->BeginOutputHookMix(size);
        break;
    case SoundKit::kMixCompletes:
        if (std::exchange(manager.m_IsMixing, false) && graph && !manager.m_ApplicationPause)
            graph->ReadOutputHookMix(static_cast<float*>(data), size);
        break;
    }
    return SoundKit::kOk;
}
