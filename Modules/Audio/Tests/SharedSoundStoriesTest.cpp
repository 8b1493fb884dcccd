/*
 * Changes sources, clips, filters, scripts and mixers at random while the sound device mixes on
 * its own thread. What is heard isn't checked: a story passes when it survives and leaves no sound
 * units behind. Each step goes to Change, which acts on a source or hands over to ChangeWorld,
 * where objects are made and destroyed. After the steps everything is destroyed, and the number of
 * units must be back where it was before the first story.
 */
#include "Host/Sound/System.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Mixer/AudioMixerGroup.h"
#include "Modules/Audio/Tests/MixerSystem.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Modules/AudioModuleInterface.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Tests/Support/StoryCast.h"

// The mixer has a thread of its own, as in games. Scripts destroy, exchange and change whatever it may be reading.

namespace
{
GameData::StoredObject MakeHastySettings()
{
    GameData::StoredObject settings = AudioOutput::MakeSettings();
    settings["m_RequestedDSPBufferSize"] = 64; // it mixes all the time
    return settings;
}

struct SharedSoundStoriesTest : testing::Test, MixerSystem
{
    SharedSoundStoriesTest() : MixerSystem(MakeHastySettings())
    {
        mixer.AddGroup("Music");
        // Group 1 is Music, into which the radio plays, so its sound always has an echo to run
        // through while the mixer lives.
        mixer.effects = {{.type = SoundKit::kEchoUnit, .group = 1, .parameters = {mixer.AddValue({20})}}};
    }

    template <class T>
    static void DestroyAll()
    {
        for (T* object : FindAllObjects<T>())
            DestroyObjectHighLevel(object);
    }

    void AddMixer()
    {
        scene = {};
        // A copy takes the scene's object references, so the mixer can be added again in a later
        // step.
        StoredMixer stored = mixer;
        stored.AddTo(scene);
        StoreSource("Radio", 1000, stored.groups[1].object);
        Load("level" + std::to_string(levelCount++));
    }
    void Change(ToldStory& story);
    void ChangeWorld(ToldStory& story);

