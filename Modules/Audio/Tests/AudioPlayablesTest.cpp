/*
 * Graphs of clips, mixers and outputs are driven one audio block at a time, and the tones in the
 * rendered samples show whether the sound follows the graph. PlayDirected ties the clocks
 * together: game time, director phases, then the renderer. The first tests change one thing each.
 * The last one makes random changes to a graph while a plain record of its wiring is kept in step,
 * then builds a second graph from that record; both must sound alike, so no expected loudness has
 * to be worked out by hand.
 */
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Playables/AudioClipPlayable.h"
#include "Modules/Audio/Playables/AudioPlayableOutput.h"
#include "Modules/Audio/Tests/AudioSystem.h"
#include "Runtime/Director/DirectorManager.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Tests/Support/ToldStory.h"

#include <algorithm>
#include <array>

namespace
{
// The clock and the graph are members with initializers, so both exist before the constructor's
// body plays the first frames.
struct AudioPlayablesTest : testing::Test, AudioSystem
{
    AudioPlayablesTest() { PlayDirected(3); } // the clocks run

    /// Frames as long as a block, of which the director gets its steps.
    std::vector<float> PlayDirected(int count)
    {
        std::vector<float> samples;
        for (int i = 0; i < count; ++i)
        {
            // Time is advanced by exactly one block and not read from the real clock, so graph and
            // sound move at the same pace however long the test takes.
            GetTimeManager().Update(now += double(kBlock) / kRate);
            GetDirectorManager().SampleTime();
            // A frame may hold no fixed step or several. They run before the update phases, and
            // the block is rendered last, so it hears what the phases have set.
            while (GetTimeManager().StepFixedTime())
            {
                GetDirectorManager().FixedSampleTime();
                GetDirectorManager().RunPhase(kDirectorFixedUpdate);
            }
            GetDirectorManager().RunPhase(kDirectorUpdate);
            GetDirectorManager().RunPhase(kDirectorLateUpdate);
            const std::vector<float> frame = PlayFrames(1);
            samples.insert(samples.end(), frame.begin(), frame.end());
        }
        return samples;
    }

    AudioClipPlayable& MakePlayable(float hertz)
    {
        auto& playable = graph.CreatePlayable<AudioClipPlayable>();
        playable.SetClip(&MakeClip(hertz));
        return playable;
    }
    AudioPlayableOutput& MakeOutput(Playable& source)
    {
        auto& output = graph.CreateOutput<AudioPlayableOutput>();
        // Port 0 is the playable's first output; a playable that feeds something else as well
        // needs a second port.
        output.SetSourcePlayable(&source, 0);
        return output;
    }
    // Takes recorded samples and looks at the first channel only, so one recording can be asked
    // for several tones.
    static float Measure(const std::vector<float>& samples, float hertz) { return MeasureStereo(samples, hertz).first; }

    double now = GetTimeSinceStartup();
    PlayableGraph& graph = *PlayableGraph::Create().Get();
};
} // namespace

