/*
 * Tells random stories about a mixer and three sources, and checks that the way to a state doesn't
 * change its sound. Each event goes through a method of the fixture that changes the engine and
 * notes the outcome in the settings. When a story ends, its sound is measured, the world is torn
 * down and loaded again, and the noted settings are applied at once to the new one. Both must
 * sound alike. In between, the mixers are destroyed while the sources play, which must then be
 * heard as if they had never had one.
 */
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Mixer/AudioMixerGroup.h"
#include "Modules/Audio/Mixer/AudioMixerSnapshot.h"
#include "Modules/Audio/Tests/MixerSystem.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/ToldStory.h"

#include <array>
#include <cmath>
#include <optional>

namespace
{
constexpr int32_t kDuck = -5, kReceive = -4, kSend = -3, kLowPass = 3;
// Sources, tones and the settings' sources share their indices. The tones differ, so that each
// source can be measured in the common mix.
constexpr const char* kSources[] = {"Radio", "Bird", "Drum"};
constexpr float kTones[] = {1000, 3000, 2000};
// The first four stand in the order in which the fixture adds the groups, because Begin uses the
// same index for the stored groups. Hall is no group of that mixer but stands for the Master of
// the other one.
constexpr const char* kGroups[] = {"Master", "Music", "Drums", "Voices", "Hall", nullptr}; // null: no mixer
constexpr const char* kSnapshots[] = {"Day", "Night", "Storm"};
constexpr float kLevels[] = {-80, -20, -6, 0, 3};
constexpr struct
{
    const char* name;
    // A level from kLevels becomes atZero + perLevel * level. So Cutoff goes from 3000 - 2400 =
    // 600 at -80 to 3090 at 3, Ratio from 84 down to 1, and Pitch from 0.2 to 1.03.
    float atZero = 0, perLevel = 1; ///< its values
} kParameters[] = {{"Volume"},  {"Wet"},  {"Cutoff", 3000, 30}, {"Ratio", 4, -1}, {"Duck"},
                   {"Ducking"}, {"Echo"}, {"Pitch", 1, 0.01F}};

/// The settings that scripts have given to the mixer, and to the sources that play into it.
struct Settings
{
    struct Source
    {
        // An index into kGroups.
        int group;
        bool plays = true;
    };
    std::array<Source, 3> sources = {Source{1}, Source{3}, Source{2}};
    std::array<float, 3> weights = {1, 0, 0}; // of the snapshots
    // Without a value, the parameter is left to the snapshots.
    std::array<std::optional<float>, std::size(kParameters)> parameters;
    bool playsIntoHall = true;
};

/// Music that voices push into the background, and drums that echo them; all of it in a hall, a mixer of its own.
struct MixerStoriesTest : testing::Test, MixerSystem
{
    MixerStoriesTest()
    {
        SetFrameTime(0.01F);
        hall.values[StoredMixer::Volume(0)] = {-6};
        // Master is there already as group 0, so these become 1, 2 and 3. Drums is a child of
        // Music and also gets what is done to Music.
        const uint32_t music = mixer.AddGroup("Music"), drums = mixer.AddGroup("Drums", int32_t(music)),
                       voices = mixer.AddGroup("Voices");
        mixer.snapshots = {kSnapshots[0], kSnapshots[1], kSnapshots[2]};
        // Each list has its values in the order of the snapshots: Day, Night, Storm.
        mixer.values[StoredMixer::Volume(0)] = {0, 0, -3};
        mixer.values[StoredMixer::Volume(music)] = {0, -12, -6};
        mixer.values[StoredMixer::Volume(voices)] = {0, 3, -80};
        mixer.values[StoredMixer::Volume(drums)] = {-3, -3, 0};
        // Adds a value and exposes it under a name that scripts can set. The index is handed on,
        // so that an effect can use it in the same expression.
        const auto expose = [&](const char* name, std::vector<float> values)
        { return mixer.exposed[name] = mixer.AddValue(std::move(values)); };
        mixer.exposed["Volume"] = StoredMixer::Volume(music);
        mixer.exposed["Pitch"] = StoredMixer::Pitch(drums);
        const auto value = [&](float all) { return mixer.AddValue({all}); };
        // Send targets are indices into this list: 1 is the duck on Music, 2 the receive on Drums.
        // An effect put in before them would shift both.
        mixer.effects = {{.type = kLowPass,
                          .group = music,
                          .wetMixLevel = expose("Wet", {0, -6, -80}),
                          .parameters = {expose("Cutoff", {22000, 800, 3000}), value(1)}},
                         {.type = kDuck,
                          .group = music,
                          .wetMixLevel = expose("Duck", {0, 0, -80}),
                          .parameters = {value(-40), expose("Ratio", {2, 4, 2}), value(0.01F), value(0.01F), value(0),
                                         value(0), value(1)}},
                         {.type = kReceive, .group = drums},
                         {.type = kSend, .group = voices, .sendTarget = 1, .wetMixLevel = expose("Ducking", {0, -20})},
                         {.type = kSend, .group = voices, .sendTarget = 2, .wetMixLevel = expose("Echo", {-20, -6})}};
    }

