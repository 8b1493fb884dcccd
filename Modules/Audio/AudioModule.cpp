/*
 * Connects the engine to the sound code: a single object implements AudioModuleInterface by
 * passing calls on to the audio manager, the sound manager, the video textures, the script filters
 * and the sample providers. RegisterModule_Audio hands over three functions for binding script
 * calls, initializing and cleaning up. Initialization publishes the object and then sets three
 * player loop steps, which fetch it again through GetAudioModuleInterface() each time they run.
 * Cleanup takes both back.
 */
#include "Modules/Audio/AudioModule.h"

#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Calls/AudioCalls.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Clip/AudioTypes.h"
#include "Modules/Audio/Effects/AudioCustomFilter.h"
#include "Modules/Audio/Providers/AudioSampleProvider.h"
#include "Modules/Audio/Sound/SoundManager.h"
#include "Modules/Audio/Source/AudioListener.h"
#include "Modules/Audio/Source/AudioSource.h"
#include "Modules/Audio/VideoTextures/BaseVideoTexture.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Modules/AudioModuleInterface.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"

namespace
{
// Keeps no state of its own. Methods that go through GetAudioManager() need the manager to exist;
// those that go through GetAudioManagerPtr() also have an answer without one.
class AudioModule final : public AudioModuleInterface
{
    void SetListenerPause(bool paused) override { GetAudioManager().SetListenerPause(paused); }
    void SetPaused(bool paused) override { GetAudioManager().SetApplicationPause(paused); }
    void FixedUpdate() override { GetAudioManager().FixedUpdate(); }
    // The sound manager is made late in StartSoundSystem and destroyed at shutdown, so it can be
    // missing while the audio manager still needs its update.
    void Update() override
    {
        GetAudioManager().Update();
        if (SoundManager* sounds = GetSoundManager())
            sounds->Update();
    }

    uint64_t GetDSPClock() override { return GetAudioManager().GetDSPClock(); }
    int32_t GetOutputSampleRate() override { return GetAudioManager().GetOutputSampleRate(); }
    uint32_t GetDSPBufferSize() override { return GetAudioManager().GetDSPBufferSize(); }
    // During a recording the mix advances by the film's frames and not by the wall clock. If a
    // frame of the film lasts 0.04 s but took 0.2 s to draw, this returns 0.04.
    float GetDSPDeltaTime(float realSeconds) override
    {
        const AudioRenderer& renderer = GetAudioManager().GetRenderer();
        return renderer.IsRecording() ? renderer.GetFrameDeltaTime() : realSeconds;
    }

    void PlayerQuits() override { BaseVideoTexture::StopAll(); }
    void UpdateVideoTextures() override { BaseVideoTexture::UpdateAll(); }
    // Only pauses the textures, where PlayerQuits stops them.
    void ScenesAreReplaced() override { BaseVideoTexture::PauseAll(); }

    // The caller gets either a clip whose stream was set up or null. When InitWebStream fails, the
    // new object is deleted here, so nothing is left for the caller to clean up.
    AudioClip* CreateAudioClip(IWWWStream& stream, core::string_ref url, const WebAudioClipOptions& options) override
    {
        AudioClip* clip = AudioClip::Create();
        clip->Reset();
        if (clip->InitWebStream(stream, url, options))
            return clip;
        DeleteObjectInternal(clip);
        return nullptr;
    }
    bool IsKnownNonMPEGType(core::string_ref path) override { return ::IsKnownNonMPEGType(path); }

    // The filter is allocated under kMemAudio and has to be given back to DestroyCustomFilter,
    // which frees it under the same label.
    AudioCustomFilter* CreateCustomFilter(MonoBehaviour& script) override
    {
        return NewWithLabel<AudioCustomFilter>(kMemAudio, script);
    }
    void DestroyCustomFilter(AudioCustomFilter* filter) override { DeleteWithLabel(filter, kMemAudio); }
    SoundKit::DSP* GetCustomFilterDSP(AudioCustomFilter& filter, Object& owner) override
    {
        return filter.GetOrCreateDSP(owner);
    }
    SoundKit::DSP* FindCustomFilterDSP(AudioCustomFilter& filter, Object& owner) override
    {
        return filter.GetDSP(owner);
    }
    SoundKit::DSP* FindAnyCustomFilterDSP(AudioCustomFilter& filter) override { return filter.GetAnyDSP(); }
    void SetCustomFilterBypass(MonoBehaviour& script, bool isBypassed) override;

    void ReapplySettings(AwakeFromLoadMode mode) override { GetAudioManager().AwakeFromLoad(mode); }
    bool SelectOutputDriver(const GUID* device) override
    {
        AudioManager* manager = GetAudioManagerPtr();
        return manager && manager->SelectOutputDriver(device);
    }
    void SetDefaultRecordingDevice(const GUID* device) override
    {
        if (AudioManager* manager = GetAudioManagerPtr())
            manager->SetDefaultRecordingDevice(device);
    }
    // A missing manager counts as having no device.
    bool HasDevice() override
    {
        const AudioManager* manager = GetAudioManagerPtr();
        return manager && manager->GetNumOutputDrivers() > 0;
    }
    bool IsAudioDisabled() override { return ::IsAudioDisabled(); }