TEST_F(AudioPlayablesTest, MixersWeighTheirInputs)
{
    auto& mixer = graph.CreatePlayable<AudioMixerPlayable>();
    AudioClipPlayable &low = MakePlayable(500), &high = MakePlayable(2000);
    // An input port of -1 appends a new input, so the order of these calls makes low input 0 and
    // high input 1.
    Playable::Connect(&low, &mixer, 0, -1);
    Playable::Connect(&high, &mixer, 0, -1);
    mixer.SetInputWeight(0, 0.25F);
    mixer.SetInputWeight(1, 0.75F);
    MakeOutput(mixer);
    graph.Play();
    PlayDirected(2);
    std::vector<float> heard = PlayDirected(20);
    // The loudness at full weight is worked out from the high tone, and the low one is compared
    // with it. That way the test does not depend on the absolute level of a clip.
    const float loud = Measure(heard, 2000) / 0.75F;
    EXPECT_GT(loud, 0.3F);
    EXPECT_NEAR(Measure(heard, 500), 0.25F * loud, 0.01F);

    mixer.SetInputWeight(0, 1);
    // The high tone goes while the graph plays; the low one must keep input 0 and its new weight
    // of 1.
    graph.DestroyPlayable(high);
    PlayDirected(2);
    heard = PlayDirected(20);
    EXPECT_NEAR(Measure(heard, 500), loud, 0.01F);
    EXPECT_LT(Measure(heard, 2000), 0.001F);

    graph.Stop();
    PlayDirected(2);
    EXPECT_LT(Measure(PlayDirected(10), 500), 0.001F);
    graph.Play();
    PlayDirected(2);
    EXPECT_NEAR(Measure(PlayDirected(10), 500), loud, 0.01F);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(AudioPlayablesTest, AreHeardBesideWhatFollowsThePhysics)
{
    MakeOutput(MakePlayable(500));
    graph.SetTimeUpdateMode(kGameTime);
    graph.SetUpdatePhase(kDirectorFixedUpdate);
    graph.Play();
    PlayDirected(5);
    EXPECT_GT(Measure(PlayDirected(10), 500), 0.1F);
    // The graph follows game time, which stands still at a scale of 0, so the sound must stop too.
    GetTimeManager().SetTimeScale(0);
    PlayDirected(5);
    EXPECT_LT(Measure(PlayDirected(10), 500), 0.01F);
}

TEST_F(AudioPlayablesTest, ClipsKeepToTheirDelays)
{
    AudioClipPlayable& clip = MakePlayable(1000);
    // Both delays count from the start: the sound begins at 0.05 s and pauses at 0.15 s, so 0.1 s
    // of it is heard.
    clip.SetStartDelay(0.05);
    clip.SetPauseDelay(0.15);
    MakeOutput(clip);
    graph.Play();
    const std::vector<float> heard = PlayDirected(30);
    const auto isHeard = [](float sample) { return std::abs(sample) > 0.0001F; };
    const auto first = std::find_if(heard.begin(), heard.end(), isHeard);
    // The base of a reverse iterator points one past the element found, so last - first covers the
    // last audible sample too.
    const auto last = std::find_if(heard.rbegin(), heard.rend(), isHeard).base();
    // The samples of both channels alternate, hence the division by 2 before that by the rate.
    EXPECT_NEAR(double(first - heard.begin()) / 2 / kRate, 0.05, 0.021); // the clock of a frame is up to two blocks off
    EXPECT_NEAR(double(last - first) / 2 / kRate, 0.1, 0.011);
    EXPECT_EQ(clip.GetPlayState(), kPlayStatePaused);
    // The clip's own time does not include the start delay: 0.15 - 0.05 = 0.1.
    EXPECT_NEAR(clip.GetTime(), 0.1, 0.001);
}

TEST_F(AudioPlayablesTest, SoundsGoThroughTheirSource)
{
    AudioSource& source = AddSource();
    AudioClipPlayable& clip = MakePlayable(1000);
    // A looped clip does not end, so silence further down can only come from the source or the
    // output.
    clip.SetLooped(true);
    AudioPlayableOutput& output = MakeOutput(clip);
    output.SetTarget(&source);
    graph.Play();
    PlayDirected(3);
    const float loud = Measure(PlayDirected(10), 1000);
    EXPECT_GT(loud, 0.1F);
    EXPECT_TRUE(source.IsPlaying());
    AudioClipPlayable& other = MakePlayable(500);
    // A second output with a paused clip shares the source, and must not stop it for the first
    // one.
    other.Pause();
    MakeOutput(other).SetTarget(&source);
    PlayDirected(2);
    EXPECT_TRUE(source.IsPlaying()) << "the first one goes on";
    source.SetVolume(0.5F);
    PlayDirected(2);
    EXPECT_NEAR(Measure(PlayDirected(10), 1000), loud / 2, 0.01F);

    source.SetEnabled(false);
    PlayDirected(3);
    EXPECT_LT(Measure(PlayDirected(10), 1000), 0.001F);
    // Nothing is played again by hand: enabling the source is enough to bring the sound back at
    // its volume.
    source.SetEnabled(true);
    PlayDirected(3);
    EXPECT_NEAR(Measure(PlayDirected(10), 1000), loud / 2, 0.01F);

    graph.DestroyOutput(output);
    PlayDirected(2);
    EXPECT_LT(Measure(PlayDirected(10), 1000), 0.001F);
    // The second output is still there, but its clip is paused, so nothing keeps the source
    // playing.
    EXPECT_FALSE(source.IsPlaying());
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(AudioPlayablesTest, TimeThatIsMovedByHandIsHeard)
{
    AudioClipPlayable& clip = MakePlayable(1000);
    AudioPlayableOutput& output = MakeOutput(clip);
    graph.SetTimeUpdateMode(kManual);
    // Moves the clip one block further before each frame, with a step of 0 for the graph, and
    // returns the highest sample heard. The graph is not played in this test, so the moved time is
    // what makes the sound.
    const auto scrub = [&]
    {
        float loudest = 0;
        for (int i = 0; i < 30; ++i)
        {
            clip.SetTime(clip.GetTime() + double(kBlock) / kRate);
            GetDirectorManager().EvaluateNow(graph, 0);
            const std::vector<float> frame = PlayDirected(1);
            loudest = std::max(loudest, *std::max_element(frame.begin(), frame.end()));
        }
        return loudest;
    };
    EXPECT_GT(scrub(), 0.2F);
    PlayDirected(40); // it ends by itself
    EXPECT_EQ(Measure(PlayDirected(10), 1000), 0);
    manager.SetListenerPause(true);
    EXPECT_EQ(scrub(), 0);
    manager.SetListenerPause(false);
    EXPECT_GT(scrub(), 0.2F);
    // What is left of the last scrub has to die away first, or it would be heard in the silence
    // expected below.
    PlayDirected(40);
    output.SetEvaluateOnSeek(false);
    EXPECT_EQ(scrub(), 0);
}

TEST_F(AudioPlayablesTest, NothingIsLostWithTheSoundSystem)
{
    auto &first = graph.CreatePlayable<AudioMixerPlayable>(), &second = graph.CreatePlayable<AudioMixerPlayable>();
    // The first mixer feeds the output from port 0 and needs port 1 to close the ring further
    // down.
    first.SetOutputCount(2);
    AudioClipPlayable& clip = MakePlayable(1000);
    clip.SetLooped(true);
    Playable::Connect(&second, &first, 0, -1);
    Playable::Connect(&clip, &second, 0, -1);
    MakeOutput(first);
    graph.Play();
    PlayDirected(5);
    Playable::Connect(&first, &second, 1, -1); // a ring, which is warned of
    PlayDirected(2);
    manager.GetRenderer().Stop();
    manager.ResetSoundSystem();
    manager.GetRenderer().Start();
    // The ring came in as the second mixer's input 1, after the clip on input 0. Once it is
    // opened, the looped clip must be heard again without another call to play the graph.
    second.DisconnectInput(1);
    PlayDirected(5);
    EXPECT_GT(Measure(PlayDirected(10), 1000), 0.3F);
}

TEST_F(AudioPlayablesTest, EngineAnswersScripts)
{
    // The script does the checking; here an empty log is all that is asked for.
    RunScript("Game.PlayableCalls", "CheckSounds");
    EXPECT_EQ(log.GetText(), "");
}

/// Time stands while a menu pauses the game: before the sound begins, in the last frame before it does, or in the
/// middle of it.
TEST_F(AudioPlayablesTest, DelaysLastLongerWhileTimeStands)
{
    // The sound would begin at 0.05 s, so the three numbers of frames put the pause at different
    // places around that moment.
    for (const int framesBefore : {2, 5, 9})
    {
        AudioClipPlayable& clip = MakePlayable(1000);
        clip.SetStartDelay(0.05);
        clip.SetPauseDelay(0.15);
        MakeOutput(clip);
        graph.Play();
        std::vector<float> heard = PlayDirected(framesBefore);
        clip.SetSpeed(0);
        PlayDirected(30);
        clip.SetSpeed(1);
        const std::vector<float> rest = PlayDirected(30);
        heard.insert(heard.end(), rest.begin(), rest.end());
        // What is played at speed 0 is not kept in the recording. The two parts around it must
        // still hold 0.15 - 0.05 = 0.1 s of sound together.
        const auto count =
            std::count_if(heard.begin(), heard.end(), [](float sample) { return std::abs(sample) > 0.0001F; });
        EXPECT_NEAR(double(count) / 2 / kRate, 0.1, 0.021) << framesBefore;
        graph.DestroyPlayable(clip);
    }
}

// --- Stories ---

namespace
{
// The tones are 400 Hz times 5, 7 and 11, while the speeds other than 0 bring in only factors of 2
// and 3, even when multiplied along a chain of mixers. So no two tones can meet.
constexpr float kTones[] = {2000, 2800, 4400}; // at no speeds are two of them alike
// Speeds are stored as indices into this table. Index 0 is the normal speed, which makes a zeroed
// record a valid default.
constexpr double kSpeeds[] = {1, 0, 0.5, 1.5};

/// What scripts have made of a graph: three tones, two mixers, and two outputs, one of them through a source.
struct Wiring
{
    // The tones come first, so a node below kMixer is a tone and its number is also its index
    // among the clips.
    enum Node
    {
        kTone, // and two more
        kMixer = 3,
        kOtherMixer,
        kNodeCount
    };
    // Slots 0 to 2 are the inputs of the first mixer, 3 and 4 those of the other one, 5 and 6 the
    // outputs.
    enum Slot
    {
        kMixerInput, // and two more
        kOtherMixerInput = 3,
        kOutput = 5,
        kSourceOutput,
        kSlotCount
    };
    /// The other mixer may feed the first one, but not the other way round.
    static bool CanFeed(int node, int slot)
    {
        return node < kMixer || slot >= kOutput || (node == kOtherMixer && slot < kOtherMixerInput);
    }

    /// Whoever feeds a mixer has its time.
    double GetSpeed(int node) const
    {
        // The node's speed is multiplied by that of each mixer on its way out. A tone at 0.5 in
        // the other mixer, which runs at 1.5 into an output, gets 0.75. A node that feeds nothing
        // is not found, which gives kSlotCount and so ends the walk like an output. CanFeed rules
        // out rings, so the recursion ends.
        const double speed = kSpeeds[speeds[size_t(node)]];
        const auto slot = std::ranges::find(nodes, node) - nodes.begin();
        return slot >= kOutput ? speed : speed * GetSpeed(slot < kOtherMixerInput ? kMixer : kOtherMixer);
    }

    // Two tones go into the first mixer and one into the other, and each mixer has its own output.
    std::array<int, kSlotCount> nodes = {0, 1, -1, 2, -1, kMixer, kOtherMixer}; // -1: none
    std::array<float, kSlotCount> weights = {1, 1, 1, 1, 1, 1, 1};
    std::array<int, kNodeCount> speeds = {};
    std::array<bool, kNodeCount> isPaused = {};
    std::array<float, 3> volumes = {1, 1, 1};
    std::array<float, 3> pans = {};
    bool hasSource = true;
};

// A real graph together with the record of how it is wired. Each setter changes both, so changes
// that are meant to last must go through them, or the graph built from the record will differ.
struct LivingGraph
{
    LivingGraph(AudioClip* const (&clips)[3], const Wiring& wanted) : source(AudioSystem::AddSource()), wiring(wanted)
    {
        // Nothing is connected yet, so the copied record must not claim it. Feed fills it in again
        // while the wanted nodes are read from the argument.
        wiring.nodes.fill(-1);
        for (int i = 0; i < 3; ++i)
        {
            tones[i] = &graph.CreatePlayable<AudioClipPlayable>();
            tones[i]->SetClip(clips[i]);
            tones[i]->SetLooped(true);
            nodes[i] = tones[i];
            SetVolume(i, wanted.volumes[size_t(i)]);
            SetPan(i, wanted.pans[size_t(i)]);
        }
        for (const int i : {Wiring::kMixer, Wiring::kOtherMixer})
        {
            nodes[i] = &graph.CreatePlayable<AudioMixerPlayable>();
            // All inputs are made in advance, so a port keeps its number and can have a weight
            // while nothing feeds it.
            nodes[i]->SetInputCount(i == Wiring::kMixer ? 3 : 2);
        }
        for (AudioPlayableOutput*& output : outputs)
            output = &graph.CreateOutput<AudioPlayableOutput>();
        SetSource(wanted.hasSource);
        for (int slot = 0; slot < Wiring::kSlotCount; ++slot)
        {
            Feed(slot, wanted.nodes[size_t(slot)]);
            SetWeight(slot, wanted.weights[size_t(slot)]);
        }
        for (int node = 0; node < Wiring::kNodeCount; ++node)
        {
            SetSpeed(node, wanted.speeds[size_t(node)]);
            SetPaused(node, wanted.isPaused[size_t(node)]);
        }
        graph.Play();
    }
    ~LivingGraph()
    {
        // The graph goes first, as one of its outputs may still have the source as its target.
        graph.Destroy();
        DestroyObjectImmediate(&source.GetGameObject());
    }
    // A copy would destroy the same graph and source a second time.
    LivingGraph(const LivingGraph&) = delete;

    /// Whoever feeds another slot leaves it.
    void Feed(int slot, int node)
    {
        // Empties the slot itself and the one the node has fed so far, since a node has a single
        // output here. With -1, just the slot is emptied.
        for (int other = 0; other < Wiring::kSlotCount; ++other)
            if (other == slot || (node >= 0 && wiring.nodes[size_t(other)] == node))
                Empty(other);
        wiring.nodes[size_t(slot)] = node;
        if (node < 0)
            return;
        if (slot >= Wiring::kOutput)
            outputs[slot - Wiring::kOutput]->SetSourcePlayable(nodes[node], 0);
        else
            Playable::Connect(nodes[node], &GetMixer(slot), 0, GetPort(slot));
        // A weight belongs to the slot and not to whoever feeds it, so it is set again for the new
        // connection.
        SetWeight(slot, wiring.weights[size_t(slot)]);
    }
    void Empty(int slot)
    {
        wiring.nodes[size_t(slot)] = -1;
        if (slot >= Wiring::kOutput)
            outputs[slot - Wiring::kOutput]->SetSourcePlayable(nullptr, 0);
        else
            GetMixer(slot).DisconnectInput(GetPort(slot));
    }
    void SetWeight(int slot, float weight)
    {
        wiring.weights[size_t(slot)] = weight;
        if (slot >= Wiring::kOutput)
            outputs[slot - Wiring::kOutput]->SetWeight(weight);
        else
            GetMixer(slot).SetInputWeight(GetPort(slot), weight);
    }
    void SetSpeed(int node, int speed)
    {
        wiring.speeds[size_t(node)] = speed;
        nodes[node]->SetSpeed(kSpeeds[speed]);
    }
    void SetPaused(int node, bool isPaused)
    {
        wiring.isPaused[size_t(node)] = isPaused;
        isPaused ? nodes[node]->Pause() : nodes[node]->Play();
    }
    void SetVolume(int tone, float volume) { tones[tone]->SetVolume(wiring.volumes[size_t(tone)] = volume); }
    void SetPan(int tone, float pan) { tones[tone]->SetStereoPan(wiring.pans[size_t(tone)] = pan); }
    void SetSource(bool hasSource)
    {
        wiring.hasSource = hasSource;
        outputs[1]->SetTarget(hasSource ? &source : nullptr);
    }

    // Valid for slots below kOutput; outputs have no mixer.
    Playable& GetMixer(int slot)
    {
        return *nodes[slot < Wiring::kOtherMixerInput ? Wiring::kMixer : Wiring::kOtherMixer];
    }
    // Slots 0 to 2 keep their number, while 3 and 4 become ports 0 and 1 of the other mixer.
    static int GetPort(int slot) { return slot % Wiring::kOtherMixerInput; }

    PlayableGraph& graph = *PlayableGraph::Create().Get();
    AudioSource& source;
    AudioClipPlayable* tones[3];
    // The first three are the same objects as the tones, seen as plain playables, so speed and
    // pause work alike for clips and mixers.
    Playable* nodes[Wiring::kNodeCount];
    AudioPlayableOutput* outputs[2];
    Wiring wiring;
};

struct AudioGraphStoriesTest : AudioPlayablesTest
{
    void Change(LivingGraph& living, ToldStory& story)
    {
        // All three are picked before the kind of change is known. A step that cannot use them,
        // such as feeding a mixer into itself, returns and leaves the graph as it is.
        const int slot = story.Pick(Wiring::kSlotCount), node = story.Pick(Wiring::kNodeCount), value = story.Pick(4);
        switch (story.Pick(15))
        {
        // The source is enabled again in the same step, so the record has nothing to keep. The
        // same holds for the graph where it stops and plays again.
        case 11:
            story.Tell("the source is off and on");
            living.source.SetEnabled(false);
            PlayDirected(value);
            return living.source.SetEnabled(true);
        case 12:
            story.Tell("%d goes to another time", node);
            // Time is not part of the record: the clips are looped, and only their loudness is
            // compared.
            return living.nodes[node]->SetTime(0.3 * value);
        case 13:
            story.Tell("the graph stops, and a clip is unloaded"); // while it plays, that would end its sound
            living.graph.Stop();
            PlayDirected(2);
            clips[node % 3]->UnloadAudioData();
            return living.graph.Play();
        case 14:
            // Only a value of 0 goes on, which makes this change rarer than the others.
            if (value > 0)
                return;
            story.Tell("the device changes");
            manager.ResetSoundSystem();
            manager.GetRenderer().Start();
            return;
        // Passing time and feeding have two numbers each, so they come up more often than the
        // rest.
        case 0:
        case 1:
            story.Tell("%d frames pass", 1 + value * 3);
            PlayDirected(1 + value * 3);
            return;
        case 2:
        case 3:
            if (!Wiring::CanFeed(node, slot))
                return;
            story.Tell("%d feeds %d", node, slot);
            return living.Feed(slot, node);
        case 4:
            story.Tell("nobody feeds %d", slot);
            return living.Feed(slot, -1);
        case 5:
            story.Tell("the weight of %d: %d", slot, value);
            return living.SetWeight(slot, float(value) / 3);
        case 6:
            story.Tell("the speed of %d: %g", node, kSpeeds[value]);
            return living.SetSpeed(node, value);
        case 7:
            story.Tell("%d is paused: %d", node, value % 2);
            return living.SetPaused(node, value % 2);
        case 8:
            story.Tell("the tone %d has another volume or place: %d", node % 3, value);
            // Values 0 to 3 give volumes from 0 to 1 in thirds, or pans of -0.5, 0, 0.5 and 1.
            return story.Toss() ? living.SetVolume(node % 3, float(value) / 3)
                                : living.SetPan(node % 3, float(value) / 2 - 0.5F);
        case 9:
            story.Tell("the second output has a source: %d", value % 2);
            return living.SetSource(value % 2);
        default:
            story.Tell("the graph stops for %d frames", value);
            living.graph.Stop();
            PlayDirected(value);
            return living.graph.Play();
        }
    }
    /// How loud each tone is in both ears.
    std::array<float, 6> Listen(const Wiring& wiring)
    {
        PlayDirected(12); // all that fades has had its time
        const std::vector<float> heard = PlayDirected(10);
        std::array<float, 6> loudness;
        // A tone is looked for at the pitch its whole chain of speeds gives it. Its two channels
        // are stored side by side, so index / 2 is the tone again.
        for (size_t i = 0; i < 3; ++i)
            std::tie(loudness[2 * i], loudness[2 * i + 1]) =
                MeasureStereo(heard, kTones[i] * float(wiring.GetSpeed(int(i))));
        return loudness;
    }

    // The clips belong to the fixture and are shared by the graphs of all stories.
    AudioClip* const clips[3] = {&MakeClip(kTones[0]), &MakeClip(kTones[1]), &MakeClip(kTones[2])};
};
} // namespace

TEST_F(AudioGraphStoriesTest, SoundsAsOneMadeAnew)
{
    TellStories({.count = 40, .length = 25},
                [this](ToldStory& story) -> std::string
                {
                    std::array<float, 6> heard, wanted;
                    Wiring wiring;
                    {
                        // The scopes keep the two graphs apart: the first is destroyed before the
                        // second is made, or both would be heard at once. The record is copied out
                        // before its graph goes.
                        LivingGraph living(clips, wiring);
                        while (story.NextStep())
                            Change(living, story);
                        wiring = living.wiring;
                        heard = Listen(wiring);
                    }
                    {
                        LivingGraph living(clips, wiring);
                        wanted = Listen(wiring);
                    }
                    PlayDirected(3);
                    // Written as a negated comparison so that NaN, which is less than nothing,
                    // counts as a difference too.
                    for (size_t i = 0; i < heard.size(); ++i)
                        if (!(std::abs(heard[i] - wanted[i]) < 0.003F))
                            return "tone " + std::to_string(i / 2) + ": " + std::to_string(heard[i]) + " in place of " +
                                   std::to_string(wanted[i]);
                    // Messages in the log are returned like a difference in sound, so a story has
                    // to end with an empty log as well.
                    return log.TakeText();
                });
}