    /// All is as it is stored.
    void Begin()
    {
        scene = {};
        // AddTo works on copies, so the fixture's own mixers stay as they are for the next Begin.
        StoredMixer storedHall = hall, stored = mixer;
        // The hall goes first, because the mixer's output needs the object of its group.
        storedHall.AddTo(scene);
        stored.output = storedHall.groups[0].object;
        stored.AddTo(scene);
        // The groups come from fresh settings, since the member may still hold those of the last
        // story.
        for (size_t i = 0; i < settings.sources.size(); ++i)
            StoreSource(kSources[i], kTones[i], stored.groups[size_t(Settings().sources[i].group)].object);
        // Each load gets a file name of its own.
        Load("level" + std::to_string(levelCount++));
        settings = {};
    }
    void End()
    {
        // The sources go before the mixers and clips that they use. Mixers that the story has
        // destroyed by now are just not found.
        for (const char* name : kSources)
            DestroyObjectHighLevel(&FindGameObject(name));
        Unload<AudioMixer>();
        Unload<AudioClip>();
    }

    template <class T>
    static void Unload()
    {
        for (T* object : FindAllObjects<T>())
            DestroyObjectHighLevel(object);
    }

    static AudioMixerGroup* FindGroup(int group)
    {
        // No group means that the source plays past all mixers.
        if (!kGroups[group])
            return nullptr;
        const bool isHall = kGroups[group] == std::string("Hall");
        return FindMixer(isHall ? "Hall" : "Mixer").FindMatchingGroups(isHall ? "Master" : kGroups[group])[0];
    }
    void Route(size_t source, int group)
    {
        // Like the other changes below, this notes the new state along with the call. A change
        // that isn't noted would be missing when the world is made anew, and the comparison would
        // fail.
        settings.sources[source].group = group;
        FindSource(kSources[source]).SetOutputAudioMixerGroup(FindGroup(group));
    }
    void Play(size_t source, bool plays)
    {
        settings.sources[source].plays = plays;
        if (plays)
            FindSource(kSources[source]).Play();
        else
            FindSource(kSources[source]).Stop();
    }
    void Blend(const std::array<float, 3>& weights, float seconds)
    {
        settings.weights = weights;
        AudioMixer& changed = FindMixer();
        AudioMixerSnapshot* snapshots[3];
        // A single snapshot with the full weight is reached by the simple transition, so both ways
        // into the mixer are tried. The early return is fine with a half-filled array, which only
        // the call after the loop reads.
        for (size_t i = 0; i < 3; ++i)
        {
            snapshots[i] = changed.FindSnapshot(kSnapshots[i]);
            if (weights[i] == 1)
                return changed.TransitionToSnapshot(snapshots[i], seconds);
        }
        changed.TransitionToSnapshots(snapshots, weights, seconds);
    }
    void Set(size_t parameter, std::optional<float> value)
    {
        settings.parameters[parameter] = value;
        if (value)
            FindMixer().SetFloat(kParameters[parameter].name, *value);
        else
            FindMixer().ClearFloat(kParameters[parameter].name);
    }
    /// Changes the output device. All sounds go on as they were.
    void ChangeDevice()
    {
        // The renderer has to be started again after the reset. Then each source is told once more
        // to play or to stop, as noted.
        manager.ResetSoundSystem();
        manager.GetRenderer().Start();
        for (size_t i = 0; i < settings.sources.size(); ++i)
            Play(i, settings.sources[i].plays);
    }
    void ReplaceByClone(size_t source)
    {
        // The clone is made while the old object still exists, and takes its name once that is
        // destroyed. The other methods find sources by name, so there must be just one of that
        // name when Play looks for it.
        GameObject& old = FindGameObject(kSources[source]);
        GameObject& clone = *CloneObject(old);
        DestroyObjectHighLevel(&old);
        clone.SetName(kSources[source]);
        Play(source, settings.sources[source].plays);
    }
    void PlayIntoHall(bool isInside)
    {
        settings.playsIntoHall = isInside;
        FindMixer().SetOutputAudioMixerGroup(isInside ? FindGroup(4) : nullptr);
    }

