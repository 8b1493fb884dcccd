/*
 * Registers the audio classes with the player and takes the calls that come back from it. Calls
 * for samples arrive with a clip and go on to the functions stored in that clip, while news of the
 * sound device goes to the one handler in AudioSettings. The calls in the other direction are all
 * in the header.
 */
#include "ScriptClasses/Audio.h"

#include "ScriptClasses/Events.h"

namespace QuarnEngine
{

static constexpr char kAssembly[] = "QuarnEngine.AudioModule.dll";

// AudioClip::Create stores both functions before it calls CreateUserSound, so they are in place if
// the player asks for samples at once.
static const auto s_AudioClip = Class<AudioClip, Object>("QuarnEngine.AudioClip", kAssembly)
                                    .Method("InvokePCMReaderCallback_Internal",
                                            [](AudioClip* clip, Array<float>* samples)
                                            {
                                                // An empty std::function throws when it is called.
                                                // Clips without a function are passed over, and
                                                // their buffer is left as it came.
                                                if (clip->readSamples)
                                                    clip->readSamples(samples);
                                            })
                                    .Method("InvokePCMSetPositionCallback_Internal",
                                            [](AudioClip* clip, int32_t frame)
                                            {
                                                if (clip->setPosition)
                                                    clip->setPosition(frame);
                                            })
                                    .ConstructedAtBirth();

// There are no objects of this class, hence void. The last two methods are there to be called, but
// do nothing.
static const auto s_AudioSettings =
    Class<void>("QuarnEngine.AudioSettings", kAssembly)
        .StaticMethod("InvokeOnAudioConfigurationChanged",
                      [](bool deviceWasChanged) { Tell(AudioSettings::onAudioConfigurationChanged, deviceWasChanged); })
        .StaticMethod("InvokeOnAudioSystemShuttingDown", [] {})
        .StaticMethod("InvokeOnAudioSystemStartedUp", [] {});

static const auto s_AudioMixer =
    Class<AudioMixer, Object>("QuarnEngine.Audio.AudioMixer", kAssembly).ConstructedAtBirth();
static const auto s_AudioMixerGroup =
    Class<AudioMixerGroup, Object>("QuarnEngine.Audio.AudioMixerGroup", kAssembly).ConstructedAtBirth();
static const auto s_AudioMixerSnapshot =
    Class<AudioMixerSnapshot, Object>("QuarnEngine.Audio.AudioMixerSnapshot", kAssembly).ConstructedAtBirth();

// The type's name also becomes the player's name: AudioSource gives "QuarnEngine.AudioSource". The
// two therefore have to be spelled alike. The mixer classes can't use this, as they derive from
// Object and their names begin with "QuarnEngine.Audio.".
#define AUDIO_BEHAVIOUR(name) Class<name, Behaviour>("QuarnEngine." #name, kAssembly).ConstructedAtBirth()
static const auto s_AudioSource = AUDIO_BEHAVIOUR(AudioSource);
static const auto s_AudioListener = AUDIO_BEHAVIOUR(AudioListener);
static const auto s_AudioLowPassFilter = AUDIO_BEHAVIOUR(AudioLowPassFilter);
static const auto s_AudioHighPassFilter = AUDIO_BEHAVIOUR(AudioHighPassFilter);
static const auto s_AudioEchoFilter = AUDIO_BEHAVIOUR(AudioEchoFilter);
static const auto s_AudioDistortionFilter = AUDIO_BEHAVIOUR(AudioDistortionFilter);
static const auto s_AudioChorusFilter = AUDIO_BEHAVIOUR(AudioChorusFilter);
static const auto s_AudioReverbFilter = AUDIO_BEHAVIOUR(AudioReverbFilter);
static const auto s_AudioReverbZone = AUDIO_BEHAVIOUR(AudioReverbZone);

} // namespace QuarnEngine
