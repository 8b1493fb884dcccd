/*
 * Gives scripts their access to audio clips: creating them, copying samples in and out, loading
 * and unloading, and reading their properties. Calls that need no conversion go straight to the
 * clip's own methods. The sample copies and the load state pass through helpers here, which fit
 * the script's arrays and numbers to the clip's. The properties have getters and no setters.
 */
#include "Modules/Audio/Calls/AudioCalls.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Runtime/Export/InternalCalls.h"

#include <algorithm>

#define CLIP "QuarnEngine.AudioClip"

namespace
{
/// How many frames of the clip the array has room for, or holds.
uint32_t GetFramesInArray(const AudioClip& clip, std::span<const float> samples, int32_t frames)
{
    // A damaged clip may say less than its sound has.
    const int32_t channels = std::max(clip.GetChannelCount(), clip.GetSound().GetChannels());
    // Takes the smaller of the request and the whole frames that fit, so a partial frame at the
    // end is dropped: 1001 floats with 2 channels hold 500 frames, and a request for 600 gives
    // 500. A negative request becomes 0, which makes the callers return false.
    return channels > 0 ? std::min(uint32_t(std::max(frames, 0)), uint32_t(samples.size() / size_t(channels))) : 0;
}

bool GetData(AudioClip& self, std::span<float> samples, int32_t frames, int32_t offset)
{
    // Has to come before the count, which reads the channels of the clip's sound.
    self.EnsureLoaded();
    const uint32_t count = GetFramesInArray(self, samples, frames);
    return count > 0 && self.GetData(samples.data(), count, uint32_t(offset));
}

bool SetData(AudioClip& self, std::span<const float> samples, int32_t frames, int32_t offset)
{
    self.EnsureLoaded();
    const uint32_t count = GetFramesInArray(self, samples, frames);
    return count > 0 && self.SetData(samples.data(), count, uint32_t(offset));
}

/// The load state as scripts number it: not loaded, loading, loaded, failed.
int32_t GetLoadState(AudioClip& self)
{
    // A legacy clip has two answers here, loaded or not loaded; it does not report loading or
    // failure.
    if (self.IsLegacy())
        return self.IsReadyToPlay() ? 2 : 0;
    // The clip's own state, 0 to 4, is the index. States 1 and 2 both read as loading, so state 3
    // gives 2. A further state would need an entry here.
    constexpr int32_t kStates[] = {0, 1, 1, 2, 3};
    return kStates[self.GetLoadState()];
}
} // namespace

void BindAudioClipCalls()
{
    BindInternalCall<&AudioClip::Create>(CLIP "::Construct_Internal");
    BindInternalCall(CLIP "::CreateUserSound", [](AudioClip& self, core::string_ref name, int32_t frames,
                                                  int32_t channels, int32_t frequency, bool stream)
                     { self.CreateUserSound(name, uint32_t(frames), int16_t(channels), frequency, stream); });
    BindInternalCall<&GetData>(CLIP "::GetData");
    BindInternalCall<&SetData>(CLIP "::SetData");
    BindInternalCall(CLIP "::GetName", [](AudioClip& self) { return self.GetName(); });
    BindInternalCall<&AudioClip::LoadAudioData>(CLIP "::LoadAudioData");
    BindInternalCall<&AudioClip::UnloadAudioData>(CLIP "::UnloadAudioData");
    BindProperty<&AudioClip::GetLength>(CLIP, "length");
    BindProperty<&AudioClip::GetSampleCount>(CLIP, "samples");
    BindProperty<&AudioClip::GetChannelCount>(CLIP, "channels");
    BindProperty<&AudioClip::GetFrequency>(CLIP, "frequency");
    BindProperty<&AudioClip::IsReadyToPlay>(CLIP, "isReadyToPlay");
    BindProperty<&AudioClip::GetLoadType>(CLIP, "loadType");
    BindProperty<&AudioClip::GetPreloadAudioData>(CLIP, "preloadAudioData");
    BindProperty<&AudioClip::GetAmbisonic>(CLIP, "ambisonic");
    BindProperty<&AudioClip::GetLoadInBackground>(CLIP, "loadInBackground");
    BindProperty<&GetLoadState>(CLIP, "loadState");
}
