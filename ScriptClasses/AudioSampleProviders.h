#pragma once

#include "ScriptClasses/Audio.h"

namespace QuarnEngine
{

/// A stream of samples that scripts make, for a source or a film:
///
///     auto* provider = AudioSampleProvider::Create(2, 48000);
///     provider->QueueSampleFrames(samples, frameCount);
///     provider->RegisterWith(source);
///     ...
///     provider->UnregisterFrom(source);
///     provider->Dispose();
#define CALL "QuarnEngine.Experimental.Audio.AudioSampleProvider::Internal"
struct AudioSampleProvider : System::Object
{
    static AudioSampleProvider* Create(uint16_t channels, uint32_t sampleRate)
    {
        auto* provider = New<AudioSampleProvider>();
        provider->id = CallEngine<CALL "CreateSampleProvider", uint32_t>(channels, sampleRate);
        CallEngine<CALL "SetScriptingPtr">(provider->id, provider);
        return provider;
    }
    void Dispose() { CallEngine<CALL "Remove">(id); }
    bool IsValid() { return CallEngine<CALL "IsValid", bool>(id); }

    /// Adds frames, and returns how many there was room for.
    uint32_t QueueSampleFrames(const float* samples, uint32_t frames)
    {
        return CallEngine<CALL "QueueSampleFrames", uint32_t>(id, samples, frames);
    }
    uint32_t GetAvailableSampleFrameCount() { return CallEngine<CALL "GetAvailableSampleFrameCount", uint32_t>(id); }
    uint32_t GetFreeSampleFrameCount() { return CallEngine<CALL "GetFreeSampleFrameCount", uint32_t>(id); }
    /// When there is less room than that, `sampleFramesAvailable` is called, if events are enabled.
    void SetFreeSampleFrameCountLowThreshold(uint32_t frames)
    {
        CallEngine<CALL "SetFreeSampleFrameCountLowThreshold">(id, frames);
    }
    void SetEnableSampleFramesAvailableEvents(bool enable)
    {
        CallEngine<CALL "SetEnableSampleFramesAvailableEvents">(id, enable);
    }

    void RegisterWith(AudioSource* source)
    {
        CallEngine<"QuarnEngine.Experimental.Audio.AudioSourceExtensionsInternal::"
                   "Internal_RegisterSampleProviderWithAudioSource">(source, id);
    }
    void UnregisterFrom(AudioSource* source)
    {
        CallEngine<"QuarnEngine.Experimental.Audio.AudioSourceExtensionsInternal::"
                   "Internal_UnregisterSampleProviderFromAudioSource">(source, id);
    }

    uint32_t id = 0;
    // Called on the thread that queues.
    std::function<void(uint32_t frames)> sampleFramesAvailable;
    std::function<void(uint32_t frames)> sampleFramesOverflow;
};
#undef CALL

} // namespace QuarnEngine
