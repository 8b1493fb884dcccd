#pragma once

#include "Runtime/Core/StringRef.h"
#include "Runtime/Modules/ModuleInterfaces.h"

#include <cstdint>

class AudioClip;
class AudioCustomFilter;
class AudioSampleProvider;
class IWWWStream;
class MonoBehaviour;
class Object;
enum AwakeFromLoadMode : int32_t;
struct GUID;
namespace SoundKit
{
class DSP;
}

/// How the data of a clip that is being downloaded is to be used.
struct WebAudioClipOptions
{
    int32_t audioType = 0;          ///< a SoundKit::SoundType; 0: as the address ends
    bool streamsInRealtime = false; ///< plays while it still arrives
    bool isCompressed = false;      ///< stays as it is in memory, and is decoded while it plays
};

/// The functions of the sound for the rest of the engine. Main thread only, except those that the mixer thread is said
/// to call.
class AudioModuleInterface
{
public:
    virtual void SetListenerPause(bool paused) = 0; ///< pauses all sounds, as scripts can
    virtual void SetPaused(bool paused) = 0;        ///< called when the player pauses or goes on
    virtual void FixedUpdate() = 0;
    virtual void Update() = 0;

    // The mixer's clock: sample frames since the first start. All are 0 while there is no sound.
    virtual uint64_t GetDSPClock() = 0;
    virtual int32_t GetOutputSampleRate() = 0;
    virtual uint32_t GetDSPBufferSize() = 0; ///< the clock's steps
    /// How far a frame that took so long moves the clock, in seconds. While the mix is recorded, the recording says it.
    virtual float GetDSPDeltaTime(float realSeconds) = 0;

    // These three are for all textures that show a webcam's picture.
    virtual void PlayerQuits() = 0;
    virtual void UpdateVideoTextures() = 0;
    virtual void ScenesAreReplaced() = 0; ///< called when the objects of the old ones are about to go

    /// Returns null, with the reason in the log, when the address does not tell the type, or the type cannot be
    /// streamed.
    virtual AudioClip* CreateAudioClip(IWWWStream& stream, core::string_ref url,
                                       const WebAudioClipOptions& options) = 0;
    /// Goes by the ending of the path. MPEG files don't count, since they may be videos.
    virtual bool IsKnownNonMPEGType(core::string_ref path) = 0;

    // Scripts with an OnAudioFilterRead change the sound of a source or a listener next to them.
    virtual AudioCustomFilter* CreateCustomFilter(MonoBehaviour& script) = 0;
    virtual void DestroyCustomFilter(AudioCustomFilter* filter) = 0; ///< nothing happens for null
    /// The filter as a part of what that source or listener plays; null when it serves another one.
    virtual SoundKit::DSP* GetCustomFilterDSP(AudioCustomFilter& filter, Object& sourceOrListener) = 0;
    /// The same, if there is one already.
    virtual SoundKit::DSP* FindCustomFilterDSP(AudioCustomFilter& filter, Object& sourceOrListener) = 0;
    virtual SoundKit::DSP* FindAnyCustomFilterDSP(AudioCustomFilter& filter) = 0;
    virtual void SetCustomFilterBypass(MonoBehaviour& script, bool isBypassed) = 0;

    // Devices
    virtual void ReapplySettings(AwakeFromLoadMode mode) = 0;
    virtual bool SelectOutputDriver(const GUID* device) = 0; ///< null: the system's own choice
    virtual void SetDefaultRecordingDevice(const GUID* device) = 0;
    virtual bool HasDevice() = 0;
    virtual bool IsAudioDisabled() = 0;

    // Streams of samples, by their IDs. The DSP graph consumes them on the mixer thread.
    /// Adds a reference to the stream. Returns null if there is none.
    virtual AudioSampleProvider* AcquireSampleProvider(uint32_t id) = 0;
    virtual void ReleaseSampleProvider(AudioSampleProvider& provider) = 0;
    virtual bool SampleProviderExists(uint32_t id) = 0;
    virtual void RemoveSampleProvider(uint32_t id) = 0; ///< holders of a reference may go on using it
    /// While it is false, samples that are queued into the provider are refused.
    virtual void SetSampleProviderUsed(AudioSampleProvider& provider, bool isUsed) = 0;
    /// Returns how many frames the provider had.
    virtual uint32_t ConsumeSampleFrames(AudioSampleProvider& provider, float* samples, uint32_t sampleCount) = 0;
    virtual uint16_t GetSampleProviderChannelCount(AudioSampleProvider& provider) = 0;
    virtual uint32_t GetSampleProviderSampleRate(AudioSampleProvider& provider) = 0;
    /// Whether the DSP graph may be asked to mix.
    virtual bool CanMix() = 0;

protected:
    ~AudioModuleInterface() = default;
};