    std::array<float, 4> Listen()
    {
        // The longest blend in a story takes 0.15 s, which is 15 frames of 0.01 s.
        PlayFrames(60); // all that fades has had its time
        const std::vector<float> mix = PlayFrames(10);
        std::array<float, 4> heard;
        for (size_t i = 0; i < 3; ++i)
            heard[i] = MeasureStereo(mix, kTones[i]).first;
        // The last value is the root mean square of all samples in both channels. It also hears
        // what the three measurements miss: with a pitch of 1.03 on Drums, the 2000 hertz tone
        // sounds at 2060.
        float sum = 0;
        for (const float sample : mix)
            sum += sample * sample;
        heard[3] = std::sqrt(sum / float(mix.size()));
        return heard;
    }

    StoredMixer hall{"Hall"};
    Settings settings;
    int levelCount = 0;
};
using World = MixerStoriesTest;

// Every event draws its choices from the story, tells them, and then acts. Drawing from the story
// alone lets the told text account for all that happens.
void (*const kEvents[])(World& world, ToldStory& story) = {
    [](World& world, ToldStory& story)
    {
        const int count = 1 + story.Pick(20);
        story.Tell("%d frames pass", count);
        world.PlayFrames(count);
    },
    [](World& world, ToldStory& story)
    {
        const int source = story.Pick(3), group = story.Pick(int(std::size(kGroups)));
        story.Tell("%s plays into %s", kSources[source], kGroups[group] ? kGroups[group] : "no group");
        world.Route(size_t(source), group);
    },
    [](World& world, ToldStory& story)
    {
        const int source = story.Pick(3);
        const bool plays = story.Toss();
        story.Tell("%s %s", kSources[source], plays ? "plays" : "stops");
        world.Play(size_t(source), plays);
    },
    [](World& world, ToldStory& story)
    {
        // Either one snapshot has all the weight, or three share it. The shares add up to 0.8,
        // 1.05 or 1.3, so the mixer also has to cope with sums other than 1.
        std::array<float, 3> weights = {};
        if (story.Toss())
            weights[size_t(story.Pick(3))] = 1;
        else
            weights = {0.5F, 0.25F * float(story.Pick(3)), 0.3F};
        // From 0, which changes at once, to 0.15 s.
        const float seconds = 0.05F * float(story.Pick(4));
        story.Tell("%g of day, %g of night, %g of storm in %g s", weights[0], weights[1], weights[2], seconds);
        world.Blend(weights, seconds);
    },
    [](World& world, ToldStory& story)
    {
        const int parameter = story.Pick(int(std::size(kParameters)));
        const auto& [name, atZero, perLevel] = kParameters[parameter];
        const float value = atZero + perLevel * story.Pick(kLevels);
        story.Tell("%s is set to %g", name, value);
        world.Set(size_t(parameter), value);
    },
    [](World& world, ToldStory& story)
    {
        const int parameter = story.Pick(int(std::size(kParameters)));
        story.Tell("%s is cleared", kParameters[parameter].name);
        world.Set(size_t(parameter), {});
    },
    [](World& world, ToldStory& story)
    {
        const bool isInside = story.Toss();
        story.Tell("the mixer plays %s the hall", isInside ? "into" : "past");
        world.PlayIntoHall(isInside);
    },
    [](World& world, ToldStory& story)
    {
        story.Tell("the mixer begins anew");
        // The reset takes back weights and parameters, so the notes do too. Routes, playing and
        // the way into the hall aren't touched by it.
        World::FindMixer().ResetToStartSnapshot();
        world.settings.weights = {1, 0, 0};
        world.settings.parameters = {};
    },
    [](World& world, ToldStory& story)
    {
        story.Tell("a long time passes"); // what is silent falls asleep
        world.PlayFrames(130);
    },
    [](World& world, ToldStory& story)
    {
        const int count = story.Pick(9);
        story.Tell("time stands for %d frames", count);
        // The second round plays no frames. It only sets the scale back to 1, so that time runs
        // again for the next event.
        for (const float timeScale : {0, 1})
        {
            GetTimeManager().SetTimeScale(timeScale);
            World::SetFrameTime(0.01F);
            world.PlayFrames(timeScale == 0 ? count : 0);
        }
    },
    [](World& world, ToldStory& story)
    {
        story.Tell("the device changes");
        world.ChangeDevice();
    },
    [](World& world, ToldStory& story)
    {
        const int source = story.Pick(3);
        story.Tell("a clone takes over from %s", kSources[source]);
        world.ReplaceByClone(size_t(source));
    },
    [](World&, ToldStory& story)
    {
        story.Tell("the mixer is asked");
        float value;
        // Questions must not change the sound, so nothing is noted here. The answers don't matter.
        // Picking from 5 leaves out the null group at the end.
        World::FindMixer().GetFloat(story.Pick(kParameters).name, value);
        World::FindMixer().GetAbsoluteAudibilityFromGroup(World::FindGroup(story.Pick(5)));
    },
};

// The story's sound is the first measurement, the sources without mixers the second, and the new
// world with the same settings the third.
TEST_F(MixerStoriesTest, SoundsAsOneMadeAnew)
{
    TellStories({.count = 30, .length = 14},
                [&](ToldStory& story) -> std::string
                {
                    Begin();
                    while (story.NextStep())
                    {
                        story.Pick(kEvents)(*this, story);
                    }
                    const std::array<float, 4> heard = Listen();
                    // Copied, because the next Begin resets the member.
                    const Settings last = settings;
                    // In about half of the stories the groups go before their mixers, so both
                    // orders of destruction are tried.
                    if (story.Toss())
                        Unload<AudioMixerGroup>();
                    Unload<AudioMixer>();
                    const std::array<float, 4> alone = Listen();
                    End();

                    Begin();
                    for (size_t i = 0; i < last.sources.size(); ++i)
                    {
                        Route(i, last.sources[i].group);
                        Play(i, last.sources[i].plays);
                    }
                    // Without a fade, for only the final state is compared.
                    Blend(last.weights, 0);
                    for (size_t i = 0; i < last.parameters.size(); ++i)
                        Set(i, last.parameters[i]);
                    PlayIntoHall(last.playsIntoHall);
                    const std::array<float, 4> wanted = Listen();
                    End();
                    // Written as a negation so that a NaN, for which each comparison is false,
                    // counts as a difference as well.
                    for (size_t i = 0; i < heard.size(); ++i)
                        if (!(std::abs(heard[i] - wanted[i]) < 0.003F))
                            return (i < 3 ? kSources[i] : "all") + (": " + std::to_string(heard[i])) + " in place of " +
                                   std::to_string(wanted[i]);
                    // Without a mixer, no volume, effect or pitch is left: a source that plays has
                    // the plain level of a tone, a stopped one has none.
                    for (size_t i = 0; i < last.sources.size(); ++i)
                        if (std::abs(alone[i] - (last.sources[i].plays ? kTone : 0)) > 0.003F)
                            return kSources[i] + (": " + std::to_string(alone[i])) + " when the mixers are gone";
                    // Anything logged on the way counts against the story, too.
                    return log.TakeText();
                });
}
} // namespace
