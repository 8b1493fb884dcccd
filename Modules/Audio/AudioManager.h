#pragma once

#include "Host/Sound/SoundKit.h"
#include "Modules/Audio/AudioConfiguration.h"
#include "Modules/Audio/AudioRenderer.h"
#include "Modules/Audio/Effects/AudioPluginEffect.h"
#include "Modules/Audio/Microphone.h"
#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Core/GUID.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Math/Matrix4x4f.h"

#include <atomic>
#include <memory>

class AudioListener;
class AudioMixer;
class AudioPlayableOutput;
class AudioReverbZone;
class AudioSource;
class ScriptSampleBuffers;
class SoundManager;

/// The project's sound settings, and the sound system that runs by them: where the listener is, who plays, and all that
/// lasts as long as the game.
///
///     if (SoundKit::System* system = GetAudioManager().GetFMODSystem())
///
/// There is no system while the project has its sound disabled. Without a device it runs on silently: clocks go on, and
/// all calls work as usual.
///
/// Sources play into one of four groups, unless they have a mixer: with or without the listener's effects, following
/// the listener's volume or not.
///
/// Main thread only.
class AudioManager final : public GlobalGameManager
{
    DECLARE_NATIVE_CLASS(AudioManager, GlobalGameManager, 11)
    DECLARE_OBJECT_TRANSFER()

public:
    AudioManager(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;

    void Update();
    void FixedUpdate();

    bool IsAudioDisabled() const { return m_DisableAudio; }
    bool IsSpatializerSelected() const { return !m_SpatializerPlugin.empty(); }
    bool VirtualizesEffects() const { return m_VirtualizeEffects; }
    float GetRolloffScale() const { return m_RolloffScale; }
    float GetDopplerFactor() const { return m_DopplerFactor; }
    int32_t GetSpeakerMode() const { return m_DefaultSpeakerMode; } ///< as the project has it

    // --- The sound system. Null while it is stopped. ---

    SoundKit::System* GetFMODSystem() const { return m_FMODSystem.get(); }
    SoundManager* GetSoundManager() const { return m_SoundManager.get(); }
    SoundKit::ChannelGroup* GetChannelGroup_FMODMaster() const { return m_ChannelGroup_FMODMaster; }
    SoundKit::ChannelGroup* GetChannelGroup_FX_IgnoreVolume() const { return m_ChannelGroup_FX_IgnoreVol; }
    /// The group for sources without a mixer.
    SoundKit::ChannelGroup* GetChannelGroup(bool bypassListenerEffects, bool ignoreListenerVolume) const;
    /// The arrays that scripts share with the mixer. The first call makes them, on the main thread.
    ScriptSampleBuffers& GetScriptSampleBuffers();

    /// Closes the system and opens it again with the present settings; all that plays ends. Scripts are told.
    void ResetSoundSystem();
    /// Makes the listener's effects part of the reverb of zones, too. Called by those who create one.
    void RerouteMasterReverb();

    // --- Settings at run time ---

    AudioConfiguration GetConfiguration() const; ///< all 0 while stopped
    bool SetConfiguration(const AudioConfiguration& configuration);
    /// Chooses the device. Null or all zeros leave the choice to the system. While the mix is being captured, the
    /// change waits for the end of that.
    bool SelectOutputDriver(const GUID* device);
    void SetDefaultRecordingDevice(const GUID* device);
    const GUID& GetDefaultRecordingDevice() const { return m_DefaultRecordingDevice; }
    int32_t GetNumOutputDrivers() const;
    int32_t GetDriverSpeakerMode() const { return m_DriverSpeakerMode; }

    // --- Time ---

    uint64_t GetDSPClock() const; ///< in sample frames
    int32_t GetOutputSampleRate() const;
    uint32_t GetDSPBufferSize() const;
    /// The time in seconds. It stands still while all is paused.
    double GetDSPTime() const;
    uint64_t GetPausedFrames() const; ///< how long the clock has been standing still; 0: it runs
    uint64_t DSPTimeToClock(double seconds) const;

    // --- The listener ---

    void SetListenerPause(bool paused) { SetPause(m_ListenerPause, paused); }
    bool GetListenerPause() const { return m_ListenerPause; }
    void SetApplicationPause(bool paused) { SetPause(m_ApplicationPause, paused); }
    bool GetApplicationPause() const { return m_ApplicationPause; }
    void SetListenerVolume(float volume); ///< does nothing while stopped
    float GetListenerVolume() const { return m_ListenerVolume; }
    void Set3DListenerAttributes(const Vector3f& position, const Vector3f& velocity, const Vector3f& forward,
                                 const Vector3f& up);

    // --- Who takes part. The newest come first. ---

    void AddListener(ListNode<AudioListener>& node) { m_Listeners.PushFront(node); }
    AudioListener* GetListener() const { return m_Listeners.GetFirst(); } ///< the one that hears; may be null
    void AddPlayableOutput(ListNode<AudioPlayableOutput>& node) { m_PlayableOutputs.PushFront(node); }
    void AddReverbZone(ListNode<AudioReverbZone>& node) { m_ReverbZones.PushFront(node); }
    void AddMixer(ListNode<AudioMixer>& node) { m_Mixers.PushFront(node); }
    const IntrusiveList<AudioMixer>& GetMixers() const { return m_Mixers; }
    /// Adds a source that gets a frame's updates.
    void AddPlayingSource(ListNode<AudioSource>& node) { m_PlayingSources.PushFront(node); }
    const IntrusiveList<AudioSource>& GetPlayingSources() const { return m_PlayingSources; }
    /// Adds a source that starts in the next update.
    void ScheduleSource(ListNode<AudioSource>& node) { m_ScheduledSources.PushBack(node); }

    // --- Plug-ins ---

    /// Lists the effects of all plug-ins that are known by now.
    dynamic_array<AudioPluginEffectEntry*>& RefreshPluginEffects();
    /// The spatializer that the project has chosen; null when there is no such plug-in.
    AudioPluginEffectEntry* GetSpatializerDefinition();
    AudioPluginEffectEntry* GetAmbisonicDecoderDefinition(uint32_t flagMask);
    /// The names of the chosen plug-ins once they have been found. Empty before that.
    core::string GetSpatializerPluginName();
    core::string GetAmbisonicDecoderPluginName(uint32_t flagMask);

    Microphone& GetMicrophone() { return m_Microphone; }
    AudioRenderer& GetRenderer() { return m_Renderer; }

    /// Whether the kit did what it was asked for. If it didn't, the log gets the text and the reason.
    bool CheckFMODResult(SoundKit::Result result, const char* context);
    const core::string& GetLastError() const { return m_LastError; }

private:
    friend class AudioRenderer; // takes over from the device

    ~AudioManager() override;

    bool StartSoundSystem(int32_t outputType);
    void CreateSoundSystem();
    bool OpenOutput(int32_t outputType);
    void StartClock();
    bool InitOutput(bool forceDriverRate, int32_t outputType);
    bool InitSampleRate(bool forceDriverRate, int32_t driverRate);
    bool CreateChannelGroups();
    void ShutdownSoundSystem();
    static SoundKit::Result FMODSystemCallback(SoundKit::System& system, int32_t event, void* data, uint32_t size,
                                               void* userData);

    void SetPause(std::atomic<bool>& flag, bool paused);
    bool IsPaused() const { return m_ListenerPause || m_ApplicationPause; }
    void StartScheduledSources();
    void ApplyListenerVolume();
    bool IsRunningAsSet() const;

    bool SwitchOutputDriver(const GUID* device);
    void ApplyDeferredDeviceChange();
    void OutputDevicesChanged();
    void LookForFirstDevice();
    void DispatchConfigurationChanged();

    static void MarkOneShotDependencies(dynamic_array<int32_t>& instanceIDs);
    static void RecreateScriptSampleBuffers();

    // Settings
    float m_Volume = 1;
    float m_RolloffScale = 1;
    float m_DopplerFactor = 1;
    int32_t m_DefaultSpeakerMode = SoundKit::kStereo;
    int32_t m_SampleRate = 0; // 0: the device's
    int32_t m_DSPBufferSize = 0;
    int32_t m_VirtualVoiceCount = 512;
    int32_t m_RealVoiceCount = 32;
    core::string m_SpatializerPlugin;
    core::string m_AmbisonicDecoderPlugin;
    bool m_DisableAudio = false;
    bool m_VirtualizeEffects = true;
    int32_t m_RequestedDSPBufferSize = 0;

    // The running sound system
    std::unique_ptr<SoundKit::System> m_FMODSystem;
    std::unique_ptr<SoundManager> m_SoundManager;
    SoundKit::ChannelGroup* m_ChannelGroup_FMODMaster = nullptr; // the one that the sound kit makes
    SoundKit::ChannelGroup* m_ChannelGroup_FX_IgnoreVol = nullptr;
    SoundKit::ChannelGroup* m_ChannelGroup_FX_UseVol = nullptr;
    SoundKit::ChannelGroup* m_ChannelGroup_NoFX_IgnoreVol = nullptr;
    SoundKit::ChannelGroup* m_ChannelGroup_NoFX_UseVol = nullptr;
    SoundKit::DSP* m_MasterDSP = nullptr; // counts what is mixed
    std::unique_ptr<ScriptSampleBuffers> m_ScriptSampleBuffers;
    AudioConfiguration m_Running{SoundKit::kStereo, 0, 0, 32, 512};
    int32_t m_RequestedDSPBufferSizeAtStart = 0;
    uint32_t m_DefaultDSPBufferSize = 0; // the size that the sound kit prefers
    int32_t m_DriverSpeakerMode = 0;
    int32_t m_RunningSpeakerMode = SoundKit::kStereo; // the wanted one, as far as the driver can play it
    int32_t m_ClockRate = 0;                          // samples in a second of m_TimeBase
    core::string m_LastError;

    // Devices
    GUID m_OutputDevice; // all zeros: the system's own choice
    GUID m_DefaultRecordingDevice;
    bool m_HasNoDevice = false; // the silent output plays, though a device is wanted
    double m_NextLookForDevice = 0;
    bool m_IsDeviceChangePending = false; // until a capture ends
    GUID m_PendingDevice;
    bool m_IsResetRequested = false;
    bool m_IsConfigurationChanged = false;
    bool m_WasDeviceChanged = false;
    int32_t m_ConfigurationCallbackDepth = 0;
    bool m_IsMixing = false; // the DSP graph has begun the block; the mixer thread's

    // The listener and its time
    float m_ListenerVolume = 1;
    std::atomic<bool> m_ListenerPause{false};
    std::atomic<bool> m_ApplicationPause{false}; // the mixer thread reads it
    uint64_t m_TimeBase = 0;                     // the clock at time 0, moved on by every pause
    uint64_t m_PauseStart = 0;                   // 0: it runs

    IntrusiveList<AudioSource> m_PlayingSources;
    IntrusiveList<AudioSource> m_ScheduledSources;
    IntrusiveList<AudioListener> m_Listeners;
    IntrusiveList<AudioMixer> m_Mixers;
    IntrusiveList<AudioReverbZone> m_ReverbZones;
    IntrusiveList<AudioPlayableOutput> m_PlayableOutputs;

    dynamic_array<AudioPluginEffectEntry*> m_PluginEffects;
    core::string m_FoundSpatializer; // names that were looked up and found
    core::string m_FoundAmbisonicDecoder;

    Microphone m_Microphone{*this};
    AudioRenderer m_Renderer{*this};
};

inline AudioManager* GetAudioManagerPtr()
{
    return static_cast<AudioManager*>(GetManagerFromContext(kAudioManager));
}
inline AudioManager& GetAudioManager()
{
    return *GetAudioManagerPtr();
}
/// Whether the sound is disabled, or there is no manager.
bool IsAudioDisabled();
SoundManager* GetSoundManager(); ///< null while there is no sound system
