/*
 * Checks clips, sources, mixers and sample providers, and starts sounds that scripts make
 * themselves. Some functions belong together and must run in order: CheckSampleProviders fills
 * s_Provider, which StopSampleProvider later releases, and ListenToSettings starts the count that
 * CountRestarts ends and returns. Several checks leave sources behind in the scene, which matters
 * to those that go through all sources, CheckMixers and StopSampleProvider. Many bad values are
 * only logged; the checks tell these from the ones that throw.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/AudioSampleProviders.h"
#include "ScriptClasses/Script.h"

#include <atomic>
#include <cmath>
#include <numbers>

using namespace QuarnEngine;

namespace
{
/// Makes every second sample silent, and tells how often it was called.
struct Comb : MonoBehaviour
{
    void OnAudioFilterRead(Array<float>* samples, int32_t channels)
    {
        // Counted before the throw, so that calls that fail are counted too.
        ++s_Calls;
        if (throws)
            throw New<System::ArgumentException>("no");
        // Samples of all channels are interleaved, so i / channels is the frame. With two
        // channels, samples 0 and 1 are kept and get the offset, 2 and 3 become silent, and so on.
        for (size_t i = 0; i < samples->Length(); ++i)
            (*samples)[i] = i / size_t(channels) % 2 ? 0 : (*samples)[i] + offset;
    }

    bool throws = false;
    float offset = 0;
    // Shared by all instances, and atomic so that the count holds even if filters run on another
    // thread.
    static inline std::atomic<int32_t> s_Calls = 0;
};
const auto s_Comb =
    Class<Comb, MonoBehaviour>("Game.Comb").Field("throws", &Comb::throws).Field("offset", &Comb::offset);

/// Ends the game when the music is over.
struct Musician : MonoBehaviour
{
    void Update()
    {
        // The source must sit on the same object and be playing by the first Update, or the game
        // ends at once.
        if (!GetComponent<AudioSource>()->IsPlaying())
            Application::Quit(7);
    }
};
const auto s_Musician = Class<Musician, MonoBehaviour>("Game.Musician");

void CheckClips()
{
    AudioClip* clip = AudioClip::Create("Ramp", 100, 2, 500);
    // The frequency of 500 is raised to 1000. GetSamples counts frames, not single values, so 100
    // frames last 100 / 1000 = 0.1 seconds.
    Expect(clip->GetSamples() == 100 && clip->GetChannels() == 2 && clip->GetFrequency() == 1000);
    Expect(clip->GetName() == "Ramp" && clip->GetLoadState() == 2 && std::abs(clip->GetLength() - 0.1F) < 0.001F);
    Array<float>* samples = Array<float>::New(20);
    for (int32_t i = 0; i < 20; ++i)
        (*samples)[i] = float(i) / 20;
    // The 20 values are 10 frames of two channels. From frame 95 only 5 of them fit into the 100,
    // and the call still succeeds.
    Expect(clip->SetData(samples, 95)); // half of it is too much

    Array<float>* read = Array<float>::New(10);
    const auto getData = [&](int32_t frames)
    { return CallEngine<"QuarnEngine.AudioClip::GetData", bool>(clip, read, frames, 95); };
    // Asks for far more frames than the array has room for. Ten values hold frames 95 to 99, the
    // last being the tenth value written, 9 / 20. A negative count fails.
    Expect(getData(1000) && (*read)[9] == 9.0F / 20);
    Expect(!getData(-1));

    const auto fill = [](Array<float>* made) { std::fill(made->begin(), made->end(), 0.5F); };
    AudioClip::Create("Made", 100, 1, 1000, false, fill)->GetData(read, 0);
    Expect((*read)[9] == 0.5F);
    AudioClip::Create("Blank", 100, 1, 1000)->GetData(read, 0);
    // The array still holds 0.5 from the clip "Made", so reading 0 shows that silence was really
    // written.
    Expect((*read)[9] == 0); // nothing of the clip before
}

void CheckSources()
{
    AudioSource* source = New<GameObject>("radio")->AddComponent<AudioSource>();
    source->SetPitch(std::nanf(""));
    // A pitch that is not a number does not get through.
    Expect(source->GetPitch() == 1);
    source->SetVolume(2);
    Expect(source->GetVolume() == 1);
    source->SetPriority(300);
    source->SetIgnoreListenerPause(true);
    source->SetTimeSamples(4321);
    source->SetScheduledStartTime(1); // nothing plays
    // The priority of 300 is clamped to 256. The position is kept although the source has no clip.
    Expect(source->GetPriority() == 256 && source->GetIgnoreListenerPause() && source->GetTimeSamples() == 4321);
    source->PlayOneShot(nullptr); // is logged
    ExpectThrows<System::ArgumentNullException>(
        [] {
            // The casts give the nulls a type. With source and clip both missing, this static
            // helper reports a null argument, whereas Stop below reports a null reference.
            CallEngine<"QuarnEngine.AudioSource::PlayOneShotHelper">((AudioSource*)nullptr, (AudioClip*)nullptr, 1.0F);
        });

    Array<float>* levels = Array<float>::New(64);
    source->GetSpectrumData(levels, 1);
    ExpectThrows<System::ArgumentException>([=] { source->GetSpectrumData(levels, 2); });
    // 64 is a power of two and is accepted; 100 is not.
    source->GetSpectrumData(Array<float>::New(100), 0); // is logged
    // One more than 16384.
    source->GetOutputData(Array<float>::New(16385), 0); // so is this
    AudioListener::GetSpectrumData(levels, 1);
    AudioListener::GetOutputData(levels, 1);

    AudioSource* none = nullptr;
    ExpectThrows<System::NullReferenceException>([=] { none->Stop(); });
    ExpectThrows<System::ArgumentException>([] { AudioSettings::Reset({.speakerMode = 0}); });
}

/// The scene's radio plays into the group "Music". There is another mixer.
void CheckMixers()
{
    AudioMixerGroup* music = nullptr;
    // The last source found wins. Sources without a group, like those other checks here create,
    // could take the radio's place and leave music null.
    for (AudioSource* source : *Object::FindObjectsOfType<AudioSource>())
        music = source->GetOutputAudioMixerGroup();
    AudioMixer* mixer = music->GetAudioMixer();
    Array<AudioMixerGroup*>* groups = mixer->FindMatchingGroups("Master/Music");
    Expect(groups->Length() == 1 && (*groups)[0] == music);
    Expect(mixer->FindMatchingGroups("Drums")->Length() == 0);

    // Starts at 5 to show that a failed GetFloat leaves the variable alone.
    float volume = 5;
    Expect(!mixer->GetFloat("Volume", volume) && volume == 5); // is logged
    Expect(mixer->SetFloat("MusicVolume", -20) && mixer->GetFloat("MusicVolume", volume) && volume == -20);
    // Clearing drops the -20 set by the script, and the parameter reads 0 again.
    Expect(mixer->ClearFloat("MusicVolume") && mixer->GetFloat("MusicVolume", volume) && volume == 0);
    const auto* none = static_cast<System::String*>(nullptr);
    Expect(!CallEngine<"QuarnEngine.Audio.AudioMixer::SetFloat", bool>(mixer, none, 1.0F)); // so is this
    Expect(!CallEngine<"QuarnEngine.Audio.AudioMixer::ClearFloat", bool>(mixer, none));

    Array<AudioMixerSnapshot*>* snapshots = Array<AudioMixerSnapshot*>::New(2);
    // Takes the snapshots by reference, so each call sees the array as filled so far. The argument
    // is only the number of weights, which must match the number of snapshots.
    const auto blend = [&](size_t weights) { mixer->TransitionToSnapshots(snapshots, Array<float>::New(weights), 1); };
    (*snapshots)[0] = mixer->FindSnapshot("Start");
    Expect((*snapshots)[0]->GetAudioMixer() == mixer && !mixer->FindSnapshot("Noon"));
    ExpectThrows<System::ArgumentException>([&] { blend(2); }); // null
    (*snapshots)[1] = mixer->GetOutputAudioMixerGroup()->GetAudioMixer()->FindSnapshot("Start");
    ExpectThrows<System::ArgumentException>([&] { blend(2); }); // the other mixer's
    (*snapshots)[1] = mixer->FindSnapshot("Night");
    ExpectThrows<System::ArgumentException>([&] { blend(3); });
    blend(2);

    // The group belongs to this very mixer, which would then play into itself.
    mixer->SetOutputAudioMixerGroup(music); // refused, and logged
    Expect(mixer->GetOutputAudioMixerGroup() != music);
    // Leaves the mixer without an output group. The search for the other mixer's snapshot above
    // goes through that group, so it has to come first.
    mixer->SetOutputAudioMixerGroup(nullptr);
    mixer->FindSnapshot("Night")->TransitionTo(0);
}

AudioSampleProvider* s_Provider;

void CheckSampleProviders()
{
    AudioSampleProvider* provider = s_Provider = AudioSampleProvider::Create(1, 48000);
    uint32_t available = 0, lost = 0;
    provider->sampleFramesAvailable = [&](uint32_t frames) { available = frames; };
    provider->sampleFramesOverflow = [&](uint32_t frames) { lost = frames; };
    provider->SetFreeSampleFrameCountLowThreshold(100);
    provider->SetEnableSampleFramesAvailableEvents(true);
    std::vector<float> tone(48010);
    for (size_t i = 0; i < tone.size(); ++i)
        tone[i] = 0.5F * std::sin(float(i % 48) / 48 * 2 * std::numbers::pi_v<float>);
    // There is room for 48000 frames, so of 48010 the last 10 are lost. Both events arrive before
    // the call returns, as the next check relies on.
    Expect(provider->QueueSampleFrames(tone.data(), 48010) == 48000); // is logged
    Expect(available == 48000 && lost == 10 && provider->GetFreeSampleFrameCount() == 0);
    Expect(provider->QueueSampleFrames(nullptr, 1) == 0);

    using Consume = uint32_t (*)(uint32_t id, float* samples, uint32_t frames);
    // The engine hands out a plain function pointer, which is given the provider's id and not the
    // object.
    const auto consume = CallEngine<
        "QuarnEngine.Experimental.Audio.AudioSampleProvider::InternalGetConsumeSampleFramesNativeFunctionPtr",
        Consume>();
    Expect(consume(provider->id, tone.data(), 100) == 100 && consume(provider->id, nullptr, 100) == 0);

    AudioSource* source = New<GameObject>("stream")->AddComponent<AudioSource>();
    provider->RegisterWith(source);
    // A second registration with the same source is refused.
    ExpectThrows<System::ArgumentException>([=] { provider->RegisterWith(source); });

    AudioSampleProvider* wide = AudioSampleProvider::Create(9, 48000);
    ExpectThrows<System::InvalidOperationException>([=] { wide->RegisterWith(source); }); // is logged
    // The failed registration left nothing behind that could be undone.
    ExpectThrows<System::InvalidOperationException>([=] { wide->UnregisterFrom(source); });
    wide->Dispose();
    Expect(!wide->IsValid() && wide->GetFreeSampleFrameCount() == 0);
    // Once disposed, the provider is itself an invalid argument, so the exception differs from the
    // one above.
    ExpectThrows<System::ArgumentException>([=] { wide->RegisterWith(source); });
}

void StopSampleProvider()
{
    // Needs CheckSampleProviders to have run, as s_Provider is null before. The provider is taken
    // off its source before it is disposed.
    for (AudioSource* source : *Object::FindObjectsOfType<AudioSource>())
        s_Provider->UnregisterFrom(source);
    s_Provider->Dispose();
}

AudioSource* s_Player;

/// The samples come from the script while it plays.
void PlayMadeTone()
{
    // Static because the clip goes on calling both functions after PlayMadeTone has returned.
    static std::atomic<int32_t> s_Frame;
    AudioClip* clip = AudioClip::Create(
        "Tone", 480000, 1, 48000, true,
        [](Array<float>* samples)
        {
            // A period of 48 frames at 48000 a second gives 1000 Hz. The counter runs on from one
            // block to the next, so the wave has no jumps between them; the second function moves
            // it when the position changes.
            for (size_t i = 0; i < samples->Length(); ++i)
                (*samples)[i] = 0.5F * std::sin(float(s_Frame++ % 48) / 48 * 2 * std::numbers::pi_v<float>);
        },
        [](int32_t frame) { s_Frame = frame; });
    s_Player = New<GameObject>("organ")->AddComponent<AudioSource>();
    s_Player->SetClip(clip);
    s_Player->Play();
}

/// Plays a source that has a filter and no clip: the filter makes the sound.
void PlayFilter()
{
    GameObject* object = New<GameObject>("comb");
    // With silence coming in, even frames become 0 + 0.25 and odd ones 0, which is a sound that
    // can be told from silence.
    object->AddComponent<Comb>()->offset = 0.25F;
    s_Player = object->AddComponent<AudioSource>();
    s_Player->Play();
}

int32_t s_Restarts = 0;

void ListenToSettings()
{
    AudioSettings::onAudioConfigurationChanged = [](bool deviceWasChanged)
    {
        ++s_Restarts;
        // Nothing here ends this chain of calls, so the engine has to.
        AudioSettings::Reset(AudioSettings::GetConfiguration()); // which calls again
    };
}

const auto s_SoundCalls = Class<void>("Game.SoundCalls")
                              .StaticMethod("CheckClips", &CheckClips)
                              .StaticMethod("CheckSources", &CheckSources)
                              .StaticMethod("CheckMixers", &CheckMixers)
                              .StaticMethod("CheckSampleProviders", &CheckSampleProviders)
                              .StaticMethod("StopSampleProvider", &StopSampleProvider)
                              .StaticMethod("PlayMadeTone", &PlayMadeTone)
                              .StaticMethod("PlayFilter", &PlayFilter)
                              .StaticMethod("ListenToSettings", &ListenToSettings)
                              .StaticMethod("CountRestarts",
                                            []
                                            {
                                                // Stops listening before the count is returned, so
                                                // later changes are not counted.
                                                AudioSettings::onAudioConfigurationChanged = {};
                                                return s_Restarts;
                                            });
} // namespace