    int levelCount = 0;
};

// The filter deed uses its value as an index here, so that value has to stay below 4.
constexpr const char* kFilters[] = {"AudioLowPassFilter", "AudioEchoFilter", "AudioChorusFilter", "AudioReverbFilter"};

// Each deed turns a small number into a call. For pitch, 0 gives -1, which is backwards, 1 gives
// 0, a standstill, and 2 gives the normal 1. For place, 3 gives sample 2700, close to the end of
// the clips with 3000 frames.
const StorySetting<AudioSource> kDeeds[] = {
    {"play", [](AudioSource& source, int value) { source.Play(value ? 0 : -0.01); }},
    {"end", [](AudioSource& source, int value) { source.Stop(value % 2); }},
    {"pause", [](AudioSource& source, int value) { value % 2 ? source.Pause() : source.UnPause(); }},
    {"place", [](AudioSource& source, int value) { source.SetTimeSamples(uint32_t(value) * 900); }},
    {"pitch", [](AudioSource& source, int value) { source.SetPitch(float(value) - 1); }},
    {"loop", [](AudioSource& source, int value) { source.SetLoop(value % 2); }},
    {"effects", [](AudioSource& source, int value) { source.SetBypassEffects(value % 2); }},
    {"switch", [](AudioSource& source, int value) { source.SetEnabled(value != 0); }},
    {"filter", [](AudioSource& source, int value) { AddComponentByName(source.GetGameObject(), kFilters[value]); }},
    {"script",
     [](AudioSource& source, int)
     {
         source.GetGameObject().AddComponentInternal(&MonoBehaviour::GetClassType(),
                                                     TestScripts::FindGameClass("Game.Comb"));
     }},
    {"spectrum",
     [](AudioSource& source, int)
     {
         // The levels are thrown away; only the reading beside the mixer's thread matters.
         float levels[64];
         source.GetSpectrumData(levels, 64, 0, 0);
     }},
    {"clone", [](AudioSource& source, int) { CloneObject(source.GetGameObject()); }},
    {"last hour", [](AudioSource& source, int) { DestroyObjectHighLevel(&source.GetGameObject()); }},
};

void SharedSoundStoriesTest::Change(ToldStory& story)
{
    // Either may be null when the story has destroyed all of them.
    AudioSource* const source = FindAny<AudioSource>(story);
    AudioClip* const clip = FindAny<AudioClip>(story);
    const int kind = story.Pick(4);
    // A world without sources or clips is changed as a whole, which is also how it gets new ones.
    // Otherwise a quarter of the picks go there, a quarter play a clip, and half do one of the
    // deeds.
    if (kind == 0 || !source || !clip)
        return ChangeWorld(story);
    if (kind > 1)
        return ChangeOneOf(kDeeds, *source, story);
    const bool isShot = story.Toss();
    story.Tell("%s %s a clip", source->GetName(), isShot ? "shoots" : "plays");
    if (isShot)
        return source->PlayOneShot(*clip, 1);
    source->SetClip(clip);
    source->Play();
}

// A kind whose object doesn't exist does nothing, and the step passes. For kind 1, a value of 3
// makes a clip of 800 hertz with 3000 frames and load type 1. For kind 6, a mixer is added only
// when there is none; otherwise an odd value destroys the mixer, an even one just its groups.
void SharedSoundStoriesTest::ChangeWorld(ToldStory& story)
{
    AudioClip* const clip = FindAny<AudioClip>(story);
    MonoBehaviour* const script = FindAny<MonoBehaviour>(story);
    const int kind = story.Pick(9), value = story.Pick(6);
    story.Tell("world: %d, %d", kind, value);
    if (kind == 0)
        AddSource();
    else if (kind == 1)
        MakeClip(float(500 + 100 * value), value % 2 ? 3000 : 48000, value / 2);
    else if (kind == 2 && clip)
        DestroyObjectHighLevel(clip);
    else if (kind == 3 && clip)
        value % 2 ? clip->UnloadAudioData() : clip->LoadAudioData();
    else if (kind == 4 && script)
        value % 2 ? DestroyObjectHighLevel(script) : script->SetEnabled(value == 0);
    else if (kind == 5)
        RunScript("Game.SoundCalls", value % 2 ? "PlayMadeTone" : "PlayFilter");
    else if (kind == 6 && FindAllObjects<AudioMixer>().empty())
        AddMixer();
    else if (kind == 6)
        value % 2 ? DestroyAll<AudioMixer>() : DestroyAll<AudioMixerGroup>();
    else if (kind == 7)
        manager.SetListenerPause(value == 0);
    else if (kind == 8 && value == 0)
        manager.ResetSoundSystem();
}

TEST_F(SharedSoundStoriesTest, NobodyMixesWhatIsGone)
{
    manager.GetRenderer().Stop(); // the device takes over
    // The units that exist without any story are the measure for all that follow.
    const int32_t unitCount = manager.GetFMODSystem()->GetNumObjects();
    TellStories({.count = 40, .length = 60},
                [&](ToldStory& story) -> std::string
                {
                    while (story.NextStep())
                    {
                        Change(story);
                        // Updates come after about half of the steps, so several changes can pile
                        // up between two of them.
                        if (story.Toss())
                            GetAudioModuleInterface()->Update();
                    }
                    // The listener belongs to the fixture and is needed by the next story, so its
                    // object stays.
                    for (GameObject* object : FindAllObjects<GameObject>())
                        if (object != &listener.GetGameObject())
                            DestroyObjectHighLevel(object);
                    DestroyAll<AudioMixer>();
                    DestroyAll<AudioMixerGroup>();
                    DestroyAll<AudioClip>();
                    // One more update runs before the count, so units that it lets go aren't taken
                    // for leftovers.
                    GetAudioModuleInterface()->Update();
                    // Messages are dropped here, as they don't count in these stories, and the
                    // next one starts with an empty log.
                    log.TakeText();
                    const int32_t left = manager.GetFMODSystem()->GetNumObjects() - unitCount;
                    return left == 0 ? "" : std::to_string(left) + " units are left";
                });
}
} // namespace