    // The local reference ends with this method, so a further one is added for the caller before
    // the raw pointer goes out. Each non-null result must therefore be matched by one
    // ReleaseSampleProvider. If nothing was found, no reference is added and the result is null.
    AudioSampleProvider* AcquireSampleProvider(uint32_t id) override
    {
        const SharedObjectRef<AudioSampleProvider> provider = AudioSampleProvider::Acquire(id);
        if (provider)
            provider->AddRef();
        return provider.Get();
    }
    void ReleaseSampleProvider(AudioSampleProvider& provider) override { provider.Release(); }
    bool SampleProviderExists(uint32_t id) override { return AudioSampleProvider::Exists(id); }
    void RemoveSampleProvider(uint32_t id) override { AudioSampleProvider::Remove(id); }
    void SetSampleProviderUsed(AudioSampleProvider& provider, bool isUsed) override
    {
        provider.SetProducerEnabled(isUsed);
    }
    // Pointer and count are joined into one span, so sampleCount is the room in floats: 512 stereo
    // frames need 1024.
    uint32_t ConsumeSampleFrames(AudioSampleProvider& provider, float* samples, uint32_t sampleCount) override
    {
        return provider.ConsumeSampleFrames({samples, sampleCount});
    }
    uint16_t GetSampleProviderChannelCount(AudioSampleProvider& provider) override
    {
        return provider.GetChannelCount();
    }
    uint32_t GetSampleProviderSampleRate(AudioSampleProvider& provider) override { return provider.GetSampleRate(); }
    // Tells only that a manager exists, not that an output was opened; HasDevice asks about
    // drivers.
    bool CanMix() override { return GetAudioManagerPtr() != nullptr; }
};

/// A script that is switched on for the first time joins the filters next to it.
void AudioModule::SetCustomFilterBypass(MonoBehaviour& script, bool isBypassed)
{
    // Without an OnAudioFilterRead method the script takes no part in the sound, so there is
    // nothing to switch.
    if (!script.GetScriptHost().GetMethod(kScriptOnAudioFilterRead))
        return;
    const GameObject& gameObject = script.GetGameObject();
    auto* source = gameObject.GetComponent<AudioSource>();
    auto* listener = gameObject.GetComponent<AudioListener>();
    // A unit that exists is switched directly, on or off. Without one, switching off needs no
    // work, while switching on makes the neighbouring component bring its effects up to date. A
    // source takes precedence: if the object has a listener as well, only the source is told.
    if (AudioCustomFilter* filter = script.GetAudioFilter(); filter && filter->GetAnyDSP())
        filter->GetAnyDSP()->SetBypass(isBypassed);
    else if (!isBypassed && source)
        source->MarkEffectsChanged();
    else if (!isBypassed && listener)
        listener->ApplyFilters();
}

// Passed to the module as registerInternalCalls. A new group of script calls needs its Bind
// function added here.
void RegisterAudioCalls()
{
    BindAudioSourceCalls();
    BindAudioClipCalls();
    BindAudioFilterCalls();
    BindAudioSettingsCalls();
    BindAudioRecordingCalls();
    BindAudioPlayableCalls();
    BindAudioMixerCalls();
    BindAudioSampleProviderCalls();
    BindWebCamTextureCalls();
}

} // namespace

void InitializeAudioModule()
{
    // Being static, the object outlives cleanup, and a later initialization publishes the same one
    // again.
    static AudioModule module;
    // Must precede the steps below, as they use the interface without checking it for null.
    SetAudioModuleInterface(&module);
    SetPlayerLoopStep(PlayerLoopSystem::FixedUpdate_AudioFixedUpdate,
                      []
                      {
                          // The fixed step is skipped in frames that aren't played; the other two
                          // steps run regardless.
                          if (IsPlayingThisFrame())
                              GetAudioModuleInterface()->FixedUpdate();
                      });
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_UpdateAudio, [] { GetAudioModuleInterface()->Update(); });
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_UpdateVideoTextures,
                      [] { GetAudioModuleInterface()->UpdateVideoTextures(); });
}

void CleanupAudioModule()
{
    // The steps go first, since one that ran after the pointer was cleared would call through
    // null.
    SetPlayerLoopStep(PlayerLoopSystem::FixedUpdate_AudioFixedUpdate, nullptr);
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_UpdateAudio, nullptr);
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_UpdateVideoTextures, nullptr);
    SetAudioModuleInterface(nullptr);
}

void RegisterModule_Audio()
{
    // AddModule takes a reference, so the object is static to outlast this call.
    static Module module{.registerInternalCalls = &RegisterAudioCalls,
                         .initialize = &InitializeAudioModule,
                         .cleanup = &CleanupAudioModule};
    ModuleCallbacks::Get().AddModule(module);
}
